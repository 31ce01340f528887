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

void TimeBudget::start() {
    running = enabled;
    if (!running) return;
    startMicroseconds = now();
    consumed = 0;
    isOverTime = false;
}

Status TimeBudget::check() {
    if (!enabled || !running) return Status::ok;
    checkMicroseconds = now();
    consumed = (checkMicroseconds - startMicroseconds) / 1000;
    const bool over = consumed >= threshold;
    if (over) isOverTime = true;
    zvkLogPrintf("TOVZVK Check Time,  Consume Time = %ld, Over Time Thresh = %ld, isOverTime = %ld \n",
                 static_cast<long>(consumed), static_cast<long>(threshold), static_cast<long>(isOverTime));
    return over ? Status::overTime : Status::ok;
}

}  // namespace tov

int32_t TOVZVK_SetCheckTimePara(TovZvkContext* context, int64_t enable, int64_t thresholdMilliseconds) {
    if (!context) return TOV_INVALID;
    context->timeBudget.enabled = enable != 0;
    context->timeBudget.threshold = thresholdMilliseconds;
    return TOV_OK;
}
