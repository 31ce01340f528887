/*
 * Checks that swapData exchanges two integers through their pointers.
 */
#include <gtest/gtest.h>

#include "tovalin/calibration.h"

TEST(SwapData, ExchangesTwoNumbers) {
    int32_t a = 3, b = -7;
    swapData(&a, &b);
    EXPECT_EQ(a, -7);
    EXPECT_EQ(b, 3);
}
