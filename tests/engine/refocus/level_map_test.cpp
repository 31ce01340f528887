/*
 * Builds blur level maps with the three methods and checks levels, highlights and failures. Most
 * tests prepare a portrait, pass the normalised depth at a chosen point as the focus, and read the
 * map and its limits from the RefocusObject. Others call buildBlurLevelMap() on flat hand-made
 * depths, where the expected levels can be worked out, or maskAreaExtent() on a plain mask. An
 * object may be built again with another focus or switch without being prepared anew, and several
 * tests rely on that.
 */
#include "engine/refocus/level_map.h"

#include <utility>
#include <vector>

#include "engine/refocus/portrait_fixture.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::filled;
using test::paint;
using test::Portrait;

using Stage = Status (*)(RefocusObject&, uint8_t);
// Pairs the value for settings.refocusMethod with the function called for it, as both have to
// agree.
struct Method {
    int number;
    Stage build;
};
constexpr Method kMethods[] = {{0, buildBlurMapDefault}, {1, buildBlurMapDS}, {2, buildBlurMapTP}};

// Copies one byte per pixel from a single run of memory, so it suits only one-channel maps without
// gaps between rows.
std::vector<uint8_t> pixels(const ImageMat& m) { return {m.data, m.data + m.total()}; }

TEST(LevelMap, KeepsTheFocusSharpAndBlursTheRest) {
    test::Pool pool;
    for (const Method& m : kMethods) {
        for (const int scale : {2, 3, 4}) {  // maps of equal size, of any, and of twice the size
            for (const bool bigBokeh : {false, true}) {
                SCOPED_TRACE(testing::Message() << "method " << m.number << ", scale " << scale << ", "
                                                << (bigBokeh ? "big" : "normal"));
                Portrait p(scale);
                RefocusObject r;
                r.pool = pool;
                r.settings.refocusMethod = m.number;
                r.settings.bigBokeh = bigBokeh;
                ASSERT_EQ(p.prepare(r), Status::ok);
                const int width = r.blurLevelMap.cols, height = r.blurLevelMap.rows;
                // Both read the map when called, so they see the second build too. Places are
                // fractions of the size, as the map's size varies with scale and bokeh. The int
                // makes a failure print a number instead of a character.
                const auto person = [&] { return int{r.blurLevelMap.row(height * 3 / 4)[width / 2]}; };
                const auto wall = [&] { return int{r.blurLevelMap.row(height / 4)[width / 8]}; };

                // The depth map keeps its size in every case, so fixed coordinates find the person
                // here and the wall further down.
                ASSERT_EQ(m.build(r, r.depthNorm.row(200)[160]), Status::ok);
                EXPECT_LE(person(), r.blurLevelMin);
                // One level of tolerance, as the wall needn't reach the maximum exactly.
                EXPECT_GE(wall(), r.blurLevelMax - 1);
                EXPECT_GT(r.blurLevelMax, 100);

                ASSERT_EQ(m.build(r, r.depthNorm.row(20)[20]), Status::ok);
                EXPECT_LE(wall(), r.blurLevelMin);
                EXPECT_GT(person(), r.blurLevelMin);
                // With the focus on the wall the person is foreground, whose blur is limited in
                // tenths of the maximum: a scale of 5 would allow half of it.
                EXPECT_LE(person(), r.blurLevelMax * r.settings.maxForegroundBlurScale / 10);
            }
        }
    }
}

TEST(LevelMap, PutsTheOutlineWhereThePictureHasIt) {
    // The depth map shows the person too narrow: by four of the working picture's pixels.
    Portrait p;
    const int left = Portrait::kBody.left;
    // Gives the body's two leftmost depth columns to the wall. The working picture is twice as
    // large, which makes that four pixels.
    paint(p.depth, {left, Portrait::kBody.top, left + 2, Portrait::kHeight}, Portrait::kWall);
    RefocusObject r;
    ASSERT_EQ(p.prepare(r), Status::ok);
    ASSERT_EQ(buildBlurMapTP(r, r.depthNorm.row(200)[160]), Status::ok);
    const uint8_t* const row = r.blurLevelMap.row(400);
    // Column 2 * left + 1 belongs to the wall by depth but to the person by the picture, and the
    // picture has to win. Two pixels outside the true outline the blur must already be strong.
    EXPECT_LE(row[2 * left + 1], r.blurLevelMin);
    EXPECT_GT(row[2 * left - 2], r.blurLevelMax / 2);
}

TEST(LevelMap, DoesNotDependOnThePool) {
    test::Pool pool;
    for (const Method& m : kMethods) {
        std::vector<uint8_t> maps[2];
        for (const bool parallel : {false, true}) {
            Portrait p;
            RefocusObject r;
            // The cast gives both branches a common type, as a bare nullptr wouldn't convert the
            // pool object to a pointer.
            r.pool = parallel ? pool : static_cast<QcvParallelPool*>(nullptr);
            r.settings.refocusMethod = m.number;
            r.faces = {&p.face, 1};
            ASSERT_EQ(p.prepare(r), Status::ok);
            ASSERT_EQ(m.build(r, r.depthNorm.row(200)[160]), Status::ok);
            maps[parallel] = pixels(r.blurLevelMap);
        }
        // Equal to the byte, so splitting the work into parts may not change even a rounding.
        EXPECT_EQ(maps[0], maps[1]) << "method " << m.number;
    }
}

