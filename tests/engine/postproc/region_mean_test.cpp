/*
 * Compares region averages with sums taken pixel by pixel. The texture driver averages a clipped
 * horizontal gradient over arms shortened by 2, while the plain mean averages the values
 * themselves over the full arms. In both, forRegion gathers sum and count from the input, and
 * pixels outside the region must come out as 0.
 */
#include "engine/postproc/region_mean.h"

#include <algorithm>
#include <cstdlib>

#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::ArmPlanes;
using test::forRegion;
using test::GuardedPlane;

TEST(Texture, IsTheMeanGradientOfTheShortenedRegion) {
    const test::Oval oval(61, 40);
    test::Pool pool;
    for (const Region& region : {Region{3, 2}, Region{61, 40}, oval.region}) {
        ArmPlanes arms(region, 12);
        GuardedPlane<uint8_t> gray(region.width, region.height, 6), texture(region.width, region.height, 7);
        // Values below 12 keep the weighted sum within 44, so that both the cut below 3 and the
        // cap at 31 come into play.
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) gray.plane().at(x, y) %= 12;
        }
        const auto driver = region.rowSpans ? integralBoxDriver : dispPrepassDriver;
        ASSERT_EQ(driver(pool, gray, arms, texture, region), Status::ok);
        const auto gradient = [&](int x, int y) {
            // The outer columns lack a neighbour on one side and take the highest gradient.
            if (x == 0 || x == region.width - 1) return 31;
            int sum = 0;
            // Naming the middle row twice gives the weights 1, 2, 1.
            for (const int dy : {-1, 0, 0, 1}) {
                // Rows past the border are mirrored about the outermost row: -1 becomes 1, and the
                // height becomes height - 2. With two rows, both lead to the other row.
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
                // Adding half the count rounds to the nearest, with halves going up: a sum of 5
                // over 2 pixels gives (5 + 1) / 2 = 3. Inside the region count is at least 1, as a
                // pixel belongs to its own arms.
                ASSERT_EQ(texture.plane().at(x, y), count ? (sum + count / 2) / count : 0) << x << ", " << y;
            }
        }
    }
}

TEST(RegionMean, IsRoundedAndZeroOutsideTheRegion) {
    const test::Oval oval(45, 33);
    test::Pool pool;
    // In the 1 by 1 region all arms are 0, so the mean is the pixel itself.
    for (const Region& region : {Region{1, 1}, Region{45, 33}, oval.region}) {
        ArmPlanes arms(region, 9);
        GuardedPlane<uint8_t> values(region.width, region.height, 6), means(region.width, region.height, 7);
        ASSERT_EQ(crossRegionMeanMT(pool, values, arms, means, region), Status::ok);
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                int sum = 0, count = 0;
                if (region.span(y).contains(x)) {
                    forRegion(arms, x, y, 0, [&](int u, int v) {
                        sum += values.plane().at(u, v);
                        ++count;
                    });
                }
                ASSERT_EQ(means.plane().at(x, y), count ? (sum + count / 2) / count : 0) << x << ", " << y;
            }
        }
    }
}

TEST(RegionMean, LeavesTheMapWithoutMemory) {
    const Region region{10, 10};
    ArmPlanes arms(region, 3);
    GuardedPlane<uint8_t> gray(10, 10), texture(10, 10);
    const auto before = texture.pixels();
    test::failEachAllocation([&] {
        const Status status = dispPrepassDriver(nullptr, gray, arms, texture, region);
        // A successful run fills the texture, so only a failed one must leave it as it was.
        if (status != Status::ok) {
            EXPECT_EQ(texture.pixels(), before);
        }
        return status;
    });
}

}  // namespace
}  // namespace tov
