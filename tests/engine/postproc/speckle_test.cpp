/*
 * Compares the speckle filters with a plain flood fill. The helper islandSizes gives each pixel
 * the size of its island before filtering, fillRagged makes maps with many small islands, and the
 * tests work out from both which pixels must turn into kSpeckle. Region, gate and margins decide
 * only where pixels are removed: an island is measured across the whole map, or across its band
 * when the work is split.
 */
#include "engine/postproc/speckle.h"

#include <cstdlib>
#include <random>

#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;
// It differs from the 0 and -32 that fillRagged puts into holes, so a removed pixel cannot be
// taken for one of them.
constexpr int16_t kSpeckle = -64;

/// The sizes of all islands, by flooding each. None crosses the end of a band of `bandRows` rows.
std::vector<int> islandSizes(Plane<const int16_t> map, int maxDiff, int bandRows) {
    const int width = map.width;
    std::vector<int> sizes(static_cast<size_t>(width * map.height), 0);
    const auto value = [&](int i) { return map.at(i % width, i / width); };
    for (int start = 0; start < width * map.height; ++start) {
        // Values of 0 and below belong to no island and keep size 0. Any other size means that an
        // earlier flood has been here.
        if (value(start) <= 0 || sizes[static_cast<size_t>(start)] != 0) continue;
        std::vector<int> island = {start};
        // The mark -1 is set as soon as a pixel joins the list, so that no pixel enters it twice.
        sizes[static_cast<size_t>(start)] = -1;
        for (size_t i = 0; i < island.size(); ++i) {
            const int at = island[i], x = at % width;
            // At the left and right border -1 stands for no neighbour; otherwise the index would
            // run on into the row above or below.
            for (const int next :
                 {x > 0 ? at - 1 : -1, x < width - 1 ? at + 1 : -1, at - width, at + width}) {
                if (next < 0 || next >= width * map.height || sizes[static_cast<size_t>(next)] != 0) continue;
                if (next / width / bandRows != at / width / bandRows) continue;
                // The difference is taken to the neighbour, not to the start, so an island may
                // drift far from its first value in small steps.
                if (value(next) <= 0 || std::abs(value(next) - value(at)) > maxDiff) continue;
                sizes[static_cast<size_t>(next)] = -1;
                island.push_back(next);
            }
        }
        for (const int i : island) sizes[static_cast<size_t>(i)] = static_cast<int>(island.size());
    }
    return sizes;
}

/// Patches with ragged edges; about a third of the pixels have no disparity.
void fillRagged(Plane<int16_t> map, unsigned seed) {
    std::mt19937 random(seed);
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            const int r = static_cast<int>(random() >> 8) % 100;
            // Neighbouring patches differ by 25 or 75, plus up to 8 of noise. With a limit of 32 a
            // step of 25 mostly joins them, since only 33 is too much, and one of 75 always parts
            // them.
            map.at(x, y) = static_cast<int16_t>(r < 30   ? 0
                                                : r < 35 ? -32
                                                         : 100 + (x / 7 + y / 5) % 4 * 25 + r % 9);
        }
    }
}

