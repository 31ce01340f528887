// The engine's log lines. They go to the host's hook, and nowhere without one.
#pragma once

#include "tovalin/toolkit/engine.h"

namespace tov {

__attribute__((format(printf, 1, 2))) void zvkLogPrintf(const char* format, ...);

/// The line that ends a stage of a depth request. Requests at any angle have none.
void logStage(const TovZvkContext& context, const char* line);

}  // namespace tov
