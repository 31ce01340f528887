/*
 * Exercises four helpers that work on level maps and masks: blending a sharp picture into a
 * blurred one, finding narrow gaps, refining weights inside a rectangle and choosing a row that
 * halves a mask. The pictures are flat areas with a few painted rectangles, so the expected values
 * can be worked out by hand. Level maps and weights have half the resolution of the luma, which is
 * why coordinates are doubled in places.
 */
#include "engine/variants/level_tools.h"

#include "engine/refocus/portrait_fixture.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::filled;
using test::paint;

TEST(SharpBlend, GoesFromSharpToBlurred) {
    const SharpBlend blend(20, 2.5f);
    EXPECT_EQ(blend.low, 10);
    EXPECT_EQ(blend.high, 22);
    const SharpBlend least(0, -7);  // never an empty range
    EXPECT_LT(least.low, least.high);

    test::Pool pool;
    ImageMat levels = filled(1, 24, kU8, 0), sharp = filled(2, 48, kU8, 200), out = filled(2, 48, kU8, 40);
    ImageMat colour = filled(1, 24, kU8C2, 150), outColour = filled(1, 24, kU8C2, 90);
    // Level and column are the same number, so one row shows the whole transition.
    for (int x = 0; x < 24; ++x) levels.row(0)[x] = static_cast<uint8_t>(x);
    blendSharpBlurredChromaMT(pool, blend, levels.plane(), sharp.plane(), colour.plane<ChromaPair>(),
                              out.plane(), outColour.plane<ChromaPair>());
    for (int level = 0; level < 24; ++level) {
        // The divisor is high - low + 1 = 13. Level 10 keeps 12 / 13 of the sharp 200 and gives
        // about 188, and from level 22 on only the blurred 40 is left.
        const double share = std::clamp((22.0 - level) / 13, 0.0, 1.0);
        const double expected = level < 10 ? 200 : 40 + 160 * share;
        // Visits the 2 by 2 luma pixels that belong to one level.
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(out.row(i / 2)[2 * level + i % 2], expected, 1) << level;
        // Chroma is not mixed: it is taken from the sharp picture below low and left blurred from
        // there on.
        EXPECT_EQ(outColour.row<ChromaPair>(0)[level].u, level < 10 ? 150 : 90);
    }
    ImageMat luma = filled(2, 48, kU8, 40);
    blendSharpBlurredMT(pool, blend, levels.plane(), sharp.plane(), luma.plane());
    // Without chroma the luma has to come out the same. The 96 bytes are 2 rows of 48, taken to
    // lie without padding.
    EXPECT_TRUE(std::equal(luma.data, luma.data + 96, out.data));
}

TEST(LevelGapMask, FindsNarrowSharpGaps) {
    ImageMat levels = filled(60, 80, kU8, 100), values = filled(120, 160, kU8, 9),
             out = filled(120, 160, kU8, 1);
    paint(levels, {20, 0, 24, 60}, 5);   // between two fingers
    paint(levels, {40, 0, 60, 60}, 5);   // wide
    paint(levels, {70, 0, 72, 60}, 50);  // not sharp
    ASSERT_EQ(levelGapMask(nullptr, levels.plane(), {5, 100, 10}, values.plane(), out.plane()), Status::ok);
    // Takes a column of the level map and reads the output at twice that position.
    const auto at = [&](int x) { return int{out.row(60)[2 * x]}; };
    EXPECT_EQ(at(22), 0);
    EXPECT_EQ(at(17), 0) << "close by";
    EXPECT_EQ(at(10), 9);
    EXPECT_EQ(at(50), 9);
    EXPECT_EQ(at(71), 9);
    test::failEachAllocation([&] {
        return levelGapMask(nullptr, levels.plane(), {5, 100, 10}, values.plane(), out.plane());
    });
}

TEST(RefineWeight, FollowsThePictureInsideTheRectangle) {
    ImageMat luma = filled(240, 320, kU8, 60), chroma = filled(120, 160, kU8C2, 128);
    // The luma steps at column 160, which is column 80 of the weights. They start two columns
    // early, at 78.
    paint(luma, {160, 0, 320, 240}, 200);
    ImageMat weights = filled(120, 160, kU8, 0);
    paint(weights, {78, 0, 160, 120}, 255);  // begins too early
    weights.row(5)[3] = 7;
    ASSERT_EQ(refineWeightInRect(nullptr, luma.plane(), chroma.plane<ChromaPair>(), {80, 40, 240, 200},
                                 weights.plane()),
              Status::ok);
    EXPECT_GT(weights.row(60)[85], 250);
    EXPECT_LT(weights.row(60)[60], 30);
    // In weight coordinates the rectangle spans columns 40 to 119 and rows 20 to 99, so this pixel
    // must keep its mark.
    EXPECT_EQ(weights.row(5)[3], 7) << "outside";
    // One rectangle begins left of the picture, one ends a column beyond it and one has no width.
    for (const __tag_rect& bad : {__tag_rect{-1, 0, 50, 50}, {0, 0, 321, 50}, {50, 50, 50, 90}})
        EXPECT_EQ(refineWeightInRect(nullptr, luma.plane(), chroma.plane<ChromaPair>(), bad, weights.plane()),
                  Status::invalid);
}

TEST(BalancedSplit, CutsTheMaskInHalf) {
    ImageMat mask = filled(40, 10, kU8, 0);
    EXPECT_EQ(balancedSplitRow(mask.plane()), 20) << "nothing to split: the middle";
    paint(mask, {0, 4, 10, 8}, 255);
    // Rows 4 to 7 are set over the full width, so a cut at row 6 leaves 20 pixels on either side.
    EXPECT_EQ(balancedSplitRow(mask.plane()), 6);
    // Adds 10 rows of 4, again 40 pixels. A value of 1 has to count as much as 255, or the cut
    // would stay within the upper part.
    paint(mask, {0, 30, 4, 40}, 1);
    EXPECT_EQ(balancedSplitRow(mask.plane()), 20) << "any row between both parts would do";
}

}  // namespace
}  // namespace tov
