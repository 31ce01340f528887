/*
 * Checks the steps that turn depth into blur: the curve from distance to level, the maps of level,
 * weight and sharpness, the smoothing where a near blurred thing meets a sharp one, and the gather
 * weights with their highlights. Most inputs are ramps, so that a pixel's coordinates tell its
 * input values and one picture covers a whole range. The weight tests also tie three variants of
 * the same computation to each other.
 */
#include "engine/refocus/blur_levels.h"

#include <algorithm>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(BokehCurve, RisesFromOneToTheRange) {
    const BokehCurve curve = bokehCurve(100, 2);
    EXPECT_EQ(curve[0], 1);
    // The curve is the range times a power of the relative distance: 100 * (50 / 100)^2 = 25. It
    // is kept at 1 or more, and entries past the range repeat the last one.
    EXPECT_EQ(curve[50], 25);
    EXPECT_EQ(curve[99], 98);
    EXPECT_EQ(curve[255], 98);
    EXPECT_TRUE(std::is_sorted(curve.begin(), curve.end()));
    EXPECT_EQ(bokehCurve(256, 1)[255], 255);
    EXPECT_EQ(bokehCurve(1, 1.8f)[255], 1);
}

TEST(BlurRadiusMap, TreatsNearAndFarDifferently) {
    GuardedPlane<uint8_t> depth(256, 3), levels(256, 3), weights(256, 3), sharpness(256, 3);
    // Depth equals the column, so the checks below can use a depth as an index.
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 256; ++x) depth.plane().at(x, y) = static_cast<uint8_t>(x);
    blurRadiusMapMT(nullptr, depth, bokehCurve(256, 1),
                    {.focus = 120, .falloff = 112, .nearScale = 16, .nearGain = 8, .nearCap = 25}, levels,
                    weights, sharpness);
    // With this linear curve, depth 150 lies 30 behind the focus, giving level 30 and sharpness
    // 127 - 30 = 97. Depth 20 lies 100 before it: half is 50, the level is half again, 25, and
    // sharpness is 127 - 50 = 77. Depth 0 would reach level 30 and is capped at 25, but its
    // sharpness still follows the uncapped 60. Level and sharpness do not fall below 1.
    const struct {
        int depth, level, weight, sharpness;
    } cases[] = {
        {120, 1, 127, 126},  // in focus
        {121, 1, 126, 126}, {150, 30, 71, 97},  {240, 120, 0, 7}, {255, 135, 0, 1},
        {119, 1, 126, 126}, {110, 2, 109, 122},  // half the distance counts, and half the level
        {109, 2, 127, 122},                      // so far before the focus, nothing weighs less
        {20, 25, 127, 77},  {0, 25, 127, 67},    // capped
    };
    for (const auto& c : cases) {
        EXPECT_EQ(levels.plane().at(c.depth, 1), c.level) << c.depth;
        EXPECT_EQ(weights.plane().at(c.depth, 1), c.weight) << c.depth;
        EXPECT_EQ(sharpness.plane().at(c.depth, 1), c.sharpness) << c.depth;
    }
}

TEST(Transitions, AreSmoothedAroundNearBlurredThings) {
    const int width = 120, height = 60;
    GuardedPlane<uint8_t> depth(width, height), raw(width, height), sharp(width, height),
        levels(width, height), smooth(width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // A single vertical edge at column 60 separates the blurred near half from the sharp
            // far half; sharpness is 127 minus the level on both sides.
            const bool near = x < 60;
            depth.plane().at(x, y) = near ? 40 : 200;
            raw.plane().at(x, y) = near ? 100 : 2;
            sharp.plane().at(x, y) = near ? 27 : 125;
        }
    int reached[2];  // how far into the sharp part
    for (const bool big : {false, true}) {
        const TransitionParams params{{10, 110, 30}, 200, 10, 0, big};
        const auto smoothTransitions = big ? smoothLevelTransitionsBig : smoothLevelTransitions;
        ASSERT_EQ(smoothTransitions(nullptr, depth, raw, sharp, bokehCurve(161, 1), params, levels, smooth),
                  Status::ok);
        const uint8_t* const row = levels.plane().row(30);
        // Levels may only fall from left to right, so smoothing must not overshoot at the edge.
        EXPECT_TRUE(std::is_sorted(row, row + width, std::greater<>()));
        EXPECT_EQ(row[0], 100);
        EXPECT_EQ(row[width - 1], 2);
        // Two columns inside the near half, sharpness must already have risen above its raw 27.
        EXPECT_GT(smooth.plane().at(58, 30), 27);
        // Counts the far columns that were lifted above their raw level of 2; the big variant has
        // to reach further.
        reached[big] = static_cast<int>(std::count_if(row + 60, row + width, [](int l) { return l > 2; }));
    }
    EXPECT_GT(reached[0], 4);
    EXPECT_GT(reached[1], reached[0]);
}

/// Every focus weight with every brightness and `sharpness`.
struct GatherFixture {
    explicit GatherFixture(int sharpness) {
        sharp.fill(static_cast<uint8_t>(sharpness));
        for (int y = 0; y < 128; ++y)
            for (int x = 0; x < 256; ++x) {
                // The row is the focus weight and the column the brightness, so (255, 10) is the
                // brightest pixel at weight 10.
                focus.plane().at(x, y) = static_cast<uint8_t>(y);
                bright.plane().at(x, y) = static_cast<uint8_t>(x);
                // Odd columns are marked to be kept, which gives both cases for almost every
                // brightness.
                keep.plane().at(x, y) = x % 2 ? 128 : 0;
            }
    }
    GatherInput input() { return {focus, bright, sharp}; }

