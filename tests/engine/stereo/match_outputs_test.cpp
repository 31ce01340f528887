#include "engine/stereo/match_outputs.h"

#include <gtest/gtest.h>

#include <vector>

namespace tov {
namespace {

// One row at half the width, with disparities from -2 on. The range 0 to 23 has 244 for one pixel and 1 for
// 24 and beyond; what lies below it is as far away as can be.
TEST(MatchOutputs, MapDisparitiesToTheRangeThatWasFound) {
    constexpr int kWidth = 12, kMinD = -2;
    std::vector<int16_t> disparity{16, 384, 2000, -16, 16 * kMinD, 16 * (kMinD - 3)},
        second{0, 16, 16, 16, 16, 16};
    std::vector<uint16_t> confidence{1, 2, 40000, 4, 5, 6};
    std::vector<uint8_t> texture{9, 8, 7, 6, 5, 4};
    const auto plane = [](auto& v) {
        return Plane<std::remove_reference_t<decltype(v[0])>>{v.data(), 6, 1, 0};
    };
    const FoundMaps found{plane(disparity), plane(second), plane(confidence), plane(texture), kMinD};
    IndexTables tables;
    ASSERT_EQ(buildResampleIndexTables({kWidth, 1}, {6, 1}, tables), Status::ok);

    const int expected[] = {244, 1, 1, 255, 0, 0}, confidences[] = {1, 2, 40000, 4, 0, 0};
    const RowSpan span{3, 9};
    for (const bool inSpans : {false, true}) {
        MatchingStageOutput out;
        out.nextMinD = 0, out.nextNumD = 24;
        const auto write = inSpans ? writeMatchOutputsSpans : writeMatchOutputsFull;
        ASSERT_EQ(write(nullptr, found, tables, {kWidth, 1, inSpans ? &span : nullptr}, out), Status::ok);
        for (int x = 0; x < kWidth; ++x) {
            const bool valid = !inSpans || (x >= 3 && x < 9);
            const int at = tables.workColumn[x];
            EXPECT_EQ(out.disparity.row(0)[x], valid ? expected[at] : 0) << x;
            EXPECT_EQ(out.confidence.row<int32_t>(0)[x], valid ? confidences[at] : 0) << x;
            EXPECT_EQ(out.second.row(0)[x], valid ? (at == 0 ? 255 : 244) : 0) << x;
            EXPECT_EQ(out.texture.row(0)[x], valid ? texture[at] : 0) << x;
        }
    }
}

}  // namespace
}  // namespace tov
