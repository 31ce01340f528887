// The stopwatch that lets a depth request give up in time.
#pragma once

#include <cstdint>

#include "base/status.h"

namespace tov {

/// A background task checks a copy of its own, taken when it is queued, so that no two threads write one.
struct TimeBudget {
    int64_t startMicroseconds = 0;
    int64_t checkMicroseconds = 0;
    bool enabled = false;
    bool running = false;
    int64_t consumed = 0;   ///< milliseconds from the start to the last check
    int64_t threshold = 0;  ///< milliseconds
    bool isOverTime = false;
};

void zvkTimerStart(TimeBudget& budget);
/// overTime once the threshold is reached; ok while it isn't, or when the budget is switched off or not
/// running.
Status zvkTimerCheck(TimeBudget& budget);

}  // namespace tov
