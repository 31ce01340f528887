/*
 * Hands each line, still unformatted, to one hook, and failures to the system's log too.
 */
#include "platform/log.h"

#include <atomic>

#include "platform/device.h"

namespace tov {
namespace {

constexpr char kTag[] = "TOVZVK_C";

std::atomic<LogHook> logHook{nullptr};

}  // namespace

void hookLog(LogHook hook) { logHook = hook; }

void zvkLogPrintf(const char* format, ...) {
    // One read into a local: the hook tested is the hook called, even if another thread clears it
    // in between.
    const LogHook hook = logHook;
    if (!hook) return;
    std::va_list arguments;
    va_start(arguments, format);
    hook(kTag, format, arguments);
    va_end(arguments);
}

void logFailure(const char* request, int32_t status, const char* why) {
    zvkLogPrintf("%s: status %d, %s \n", request, status, why);
    systemLog(LogLevel::warning, kTag, "%s: status %d, %s", request, status, why);
}

}  // namespace tov
