// The engine's log lines, among them why a request failed:
//
//     if (frame.width < 2) return because(context, Status::invalid, "a frame is %d wide", frame.width);
//     ... and where the request ends:
//     logOutcome(context, "Depth request", status);  // Depth request: status 2, a frame is 1 wide
#pragma once

#include "base/status.h"
#include "platform/log.h"
#include "tovalin/toolkit/engine.h"

namespace tov {

/// The line that ends a stage of a depth request. Requests at any angle have none.
void logStage(const TovZvkContext& context, const char* line);

/// Notes why the running request doesn't give what it should, and returns `status`. The first reason counts.
__attribute__((format(printf, 3, 4))) Status because(TovZvkContext& context, Status status,
                                                     const char* format, ...);

/// One line if something went wrong, none otherwise.
void logOutcome(TovZvkContext& context, const char* request, Status status);

}  // namespace tov
