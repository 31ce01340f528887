#include "hdr/frames/plane_tools.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(HdrPlanes, BoxMeansRoundAsEver) {
    test::Pool pool;
    GuardedPlane<uint8_t> step(3, 1), bright(40, 30);
    for (int x = 0; x < 3; ++x) step.plane().at(x, 0) = x == 2 ? 90 : 0;
    ASSERT_EQ(KME_BoxBlur_Byte(pool, step.plane(), 1), Status::ok);
    EXPECT_EQ(step.plane().at(1, 0), 30);
    EXPECT_EQ(step.plane().at(2, 0), 60);

    for (int y = 0; y < 30; ++y) std::fill_n(bright.plane().row(y), 40, 200);
    ASSERT_EQ(KME_BoxBlur_Byte(pool, bright.plane(), 64), Status::ok);
    EXPECT_EQ(bright.plane().at(20, 15), 203);
    ASSERT_EQ(KME_BoxBlur_Byte(nullptr, bright.plane(), 8, BoxGain::twice), Status::ok);
    EXPECT_EQ(bright.plane().at(0, 29), 255);

    GuardedPlane<int8_t> differences(5, 5);
    for (int y = 0; y < 5; ++y) std::fill_n(differences.plane().row(y), 5, -7);
    ASSERT_EQ(KME_BoxBlur_Int8(pool, differences.plane(), 2), Status::ok);
    EXPECT_EQ(differences.plane().at(2, 2), -7);
}

/// The rule itself: looks at every pixel within `n` steps.
bool anyWithin(Plane<const uint8_t> plane, int x, int y, int n, bool set) {
    for (int j = -n; j <= n; ++j)
        for (int i = -n; i <= n; ++i) {
            if (std::abs(i) + std::abs(j) > n) continue;
            const int px = x + i, py = y + j;
            const bool inside = px >= 0 && py >= 0 && px < plane.width && py < plane.height;
            if ((inside && plane.at(px, py) != 0) == set) return true;
        }
    return false;
}

TEST(HdrPlanes, DiamondsGrowAndShrink) {
    GuardedPlane<uint8_t> mask(37, 23, 5);
    for (int y = 0; y < 23; ++y)
        for (int x = 0; x < 37; ++x) mask.plane().at(x, y) = mask.plane().at(x, y) > 245 || x > 25 ? 9 : 0;
    for (const int n : {1, 2, 7}) {
        GuardedPlane<uint8_t> grown(37, 23), shrunk(37, 23);
        for (int y = 0; y < 23; ++y) {
            std::copy_n(mask.plane().row(y), 37, grown.plane().row(y));
            std::copy_n(mask.plane().row(y), 37, shrunk.plane().row(y));
        }
        KME_Dilate_N(grown.plane(), n);
        KME_Erode_N(shrunk.plane(), n);
        for (int y = 0; y < 23; ++y)
            for (int x = 0; x < 37; ++x) {
                ASSERT_EQ(grown.plane().at(x, y), anyWithin(mask.plane(), x, y, n, true) ? 255 : 0);
                ASSERT_EQ(shrunk.plane().at(x, y), anyWithin(mask.plane(), x, y, n, false) ? 0 : 255);
            }
    }
}

TEST(HdrPlanes, TheOutsideRepeatsTheNearestPixelInside) {
    GuardedPlane<uint8_t> plane(9, 7);
    const auto before = plane.pixels();
    hdrFillOutsideRect(plane, {5, 5, 5, 7});
    EXPECT_EQ(plane.pixels(), before);
    hdrFillOutsideRect(plane, {2, 1, 8, 5});
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 9; ++x) {
            const int inside = std::clamp(y, 1, 4) * 9 + std::clamp(x, 2, 7);
            ASSERT_EQ(plane.plane().at(x, y), before[static_cast<size_t>(inside)]) << x << ", " << y;
        }
    }
}

}  // namespace
}  // namespace tov
