#include "engine/postproc/winner.h"

#include "region_fixture.h"

namespace tov {
namespace {

TEST(WtaUniqueness, ComparesTheBestCostWithAllButItsNeighbours) {
    constexpr int kMinDisp = -1;
    const struct {
        std::vector<int16_t> costs;  // disparities 4 to -1
        int disparity, uniqueness;
    } cases[] = {
        {{90, 80, 40, 41, 60, 70}, 2, 8192},     // 60 against 40
        {{40, 90, 40, 90, 90, 90}, 4, 0},        // the larger of two equals
        {{90, 90, 90, 90, 90, 10}, -1, 16384},   // at most 1
        {{90, 90, 0, 90, 90, 90}, 2, 0},         // a perfect cost
        {std::vector<int16_t>(6, 32767), 5, 0},  // none
    };
    for (const auto& c : cases) {
        std::vector<int16_t> costs = c.costs;
        costs.insert(costs.end(), 6, int16_t{1});  // a pixel outside the region
        const RowSpan span[] = {{0, 1}};
        test::GuardedPlane<int16_t> disparity(2, 1);
        test::GuardedPlane<uint16_t> uniqueness(2, 1);
        wtaUniquenessMT<int16_t>(nullptr, {costs.data(), 6, 12}, disparity, uniqueness, {2, 1, span},
                                 kMinDisp);
        EXPECT_EQ(disparity.pixels(),
                  (std::vector<int16_t>{static_cast<int16_t>(c.disparity * 16), (-1 - 16) * 16}));
        EXPECT_EQ(uniqueness.pixels(), (std::vector<uint16_t>{static_cast<uint16_t>(c.uniqueness), 0}));
    }
}

}  // namespace
}  // namespace tov
