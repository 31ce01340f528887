// Lines for whoever runs the library. They go to the host's hook, and nowhere without one; why a call failed
// also goes to the system's log.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "tovalin/types.h"

namespace tov {

using LogHook = int (*)(const char* tag, const char* format, std::va_list arguments);
/// One for all of the process.
void hookLog(LogHook hook);

[[gnu::format(printf, 1, 2)]] void zvkLogPrintf(const char* format, ...);

/// "Skin: status -4005, the list of faces is empty"
void logFailure(const char* request, int32_t status, const char* why);

/// Ends a call that a host's arguments make impossible: returns `status`, after a line in the log.
///
///     if (look > 12) return refuse(TOV_INVALID, "looks are 0 to 12");
///     // TOV_ZVKP_SetFilterMode: status 2, looks are 0 to 12
///
/// Requests, which a host knows by other names as well, name themselves in `call`.
template <class Status>
Status refuse(Status status, const char* why, const char* call = __builtin_FUNCTION()) {
    logFailure(call, static_cast<int32_t>(status), why);
    return status;
}

inline constexpr char kNullArgument[] = "an argument is null", kNoMemory[] = "out of memory";

inline int32_t refuseNull(const char* call = __builtin_FUNCTION()) {
    return refuse(TOV_INVALID, kNullArgument, call);
}

}  // namespace tov