TEST(LevelMap, BalancesForegroundAndBackground) {
    // Depths from 20 below to 100 above the focus, and so on; the levels reached with a straight curve, also
    // halfway before the focus, and up to which all is sharp.
    const struct {
        int low, high, focus, near, far, halfway, sharp;
        float levelsPerDisparity = 0;
    } cases[] = {
        {100, 220, 120, 20, 100, 10, 25},      // as they are
        {20, 140, 120, 34, 20, 17, 8},         // 100 before the focus count as 34
        {20, 160, 120, 40, 40, 18, 10},        // and as 40 if the background is blurred as much
        {120, 120, 120, 1, 1, 1, 1},           // a flat scene
        {100, 220, 120, 20, 100, 10, 30, 60},  // half a disparity must not show
    };
    for (const auto& c : cases) {
        RefocusObject r;
        r.lumaKernelSize = 15;
        r.bokehCurve = 1;
        r.dofRangeChange = 0;
        r.depthToLevelGain = c.levelsPerDisparity;
        r.settings.foregroundBlurScale = 16;
        r.settings.maxForegroundBlurScale = 10;
        r.depthNorm = filled(64, 64, kU8, c.low);
        // Three flat areas: the left half is the farthest, the upper right quarter lies halfway
        // between the nearest depth and the focus, and the lower right quarter is the nearest.
        paint(r.depthNorm, {0, 0, 32, 64}, static_cast<uint8_t>(c.high));
        paint(r.depthNorm, {32, 0, 64, 32}, static_cast<uint8_t>((c.low + c.focus) / 2));
        r.blurLevelMap = filled(64, 64, kU8, 0);
        r.depthEdgeMap = filled(64, 64, kU8, 0);
        ImageMat weights = filled(64, 64, kU8, 0), sharpness = filled(64, 64, kU8, 0);
        // Called without a source picture; the last two planes are filled by the call and have the
        // map's size.
        ASSERT_EQ(buildBlurLevelMap(r, static_cast<uint8_t>(c.focus), weights.plane(), sharpness.plane()),
                  Status::ok);
        EXPECT_EQ(r.blurLevelNear, c.near) << c.low;
        EXPECT_EQ(r.blurLevelFar, c.far) << c.low;
        EXPECT_EQ(r.blurLevelMax, std::max(c.near, c.far));
        EXPECT_EQ(r.blurLevelMin, c.sharp);
        // Row 12, column 52 is in the middle of the halfway patch, clear of its borders.
        EXPECT_EQ(r.blurLevelMap.row(12)[52], c.halfway) << c.low;
        EXPECT_FALSE(r.subjectRefined);  // no picture, no refinement
    }
}

TEST(LevelMap, WidensWhatIsSharpByAPixel) {
    RefocusObject r;
    r.lumaKernelSize = 15;
    r.depthNorm = filled(64, 64, kU8, 200);
    paint(r.depthNorm, {0, 0, 32, 64}, 120);
    r.blurLevelMap = filled(64, 64, kU8, 0);
    r.depthEdgeMap = filled(64, 64, kU8, 0);
    ImageMat weights = filled(64, 64, kU8, 0), sharpness = filled(64, 64, kU8, 0);
    ASSERT_EQ(buildBlurLevelMap(r, 120, weights.plane(), sharpness.plane()), Status::ok);
    // Columns 0 to 31 are in focus, so 32 is the first one that isn't by its depth. It still has
    // to be rather sharp, while the next one drops clearly.
    EXPECT_EQ(sharpness.row(32)[32], 126);
    EXPECT_LT(sharpness.row(32)[33], 60);
}

