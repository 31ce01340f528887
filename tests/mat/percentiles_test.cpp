/*
 * Checks percentile ranges on a 10 x 10 map that holds 0 to 99 once each, so an expected bound can
 * be read off as a position.
 */
#include "mat/percentiles.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Percentiles, CutBothEnds) {
    GuardedPlane<uint8_t> map(10, 10);
    for (int i = 0; i < 100; ++i) map.plane().at(i % 10, i / 10) = static_cast<uint8_t>(i);
    // 10 per mille of 100 pixels drops one at each end, which leaves 1 and 98.
    const struct {
        int perMille, low, high;
    } cases[] = {{0, 0, 99}, {10, 1, 98}, {500, 50, 50}, {900, 50, 50}};
    for (const auto& c : cases) {
        const Percentiles p = imagePercentileRange(map, c.perMille);
        EXPECT_EQ(p.low, c.low) << c.perMille;
        EXPECT_EQ(p.high, c.high) << c.perMille;
    }
    // Every second row and column: 2 to 88 without the zero.
    EXPECT_EQ(mapPercentileRange(map, 0).low, 2);
    EXPECT_EQ(mapPercentileRange(map, 0).high, 88);
    GuardedPlane<uint8_t> guide(10, 10, 2);
    guide.fill(0);
    EXPECT_EQ(mapPercentileRangeMasked(map, guide, 0, 0).low, 255);
    // The first marked pixel has map value 0, which the masked range skips and mapPercentileRange3
    // counts.
    guide.plane().at(0, 0) = guide.plane().at(4, 4) = 200;
    EXPECT_EQ(mapPercentileRangeMasked(map, guide, 0, 100).low, 44);
    EXPECT_EQ(mapPercentileRange3(map, guide, 0, 100).low, 0);
}

}  // namespace
}  // namespace tov
