#include "mat/variants/sharpen.h"

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Sharpen, LocalContrastGrowsWithTheDifference) {
    // What becomes of a single pixel on a background of 100.
    const struct {
        int pixel, scale, radius, expected;
    } cases[] = {
        {145, 64, 1, 165},  // 41 above the mean: the full gain of a half
        {55, 64, 1, 42},    // 39 below counts as 25
        {102, 64, 1, 102},  // noise
        {250, 128, 1, 255}, {145, 0, 1, 145}, {145, 64, 0, 145},
    };
    test::Pool pool;
    for (const auto& c : cases) {
        GuardedPlane<uint8_t> src(19, 17), dst(19, 17, 2);
        src.fill(100);
        src.plane().at(9, 8) = static_cast<uint8_t>(c.pixel);
        ASSERT_EQ(expWeightFilter(pool, src, dst, c.scale, c.radius, 5), Status::ok);
        EXPECT_EQ(dst.plane().at(9, 8), c.expected) << c.pixel;
        EXPECT_EQ(dst.plane().at(0, 16), 100);
    }
}

}  // namespace
}  // namespace tov
