/*
 * Checks how depth is stretched to a fixed range and turned into masks that tell what is in focus.
 * Raw depth is normalized into the RefocusObject, a mask is built around a focus value, and
 * resampling delivers it in the wanted size together with the threshold to compare it with. Small
 * hand-made depth maps give exact numbers, the portrait only an inside and an outside point.
 */
#include "engine/refocus/depth_mask.h"

#include "engine/refocus/portrait_fixture.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::filled;
using test::paint;
using test::Portrait;

TEST(NormalizeDepth, StretchesTheRange) {
    ImageMat depth = filled(100, 100, kU8, 50);
    paint(depth, {0, 0, 50, 100}, 100);
    // Each outlier patch has 16 of 10000 pixels. They must not widen the range of 50 to 100, but
    // are clipped to its ends.
    paint(depth, {0, 0, 4, 4}, 5);  // outliers
    paint(depth, {0, 4, 4, 8}, 255);
    depth.row(0)[99] = 75;
    const struct {
        float dofRange;
        int nearest;
    } cases[] = {{0, 112}, {0.5f, 48}};
    for (const auto& c : cases) {
        RefocusObject r;
        r.dofRangeChange = c.dofRange;
        int focus = 0;
        ASSERT_EQ(normalizeDepthRangeForFocus(r, depth, 51, 75, focus), Status::ok);
        EXPECT_EQ(r.depthNorm.row(0)[0], c.nearest);
        EXPECT_EQ(r.depthNorm.row(50)[99], c.nearest);
        // 75 lies halfway between 50 and 100, so it lands halfway in the output: with a gain of
        // 128 / 50, 25 * 2.56 + 112 = 176.
        EXPECT_EQ(r.depthNorm.row(0)[99], (c.nearest + 240) / 2);
        EXPECT_EQ(r.depthNorm.row(50)[10], 240);
        EXPECT_EQ(r.depthNorm.row(5)[0], 240);
        EXPECT_EQ(focus, (c.nearest + 240) / 2);
        EXPECT_FLOAT_EQ(r.depthStretchGain, static_cast<float>(240 - c.nearest) / 50);
        EXPECT_FLOAT_EQ(r.depthToLevelGain, 5 * static_cast<float>(240 - c.nearest) / 50);
        // Focus values of -1 and 255 come back unchanged instead of being stretched or clipped to
        // 240.
        ASSERT_EQ(normalizeDepthRangeForFocus(r, depth, 0, -1, focus), Status::ok);
        EXPECT_EQ(focus, -1);
        ASSERT_EQ(normalizeDepthRangeForFocus(r, depth, 0, 255, focus), Status::ok);
        EXPECT_EQ(focus, 255);
    }
}

TEST(NormalizeDepth, TellsASmallNearThingFromAFlatWall) {
    ImageMat depth = filled(100, 100, kU8, 200);
    // 20 * 17 = 340 pixels are enough to set the near end of the range, unlike the 16 outliers
    // above.
    paint(depth, {40, 40, 60, 57}, 60);  // 3.4 %
    RefocusObject r;
    ASSERT_EQ(normalizeDepthRange(r, depth, 64), Status::ok);
    EXPECT_EQ(r.depthNorm.row(50)[50], 112);
    EXPECT_EQ(r.depthNorm.row(10)[10], 240);
}

TEST(DepthMask, FollowsTheFocusInAnySize) {
    test::Pool pool;
    const Portrait p;
    const struct { int width, height; } sizes[] = {{320, 240}, {640, 480}, {1280, 960}, {501, 377}};
    for (const auto& s : sizes) {
        SCOPED_TRACE(s.width);
        RefocusObject r;
        r.pool = pool;
        ASSERT_EQ(prepareDepthMaskInput(r, p.depth, s.width, s.height), Status::ok);
        EXPECT_FALSE(depthMaskIsEmpty(r));
        ASSERT_EQ(normalizeDepthRange(r, p.depth, 64), Status::ok);
        // The focus is taken from the normalized depth, so normalizing has to come first.
        ASSERT_EQ(buildDepthMask(r, r.depthNorm.row(200)[160], 20), Status::ok);
        test::GuardedPlane<uint8_t> mask(s.width, s.height);
        int threshold = 0;
        ASSERT_EQ(resampleDepthMask(r, pool, mask, threshold), Status::ok);
        // The first point lies on the person and counts as in focus up to and including the
        // threshold; the second lies in the background.
        EXPECT_LE(mask.plane().at(s.width / 2, s.height * 3 / 4), threshold);
        EXPECT_GT(mask.plane().at(s.width / 8, s.height / 4), threshold);
    }
}

TEST(DepthMask, IsEmptyForAFlatScene) {
    RefocusObject r;
    EXPECT_TRUE(depthMaskIsEmpty(r));
    ASSERT_EQ(prepareDepthMaskInput(r, filled(100, 100, kU8, 90), 400, 400), Status::ok);
    EXPECT_TRUE(depthMaskIsEmpty(r));
}

TEST(DepthMask, CountsTwoStepsAsInFocus) {
    RefocusObject r;
    r.blurLevelMin = 1;
    // With the level range fixed, more kernels make each step smaller, and the threshold falls
    // from 6 to 4.
    r.blurLevelMax = 31;
    r.lumaKernelSize = 15;
    EXPECT_EQ(refocusDepthMaskThreshold(r), 6);
    r.lumaKernelSize = 41;
    EXPECT_EQ(refocusDepthMaskThreshold(r), 4);
}

TEST(DepthMaskForNlx, StaysInsideTheMask) {
    RefocusObject r;
    r.bokehCurve = 1;
    r.settings.foregroundBlurScale = 16;
    r.depthNorm = filled(40, 256, kU8, 0);
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 256; ++x) r.depthNorm.row(y)[x] = static_cast<uint8_t>(x);
    // One mask is smaller than the depth map and one larger. Depth is copied column for column
    // without scaling, so column 99 of the small one holds 99 - 60 = 39.
    test::GuardedPlane<uint8_t> large(300, 50), small(100, 20);
    buildDepthMaskForNlx(r, small, 60);
    EXPECT_EQ(small.plane().at(60, 19), 1);
    EXPECT_EQ(small.plane().at(99, 19), 39);
    buildDepthMaskForNlx(r, large, 60);
    EXPECT_EQ(large.plane().at(255, 39), 127);  // the farthest that counts
    // Nearer than the focus, the distance of 60 is scaled down: 60 * 11 / 32 = 20.
    EXPECT_EQ(large.plane().at(0, 39), 60 * 11 / 32);
    // The last column looked at is 254, and 254 - 60 = 194 is the largest distance before 19 is
    // taken off.
    EXPECT_EQ(r.blurLevelMax, 194 - 19);  // every second column is looked at
}

}  // namespace
}  // namespace tov
