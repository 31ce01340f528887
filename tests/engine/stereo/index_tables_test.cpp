/*
 * Checks the tables that link positions in the frame to those at the working size, and what is
 * built on them. The tables are made first. Spans of the frame are then carried over to the
 * working size as rows and columns, and colours are picked at the frame positions that the tables
 * name.
 */
#include "engine/stereo/index_tables.h"

#include <vector>

#include "mat/colour.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(IndexTables, LeadToTheNearestPosition) {
    IndexTables t;
    ASSERT_EQ(buildResampleIndexTables({7, 4}, {3, 4}, t), Status::ok);
    // Positions are scaled and rounded: column 2 of 3 is at 2 * 7 / 3 = 4.67, so 5. Back again,
    // column 6 gives 6 * 3 / 7 = 2.57, which would round to 3 and is held at 2, the last one.
    const std::vector<int16_t> down{0, 0, 1, 1, 2, 2, 2}, up{0, 2, 5}, same{0, 1, 2, 3};
    EXPECT_EQ(std::vector<int16_t>(t.workColumn.begin(), t.workColumn.end()), down);
    EXPECT_EQ(std::vector<int16_t>(t.frameColumn.begin(), t.frameColumn.end()), up);
    EXPECT_EQ(std::vector<int16_t>(t.workRow.begin(), t.workRow.end()), same);
    EXPECT_EQ(std::vector<int16_t>(t.frameRow.begin(), t.frameRow.end()), same);
}

// Half the size keeps columns 0, 2, 4, 6 and 8. A column whose valid rows have a gap is valid all through,
// and so are the rows.
TEST(IndexTables, SpansOfRowsAndColumnsDescribeOneRegion) {
    IndexTables t;
    ASSERT_EQ(buildResampleIndexTables({10, 5}, {5, 5}, t), Status::ok);
    const RowSpan frame[] = {{1, 7}, {9, 10}, {5, 9}, {}, {}};
    Buf<RowSpan> rows;
    Buf<ColumnSpan> columns;
    ASSERT_EQ(rescaleRowSpans(nullptr, frame, t, {5, 5}, rows, columns), Status::ok);
    // Row 1 covers just column 9, which isn't kept, so by itself it would be empty. Column 3 is
    // valid in rows 0 and 2, and closing its gap gives row 1 the span from 3 to 4.
    const int expectedRows[5][2] = {{1, 4}, {3, 4}, {3, 5}, {-1, -1}, {-1, -1}};
    const int expectedColumns[5][2] = {{-1, -1}, {0, 1}, {0, 1}, {0, 3}, {2, 3}};
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(rows[i].x_begin, expectedRows[i][0]) << i;
        EXPECT_EQ(rows[i].x_end, expectedRows[i][1]) << i;
        EXPECT_EQ(columns[i].y_begin, expectedColumns[i][0]) << i;
        EXPECT_EQ(columns[i].y_end, expectedColumns[i][1]) << i;
    }
}

TEST(IndexTables, RegionsCountTheirPixels) {
    // An empty span adds nothing, so the count is 4 + 0 + 2. Without spans the region is the full
    // 5 x 3.
    const RowSpan spans[] = {{1, 5}, {}, {0, 2}};
    EXPECT_EQ(spanPixelCount({5, 3, spans}), 6);
    EXPECT_EQ(spanPixelCount({5, 3}), 15);
}

TEST(IndexTables, PickColoursFromChromaOfEitherSize) {
    constexpr int kWidth = 13, kHeight = 9;
    IndexTables t;
    ASSERT_EQ(buildResampleIndexTables({kWidth, kHeight}, {5, 4}, t), Status::ok);
    const struct {
        int shift;
        decltype(&yuvToRgbMT) pick;
    } cases[] = {{1, yuvToRgbMT}, {0, yuv899ToRgbMT}, {1, yuvToRgbSpansMT}, {0, yuv899ToRgbSpansMT}};
    for (const auto& c : cases) {
        GuardedPlane<uint8_t> luma(kWidth, kHeight), gray(5, 4);
        // With odd sizes the halved chroma is 6 x 4: column 12 of the frame has no pair of its
        // own, hence the limit on the index below.
        GuardedPlane<ChromaPair> chroma(kWidth >> c.shift, kHeight >> c.shift);
        GuardedPlane<Bgr> colour(5, 4);
        c.pick(nullptr, luma, chroma, t, gray, colour);
        for (int y = 0; y < 4; ++y) {
            for (int x = 0; x < 5; ++x) {
                const int u = t.frameColumn[x], v = t.frameRow[y];
                const ChromaPair vu = chroma.plane().at(std::min(u >> c.shift, chroma.plane().width - 1),
                                                        std::min(v >> c.shift, chroma.plane().height - 1));
                const uint8_t level = luma.plane().at(u, v);
                const Bgr expected = yuvPixelToBgr(level, vu.u, vu.v), found = colour.plane().at(x, y);
                ASSERT_EQ(gray.plane().at(x, y), level);
                ASSERT_TRUE(found.b == expected.b && found.g == expected.g && found.r == expected.r);
            }
        }
    }
}

}  // namespace
}  // namespace tov
