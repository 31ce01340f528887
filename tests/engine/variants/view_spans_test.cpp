/*
 * Checks the column span that maskRowSpans gives each row of a stepped mask, its count of lit
 * picture pixels, and that a call without a mask drops earlier spans.
 */
#include "engine/variants/view_spans.h"

#include <gtest/gtest.h>

#include "engine/selfcalib/pictures.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::Picture;

TEST(ViewSpans, LeaveTheMasksEndsOut) {
    const Picture image(50, 100, [](int x, int) { return x < 10 ? 0 : 80; });
    const Picture mask(50, 100,
                       [](int x, int y) { return x >= 20 && y >= 5 && y < (x < 30 ? 60 : 95) ? 255 : 0; });
    ViewSpans spans;
    ASSERT_EQ(maskRowSpans(nullptr, image, mask, spans), Status::ok);
    EXPECT_EQ(spans.validCount, 40 * 100);
    for (int y = 0; y < 100; ++y) {
        // The columns from 30 on lose 30 rows at both ends: 5 becomes 35 and 95 becomes 65.
        // Columns 20 to 29 have just 55 rows, so nothing of them is left and spans begin at 30.
        const bool valid = y >= 35 && y < 65;
        EXPECT_EQ(spans.spans[y].x_begin, valid ? 30 : -1) << y;
        EXPECT_EQ(spans.spans[y].x_end, valid ? 50 : -1) << y;
    }
    ASSERT_EQ(maskRowSpans(nullptr, image, {}, spans), Status::ok);
    EXPECT_FALSE(spans.spans);
    test::failEachAllocation([&] { return maskRowSpans(nullptr, image, mask, spans); });
}

}  // namespace
}  // namespace tov