TEST(LevelMap, FindsHighlightsBehindTheFocusOnly) {
    for (const Method& m : kMethods) {
        Portrait p;
        RefocusObject r;
        r.settings.refocusMethod = m.number;
        r.settings.removeBokehStairArtifact = false;
        // Limits for area and number of lights; six lights of 10 by 10 pixels make 600 and 6 and
        // pass both.
        r.vyrBokehAreaParam = 350;
        r.vyrBokehCountParam = 4;
        ASSERT_EQ(p.prepare(r), Status::ok);
        for (int i = 0; i < 6; ++i) {  // six lights on the wall and one on the person
            paint(r.shineMap, {40 + 80 * i, 40, 50 + 80 * i, 50}, 250);
        }
        // This one lies on the focused person and must not count, or the area would be 700 and the
        // number 7.
        paint(r.shineMap, {300, 400, 310, 410}, 250);
        ASSERT_EQ(m.build(r, r.depthNorm.row(200)[160]), Status::ok);
        EXPECT_EQ(r.vyrBokehState, 1);
        EXPECT_EQ(r.vyrBokehAreaValue, 600);
        EXPECT_EQ(r.vyrBokehCountValue, 6);
        const auto weight = [&](int x, int y) { return r.gatherWeights.row<int16_t>(y)[x]; };
        EXPECT_LE(weight(305, 405), 20);  // sharp
        EXPECT_GT(weight(20, 20), 100);   // blurred
        // Method 0 gathers lights with a high weight and mixes in another kernel there. The other
        // two nearly take them out of the gathering and keep a gain for each pixel instead, which
        // stays at 1 for the light in focus.
        if (m.number == 0) {
            EXPECT_GT(weight(45, 45), 1000);
            EXPECT_NE(r.kernelMixMap.row(45)[45], 0);
            EXPECT_EQ(r.kernelMixMap.row(300)[600], 0);
        } else {
            EXPECT_LT(weight(45, 45), 10);
            EXPECT_GT(r.lightGains.row(45)[45], 50);
            EXPECT_EQ(r.lightGains.row(405)[305], 1);
        }

        // The same lights now lie in the focus plane, so the state found by the build before has
        // to be reset.
        ASSERT_EQ(m.build(r, r.depthNorm.row(20)[20]), Status::ok);
        EXPECT_EQ(r.vyrBokehState, 0);
    }
}

TEST(LevelMap, FollowsASwitchThatChangesBetweenRenderings) {
    for (const Method& m : kMethods) {
        Portrait p;
        RefocusObject r;
        r.settings.refocusMethod = m.number;
        r.settings.removeLargeShineArea = 1;
        ASSERT_EQ(p.prepare(r), Status::ok);
        const uint8_t focus = r.depthNorm.row(200)[160];
        ASSERT_EQ(m.build(r, focus), Status::ok);
        const std::vector<uint8_t> first = pixels(r.blurLevelMap);
        // Only the switch changes, without a new prepare(), so the second build starts from
        // whatever the first one left in the object. The levels themselves must come out the same.
        r.settings.removeLargeShineArea = 0;
        ASSERT_EQ(m.build(r, focus), Status::ok);
        EXPECT_EQ(pixels(r.blurLevelMap), first);
    }
}

TEST(LevelMap, ReportsMissingMemory) {
    for (const Method& m : kMethods) {
        Portrait p;
        ImageMat silhouette = p.depth;
        RefocusObject r;
        r.settings.refocusMethod = m.number;
        r.faces = {&p.face, 1};
        ASSERT_EQ(p.prepare(r), Status::ok);
        const uint8_t focus = r.depthNorm.row(200)[160];
        int failures = 0;
        // Lets the first allocation fail, then the second, and so on, until a build needs fewer
        // than n and the failure doesn't happen.
        for (int n = 1;; ++n) {
            // The object is reused, so this map has to be dropped for each round to allocate it
            // again.
            matRelease(r.gatherWeights);
            test::FailAllocation fail(n);
            const Status status = m.build(r, focus);
            if (!fail.happened()) break;
            failures += status == Status::noMemory;
            // A build may get by without some of its memory and still succeed, but no other status
            // is allowed.
            ASSERT_TRUE(status == Status::noMemory || status == Status::ok) << n;
        }
        // Makes sure that failures are really passed on, as a build that reported ok each time
        // would get through the loop.
        EXPECT_GT(failures, 20);
    }
}

TEST(MaskAreaExtent, CountsPixelsAndRegions) {
    int count = 0, regions = 0;
    bool exceeds;
    ImageMat mask = filled(100, 100, kU8, 0);
    // An empty mask has 0 pixels, and 0 isn't above the limit of 0, even though 0 regions are more
    // than -1.
    EXPECT_EQ(maskAreaExtent(mask.plane(), 0, -1, count, regions, exceeds), Status::ok);
    EXPECT_FALSE(exceeds);
    EXPECT_EQ(count, 0);
    // A grid of 20 by 20 single pixels at even coordinates, none touching another: i = 21 lands at
    // row 2, column 2.
    for (int i = 0; i < 400; ++i) mask.row(i / 20 * 2)[i % 20 * 2] = 255;
    EXPECT_EQ(maskAreaExtent(mask.plane(), 350, 0, count, regions, exceeds), Status::ok);
    // Both limits have to be passed: 400 pixels are more than 350, but single pixels make no
    // region.
    EXPECT_FALSE(exceeds);
    EXPECT_EQ(count, 400);
    EXPECT_EQ(regions, 0);
    // A run of 10 pixels and one of 9 bring the count to 419. Only the longer one counts as a
    // region.
    paint(mask, {50, 50, 60, 51}, 255);
    paint(mask, {50, 60, 59, 61}, 255);
    EXPECT_EQ(maskAreaExtent(mask.plane(), 350, 0, count, regions, exceeds), Status::ok);
    EXPECT_TRUE(exceeds);
    EXPECT_EQ(count, 419);
    EXPECT_EQ(regions, 1);
    // The mask is changed by the call: pixels of a counted region are rewritten to 128.
    EXPECT_EQ(mask.row(50)[55], 128);
}

}  // namespace
}  // namespace tov
