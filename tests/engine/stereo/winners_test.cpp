#include "engine/stereo/winners.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace tov {
namespace {

// Four costs for each of three pixels, the largest disparity first. The winner and its neighbours don't count
// for the uniqueness; among equals, the larger disparity wins.
template <class T>
struct Row {
    std::vector<T> costs{5, 3, 3, 9, 40, 41, 50, 8, 7, 7, 0, 7};
    CostVolume<const T> volume{costs.data(), 4, 12};
    std::vector<int16_t> disparity = std::vector<int16_t>(3, 77);
    std::vector<uint16_t> uniqueness = std::vector<uint16_t>(3, 77);
    const std::vector<int16_t> winners{32, 0, 16};
    const std::vector<uint16_t> certain{16384, 16384, 0};
};

template <class T, class Pick>
void expectRowWinners(const Pick& full, const Pick& inSpans) {
    Row<T> r;
    const CostVolume<T> sums{r.costs.data(), 4, 12};
    full(sums, {3, 1}, 0, 0, r.disparity.data(), r.uniqueness.data());
    EXPECT_EQ(r.disparity, r.winners);
    EXPECT_EQ(r.uniqueness, r.certain);
    const RowSpan span{1, 2};
    inSpans(sums, {3, 1, &span}, 0, 0, r.disparity.data(), r.uniqueness.data());
    EXPECT_EQ(r.disparity, (std::vector<int16_t>{-256, 0, -256}));
    EXPECT_EQ(r.uniqueness, (std::vector<uint16_t>{0, 16384, 0}));
}

/// The left view's pixels that right column x may show are x, x + 1 and x + 2.
template <class T, class Row1, class All>
void expectRightWinners(const Row1& one, const All& all) {
    const Row<T> r;
    const int16_t same[] = {0, 1, 2};
    const ColumnMap map{same, same, 3};
    std::vector<int16_t> right(3), rows(3);
    one(r.costs.data(), right.data(), 3, 0, 4, map);
    EXPECT_EQ(right, (std::vector<int16_t>{32, 16, 0}));
    ASSERT_EQ(all(nullptr, r.volume, {rows.data(), 3, 1, 6}, {3, 1}, 0, map), Status::ok);
    EXPECT_EQ(rows, right);
}

TEST(Winners, AreThoseOfTheSmallestCost) {
    expectRowWinners<uint8_t>(sgmFullWinnerSumU8, sgmSpanWinnerSumU8);
    expectRowWinners<int16_t>(sgmFullWinnerSumU16, sgmSpanWinnerSumU16);
    expectRowWinners<int16_t>(sgmFullWinnerS16, sgmSpanWinnerS16);
    expectRightWinners<uint8_t>(rightDisparityWta<uint8_t>, rightDisparityWtaImageU8MT);
    expectRightWinners<int16_t>(rightDisparityWtaS16, rightDisparityWtaImageS16MT);
    expectRightWinners<uint32_t>(rightDisparityWtaU32, rightDisparityWtaImageU32MT);
}

}  // namespace
}  // namespace tov
