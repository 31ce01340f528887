/*
 * Both log functions meet in vsystemLog, which formats the text for a registered reader or else
 * leaves the formatting to Android's log.
 */
#include "platform/device.h"

#include <cstdio>

#ifdef __ANDROID__
#include <android/log.h>
#include <sys/system_properties.h>
#endif

namespace tov {
namespace {

// A plain pointer without a lock, so set it while no other thread logs.
void (*logReader)(const char*) = nullptr;

}  // namespace

void systemLog(LogLevel level, const char* tag, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    vsystemLog(level, tag, format, arguments);
    va_end(arguments);
}

void vsystemLog([[maybe_unused]] LogLevel level, [[maybe_unused]] const char* tag, const char* format,
                std::va_list arguments) {
    // A reader takes the message instead of the system's log. Text beyond 1023 characters is cut,
    // and vsnprintf still ends it with a zero.
    if (logReader) {
        char message[1024];  // as long as a line of the system's log can be
        std::vsnprintf(message, sizeof message, format, arguments);
        return logReader(message);
    }
#ifdef __ANDROID__
    __android_log_vprint(static_cast<int>(level), tag, format, arguments);
#endif
}

void readSystemLog(void (*reader)(const char*)) { logReader = reader; }

std::string systemProperty([[maybe_unused]] const char* name) {
#ifdef __ANDROID__
    char value[PROP_VALUE_MAX] = "";
    const int length = __system_property_get(name, value);
    if (length > 0) return std::string(value, static_cast<size_t>(length));
#endif
    return {};
}

}  // namespace tov
