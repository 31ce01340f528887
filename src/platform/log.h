// Lines for whoever runs the library. They go to the host's hook, and nowhere without one; why a call failed
// also goes to the system's log.
#pragma once

#include <cstdarg>
#include <cstdint>

namespace tov {

/// One for all of the process.
void hookLog(int (*hook)(const char* tag, const char* format, std::va_list arguments));

[[gnu::format(printf, 1, 2)]] void zvkLogPrintf(const char* format, ...);

/// "Skin: status -4005, the list of faces is empty"
void logFailure(const char* request, int32_t status, const char* why);

}  // namespace tov
