/*
 * Keeps one failure reason per request in the context and turns it into a single log line when the
 * request ends. Code that notices a failure notes it through because and passes the status up;
 * logOutcome then prints that text, or a general phrase for the status.
 */
#include "engine/context/log.h"

#include <cstdarg>
#include <cstdio>

#include "engine/context/context.h"

namespace {

/// What is left to say when nobody has noted a reason.
const char* meaning(tov::Status status) {
    switch (status) {
        case tov::Status::noMemory:
            return tov::kNoMemory;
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
    tov::hookLog(hook);
    return TOV_OK;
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
    // A reason noted by a request that still ended with ok is logged too.
    if (status != Status::ok || c.reason[0])
        logFailure(request, code(status), c.reason[0] ? c.reason.data() : meaning(status));
    // Otherwise because would return early in the next request and its failure would be logged
    // with this text.
    c.reason[0] = 0;
}

void tov::logStage(const TovZvkContext& context, const char* line) {
    if (!context.requestAtAnyAngle) zvkLogPrintf("%s", line);
}
