// The engine's log lines. They go to the host's hook, and nowhere without one.
#pragma once

namespace tov {

__attribute__((format(printf, 1, 2))) void zvkLogPrintf(const char* format, ...);

}  // namespace tov
