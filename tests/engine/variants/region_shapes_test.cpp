/*
 * Checks four helpers on small planes with hand-made shapes: trimming cross arms by value,
 * shrinking masks, labelling by step size and finding the valid span of each row. Each test paints
 * its input so that a limit is met exactly or a special case occurs, then compares with results
 * worked out by hand.
 */
#include "engine/variants/region_shapes.h"

#include <cstdlib>

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(RegionShapes, ArmsEndWhereValuesAreAlike) {
    GuardedPlane<uint8_t> values(9, 9), left(9, 9), right(9, 9), up(9, 9), down(9, 9);
    const CrossArms arms{left, right, up, down};
    values.fill(50);
    for (GuardedPlane<uint8_t>* arm : {&left, &right, &up, &down}) arm->fill(0);
    for (const Plane<uint8_t>& arm : {arms.left, arms.right, arms.up, arms.down}) arm.at(4, 4) = 4;
    const Plane<uint8_t> v = values;
    // Columns 0 and 1 differ from the centre by 40, more than the limit of 5, so the arm shrinks
    // from 4 to 2.
    v.at(0, 4) = v.at(1, 4) = 90;                 // left: two too different
    v.at(8, 4) = 90, v.at(7, 4) = 0;              // right: meets a 0
    for (int y = 0; y < 4; ++y) v.at(4, y) = 90;  // up: nothing alike
    // The difference is 5, the limit itself, and still counts as alike.
    v.at(4, 8) = 55;                              // down: near enough
    armTrimByValue(arms, values, 5);
    EXPECT_EQ(arms.left.at(4, 4), 2);
    EXPECT_EQ(arms.right.at(4, 4), 4);
    EXPECT_EQ(arms.up.at(4, 4), 4);
    EXPECT_EQ(arms.down.at(4, 4), 4);
}

TEST(RegionShapes, MasksLoseTheirMargin) {
    for (const int margin : {0, 2}) {
        GuardedPlane<uint8_t> mask(21, 15);
        for (int y = 0; y < 15; ++y) {
            for (int x = 0; x < 21; ++x)
                mask.plane().at(x, y) = x >= 3 && x < 19 && y >= 2 && y < 14 ? 255 : 0;
        }
        trimMaskEdges(mask, margin);
        for (int y = 0; y < 15; ++y) {
            for (int x = 0; x < 21; ++x) {
                // One pixel more than the margin goes on each side: columns 3 to 18 become 4 to 17
                // with margin 0, and 6 to 15 with margin 2.
                const bool left = x > 3 + margin && x < 18 - margin && y > 2 + margin && y < 13 - margin;
                ASSERT_EQ(mask.plane().at(x, y), left ? 255 : 0) << x << ", " << y;
            }
        }
    }
    GuardedPlane<uint8_t> thin(1, 1);
    trimMaskEdges(thin, 30);
    EXPECT_EQ(thin.plane().at(0, 0), 0);
}

// Neighbours have one label exactly when a chain of small steps joins them; labels appear in order.
TEST(RegionShapes, SurfacesGetOneLabelEach) {
    GuardedPlane<uint8_t> map(31, 23);
    GuardedPlane<uint32_t> labels(31, 23, 2);
    for (int y = 0; y < 23; ++y) {
        // Steps of 3 equal the limit and join, although the left part runs from 0 to 27. Between
        // the parts the step is at least 34.
        for (int x = 0; x < 31; ++x)
            map.plane().at(x, y) = static_cast<uint8_t>(x < 10 ? 3 * x : x < 20 ? 100 : 3 * y);
    }
    labels.fill(0);
    // A label that is already set must survive and is not counted.
    labels.plane().at(15, 0) = 77;
    uint32_t count = 0;
    ASSERT_EQ(regionLabelByStep(map, 3, labels, count), Status::ok);
    EXPECT_EQ(count, 3u);
    for (int y = 0; y < 23; ++y) {
        for (int x = 0; x < 31; ++x) {
            const uint32_t expected = x == 15 && y == 0 ? 77 : x < 10 ? 1 : x < 20 ? 2 : 3;
            ASSERT_EQ(labels.plane().at(x, y), expected) << x << ", " << y;
        }
    }
}

TEST(RegionShapes, SpansCountFromTheFirstToTheLastValidPixel) {
    uint8_t mask[] = {0, 255, 255, 0, 255, 0, 0, 0, 0, 0, 255, 255, 0, 0, 0};
    RowSpan spans[3];
    rowValidSpans(nullptr, {mask, 5, 3, 5}, spans);
    // The end is exclusive, the gap at column 3 of the first row is included, and a row without
    // valid pixels gives -1 twice.
    const int expected[3][2] = {{1, 5}, {-1, -1}, {0, 2}};
    for (int y = 0; y < 3; ++y) {
        EXPECT_EQ(spans[y].x_begin, expected[y][0]);
        EXPECT_EQ(spans[y].x_end, expected[y][1]);
    }
}

}  // namespace
}  // namespace tov
