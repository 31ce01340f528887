#include "engine/context/log.h"

#include <atomic>
#include <cstdarg>

#include "engine/context/context.h"

namespace {
std::atomic<TovZvkLogHook> logHook{nullptr};  // one for all contexts of the process
}

int32_t TOVZVK_SetPrintf(TovZvkContext* context, TovZvkLogHook hook) {
    if (!context) return TOV_INVALID;
    logHook = hook;
    return TOV_OK;
}

void tov::zvkLogPrintf(const char* format, ...) {
    const TovZvkLogHook hook = logHook;
    if (!hook) return;
    va_list arguments;
    va_start(arguments, format);
    hook("TOVZVK_C", format, arguments);
    va_end(arguments);
}

void tov::logStage(const TovZvkContext& context, const char* line) {
    if (!context.requestAtAnyAngle) zvkLogPrintf("%s", line);
}
