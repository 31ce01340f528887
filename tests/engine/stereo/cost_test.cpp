/*
 * Checks matching costs against properties that follow from the input and against a slow
 * reference. Both views are the same random picture, so costs at disparity 0 are known to be zero
 * and others can be recomputed pixel by pixel. One test covers what is charged where the auxiliary
 * column falls outside the view. The other ties the common driver, the direct functions and their
 * span variants to the same bytes.
 */
#include "engine/stereo/cost.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <numeric>
#include <random>
#include <vector>

#include "engine/postproc/spans.h"
#include "mat/image_mat.h"

namespace tov {
namespace {

/// Two equal views: pixel x costs nothing at disparity 0, and what lies `d` to its left at disparity d.
TEST(MatchCosts, BeyondTheAuxiliaryViewAreMirroredOrFlat) {
    constexpr int width = 32, height = 8, numD = 8;
    std::vector<uint8_t> view(width * height);
    std::mt19937 random(2);
    for (uint8_t& p : view) p = static_cast<uint8_t>(random());
    std::vector<int16_t> same(width);
    // The identity table maps a position to itself, so costs are computed at the size of the view.
    // It has 32 entries, enough for the 8 rows too.
    std::iota(same.begin(), same.end(), int16_t{0});
    const Plane<const uint8_t> plane{view.data(), width, height, width};
    CostInput in{plane, plane, {0, 0, width, height}, same.data(), same.data()};
    for (const CostKind kind : {CostKind::census, CostKind::dualCensus, CostKind::gradient,
                                CostKind::gradientCensus, CostKind::signCensus}) {
        SCOPED_TRACE(static_cast<int>(kind));
        std::vector<uint8_t> memory[2];
        for (const bool mirrored : {false, true}) {
            memory[mirrored].resize(width * height * numD);
            in.mirrored = mirrored;
            ASSERT_EQ(matchCostFullDriver(nullptr, in, kind, 0, {width, height},
                                          {memory[mirrored].data(), numD, width * numD}),
                      Status::ok);
        }
        const auto cost = [&](bool mirrored, int x, int y, int disparity) {
            // The costs of a pixel are stored from the largest disparity down to the smallest:
            // with numD = 8, disparity 0 is at index 7 and disparity 7 at index 0.
            return memory[mirrored][static_cast<size_t>((y * width + x) * numD + numD - 1 - disparity)];
        };
        for (int y = 0; y < height; ++y) {
            EXPECT_EQ(cost(true, 1, y, 2), 0);  // column -1 shows column 1 again
            // Up to d = x the auxiliary column x - d exists, and mirroring must make no
            // difference. Beyond that, the flat cost repeats the first one outside: at x = 3,
            // disparities 5 to 7 must cost what disparity 4 does.
            for (int x = 0; x < width; ++x) {
                EXPECT_EQ(cost(false, x, y, 0), 0);
                // All that lies beyond the view looks alike.
                for (int d = 0; d < numD; ++d)
                    EXPECT_EQ(cost(false, x, y, d), d <= x ? cost(true, x, y, d) : cost(false, x, y, x + 1));
            }
        }
    }
}

/// The number of set bits that two neighbourhoods of 5 x 5 pixels differ by.
int censusDistance(Plane<const uint8_t> view, int x, int u, int y) {
    const auto code = [&](int column) {
        const auto at = [&](int i, int j) {
            return view.at(borderInterpolate(i, view.width, kBorderReflect101),
                           borderInterpolate(j, view.height, kBorderReflect101));
        };
        uint32_t bits = 0;
        for (int k = 0; k < 25; ++k)
            bits = bits << 1 | (at(column + k % 5 - 2, y + k / 5 - 2) < at(column, y));
        // Holds one bit per pixel of the neighbourhood, row by row, set where that pixel is darker
        // than the centre. The centre's own bit stays 0.
        return bits;
    };
    return std::popcount(code(x) ^ code(u));
}

TEST(MatchCosts, EveryKindIsThatOfItsName) {
    constexpr int width = 24, height = 6, numD = 5;
    std::vector<uint8_t> view(width * height);
    std::mt19937 random(3);
    for (uint8_t& p : view) p = static_cast<uint8_t>(random());
    std::vector<int16_t> same(width);
    std::iota(same.begin(), same.end(), int16_t{0});
    const Plane<const uint8_t> plane{view.data(), width, height, width};
    const CostInput in{plane, plane, {0, 0, width, height}, same.data(), same.data()};
    std::vector<RowSpan> spans(height, {4, 20});
    std::vector<int32_t> offsets(height);
    // Packed rows hold the 16 pixels of their span instead of all 24, so a row is found by its
    // offset. That is why the packed volume below has a row pitch of 0.
    packVolumeRows(height, spans.data(), numD, offsets.data());

    const struct {
        CostKind kind;
        decltype(&censusCostVolumeMT) full, inSpans;
    } cases[] = {{CostKind::census, censusCostVolumeMT, censusCostSpansMT},
                 {CostKind::dualCensus, censusDualCostVolumeMT, censusDualCostSpansMT},
                 {CostKind::gradient, adCostVolumeMT, adCostSpansMT},
                 {CostKind::gradientCensus, adCensusCostVolumeMT, adCensusCostSpansMT}};
    std::vector<uint8_t> found[4];
    for (int i = 0; i < 4; ++i) {
        std::vector<uint8_t>&costs = found[i], driven(width * height * numD), packed(driven.size());
        costs.resize(driven.size());
        const auto& c = cases[i];
        const CostVolume<uint8_t> volume{costs.data(), numD, width * numD},
            part{packed.data(), numD, 0, offsets.data(), spans.data()};
        ASSERT_EQ(c.full(nullptr, in, 0, {width, height}, volume), Status::ok);
        ASSERT_EQ(
            matchCostFullDriver(nullptr, in, c.kind, 0, {width, height}, {driven.data(), numD, width * numD}),
            Status::ok);
        EXPECT_EQ(driven, costs);
        ASSERT_EQ(c.inSpans(nullptr, in, 0, {width, height, spans.data()}, part), Status::ok);
        for (int y = 0; y < height; ++y) {
            for (int x = 4; x < 20; ++x)
                ASSERT_TRUE(std::equal(part.at(x, y), part.at(x, y) + numD, volume.at(x, y))) << i;
        }
    }
    for (int y = 0; y < height; ++y) {
        // Starting at numD keeps x - d at 1 or more, so the reference need not imitate the costs
        // of columns outside the view. Neighbourhoods may still reach over the border, where they
        // are mirrored.
        for (int x = numD; x < width; ++x) {
            for (int d = 0; d < numD; ++d) {
                const size_t at = static_cast<size_t>((y * width + x) * numD + numD - 1 - d);
                ASSERT_EQ(found[0][at], censusDistance(plane, x, x - d, y));
                // The combined cost is the gradient cost plus four times the census cost: 7 and 3
                // give 19.
                ASSERT_EQ(found[3][at], found[2][at] + 4 * found[0][at]);
            }
        }
    }
    // Kind 4 must be refused before the volume is touched, as the one given here has no memory.
    EXPECT_EQ(matchCostFullDriver(nullptr, in, static_cast<CostKind>(4), 0, {width, height}, {}),
              Status::invalid);
}

}  // namespace
}  // namespace tov
