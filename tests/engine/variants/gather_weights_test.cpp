/*
 * Checks three variants of the gather weight map against each other and against the usual map,
 * pixel by pixel. The fixture lays out the inputs as a table, with the focus weight as the row and
 * the brightness as the column, so one call per variant covers the combinations for one sharpness.
 * Each variant gets a fixture of its own, so that no output overwrites another before they are
 * compared.
 */
#include "engine/variants/gather_weights.h"

#include <gtest/gtest.h>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Every focus weight with every brightness.
struct GatherFixture {
    explicit GatherFixture(int sharpness) {
        sharp.fill(static_cast<uint8_t>(sharpness));
        for (int y = 0; y < 128; ++y)
            for (int x = 0; x < 256; ++x) {
                focus.plane().at(x, y) = static_cast<uint8_t>(y);
                bright.plane().at(x, y) = static_cast<uint8_t>(x);
                // The factors cycle through 0 to 3, so that scaling meets zero, the identity and
                // values that overflow a byte.
                factors.plane().at(x, y) = static_cast<uint8_t>(x % 4);
            }
    }
    GatherInput input() { return {focus, bright, sharp}; }

    GuardedPlane<uint8_t> focus{256, 128}, bright{256, 128}, sharp{256, 128}, factors{256, 128},
        gains{256, 128}, highlights{256, 128};
    GuardedPlane<int16_t> weights{256, 128};
};

TEST(GatherWeightVariants, FollowTheUsualWeights) {
    test::Pool pool;
    for (const int sharpness : {0, 27, 126}) {
        GatherFixture usual(sharpness), coarse(sharpness), painted(sharpness), scaled(sharpness);
        gatherWeightMapMT(pool, usual.input(), usual.weights, usual.highlights, 100);
        gatherWeightMapQ4MT(pool, coarse.input(), coarse.weights, coarse.highlights, 100);
        gatherWeightGainMapMT(pool, painted.input(), painted.weights, painted.gains, 100);
        gatherWeightScaledGain(scaled.input(), scaled.factors, scaled.weights, scaled.gains,
                               scaled.highlights, 100);
        for (int y = 0; y < 128; ++y)
            for (int x = 0; x < 256; ++x) {
                const int weight = usual.weights.plane().at(x, y);
                // The coarse weight is a sixteenth, but at least 1: a weight of 15 gives 0 and is
                // raised to 1.
                ASSERT_EQ(coarse.weights.plane().at(x, y), std::max(weight / 16, 1));
                // A highlight starts at a weight of 4096: 4095 / 16 is 255 and stays 0, while 4096
                // / 16 is 256 and gives 255.
                ASSERT_EQ(coarse.highlights.plane().at(x, y), weight / 16 > 255 ? 255 : 0);

                const int gain = painted.gains.plane().at(x, y);
                ASSERT_EQ(scaled.weights.plane().at(x, y), painted.weights.plane().at(x, y));
                ASSERT_EQ(scaled.highlights.plane().at(x, y), gain > 1 ? 255 : 0);
                // A gain of 100 with factor 3 is capped from 300 to 255, and with factor 0 it is
                // raised to 1. Gains up to 1 ignore the factor.
                ASSERT_EQ(scaled.gains.plane().at(x, y), gain > 1 ? std::clamp(gain * (x % 4), 1, 255) : 1);
            }
    }
}

}  // namespace
}  // namespace tov
