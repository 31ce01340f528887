/*
 * Searches along one row for the block most like the one at x and compares the smallest cost with
 * that of a plain search, once for absolute differences alone and once for differing code bits
 * with a share of the differences added.
 */
#include "engine/postproc/block_cost.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "support/guarded_plane.h"

namespace tov {
namespace {

TEST(BlockCost, IsTheSmallestAlongTheRow) {
    // 17 rows are just enough for the largest block: its half is 8, and so is y.
    constexpr int kWidth = 60, kHeight = 17, y = kHeight / 2;
    test::GuardedPlane<uint8_t> image(kWidth, kHeight, 1);
    test::GuardedPlane<uint32_t> codes(kWidth, kHeight, 2);
    const Plane<const uint8_t> pixels = image.view();
    const Plane<const uint32_t> bits = codes.view();
    for (const BlockSearch search : {BlockSearch{5, -20, 12}, {17, -40, 40}, {3, 2, 3}, {5, 0, 0}}) {
        const int half = search.size / 2;
        for (int x = half; x < kWidth - half; ++x) {
            // No block can have a larger sum of differences than this, 6375 for size 5. It is also
            // the answer when no candidate is left, as in the empty range from 0 to 0.
            int sad = 255 * search.size * search.size, census = sad;
            for (int other = x + search.from; other < x + search.to; ++other) {
                // Candidates near x are left out from x - half up to, but without, x + half: for
                // size 5 that is x - 2 to x + 1, while x + 2 counts.
                if (other < half || other >= kWidth - half || (other >= x - half && other < x + half))
                    continue;
                int differences = 0, all = 0;
                for (int v = y - half; v <= y + half; ++v) {
                    for (int i = -half; i <= half; ++i) {
                        const int d = std::abs(pixels.at(x + i, v) - pixels.at(other + i, v));
                        differences += d;
                        // The division is done for each pixel, before adding up: two differences
                        // of 3 add 0, not 1.
                        all += d / 4 + std::popcount(bits.at(x + i, v) ^ bits.at(other + i, v));
                    }
                }
                sad = std::min(sad, differences);
                census = std::min(census, all);
            }
            ASSERT_EQ(minSadBlockCost(pixels, x, y, search), sad) << search.size << ", " << x;
            ASSERT_EQ(minCensusBlockCost(bits, pixels, x, y, search), census) << search.size << ", " << x;
            // Whoever asks for less may get another cost, but no other answer.
            ASSERT_GE(minSadBlockCost(pixels, x, y, search, sad), sad);
            ASSERT_LT(minSadBlockCost(pixels, x, y, search, sad + 100), sad + 100);
        }
    }
}

}  // namespace
}  // namespace tov