TEST(Speckle, RemovesSmallIslandsWhereTheRegionAndTheGateLetIt) {
    const test::Oval oval(70, 48);
    test::Pool workers;
    int removed = 0;
    for (unsigned seed = 0; seed < 20; ++seed) {
        GuardedPlane<uint8_t> gate(70, 48, seed);
        // Odd seeds use the pool and even ones do not, so both ways of working are covered.
        QcvParallelPool* const pool = seed % 2 ? static_cast<QcvParallelPool*>(workers) : nullptr;
        for (const Region& region : {Region{70, 48}, oval.region}) {
            for (const bool gated : {false, true}) {
                GuardedPlane<int16_t> map(70, 48);
                fillRagged(map, seed);
                const auto before = map.pixels();
                // With the pool the map is filtered in four bands of 12 rows, and an island that
                // crosses a band's end counts as separate pieces.
                const auto sizes = islandSizes(map, 32, pool ? 48 / 4 : 48);
                const SpeckleGate closed{gate.view(), 128};
                const auto filter = region.rowSpans ? speckleFilterMT3 : speckleFilterMT;
                const auto gatedFilter = region.rowSpans ? speckleFilterMT4 : speckleFilterMT2;
                ASSERT_EQ(gated ? gatedFilter(pool, map, region, {0, 20, 32}, closed)
                                : filter(pool, map, region, {0, 20, 32}),
                          Status::ok);
                for (int y = 0; y < 48; ++y) {
                    for (int x = 0; x < 70; ++x) {
                        const auto i = static_cast<size_t>(y * 70 + x);
                        // An island of exactly 20 pixels still goes. A pixel with a gate value of
                        // 128 or more stays, though it counts towards the size of its island.
                        const bool goes = sizes[i] > 0 && sizes[i] <= 20 && region.span(y).contains(x) &&
                                          (!gated || gate.plane().at(x, y) < 128);
                        removed += goes;
                        ASSERT_EQ(map.plane().at(x, y), goes ? kSpeckle : before[i]) << x << ", " << y;
                    }
                }
            }
        }
    }
    EXPECT_GT(removed, 1000);
}

TEST(Speckle, RemovesIslandsOnlyWithinTheMargins) {
    const test::Oval oval(70, 48);
    const Margins margins{6, 4, 12, 9};
    test::Pool workers;
    for (const Region& region : {Region{70, 48}, oval.region}) {
        GuardedPlane<int16_t> map(70, 48);
        fillRagged(map, 7);
        const auto before = map.pixels();
        // Here islands are measured over all 48 rows although a pool is passed, so this filter
        // must not cut them at bands.
        const auto sizes = islandSizes(map, 32, 48);
        const auto filter = region.rowSpans ? speckleFilter3 : speckleFilter;
        ASSERT_EQ(filter(workers, map, region, {0, 20, 32}, margins), Status::ok);
        for (int y = 0; y < 48; ++y) {
            const Range span = region.span(y);
            for (int x = 0; x < 70; ++x) {
                // The margins of 6 rows at the top and 4 at the bottom apply to the rectangle
                // only. With spans just the sides count, 12 and 9 columns measured from the ends
                // of each row's span.
                const bool border = !region.rowSpans && (y < 6 || y >= 44);
                const bool side = x < span.begin + 12 || x >= span.end - 9;
                const auto i = static_cast<size_t>(y * 70 + x);
                const bool goes = sizes[i] > 0 && sizes[i] <= 20 && span.contains(x) && (border || side);
                ASSERT_EQ(map.plane().at(x, y), goes ? kSpeckle : before[i]) << x << ", " << y;
            }
        }
    }
}

TEST(Speckle, KeepsIslandsAboveTheLimit) {
    GuardedPlane<int16_t> map(40, 40);
    map.fill(-16);
    const auto square = [&](int x, int width, int height) {
        for (int y = 0; y < height; ++y) std::fill_n(&map.plane().at(x, y), width, int16_t{160});
    };
    square(0, 8, 8);    // 64 pixels
    square(20, 13, 5);  // 65
    // No limit is given, so the default applies, and 64 pixels is the largest island it removes.
    // The columns between the squares hold -16 and keep them apart.
    ASSERT_EQ(speckleFilterMT(nullptr, map, {40, 40}, {0}), Status::ok);
    EXPECT_EQ(map.plane().at(0, 0), kSpeckle);
    EXPECT_EQ(map.plane().at(20, 0), 160);
}

TEST(Speckle, LeavesTheMapWithoutMemory) {
    GuardedPlane<int16_t> map(20, 20);
    fillRagged(map, 1);
    const auto before = map.pixels();
    // This comes after the map and its copy, which need memory of their own.
    const test::FailAllocation fail(2);
    EXPECT_EQ(speckleFilterMT(nullptr, map, {20, 20}, {0}), Status::noMemory);
    EXPECT_EQ(map.pixels(), before);
}

}  // namespace
}  // namespace tov
