/*
 * Compares an in-place median over a cross of thirteen pixels with sorted samples, and with the
 * form that takes its scratch plane from the caller. Tiny images, an unsupported format and a
 * failed allocation follow; the last two must leave the pixels unchanged.
 */
#include "engine/variants/cross_median.h"

#include <algorithm>
#include <cstdlib>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Refers to the plane's own memory, so the filter changes the plane itself.
__tag_PXFR_OFFSCREEN grayImage(Plane<uint8_t> plane) {
    return {TOV_GRAY8, plane.width, plane.height, {plane.data}, {static_cast<int32_t>(plane.pitch)}};
}

TEST(CrossMedian, TakesTheMiddleOfThirteen) {
    test::Pool pool;
    for (const test::Size s : {test::Size{4, 4}, {7, 5}, {33, 16}, {67, 23}, {1030, 9}}) {
        GuardedPlane<uint8_t> image(s.width, s.height, 1), twin(s.width, s.height, 1),
            scratch(s.width, s.height, 2);
        // The filter overwrites its input, so the expected values need a copy taken first.
        const std::vector<uint8_t> before = image.pixels();
        const auto old = [&](int x, int y) { return before[static_cast<size_t>(y * s.width + x)]; };
        ASSERT_EQ(crossMedian7x7(pool, grayImage(image)), Status::ok);
        crossMedian7x7(twin.plane(), scratch.plane());
        EXPECT_EQ(image.pixels(), twin.pixels());
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                std::vector<uint8_t> all = {old(x, y)};
                for (const int i : {-3, -2, -1, 1, 2, 3}) {
                    // Columns are mirrored at both sides and rows at the top, but a row beyond the
                    // bottom moves up by 6: in a height of 16, row 16 becomes 10. The mirrored
                    // columns stay inside from a width of 4 on.
                    const int column = std::abs(x + i), row = std::abs(y + i < s.height ? y + i : y + i - 6);
                    all.push_back(old(column < s.width ? column : 2 * s.width - 2 - column, y));
                    all.push_back(old(x, row));
                }
                std::sort(all.begin(), all.end());
                ASSERT_EQ(image.plane().at(x, y), all[6]) << s.width << ": " << x << ", " << y;
            }
        }
    }
}

TEST(CrossMedian, StaysInsideTinyImages) {
    for (const test::Size s : {test::Size{1, 1}, {2, 1}, {1, 3}, {3, 2}}) {
        GuardedPlane<uint8_t> image(s.width, s.height);
        // With equal pixels, any median taken inside the image is 77 again.
        image.fill(77);
        ASSERT_EQ(crossMedian7x7(nullptr, grayImage(image)), Status::ok);
        EXPECT_EQ(image.pixels(), std::vector<uint8_t>(static_cast<size_t>(s.width * s.height), 77));
    }
}

TEST(CrossMedian, LeavesTheImageAloneWhenItFails) {
    GuardedPlane<uint8_t> image(30, 8);
    const auto before = image.pixels();
    __tag_PXFR_OFFSCREEN colour = grayImage(image);
    colour.format = TOV_BGR888;
    // Ten pixels of three bytes fill the same 30 bytes per row.
    colour.width = 10;
    EXPECT_EQ(crossMedian7x7(nullptr, colour), Status::unsupported);
    {
        const test::FailAllocation fail(1);
        EXPECT_EQ(crossMedian7x7(nullptr, grayImage(image)), Status::noMemory);
    }
    EXPECT_EQ(image.pixels(), before);
}

}  // namespace
}  // namespace tov
