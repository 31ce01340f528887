#include "engine/context/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "engine/context/context.h"
#include "platform/device.h"

namespace {

constexpr char kTag[] = "TOVZVK_C";

std::atomic<TovZvkLogHook> logHook{nullptr};  // one for all contexts of the process

/// What is left to say when nobody has noted a reason.
const char* meaning(tov::Status status) {
    switch (status) {
        case tov::Status::noMemory:
            return "out of memory";
        case tov::Status::overTime:
            return "the time budget has run out";
        case tov::Status::unsupported:
            return "these formats or settings don't go together";
        case tov::Status::badDisparity:
            return "the pair or the depth can't be right";
        default:
            return "an argument can't be used";
    }
}

}  // namespace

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
    hook(kTag, format, arguments);
    va_end(arguments);
}

tov::Status tov::because(TovZvkContext& c, Status status, const char* format, ...) {
    if (c.reason[0]) return status;
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(c.reason.data(), c.reason.size(), format, arguments);
    va_end(arguments);
    return status;
}

void tov::logOutcome(TovZvkContext& c, const char* request, Status status) {
    if (status != Status::ok || c.reason[0])
        logFailure(request, code(status), c.reason[0] ? c.reason.data() : meaning(status));
    c.reason[0] = 0;
}

void tov::logFailure(const char* request, int32_t status, const char* why) {
    zvkLogPrintf("%s: status %d, %s \n", request, status, why);
    systemLog(LogLevel::warning, kTag, "%s: status %d, %s", request, status, why);
}

void tov::logStage(const TovZvkContext& context, const char* line) {
    if (!context.requestAtAnyAngle) zvkLogPrintf("%s", line);
}
