/*
 * Checks flood filling against a slow search over single pixels, on random masks and on a tree
 * that makes the queue grow. A FloodFill is built on a mask, and each call repaints the region
 * around a seed in that same mask. Later fills therefore start from the labels that earlier ones
 * left, and need a new value to find anything. Further tests judge whole images region by region,
 * measure other planes during a fill and fix the order in which pixels are met.
 */
#include "mat/regions.h"

#include <queue>
#include <random>

#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// A breadth-first search over single pixels.
FloodStats plainFill(Plane<uint8_t> labels, int x, int y, uint8_t value, int connectivity) {
    // The value must differ from the old label: painting a pixel is also what marks it as visited,
    // so with equal labels the queue would never empty.
    const uint8_t old = labels.at(x, y);
    FloodStats s{0, x, y, x, y};
    std::queue<std::pair<int, int>> open;
    open.push({x, y});
    labels.at(x, y) = value;
    while (!open.empty()) {
        const auto [px, py] = open.front();
        open.pop();
        ++s.area;
        s.minX = std::min(s.minX, px), s.maxX = std::max(s.maxX, px);
        s.minY = std::min(s.minY, py), s.maxY = std::max(s.maxY, py);
        // The nine steps cover the 3 x 3 block row by row: i = 5 gives (1, 0) and i = 8 gives (1,
        // 1). The centre, i = 4, already has the new value and drops out below.
        for (int i = 0; i < 9; ++i) {
            const int nx = px + i % 3 - 1, ny = py + i / 3 - 1;
            // Anything but 8 means four neighbours, the 64 in the test below included.
            if (connectivity != 8 && nx != px && ny != py) continue;
            if (nx < 0 || ny < 0 || nx >= labels.width || ny >= labels.height || labels.at(nx, ny) != old)
                continue;
            labels.at(nx, ny) = value;
            open.push({nx, ny});
        }
    }
    return s;
}

TEST(FloodFill, EqualsAPlainSearch) {
    std::mt19937 random(5);
    for (int round = 0; round < 300; ++round) {
        const int width = 1 + static_cast<int>(random() % 60), height = 1 + static_cast<int>(random() % 40);
        GuardedPlane<uint8_t> mask(width, height), copy(width, height, 2);
        const unsigned density = 20 + random() % 70;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                mask.plane().at(x, y) = copy.plane().at(x, y) = random() % 100 < density ? 255 : 0;
            }
        }
        FloodFill fill(mask);
        ASSERT_TRUE(fill);
        for (const int connectivity : {4, 8, 64}) {
            const int x = static_cast<int>(random()) & 0xFFFF, y = static_cast<int>(random()) & 0xFFFF;
            // 5, 9 and 65 are neither in the mask at the start nor equal to one another, so each
            // fill finds a label it has to change.
            const uint8_t value = static_cast<uint8_t>(connectivity + 1);
            uint32_t painted = 0;
            const FloodStats a =
                fill({x % width, y % height}, value, connectivity, [&](int, int) { ++painted; });
            const FloodStats b = plainFill(copy, x % width, y % height, value, connectivity);
            ASSERT_EQ(a.area, b.area);
            ASSERT_EQ(painted, a.area);
            ASSERT_EQ(a.minX, b.minX);
            ASSERT_EQ(a.maxX, b.maxX);
            ASSERT_EQ(a.minY, b.minY);
            ASSERT_EQ(a.maxY, b.maxY);
            ASSERT_EQ(mask.pixels(), copy.pixels());
            ASSERT_EQ(fill({x % width, y % height}, value, connectivity).area, 0u);  // has the label already
        }
        EXPECT_EQ(fill({-1, 0}, 9, 4).area, 0u);
        EXPECT_EQ(fill({width, 0}, 9, 4).area, 0u);
    }
}

/// A tree whose branches all have the same length, so that all its tips are reached at the same time.
void drawTree(Plane<uint8_t> image, int x, int y, int length) {
    // Each call draws an H and starts four half-sized ones at its tips. From the centre 128 with
    // length 64 they reach 64 + 32 + 16 + 8 + 4 + 2 = 126 further, so the drawing stays within 2
    // to 254 of a side of 257.
    if (length < 2) return;
    for (int i = -length; i <= length; ++i) {
        image.at(x + i, y) = image.at(x - length, y + i) = image.at(x + length, y + i) = 255;
    }
    for (int i = 0; i < 4; ++i)
        drawTree(image, x + (i % 2 ? length : -length), y + (i / 2 ? length : -length), length / 2);
}

TEST(FloodFill, ReachesEveryTipOfATree) {
    constexpr int side = 257;
    GuardedPlane<uint8_t> mask(side, side);
    mask.fill(0);
    drawTree(mask, side / 2, side / 2, side / 4);
    const std::vector<uint8_t> tree = mask.pixels();
    const auto size = std::count(tree.begin(), tree.end(), 255);
    FloodFill rich(mask);
    EXPECT_EQ(rich({side / 2, side / 2}, 1, 4).area, size);
    EXPECT_TRUE(rich);

    // Without memory for a longer queue it says so, and takes no more regions.
    const test::FailAllocation fail(2);
    // Built after the failure is armed, so that its first allocation succeeds and the second, for
    // growth, fails.
    FloodFill poor(mask);
    EXPECT_TRUE(poor);
    EXPECT_LT(poor({side / 2, side / 2}, 2, 4).area, size);
    EXPECT_FALSE(poor);
    EXPECT_EQ(poor({0, 0}, 3, 4).area, 0u);
}

