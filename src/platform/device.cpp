#include "platform/device.h"

#ifdef __ANDROID__
#include <android/log.h>
#include <sys/system_properties.h>

#include <cstdarg>
#endif

namespace tov {

#ifdef __ANDROID__

void systemLog(LogLevel level, const char* tag, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    __android_log_vprint(static_cast<int>(level), tag, format, arguments);
    va_end(arguments);
}

std::string systemProperty(const char* name) {
    char value[PROP_VALUE_MAX] = "";
    const int length = __system_property_get(name, value);
    return length > 0 ? std::string(value, static_cast<size_t>(length)) : std::string();
}

#else

void systemLog(LogLevel, const char*, const char*, ...) {}

std::string systemProperty(const char*) { return {}; }

#endif

}  // namespace tov
