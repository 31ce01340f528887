// The engine's log lines. They go to the host's hook, and nowhere without one; why a request failed also goes
// to the system's log:
//
//     if (frame.width < 2) return because(context, Status::invalid, "a frame is %d wide", frame.width);
//     ... and where the request ends:
//     logOutcome(context, "Depth request", status);  // Depth request: status 2, a frame is 1 wide
#pragma once

#include "base/status.h"
#include "tovalin/toolkit/engine.h"

namespace tov {

__attribute__((format(printf, 1, 2))) void zvkLogPrintf(const char* format, ...);

/// The line that ends a stage of a depth request. Requests at any angle have none.
void logStage(const TovZvkContext& context, const char* line);

/// Notes why the running request doesn't give what it should, and returns `status`. The first reason counts.
__attribute__((format(printf, 3, 4))) Status because(TovZvkContext& context, Status status,
                                                     const char* format, ...);

/// One line if something went wrong, none otherwise.
void logOutcome(TovZvkContext& context, const char* request, Status status);
/// The same line for what has no context.
void logFailure(const char* request, int32_t status, const char* why);

}  // namespace tov
