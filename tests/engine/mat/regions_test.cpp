/*
 * Checks region filling and span scanning against plain searches. plainFill floods a copy of a
 * random mask pixel by pixel, and FloodFill must produce the same labels, area and bounds. The
 * fills that also measure or paint a second image run on a three-pixel row with results known by
 * hand. The span test derives the first and last set pixel of the rows and columns directly from
 * the mask.
 */
#include "engine/mat/regions.h"

#include <queue>
#include <random>

#include "engine/mat/spans.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// A breadth-first search over single pixels.
FloodStats plainFill(Plane<uint8_t> labels, int x, int y, uint8_t value, int connectivity) {
    const uint8_t old = labels.at(x, y);
    FloodStats s{0, x, y, x, y};
    std::queue<std::pair<int, int>> open;
    open.push({x, y});
    // Pixels are relabelled when they enter the queue, not when they leave it, so none is queued
    // and counted twice.
    labels.at(x, y) = value;
    while (!open.empty()) {
        const auto [px, py] = open.front();
        open.pop();
        ++s.area;
        s.minX = std::min(s.minX, px), s.maxX = std::max(s.maxX, px);
        s.minY = std::min(s.minY, py), s.maxY = std::max(s.maxY, py);
        // i runs over the 3 x 3 block around the pixel. The centre, i = 4, already has the new
        // label and is skipped by the comparison with old.
        for (int i = 0; i < 9; ++i) {
            const int nx = px + i % 3 - 1, ny = py + i / 3 - 1;
            // Diagonal steps change both coordinates and are allowed for 8 alone; any other
            // number, such as the 64 below, means four neighbours.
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
        // The three fills run on the same mask one after another, so later ones also meet the
        // labels 5 and 9 left by earlier ones. The copy takes the same steps and stays comparable.
        for (const int connectivity : {4, 8, 64}) {
            // The mask keeps the numbers non-negative, so the remainders below are valid
            // positions.
            const int x = static_cast<int>(random()) & 0xFFFF, y = static_cast<int>(random()) & 0xFFFF;
            const uint8_t value = static_cast<uint8_t>(connectivity + 1);
            uint32_t painted = 0;
            const FloodStats a =
                fill({x % width, y % height}, value, connectivity, [&](int, int) { ++painted; });
            const FloodStats b = plainFill(copy, x % width, y % height, value, connectivity);
            ASSERT_EQ(a.area, b.area);
            // The callback must run exactly once per painted pixel.
            ASSERT_EQ(painted, a.area);
            ASSERT_EQ(a.minX, b.minX);
            ASSERT_EQ(a.maxX, b.maxX);
            ASSERT_EQ(a.minY, b.minY);
            ASSERT_EQ(a.maxY, b.maxY);
            ASSERT_EQ(mask.pixels(), copy.pixels());
            // A start that already carries the label fills nothing, the case that plainFill cannot
            // handle.
            ASSERT_EQ(fill({x % width, y % height}, value, connectivity).area, 0u);  // has the label already
        }
        // Starts just outside the image fill nothing.
        EXPECT_EQ(fill({-1, 0}, 9, 4).area, 0u);
        EXPECT_EQ(fill({width, 0}, 9, 4).area, 0u);
    }
}

TEST(FloodFill, MeasuresOtherImagesOnTheWay) {
    GuardedPlane<uint8_t> mask(3, 1), values(3, 1, 2);
    GuardedPlane<ChromaPair> pairs(3, 1, 3);
    const ChromaPair colours[] = {{128, 128}, {140, 120}, {120, 140}};
    for (int x = 0; x < 3; ++x) {
        mask.plane().at(x, 0) = 1;
        values.plane().at(x, 0) = static_cast<uint8_t>(x ? 9 + x : 0);
        pairs.plane().at(x, 0) = colours[x];
    }
    // The whole row is one region. The fills below use the new labels 2 to 5 in turn, because
    // repeating a label would find nothing to fill.
    FloodFill fill(mask);
    uint32_t count = 0;
    int mean = 0;
    ChromaPair best{};
    EXPECT_EQ(floodFillCount(fill, {0, 0}, 2, 4, values, count).area, 3u);
    // Only the non-zero values 10 and 11 are counted.
    EXPECT_EQ(count, 2u);
    floodFillMean(fill, {1, 0}, 3, 4, values, mean);
    // The mean includes the zero: (0 + 10 + 11) / 3 = 7.
    EXPECT_EQ(mean, 7);
    floodFillMaxChroma(fill, {0, 0}, 4, 4, pairs, best);
    // A pair lists v before u, as the paint below shows, so 140 belongs to the middle pixel.
    EXPECT_EQ(best.v, 140);
    floodFillPaint(fill, {0, 0}, 5, 4, pairs, {90, 200});
    EXPECT_EQ(pairs.plane().at(2, 0).u, 200);
}

TEST(Spans, ReachFromFirstToLast) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<uint8_t> mask(s.width, s.height), filled(s.width, s.height, 2);
        filled.fill(0);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                uint8_t& p = mask.plane().at(x, y);
                // Keeps only values from 200 up and clears every fourth row, so that rows without
                // a span occur.
                p = y % 4 == 2 || p < 200 ? 0 : p;
            }
        }
        std::vector<RowSpan> rows(static_cast<size_t>(s.height));
        std::vector<ColumnSpan> columns(static_cast<size_t>(s.width));
        // Pixels between the first and the last set one are filled even where the mask has gaps:
        // with columns 3 and 7 set, the span is 3 to 8 and columns 3 to 7 become 255.
        fillRegionRows(pool, mask, rows.data(), filled);
        columnSpanScan(pool, mask, columns.data());
        for (int y = 0; y < s.height; ++y) {
            // The end is exclusive, and a row without set pixels keeps -1 for both, which makes
            // the test for filled pixels below false throughout.
            int begin = -1, end = -1;
            for (int x = 0; x < s.width; ++x) {
                if (!mask.plane().at(x, y)) continue;
                begin = begin < 0 ? x : begin;
                end = x + 1;
            }
            ASSERT_EQ(rows[static_cast<size_t>(y)].x_begin, begin);
            ASSERT_EQ(rows[static_cast<size_t>(y)].x_end, end);
            for (int x = 0; x < s.width; ++x)
                ASSERT_EQ(filled.plane().at(x, y), x >= begin && x < end ? 255 : 0);
        }
        for (int x = 0; x < s.width; ++x) {
            // The same rule down the columns.
            int begin = -1, end = -1;
            for (int y = 0; y < s.height; ++y) {
                if (!mask.plane().at(x, y)) continue;
                begin = begin < 0 ? y : begin;
                end = y + 1;
            }
            ASSERT_EQ(columns[static_cast<size_t>(x)].y_begin, begin);
            ASSERT_EQ(columns[static_cast<size_t>(x)].y_end, end);
        }
    }
}

}  // namespace
}  // namespace tov
