/*
 * Runs three kinds of map pass on small painted planes and compares single pixels with levels
 * worked out by hand. The shared input has 50 in its top 30 rows and 200 below, so rows 10 and 40
 * stand for the two levels. The fades and the fill change their plane in place, which is why a
 * second setting starts from a new one.
 */
#include "engine/variants/map_passes.h"

#include <gtest/gtest.h>

#include "face_planes.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::paint;

/// Levels 50 and 200.
ImageMat wall() {
    ImageMat m;
    matCreate(m, 60, 100, kU8);
    matSetTo(m, {{200}});
    paint(m, {0, 0, 100, 30}, 50);
    return m;
}

TEST(MapPasses, FadeOneHalf) {
    // (455 - 50) / 2 - (455 - 200) / 2 = 75 levels: the fall is 2 * 150 / 75 = 4.
    const Fade fade{.a = 128, .b = 200, .floor = 40, .gain = 2};
    ImageMat right = wall(), left = wall();
    fadeRightHalf(right.plane(), fade);
    fadeLeftHalf(left.plane(), fade);
    for (int x = 0; x < 50; ++x) {
        EXPECT_EQ(right.row(40)[x], 200);
        EXPECT_EQ(left.row(40)[99 - x], 200);
    }
    // The fall of 4 is spread over the 50 columns of a half and rounded: 6 columns out it is 4 * 6
    // / 50 = 0.48, still 200, and at 7 it is 0.56, so 199.
    const struct { int fromMiddle, level; } cases[] = {{0, 200}, {6, 200}, {7, 199}, {25, 198}, {49, 196}};
    for (const auto& c : cases) {
        EXPECT_EQ(right.row(40)[50 + c.fromMiddle], c.level) << c.fromMiddle;
        // Column 50 belongs to the right half, so the left one is first read at column 49.
        EXPECT_EQ(left.row(40)[50 - std::max(c.fromMiddle, 1)], c.level) << c.fromMiddle;
    }

    ImageMat steep = wall(), flat = wall();
    // This gain makes the full fall 400, so both levels end at the floor.
    fadeRightHalf(steep.plane(), {.a = 128, .b = 200, .floor = 40, .gain = 200});
    EXPECT_EQ(steep.row(40)[99], 40);
    EXPECT_EQ(steep.row(10)[99], 40);
    fadeRightHalf(flat.plane(), {.a = 0, .b = 200, .floor = 40, .gain = 2});
    EXPECT_EQ(flat.row(40)[99], 200);
}

TEST(MapPasses, FillSmallNearPatches) {
    const auto fill = [](ImageMat& m) { return fillSmallNearHoles(nullptr, m.plane(), 200, 50); };
    ImageMat m = wall();
    matSetTo(m, {{180}});
    paint(m, {5, 5, 12, 12}, 50);
    paint(m, {30, 5, 12, 13}, 50);
    paint(m, {60, 5, 4, 4}, 0);
    paint(m, {80, 5, 4, 4}, 151);
    ASSERT_EQ(fill(m), Status::ok);
    EXPECT_EQ(m.row(10)[10], 180) << "144 pixels";
    EXPECT_EQ(m.row(10)[35], 50) << "156 pixels";
    EXPECT_EQ(m.row(6)[61], 180);
    EXPECT_EQ(m.row(6)[81], 151) << "far already";

    // The fill works in place, so each attempt needs a new map, built before fromHere() to keep
    // its own allocations apart.
    test::failEachAllocation([&](auto fromHere) {
        ImageMat again = wall();
        fromHere();
        return fill(again);
    });
}

TEST(MapPasses, FindTheNearestRectangle) {
    const ImageMat m = wall();
    // The first rectangle has 10 rows of 50 and 15 of 200, so its mode is 200, where a mean would
    // give 140. The second lies wholly in the 50s.
    __tag_rect rects[] = {{10, 20, 20, 45}, {50, 10, 60, 29}};
    EXPECT_EQ(minModeLevelInRects(m.plane(), {rects, nullptr, 0}), 255);
    EXPECT_EQ(minModeLevelInRects(m.plane(), {rects, nullptr, 1}), 200);
    EXPECT_EQ(minModeLevelInRects(m.plane(), {rects, nullptr, 2}), 50);
}

}  // namespace
}  // namespace tov
