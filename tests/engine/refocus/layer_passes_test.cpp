/*
 * Checks the row passes that turn blur levels into weights for the sharp picture and into marks
 * beside depth jumps. A ramp comes either from a level range or from the tables of two blurs, and
 * weights fall along it from 255 to 0. Planes of 256 by 1 holding the values 0 to 255 serve as
 * input, so that a column number is also its level.
 */
#include "engine/refocus/layer_passes.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/guarded_plane.h"

namespace tov {
namespace {

TEST(LevelRamp, FallsEvenlyToNothing) {
    test::GuardedPlane<uint8_t> levels(256, 1), weights(256, 1);
    for (int x = 0; x < 256; ++x) levels.plane().at(x, 0) = static_cast<uint8_t>(x);
    // From a ramp one level wide, which is a plain step, to one over all levels. The last starts
    // at 255, so every weight stays full.
    for (const LevelRamp ramp : {LevelRamp{2, 3}, {7, 107}, {0, 255}, {255, 256}}) {
        levelRampMT(nullptr, levels, ramp, weights);
        for (int x = 0; x < 256; ++x) {
            // Full weight up to the low end, none from the high end on, and a straight line
            // between them.
            const double above = std::clamp(x - ramp.low, 0, ramp.high - ramp.low);
            ASSERT_NEAR(weights.plane().at(x, 0), 255 - 255 * above / (ramp.high - ramp.low), 2) << x;
        }
    }
    levelRampMT(nullptr, levels, {10, 30}, weights);
    EXPECT_EQ(weights.plane().at(10, 0), 255);
    // Halfway is 127.5, which has to be rounded up.
    EXPECT_EQ(weights.plane().at(20, 0), 128);
    EXPECT_EQ(weights.plane().at(30, 0), 0);
}

TEST(LevelRamp, CoversTheFirstKernels) {
    const LevelRamp once = sharpRamp({20, 120, 10});
    // Half of the first blurred level; for 3 below, that is rounded up to 2.
    EXPECT_EQ(once.low, 10);
    EXPECT_EQ(once.high, 30);  // 20 and one kernel's levels
    EXPECT_EQ(sharpRamp({3, 120, 10}).low, 2);

    const TwoPassTables tables = resampleTableQ14c(20, 10, 10, 10);
    const LevelRamp twice = sharpRamp(tables, 120);
    // With two blurs the ramp starts while the second has no kernel yet, and ends at the very
    // level where the first gets its kernel 0.
    EXPECT_EQ(tables.second.kernel[twice.low], -1);
    EXPECT_EQ(tables.first.kernel[twice.high], 0);
    EXPECT_EQ(tables.first.kernel[twice.high - 1], -1);
    EXPECT_EQ(sharpRamp(tables, 1).low, 255);  // nothing is blurred

    test::GuardedPlane<uint8_t> levels(256, 1), weights(256, 1);
    for (int x = 0; x < 256; ++x) levels.plane().at(x, 0) = static_cast<uint8_t>(x);
    // Both passes have to use the ramps found above, since other code may ask for the ramp alone.
    for (const bool blursTwice : {false, true}) {
        if (blursTwice)
            tableWeightRampMT(nullptr, levels, tables, 120, weights);
        else
            levelWeightRampMT(nullptr, levels, {20, 120, 10}, weights);
        const LevelRamp& ramp = blursTwice ? twice : once;
        EXPECT_EQ(weights.plane().at(ramp.low, 0), 255);
        EXPECT_LT(weights.plane().at(ramp.low + 1, 0), 255);
        EXPECT_LT(weights.plane().at(ramp.high, 0), 3);
    }
    // One kernel takes (128 - 18) / 7 = 15 whole levels, so the ramp runs from 9 to 33 and level
    // 26 gets 255 - 255 * 17 / 24 = 74.
    levelWeightRampMT(nullptr, levels, {18, 128, 7}, weights);
    EXPECT_EQ(weights.plane().at(26, 0), 74);  // 75 with the ramps of two blurs, which have a place less
}

TEST(LayerPasses, MarkBlurredPixelsBesideSharpOnes) {
    // Kernels begin every 10 levels: below 20 is sharp, and 31 levels more are blurred.
    const struct {
        // The second case is 31 above a sharp 10 and gets marked, the first is only 30 above. The
        // fourth differs by 90, but its lowest level 20 is no longer sharp.
        uint8_t lowest, level, mark;
    } cases[] = {{10, 40, 0}, {10, 41, 255}, {19, 60, 255}, {20, 110, 0}, {110, 110, 0}};
    test::GuardedPlane<uint8_t> lowest(5, 1), levels(5, 1), marks(5, 1), mask(5, 1);
    for (int x = 0; x < 5; ++x) {
        lowest.plane().at(x, 0) = cases[x].lowest;
        levels.plane().at(x, 0) = cases[x].level;
        // Any value but zero clears a mark, so 1 has to be enough.
        mask.plane().at(x, 0) = x == 1;
    }
    diffThresholdMaskMT(nullptr, lowest, levels, {10, 110, 10}, 110, 10, marks);
    for (int x = 0; x < 5; ++x) EXPECT_EQ(marks.plane().at(x, 0), cases[x].mark) << x;
    maskZeroMT(nullptr, mask, marks);
    for (int x = 0; x < 5; ++x) EXPECT_EQ(marks.plane().at(x, 0), x == 1 ? 0 : cases[x].mark) << x;
}

}  // namespace
}  // namespace tov
