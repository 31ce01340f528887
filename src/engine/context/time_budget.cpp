/*
 * Measures a request's wall-clock time and compares it with a threshold. Nothing interrupts the
 * work: it can stop only where a stage calls zvkTimerCheck and passes overTime on.
 */
#include "engine/context/time_budget.h"

#include <sys/time.h>

#include "engine/context/context.h"
#include "engine/context/log.h"

namespace tov {
namespace {

int64_t now() {
    timeval t{};
    gettimeofday(&t, nullptr);
    return int64_t{t.tv_sec} * 1000000 + t.tv_usec;
}

}  // namespace

void zvkTimerStart(TimeBudget& b) {
    // Takes over the switch for this run; enabling the budget later doesn't start a clock in the
    // middle of a request.
    b.running = b.enabled;
    if (!b.running) return;
    b.startMicroseconds = now();
    b.consumed = 0;
    b.isOverTime = false;
}

Status zvkTimerCheck(TimeBudget& b) {
    if (!b.enabled || !b.running) return Status::ok;
    b.checkMicroseconds = now();
    // Whole milliseconds only: 1999 microseconds count as 1, so a threshold of 2 is reached at
    // 2000.
    b.consumed = (b.checkMicroseconds - b.startMicroseconds) / 1000;
    const bool over = b.consumed >= b.threshold;
    if (over) b.isOverTime = true;
    zvkLogPrintf("TOVZVK Check Time,  Consume Time = %ld, Over Time Thresh = %ld, isOverTime = %ld \n",
                 static_cast<long>(b.consumed), static_cast<long>(b.threshold),
                 static_cast<long>(b.isOverTime));
    return over ? Status::overTime : Status::ok;
}

}  // namespace tov

int32_t TOVZVK_SetCheckTimePara(TovZvkContext* context, int64_t enable, int64_t thresholdMilliseconds) {
    if (!context) return TOV_INVALID;
    context->timeBudget.enabled = enable != 0;
    context->timeBudget.threshold = thresholdMilliseconds;
    return TOV_OK;
}
