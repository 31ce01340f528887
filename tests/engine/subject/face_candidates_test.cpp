/*
 * Checks three helpers that judge whether face rectangles can be relied on. The first compares the
 * map levels inside the faces, the second counts labelled pixels in an area, and the third spreads
 * the largest and smallest values to their surroundings. The tables put cases on both sides of
 * each limit. Rectangles here exclude their right and bottom edges.
 */
#include "engine/subject/face_candidates.h"

#include <gtest/gtest.h>

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

void paint(Plane<uint8_t> plane, const __tag_rect& r, uint8_t value) {
    for (int y = r.top; y < r.bottom; ++y) std::fill(plane.row(y) + r.left, plane.row(y) + r.right, value);
}

TEST(FaceCandidates, AgreeWithinOneMatchingLevel) {
    // 64 levels make 4 of the map each.
    const struct {
        uint8_t other;
        int level;
        bool consistent;
    } cases[] = {{64, 60, true}, {65, 60, false}, {56, 56, true}, {55, 55, false}};
    // The first face lies on 60 and the second on the other value. A difference of 4 still agrees
    // and 5 doesn't, and the level reported is the smaller of the two.
    for (const auto& c : cases) {
        GuardedPlane<uint8_t> map(100, 50);
        map.fill(60);
        paint(map, {50, 0, 100, 50}, c.other);
        paint(map, {60, 10, 70, 30}, 0);  // holes don't count
        // The second face ends at row 400 of a map with 50 rows, so the function has to clip it.
        const Face faces[] = {{{10, 10, 40, 40}, Head::up}, {{60, 10, 90, 400}, Head::up}};
        const FaceDepth depth = faceDepthConsistency(map, faces, 64);
        EXPECT_EQ(depth.level, c.level);
        EXPECT_EQ(depth.consistent, c.consistent) << int{c.other};
    }
    EXPECT_FALSE(faceDepthConsistency(GuardedPlane<uint8_t>(10, 10), {}, 64).consistent);
}

TEST(FaceCandidates, DoubtAreasWithManyLabels) {
    // The area has 200 x 200 = 40000 pixels, so 20 full rows are exactly 10 %, which is already
    // too much for kFaceSolid.
    const __tag_rect area{100, 100, 300, 300};
    const struct {
        __tag_rect labelled;
        uint8_t label;
        bool good;
    } cases[] = {{{100, 100, 300, 119}, kFaceThin, true},  // 9.5 % of the area
                 {{100, 100, 300, 120}, kFaceSolid, false},
                 {{100, 100, 300, 120}, kFarThin, true},
                 {{100, 100, 140, 120}, kFarSolid, true},  // 800 pixels
                 {{100, 100, 141, 120}, kFarSolid, false}};
    for (const auto& c : cases) {
        GuardedPlane<uint8_t> labels(1000, 750);
        labels.fill(0);
        paint(labels, c.labelled, c.label);
        bool good;
        ASSERT_EQ(checkFaceRectLabels(labels, area, 0.1f, good), Status::ok);
        EXPECT_EQ(good, c.good) << "case " << &c - cases;
    }
    // Each thing has 200 pixels. Four make 800, an amount that passed above as one piece, so here
    // it is the number of separate pieces that fails.
    for (const int things : {3, 4}) {
        GuardedPlane<uint8_t> labels(1000, 750);
        labels.fill(0);
        for (int i = 0; i < things; ++i) paint(labels, {100 + 40 * i, 100, 120 + 40 * i, 110}, kFarSolid);
        bool good;
        ASSERT_EQ(checkFaceRectLabels(labels, area, 0.1f, good), Status::ok);
        EXPECT_EQ(good, things == 3);
    }
}

TEST(FaceCandidates, SpreadTheExtremesAround) {
    GuardedPlane<uint8_t> largest(120, 120), smallest(120, 120);
    largest.fill(100);
    smallest.fill(100);
    paint(largest, {58, 58, 62, 62}, 200);
    paint(smallest, {58, 58, 62, 62}, 50);
    ASSERT_EQ(halfResDilateErode7(nullptr, largest, smallest), Status::ok);
    // The patch covers columns 58 to 61. Its values must travel at least 19 columns, to column 80,
    // but not the 28 to column 30.
    for (const int x : {40, 60, 80}) {
        EXPECT_EQ(largest.plane().at(x, 60), 200) << x;
        EXPECT_EQ(smallest.plane().at(x, 60), 50) << x;
    }
    for (const int x : {30, 90}) {
        EXPECT_EQ(largest.plane().at(x, 60), 100) << x;
        EXPECT_EQ(smallest.plane().at(x, 60), 100) << x;
    }
}

}  // namespace
}  // namespace tov
