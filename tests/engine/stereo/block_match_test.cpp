/*
 * Compares the stereo matcher with a plain version that computes every block from scratch. The
 * reference turns both views into clamped gradients, finds for each pixel the disparity with the
 * lowest sum of differences, and then lowers the confidence of pixels that lose their place in the
 * other view to a better match. The test draws two views with known shifts, runs the matcher once
 * on a pool, and checks its confidence and second map row by row.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

#include "engine/stereo/matcher.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 110, kHeight = 40, kMinD = -2, kNumD = 24, kHalf = 7;
using Rows = std::vector<std::vector<int>>;

// Reflects without repeating the border pixel: -1 becomes 1, and 40 in a size of 40 becomes 38.
int mirrored(int i, int size) { return i < 0 ? -i : i < size ? i : 2 * size - 2 - i; }

/// Horizontal gradients as blocks compare them: 31 is flat.
Rows gradients(const std::vector<uint8_t>& image) {
    Rows out(kHeight, std::vector<int>(kWidth, 31));
    for (int y = 0; y < kHeight; ++y)
        for (int x = 1; x + 1 < kWidth; ++x) {
            const auto step = [&](int row) {
                const uint8_t* const p = &image[mirrored(row, kHeight) * kWidth + x];
                return p[1] - p[-1];
            };
            // The rows are weighted 1, 2, 1, and the result lies between 0 and 62. A step of 10 in
            // all three rows sums to 40, is cut to 31 and gives 62.
            out[y][x] = 31 + std::clamp(step(y - 1) + 2 * step(y) + step(y + 1), -31, 31);
        }
    return out;
}

struct Match {
    int disparity, cost;  ///< in 1/16 pixel; of the best block
    bool unique;
};

Match matchBlock(const Rows& main, const Rows& aux, int x, int y) {
    int costs[kNumD + 2] = {}, texture = 0;  // from the largest disparity on, with room at both ends
    int* const cost = costs + 1;
    // Blocks are cut off at the border, so one in a corner sums 8 x 8 pixels instead of 15 x 15.
    for (int v = std::max(y - kHalf, 0); v <= std::min(y + kHalf, kHeight - 1); ++v)
        for (int u = std::max(x - kHalf, 0); u <= std::min(x + kHalf, kWidth - 1); ++u) {
            texture += std::abs(main[v][u] - 31);
            for (int k = 0; k < kNumD; ++k)
                cost[k] += std::abs(main[v][u] - aux[v][mirrored(u - (kMinD + kNumD - 1 - k), kWidth)]);
        }
    // Index k stands for the disparity 21 - k. On a tie the first minimum wins, which is the
    // larger disparity.
    const int best = static_cast<int>(std::min_element(cost, cost + kNumD) - cost);
    bool unique = texture >= 10;
    for (int k = 0; k < kNumD; ++k)
        unique &= std::abs(k - best) < 2 || cost[k] > cost[best] + cost[best] * 25 / 100;
    // Mirrored costs make both neighbours equal when the best is at either end, so the offset
    // there is 0.
    cost[-1] = cost[1];
    cost[kNumD] = cost[kNumD - 2];
    const int nearer = cost[best - 1], farther = cost[best + 1];
    // This is twice the rise to the costlier neighbour, which keeps the offset within half a
    // disparity. With costs of 140, 100 and 180 it is 160, and the offset is 256 * 40 / 160 = 64,
    // a quarter. Disparity 3 then gives (768 + 15 + 64) >> 4 = 52, or 3.25 in sixteenths.
    const int curve = nearer + farther - 2 * cost[best] + std::abs(farther - nearer);
    const int offset = curve ? 256 * (farther - nearer) / curve : 0;
    return {((kMinD + kNumD - 1 - best) * 256 + 15 + offset) >> 4, cost[best], unique};
}

/// Halves the confidence of pixels whose place in the other view belongs to a better match.
std::vector<int> confidences(const std::vector<Match>& row) {
    constexpr int kLowest = 16 * kMinD;
    // Counting from the lowest disparity keeps the shifted number from being negative and the
    // place at or left of x, so callers only check for places below 0.
    const auto placeOf = [](int x, int disparity) { return x - ((disparity - kLowest) >> 4); };
    std::vector<const Match*> owner(kWidth);
    for (int x = 0; x < kWidth; ++x) {
        const int place = placeOf(x, row[x].disparity + 8);
        if (row[x].unique && place >= 0 && (!owner[place] || row[x].cost < owner[place]->cost))
            owner[place] = &row[x];
    }
    std::vector<int> out(kWidth);
    for (int x = 0; x < kWidth; ++x) {
        const auto contradicts = [&](int place) {
            return place >= 0 && owner[place] && std::abs(owner[place]->disparity - row[x].disparity) > 1;
        };
        const int d = row[x].disparity;
        // A fractional disparity falls between two places, and both must contradict it: 52 looks 5
        // and 6 places to the left. A place without an owner does not contradict. Pixels that are
        // not unique stay at 0.
        if (row[x].unique)
            out[x] = contradicts(placeOf(x, d)) && contradicts(placeOf(x, d + 15)) ? 8192 : 16384;
    }
    return out;
}

TEST(BlockMatch, AgreesWithPlainLoops) {
    // A near stripe before a far plane, a blank part, and some noise.
    std::vector<uint8_t> main(kWidth * kHeight), aux(main.size());
    std::mt19937 random(8);
    for (int y = 0; y < kHeight; ++y) {
        // The second view reads up to 17 pixels further right than the first, hence the longer
        // rows. The stripe has a disparity of 17 and the plane one of 3, both within -2 to 21.
        int far[2 * kWidth], near[2 * kWidth];
        for (int x = 0; x < 2 * kWidth; ++x) {
            far[x] = y > 30 && x > 70 ? 90 : 60 + static_cast<int>(random() % 60);
            near[x] = 120 + static_cast<int>(random() % 60);
        }
        const auto stripe = [](int x) { return x >= 45 && x < 70; };
        for (int x = 0; x < kWidth; ++x) {
            main[y * kWidth + x] = static_cast<uint8_t>((stripe(x) ? near[x] : far[x]) + random() % 8);
            aux[y * kWidth + x] =
                static_cast<uint8_t>((stripe(x + 17) ? near[x + 17] : far[x + 3]) + random() % 8);
        }
    }
    const std::vector<ChromaPair> chroma(kWidth * kHeight / 4, {128, 128});
    MatchingStageInput in;
    in.mainLuma = {main.data(), kWidth, kHeight, kWidth};
    in.auxLuma = {aux.data(), kWidth, kHeight, kWidth};
    in.mainChroma = {chroma.data(), kWidth / 2, kHeight / 2, kWidth};
    MatcherParams params;
    ASSERT_EQ(stereoMatchParamsInit(params, 1), Status::ok);
    // Set after the defaults, which would otherwise replace them.
    params.minD = kMinD;
    params.numD = kNumD;
    test::Pool workers;
    MatchingStageOutput found;
    ASSERT_EQ(stereoMatcherRun(workers, in, params, found), Status::ok);

    const Rows mainGradients = gradients(main), auxGradients = gradients(aux);
    int doubtful = 0, ambiguous = 0;
    for (int y = 0; y < kHeight; ++y) {
        std::vector<Match> row;
        for (int x = 0; x < kWidth; ++x) row.push_back(matchBlock(mainGradients, auxGradients, x, y));
        const std::vector<int> expected = confidences(row);
        for (int x = 0; x < kWidth; ++x) {
            SCOPED_TRACE(testing::Message() << x << ", " << y);
            doubtful += expected[x] == 8192;
            ambiguous += expected[x] == 0;
            // Small islands are gone.
            if (found.disparity.row(y)[x] || expected[x] == 0) {
                ASSERT_EQ(found.confidence.row<uint32_t>(y)[x], expected[x]);
            }
            const int d = row[x].disparity;
            if (d <= 16 * kMinD || d < found.dispMin || d > found.dispMax) continue;
            // Adding half the divisor rounds to the nearest level. With a next range of 24 from 0,
            // a disparity of 52 gives (13260 + 192) / 384 = 35 and is stored as 220. The cap of
            // 254 keeps stored values at 1 or more.
            const int level = (255 * (d - 16 * found.nextMinD) + 8 * found.nextNumD) / (16 * found.nextNumD);
            ASSERT_EQ(found.second.row(y)[x], 255 - std::min(level, 254));
        }
    }
    // Makes sure that the picture has put both special cases to the test.
    EXPECT_GT(doubtful, 10);
    EXPECT_GT(ambiguous, 10);
}

}  // namespace
}  // namespace tov
