/*
 * Checks that the timer reports overTime once its threshold is reached, and that it logs through
 * the host's print function. Limits are set on the context, and zvkTimerStart() has to precede
 * each zvkTimerCheck().
 */
#include "engine/context/time_budget.h"

#include <gtest/gtest.h>

#include <string>

#include "engine/context/context.h"

namespace {

// Global because the print callback is a plain function pointer and can't carry state; the test
// clears it before use.
std::string logged;

int remember(const char* tag, const char* format, va_list arguments) {
    char line[256];
    vsnprintf(line, sizeof line, format, arguments);
    logged += std::string(tag) + "|" + line;
    return 0;
}

TEST(TimeBudget, EndsAtItsThresholdAndSaysSo) {
    TovZvkContext context;
    logged.clear();
    ASSERT_EQ(TOVZVK_SetPrintf(&context, remember), TOV_OK);
    tov::zvkTimerStart(context.timeBudget);
    EXPECT_EQ(tov::zvkTimerCheck(context.timeBudget), tov::Status::ok);
    EXPECT_EQ(logged, "");

    // With a threshold of 0, even a check in the same instant counts as over time, so the result
    // doesn't depend on the machine's speed.
    ASSERT_EQ(TOVZVK_SetCheckTimePara(&context, 1, 0), TOV_OK);
    tov::zvkTimerStart(context.timeBudget);
    EXPECT_EQ(tov::zvkTimerCheck(context.timeBudget), tov::Status::overTime);
    EXPECT_EQ(logged.rfind("TOVZVK_C|TOVZVK Check Time,  Consume Time = ", 0), 0u) << logged;
    EXPECT_NE(logged.find("Over Time Thresh = 0, isOverTime = 1 \n"), std::string::npos) << logged;

    ASSERT_EQ(TOVZVK_SetCheckTimePara(&context, 1, 60000), TOV_OK);
    tov::zvkTimerStart(context.timeBudget);
    EXPECT_EQ(tov::zvkTimerCheck(context.timeBudget), tov::Status::ok);
    EXPECT_EQ(TOVZVK_SetPrintf(nullptr, nullptr), TOV_INVALID);
    EXPECT_EQ(TOVZVK_SetPrintf(&context, nullptr), TOV_OK);
}

}  // namespace
