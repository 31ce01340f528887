#include "engine/postproc/region_mean.h"

#include <algorithm>
#include <cstdlib>

#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::ArmPlanes;
using test::GuardedPlane;

/// Calls body(u, v) for the horizontal arms of the pixels on the vertical arms of (x, y).
template <class Body>
void forRegion(const CrossArms& arms, int x, int y, int shorter, Body&& body) {
    const auto arm = [&](Plane<uint8_t> plane, int v) { return std::max(plane.at(x, v) - shorter, 0); };
    for (int v = y - arm(arms.up, y); v <= y + arm(arms.down, y); ++v) {
        for (int u = x - arm(arms.left, v); u <= x + arm(arms.right, v); ++u) body(u, v);
    }
}

TEST(Texture, IsTheMeanGradientOfTheShortenedRegion) {
    const test::Oval oval(61, 40);
    test::Pool pool;
    for (const Region& region : {Region{3, 2}, Region{61, 40}, oval.region}) {
        ArmPlanes arms(region, 12);
        GuardedPlane<uint8_t> gray(region.width, region.height, 6), texture(region.width, region.height, 7);
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) gray.plane().at(x, y) %= 12;
        }
        ASSERT_EQ(dispPrepassDriver(pool, nullptr, gray, arms, texture, region), Status::ok);
        const auto gradient = [&](int x, int y) {
            if (x == 0 || x == region.width - 1) return 31;
            int sum = 0;
            for (const int dy : {-1, 0, 0, 1}) {
                const int v = y + dy < 0 ? 1 : y + dy == region.height ? region.height - 2 : y + dy;
                sum += gray.plane().at(x + 1, v) - gray.plane().at(x - 1, v);
            }
            return std::abs(sum) < 3 ? 0 : std::min(std::abs(sum), 31);
        };
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                int sum = 0, count = 0;
                if (region.span(y).contains(x)) {
                    forRegion(arms, x, y, 2, [&](int u, int v) {
                        sum += gradient(u, v);
                        ++count;
                    });
                }
                ASSERT_EQ(texture.plane().at(x, y), count ? (sum + count / 2) / count : 0) << x << ", " << y;
            }
        }
    }
}

TEST(Percentiles, InvalidateNearPixelsBeforeAFarBackground) {
    constexpr int kMinDisp = -2, kDispCount = 64;
    const test::Oval oval(70, 50);
    test::Pool pool;
    for (const Region& region : {Region{70, 50}, oval.region}) {
        ArmPlanes arms(region, 9);
        GuardedPlane<int16_t> map(region.width, region.height, 6), alone(region.width, region.height, 6);
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                // A near block, far pixels around it with near ones among them, and a few codes.
                const int r = map.plane().at(x, y) & 15;
                const bool near = (x > 20 && x < 45 && y > 15 && y < 35) ? r != 0 : r == 1;
                const int disparity = near ? 50 + r % 3 : r == 2 ? kMinDisp - 3 : 4 + r % 3;
                map.plane().at(x, y) = alone.plane().at(x, y) = static_cast<int16_t>(disparity * 16);
            }
        }
        const std::vector<int16_t> before = map.pixels();
        ASSERT_EQ(disparityPercentileDriver(pool, nullptr, map, arms, region, kMinDisp, kDispCount, 0.3f),
                  Status::ok);
        ASSERT_EQ(
            disparityPercentileDriver(nullptr, nullptr, alone, arms, region, kMinDisp, kDispCount, 0.3f),
            Status::ok);
        EXPECT_EQ(map.pixels(), alone.pixels());
        const auto value = [&](int x, int y) { return before[static_cast<size_t>(y * region.width + x)]; };
        int gone = 0;
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                int far = 0, count = 0;
                if (region.span(y).contains(x) && value(x, y) > 30 * 16) {
                    forRegion(arms, x, y, 0, [&](int u, int v) {
                        far += value(u, v) < 30 * 16;
                        ++count;
                    });
                }
                const bool outlier = 10 * far > 3 * count;
                gone += outlier;
                ASSERT_EQ(map.plane().at(x, y), outlier ? (kMinDisp - 5) * 16 : value(x, y))
                    << x << ", " << y;
            }
        }
        EXPECT_GT(gone, 20);
    }
}

TEST(Percentiles, LeaveMapsWithoutDisparitiesAndStrayValuesAlone) {
    const Region region{10, 10};
    ArmPlanes arms(region, 3);
    for (const int16_t value : {int16_t{-32}, int16_t{0}, int16_t{32767}}) {
        GuardedPlane<int16_t> map(10, 10);
        map.fill(value);
        ASSERT_EQ(disparityPercentileDriver(nullptr, nullptr, map, arms, region, 0, 64, 0.3f), Status::ok);
        EXPECT_EQ(map.pixels(), std::vector<int16_t>(100, value));
    }
}

TEST(RegionMean, LeavesTheMapsWithoutMemory) {
    const Region region{10, 10};
    ArmPlanes arms(region, 3);
    GuardedPlane<uint8_t> gray(10, 10), texture(10, 10);
    GuardedPlane<int16_t> map(10, 10);
    const auto textureBefore = texture.pixels();
    const auto mapBefore = map.pixels();
    for (int n = 1; n <= 3; ++n) {
        {
            const test::FailAllocation fail(n);
            EXPECT_EQ(dispPrepassDriver(nullptr, nullptr, gray, arms, texture, region), Status::noMemory);
        }
        const test::FailAllocation fail(n);
        EXPECT_EQ(disparityPercentileDriver(nullptr, nullptr, map, arms, region, 0, 64, 0.3f),
                  Status::noMemory);
    }
    EXPECT_EQ(texture.pixels(), textureBefore);
    EXPECT_EQ(map.pixels(), mapBefore);
}

}  // namespace
}  // namespace tov