TEST(JudgeRegions, GivesEachRegionItsLabelOrEndsWithoutMemory) {
    constexpr int side = 257;
    GuardedPlane<uint8_t> mask(side, side);
    const auto draw = [&] {
        mask.fill(0);
        drawTree(mask, side / 2, side / 2, side / 4);
        // A single dot and a pair. The tree begins at row 2, so the empty row 1 keeps them apart
        // from it.
        for (const int x : {0, 2, 3}) mask.plane().at(x, 0) = 255;
    };
    const auto judge = [](const FloodStats& s) { return s.area == 1 ? 7 : s.area == 2 ? 8 : 9; };
    draw();
    const std::vector<uint8_t> drawn = mask.pixels();
    ASSERT_EQ(judgeRegions(mask.plane(), {255, 1}, 4, judge), Status::ok);
    const std::vector<uint8_t> judged = mask.pixels();
    EXPECT_EQ(std::count(judged.begin(), judged.end(), 7), 1);
    EXPECT_EQ(std::count(judged.begin(), judged.end(), 8), 2);
    EXPECT_EQ(std::count(judged.begin(), judged.end(), 9), std::count(drawn.begin(), drawn.end(), 255) - 3);

    for (const int n : {1, 2}) {
        // The run before has replaced the labels, so the image is drawn anew, and before
        // allocations start to fail.
        draw();
        const test::FailAllocation fail(n);
        EXPECT_EQ(judgeRegions(mask.plane(), {255, 1}, 4, judge), Status::noMemory);
    }
}

TEST(FloodFill, MeasuresOtherImagesOnTheWay) {
    GuardedPlane<uint8_t> mask(3, 1), values(3, 1, 2);
    GuardedPlane<ChromaPair> pairs(3, 1, 3);
    const ChromaPair colours[] = {{128, 128}, {140, 120}, {120, 140}};
    for (int x = 0; x < 3; ++x) {
        mask.plane().at(x, 0) = 1;
        // The values are 0, 10 and 11: two are set, and the mean over all three pixels is 21 / 3 =
        // 7.
        values.plane().at(x, 0) = static_cast<uint8_t>(x ? 9 + x : 0);
        pairs.plane().at(x, 0) = colours[x];
    }
    FloodFill fill(mask);
    uint32_t count = 0;
    int mean = 0;
    ChromaPair best{};
    EXPECT_EQ(floodFillCount(fill, {0, 0}, 2, 4, values, count).area, 3u);
    EXPECT_EQ(count, 2u);
    floodFillMean(fill, {1, 0}, 3, 4, values, mean);
    EXPECT_EQ(mean, 7);
    floodFillMaxChroma(fill, {0, 0}, 4, 4, pairs, best);
    EXPECT_EQ(best.v, 140);
    uint32_t set = 0, coloured = 0;
    // The mask is itself the second plane measured here. Its labels are nonzero before and after
    // the fill, so all three pixels count.
    floodFillCount2(fill, {2, 0}, 6, 8, values, mask, set, coloured);
    EXPECT_EQ(set, 2u);
    EXPECT_EQ(coloured, 3u);
    uint8_t label = 7;
    for (const auto paint : {floodFillPaint, floodFillPaintAlt}) {
        EXPECT_EQ(paint(fill, {0, 0}, label, 4, pairs, {90, label}).area, 3u);
        EXPECT_EQ(pairs.plane().at(2, 0).u, label++);
    }
    EXPECT_EQ(floodFill(fill, {1, 0}, 9, 4).area, 3u);
    EXPECT_EQ(mask.plane().at(2, 0), 9);
}

TEST(FloodFill, MeetsEqualColoursInAFixedOrder) {
    // . . # # . .
    // a # # # # b   a and b are equally colourful
    const auto bestFrom = [](__tag_point seed) {
        GuardedPlane<uint8_t> mask(6, 2);
        GuardedPlane<ChromaPair> pairs(6, 2, 2);
        mask.fill(1);
        for (const int x : {0, 1, 4, 5}) mask.plane().at(x, 0) = 0;
        pairs.fill({128, 128});
        pairs.plane().at(0, 1) = {140, 120};
        pairs.plane().at(5, 1) = {120, 140};
        FloodFill fill(mask);
        ChromaPair best{};
        // From (2, 1) the seed's run is the whole lower row. From (2, 0) it is just columns 2 and
        // 3, and the lower row comes as a second run.
        floodFillMaxChroma(fill, seed, 2, 4, pairs, best);
        return best.v;
    };
    EXPECT_EQ(bestFrom({2, 1}), 120);  // the seed's run grows to the right first
    EXPECT_EQ(bestFrom({2, 0}), 140);  // every other run to the left
}

}  // namespace
}  // namespace tov
