/*
 * Four calls must all return 0, as their results are joined with |, and the passed value stays 7.
 */
#include <gtest/gtest.h>

#include "tovalin/toolkit/bitmap.h"

namespace tov {
namespace {

TEST(Timing, WritesNothing) {
    uint64_t value = 7;
    char text[] = "text";
    EXPECT_EQ(getPerformanceCounter(&value) | getPerformanceFrequency(&value) | getTickCount() | logger(text),
              0);
    EXPECT_EQ(value, 7u);
}

}  // namespace
}  // namespace tov