    GuardedPlane<uint8_t> focus{256, 128}, bright{256, 128}, sharp{256, 128}, keep{256, 128}, gains{256, 128},
        highlights{256, 128};
    GuardedPlane<int16_t> weights{256, 128};
};

TEST(GatherWeights, RaiseBrightSpotsBehindTheFocus) {
    GatherFixture f(0);
    // Sharpness 0 gives a base weight of 127. With an area of 113 the 31-bit limit is above 74000,
    // so the largest raised weight, 127 * 90 = 11430, is not cut.
    gatherWeightMapMT(nullptr, f.input(), f.weights, f.highlights, 113);
    EXPECT_EQ(f.weights.plane().at(255, 0), 127 * 90);
    EXPECT_EQ(f.weights.plane().at(255, 10), 127 * 40);
    EXPECT_EQ(f.weights.plane().at(255, 18), 127 * 4);
    EXPECT_EQ(f.weights.plane().at(255, 19), 127);
    EXPECT_EQ(f.weights.plane().at(0, 0), 127);
    EXPECT_EQ(f.highlights.plane().at(255, 0), 255);
    EXPECT_EQ(f.highlights.plane().at(0, 0), 0);
}

TEST(GatherWeights, LetSumsOverTheLargestKernelFit31Bits) {
    constexpr int kArea = 139000;  // a disc of 421 pixels
    GatherFixture f(0);
    const auto expectFitting = [&](const char* pass) {
        const std::vector<int16_t> all = f.weights.pixels();
        // For this area the limit is 60: 60 * 255 * 139000 is 2126700000, just below 2^31, and 61
        // exceeds it. Checking both sides shows that the cap holds and is no lower than needed.
        const int64_t most = *std::max_element(all.begin(), all.end());
        EXPECT_LT(most * 255 * kArea, int64_t{1} << 31) << pass;
        EXPECT_GE((most + 1) * 255 * kArea, int64_t{1} << 31) << pass;
    };
    // Each pass overwrites the same weights, so they have to be checked before the next one runs.
    gatherWeightMapMT(nullptr, f.input(), f.weights, f.highlights, kArea);
    expectFitting("raised");
    gatherWeightGainMapMT(nullptr, f.input(), f.weights, f.gains, kArea);
    expectFitting("painted");
    gatherWeightCappedMapMT(nullptr, f.input(), f.keep, f.weights, f.gains, f.highlights, kArea);
    expectFitting("mixed");
}

TEST(GatherWeights, LeaveHighlightsToTheirOwnPass) {
    test::Pool pool;
    // At sharpness 127 nothing is blurred, and the gain must be 1 without dividing by zero.
    for (const int sharpness : {0, 27, 100, 126, 127}) {
        GatherFixture raised(sharpness), painted(sharpness), mixed(sharpness);
        gatherWeightMapMT(pool, raised.input(), raised.weights, raised.highlights, 100);
        gatherWeightGainMapMT(pool, painted.input(), painted.weights, painted.gains, 100);
        gatherWeightCappedMapMT(pool, mixed.input(), mixed.keep, mixed.weights, mixed.gains, mixed.highlights,
                                100);
        const int blur = 127 - sharpness;
        for (int y = 0; y < 128; ++y)
            for (int x = 0; x < 256; ++x) {
                // The raised weight is the blur times a gain, so dividing by the blur recovers the
                // gain that the other two variants store apart.
                const int product = raised.weights.plane().at(x, y), gain = blur ? product / blur : 1;
                const bool highlight = product >= 256;
                ASSERT_EQ(raised.highlights.plane().at(x, y), highlight ? 255 : 0);
                ASSERT_EQ(painted.gains.plane().at(x, y), highlight ? gain : 1);
                // A highlight's weight shrinks as its gain grows: blur 127 with gain 4 gives
                // product 508 and weight 127 * 128 / 508 = 32, a quarter of 128. The division is
                // reached only for products of at least 256.
                ASSERT_EQ(painted.weights.plane().at(x, y), highlight ? blur * 128 / product : blur);

                // Kept pixels behave as in the raised variant and the remaining highlights as in
                // the painted one. Pixels that are no highlight keep the raised product here,
                // whereas the painted variant gives them the plain blur.
                const bool kept = x % 2 || !highlight;
                ASSERT_EQ(mixed.gains.plane().at(x, y), kept ? 1 : gain);
                ASSERT_EQ(mixed.weights.plane().at(x, y), kept ? product : blur * 128 / product);
                ASSERT_EQ(mixed.highlights.plane().at(x, y), kept && highlight ? 255 : 0);
            }
    }
}

TEST(LogToneCurve, LiftsOnlyWhatIsInFocus) {
    GuardedPlane<uint8_t> sharpness(64, 32), inFocus(64, 32);
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 64; ++x) {
            // This makes three zones: columns 0 to 7 are sharp and in focus, 8 to 31 are in focus
            // but unsharp, and the rest are neither.
            sharpness.plane().at(x, y) = x < 8 ? 120 : 40;
            inFocus.plane().at(x, y) = x < 32 ? 200 : 0;
        }
    // Sharpness is changed in place. The middle zone must rise from 40 to about the 120 of its
    // sharp neighbour, while the zone out of focus stays at 40.
    logToneCurve(nullptr, sharpness, inFocus);
    EXPECT_EQ(sharpness.plane().at(4, 9), 120);
    EXPECT_NEAR(sharpness.plane().at(20, 9), 120, 1);
    EXPECT_EQ(sharpness.plane().at(40, 9), 40);
}

}  // namespace
}  // namespace tov
