/*
 * Fills a strip of hidden pixels through fillRefineDriver and checks that the wall's disparity
 * spreads into it, while the bright object standing there stays hidden. HiddenStrip owns the
 * disparity, mark and picture data; fill hands the driver views of them, and the test reads the
 * outcome from the same vectors. A second test repeats the fill with failing allocations.
 */
#include "engine/variants/surface_fill.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

/// A wall at disparity 5, a post at 15 to the right of it, and between them ten columns that only one camera
/// sees. Something bright stands there in rows 4 to 8, and one pixel of row 12 is noise.
struct HiddenStrip {
    static constexpr int kWidth = 40, kHeight = 16, kLeft = 15, kRight = 25;
    static constexpr int16_t kHidden = invalidCode(0, Invalid::hidden);

    std::vector<int16_t> disparity;
    std::vector<uint16_t> mark = std::vector<uint16_t>(kWidth * kHeight, 7);
    std::vector<uint8_t> picture, noArms = std::vector<uint8_t>(kWidth * kHeight);

    HiddenStrip() {
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                // Disparities are in sixteenths: 80 is 5 and 240 is 15.
                disparity.push_back(x < kLeft ? 80 : x < kRight ? kHidden : 240);
                // The lone pixel at (20, 12) is as bright as the object and the post, yet stands()
                // leaves it out, so the test expects it to be filled like the wall around it.
                picture.push_back(stands(x, y) || (x == 20 && y == 12) || x >= kRight ? 200 : 100);
            }
    }
    static bool stands(int x, int y) { return x >= 17 && x < kRight && y >= 4 && y <= 8; }

    Status fill(QcvParallelPool* pool) {
        // The pitch is in bytes, so the 16-bit planes get 80 and the 8-bit ones 40.
        const auto plane = [](auto& v) {
            return Plane<typename std::decay_t<decltype(v)>::value_type>{
                v.data(), kWidth, kHeight, kWidth * static_cast<int>(sizeof v[0])};
        };
        const Plane<uint8_t> arm = plane(noArms);
        return fillRefineDriver(pool, plane(disparity), plane(mark), plane(picture), {arm, arm, arm, arm}, 0,
                                8192, 1);
    }
};

TEST(SurfaceFill, KeepsToTheBackgroundsSurface) {
    test::Pool pool;
    HiddenStrip strip;
    ASSERT_EQ(strip.fill(pool), Status::ok);
    for (int y = 0; y < HiddenStrip::kHeight; ++y)
        for (int x = 0; x < HiddenStrip::kWidth; ++x) {
            const auto i = static_cast<size_t>(y * HiddenStrip::kWidth + x);
            const bool hidden = x >= HiddenStrip::kLeft && x < HiddenStrip::kRight;
            const bool filled = hidden && !HiddenStrip::stands(x, y);
            EXPECT_EQ(strip.disparity[i], filled   ? 80
                                          : hidden ? HiddenStrip::kHidden
                                          : x < 15 ? 80
                                                   : 240)
                << x << ", " << y;
            // Filled pixels carry the 8192 handed to the driver; elsewhere the initial 7 must
            // survive.
            EXPECT_EQ(strip.mark[i], filled ? 8192 : 7) << x << ", " << y;
        }
}

TEST(SurfaceFill, NeedsMemory) {
    // The fill writes into the strip, so each attempt starts from a new one.
    test::failEachAllocation([] { return HiddenStrip().fill(nullptr); });
}

}  // namespace
}  // namespace tov
