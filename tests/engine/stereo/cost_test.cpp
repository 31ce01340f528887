#include "engine/stereo/cost.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <vector>

namespace tov {
namespace {

/// Two equal views: pixel x costs nothing at disparity 0, and what lies `d` to its left at disparity d.
TEST(MatchCosts, BeyondTheAuxiliaryViewAreMirroredOrFlat) {
    constexpr int width = 32, height = 8, numD = 8;
    std::vector<uint8_t> view(width * height);
    std::mt19937 random(2);
    for (uint8_t& p : view) p = static_cast<uint8_t>(random());
    std::vector<int16_t> same(width);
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
            ASSERT_EQ(matchCosts(nullptr, in, kind, 0, {width, height},
                                 {memory[mirrored].data(), numD, width * numD}),
                      Status::ok);
        }
        const auto cost = [&](bool mirrored, int x, int y, int disparity) {
            return memory[mirrored][static_cast<size_t>((y * width + x) * numD + numD - 1 - disparity)];
        };
        for (int y = 0; y < height; ++y) {
            EXPECT_EQ(cost(true, 1, y, 2), 0);  // column -1 shows column 1 again
            for (int x = 0; x < width; ++x) {
                EXPECT_EQ(cost(false, x, y, 0), 0);
                // All that lies beyond the view looks alike.
                for (int d = 0; d < numD; ++d)
                    EXPECT_EQ(cost(false, x, y, d), d <= x ? cost(true, x, y, d) : cost(false, x, y, x + 1));
            }
        }
    }
}

}  // namespace
}  // namespace tov
