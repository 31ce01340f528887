/*
 * Checks how rows are divided into bands of similar work, counted in pixels of their spans, and
 * how the rows of a volume are packed without gaps. The helper cuts returns the borders, where
 * band i runs from entry i up to, but not including, entry i + 1.
 */
#include "engine/postproc/spans.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace tov {
namespace {

std::vector<int> cuts(const std::vector<RowSpan>& spans, const int16_t* rowList = nullptr) {
    // The number of rows comes from spans, so a row list has to be just as long.
    const auto split = rowList ? splitRowListByWork : splitRowsByWork;
    const WorkBands bands =
        split({1000, static_cast<int>(spans.size()), spans.data(), nullptr, rowList}, WorkBands::kMost);
    return {bands.cuts, bands.cuts + bands.count + 1};
}

TEST(RowBands, EndBeforeTheRowThatWouldFillThem) {
    // An eighth of 1000 is 125. One row gives 100 and a second would pass the limit, so bands hold
    // one row each and the last takes the remaining three.
    EXPECT_EQ(cuts(std::vector<RowSpan>(10, {0, 100})), (std::vector{0, 1, 2, 3, 4, 5, 6, 7, 10}));
    // Each of three rows is more than an eighth.
    EXPECT_EQ(cuts(std::vector<RowSpan>(3, {0, 100})), (std::vector{0, 0, 0, 0, 0, 0, 0, 0, 3}));
    EXPECT_EQ(cuts(std::vector<RowSpan>(5)), (std::vector{0, 0, 0, 0, 0, 0, 0, 0, 5}));
    EXPECT_EQ(cuts({}), (std::vector{0, 0, 0, 0, 0, 0, 0, 0, 0}));
}

TEST(RowBands, CoverEveryRowOnceHoweverLittleWorkThereIs) {
    for (int pixels = 0; pixels < 40; ++pixels) {
        std::vector<RowSpan> spans(30);
        for (int i = 0; i < pixels; ++i) {
            // 7 and 30 share no factor, so the first 30 pixels go to different rows and later ones
            // widen those rows.
            RowSpan& span = spans[static_cast<size_t>(i * 7 % 30)];
            span = span.empty() ? RowSpan{0, 1} : RowSpan{0, static_cast<int16_t>(span.x_end + 1)};
        }
        const std::vector<int> at = cuts(spans);
        EXPECT_TRUE(std::is_sorted(at.begin(), at.end())) << pixels << " pixels";
        EXPECT_EQ(at.front(), 0);
        EXPECT_EQ(at.back(), 30);
    }
}

TEST(RowBands, TakeTheWorkOfAListedRowFromItsSource) {
    const std::vector<RowSpan> spans = {{0, 700}, {-1, -1}, {0, 100}, {0, 100}};
    const int16_t list[] = {1, 1, 2, 0};
    // Total 800, so a band is full at 100: at list entry 2, then at once.
    EXPECT_EQ(cuts(spans, list), (std::vector{0, 2, 2, 2, 2, 2, 2, 2, 4}));
}

TEST(PackVolumeRows, LeavesNoRoomForEmptyRows) {
    const RowSpan spans[] = {{2, 5}, {-1, -1}, {0, 4}, {1, 1}, {3, 4}};
    int32_t offsets[5];
    EXPECT_EQ(packVolumeRows(5, spans, 16, offsets), 16 * spanWorkTotal(5, spans));
    // The widths 3, 0, 4, 0 and 1 times 16 give these offsets and a total of 128. An empty row
    // shares its offset with the row after it.
    EXPECT_EQ((std::vector<int32_t>(offsets, offsets + 5)), (std::vector<int32_t>{0, 48, 48, 112, 112}));
}

}  // namespace
}  // namespace tov
