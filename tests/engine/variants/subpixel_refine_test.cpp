/*
 * Compares subpixelRefine with a plain calculation per pixel, for three cost types over a
 * rectangle and an oval, and works one case by hand. Disparities are held in sixteenths of a
 * pixel, and two planes are refined in place from the same costs. Values below 16 * kMinDisp are
 * codes and must come through unchanged.
 */
#include "engine/variants/subpixel_refine.h"

#include <algorithm>
#include <cstdlib>

#include "engine/postproc/cost_fixture.h"
#include "engine/postproc/region_fixture.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;
constexpr int kMinDisp = -5, kDispCount = 20;

// Costs run from the highest disparity to the lowest, so disparity 14 is entry 0 and -5 is entry
// 19. The divisor all equals twice the steeper of the two slopes. With costs 30, 10, 20 and value
// 112 it is 40, the shift is 256 * -10 / 40 = -64, and (1792 + 15 - 64) >> 4 gives 108.
template <class T>
int plainRefined(int value, const T* costs) {
    const int i = kMinDisp + kDispCount - 1 - (value >> 4);
    const int64_t best = costs[i], before = costs[std::max(i - 1, 0)],
                  after = costs[std::min(i + 1, kDispCount - 1)];
    const int64_t all = before - 2 * best + after + std::abs(after - before);
    // Three equal costs make all zero, which must not be divided by. Adding 15 before the shift
    // rounds up to the next sixteenth.
    return static_cast<int>(16 * value + 15 + (all == 0 ? 0 : 256 * (after - before) / all)) >> 4;
}

template <class T>
void expectPlainDisparities(const Region& region) {
    const test::RandomCosts<T> random(region, kDispCount);
    const CostVolume<const T> costs = random;
    GuardedPlane<int16_t> one(region.width, region.height, 1), two(region.width, region.height, 2);
    for (int y = 0; y < region.height; ++y) {
        for (int x = 0; x < region.width; ++x) {
            // Whole disparities, that of the smallest cost where costs allow it, and a few codes.
            const int r = one.plane().at(x, y) & 63;
            int index = r % kDispCount;
            if (region.span(y).contains(x)) {
                const T* const at = costs.at(x, y);
                index = static_cast<int>(std::min_element(at, at + kDispCount) - at);
            }
            // Eight of the 64 values of r give codes, -6 to -13 before scaling.
            const int value = r < 8 ? kMinDisp - 1 - r : kMinDisp + kDispCount - 1 - index;
            one.plane().at(x, y) = static_cast<int16_t>(16 * value);
            // The second plane also gets codes where the first has a disparity. The reverse
            // doesn't occur, since r below 8 makes both of them codes.
            two.plane().at(x, y) = static_cast<int16_t>(16 * (r % 5 == 0 ? kMinDisp - 2 : value));
        }
    }
    // Refinement overwrites the planes, so their contents are kept for the comparison.
    const std::vector<int16_t> first = one.pixels(), second = two.pixels();
    test::Pool pool;
    subpixelRefine<T>(pool, one, two, costs, region, kMinDisp);
    int moved = 0;
    for (int y = 0; y < region.height; ++y) {
        for (int x = 0; x < region.width; ++x) {
            const auto i = static_cast<size_t>(y * region.width + x);
            int a = first[i], b = second[i];
            if (region.span(y).contains(x) && a >= 16 * kMinDisp) {
                a = plainRefined(a, costs.at(x, y));
                if (b >= 16 * kMinDisp) b = plainRefined(b, costs.at(x, y));
            }
            ASSERT_EQ(one.plane().at(x, y), a) << x << ", " << y;
            ASSERT_EQ(two.plane().at(x, y), b) << x << ", " << y;
            moved += a != first[i];
        }
    }
    EXPECT_GT(moved, region.width);
}

TEST(SubpixelRefine, PutsTwoLinesThroughThreeCosts) {
    const test::Oval oval(67, 31);
    for (const Region& region : {Region{33, 9}, oval.region}) {
        expectPlainDisparities<uint8_t>(region);
        expectPlainDisparities<uint16_t>(region);
        expectPlainDisparities<uint32_t>(region);
    }
}

TEST(SubpixelRefine, MovesTowardTheCheaperNeighbour) {
    const uint16_t costs[] = {50, 30, 10, 20, 50, 50};  // disparities 9 to 4
    int16_t one = 7 * 16, two = 4 * 16;
    const Plane<int16_t> first{&one, 1, 1, 2}, second{&two, 1, 1, 2};
    subpixelRefineFullU16MT(nullptr, first, second, {costs, 6}, {1, 1}, 4);
    EXPECT_EQ(one, 7 * 16 - 4);  // slopes of 20 and 10: a quarter pixel
    // Disparities 5 and 4 both cost 50, so both slopes are zero and nothing moves.
    EXPECT_EQ(two, 4 * 16);      // at the end a cost is its own neighbour
}

}  // namespace
}  // namespace tov
