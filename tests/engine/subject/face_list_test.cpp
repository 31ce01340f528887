/*
 * Checks how the caller's rectangles of faces, extra regions and bodies become the list in the
 * context, and how that list turns with the image. Lists holds the input as vectors, and its
 * prepare() passes them on as raw arrays. Tests then read context.faces, or call rotateFaceList,
 * which turns the prepared lists in place and so needs prepare() first. The last test checks the
 * growing of rectangles, which needs no context.
 */
#include "engine/subject/face_list.h"

#include <gtest/gtest.h>

#include <vector>

// Stands outside the namespace, beside the global type, so that argument-dependent lookup finds it
// from the tests within tov.
bool operator==(const __tag_rect& a, const __tag_rect& b) {
    return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}

namespace tov {
namespace {

struct Lists {
    std::vector<__tag_rect> faces, extras, bodies;
    std::vector<int32_t> orient;

    // Builds the input anew on each call, so a test may change the vectors and prepare again. The
    // pointers in info reach into the vectors and the local values, so they hold only until the
    // call returns.
    Status prepare(TovZvkContext& context, float scale = 1) {
        // Adds direction 1, which becomes Head::up, for faces without one, and keeps the
        // directions that a test gave.
        orient.resize(faces.size(), 1);
        // Extras and bodies share these zeros, so neither list may have more than 16 entries.
        const std::vector<int32_t> values(16);
        DisparityInputInfo info{};
        info.faces = {faces.data(), orient.data(), static_cast<int32_t>(faces.size()), 0};
        info.extras = {extras.data(), values.data(), static_cast<int32_t>(extras.size()), 0};
        info.bodies = {bodies.data(), values.data(), static_cast<int32_t>(bodies.size()), 0};
        const __tag_PXFR_OFFSCREEN image{TOV_NV21, 4000, 3000, {}, {}};
        return prepareFaceList(context, &image, info, scale);
    }
};

TEST(FaceList, KeepsSixteenLargestFirst) {
    Lists lists;
    for (int i = 1; i <= 20; ++i) lists.faces.push_back({0, 0, 10 * i, 10});
    TovZvkContext context;
    ASSERT_EQ(lists.prepare(context, 0.5f), Status::ok);
    EXPECT_EQ(context.faces.faceCount, 16);
    // The first 16 entries are taken before sorting: the widest of them is 160, or 80 at half
    // scale. The faces 170 to 200 wide come later in the input and are dropped.
    EXPECT_EQ(context.faces.face[0].rect.right, 80);
    EXPECT_EQ(context.faces.face[15].rect.right, 5);
    EXPECT_EQ(prepareFaceList(context, nullptr, {}, 1), Status::invalid);
    // A failed call leaves an empty list, not the faces of the call before.
    EXPECT_EQ(context.faces.faceCount, 0);
}

TEST(FaceList, PairsFacesWithBodies) {
    const __tag_rect face{100, 100, 200, 200};
    // A body must cover more than 80 % of the face. Where several hold all of it, the middles are
    // compared across the body: 155 is nearer to the face's 150 than 250 is, although the second
    // body's middle lies much lower. Direction 0 doesn't say which way is across, so no body is
    // chosen.
    const struct {
        std::vector<__tag_rect> bodies;
        int body;
        int32_t direction = 1;
    } cases[] = {
        {{{119, 100, 300, 600}}, 0},                       // 81 of 100 columns
        {{{120, 100, 300, 600}}, -1},                      // 80
        {{{0, 0, 500, 500}, {50, 50, 260, 900}}, 1},       // inside both: the nearer middle
        {{{0, 0, 500, 500}, {50, 50, 260, 900}}, -1, 0},   // but across or along the body?
        {{{150, 100, 300, 600}, {105, 90, 300, 600}}, 1},  // the better cover
    };
    for (const auto& c : cases) {
        Lists lists{{face}, {}, c.bodies, {c.direction}};
        TovZvkContext context;
        ASSERT_EQ(lists.prepare(context), Status::ok);
        EXPECT_EQ(context.faces.faceBodyIndex[0], c.body);
        if (c.body >= 0) {
            EXPECT_EQ(context.faces.bodyFaceIndex[c.body], 0);
        }
        // Entries past the last face hold -2, while -1 marks a face without a body.
        EXPECT_EQ(context.faces.faceBodyIndex[1], -2);
    }
}

TEST(FaceList, GivesEachBodyToOneFace) {
    // The first body is nearest to both faces, and taken when the smaller one chooses among those around it.
    Lists lists{{{0, 0, 300, 300}, {100, 100, 200, 200}},
                {},
                {{0, 0, 310, 310}, {50, 50, 900, 900}, {60, 60, 300, 900}},
                {}};
    TovZvkContext context;
    ASSERT_EQ(lists.prepare(context), Status::ok);
    // The larger face chooses first, and only body 0 holds all of it. The smaller one lies inside
    // all three: body 0 is taken, and the middle of body 2, at 180, is nearer to 150 than that of
    // body 1, at 475.
    EXPECT_EQ(context.faces.faceBodyIndex[0], 0);
    EXPECT_EQ(context.faces.faceBodyIndex[1], 2);
}

TEST(FaceList, DropsExtraRegionsThatAreFaces) {
    Lists lists{{{100, 100, 200, 200}},
                {{150, 100, 250, 200}, {149, 100, 249, 200}, {120, 120, 140, 140}, {500, 500, 600, 600}},
                {},
                {}};
    TovZvkContext context;
    ASSERT_EQ(lists.prepare(context), Status::ok);
    // The second extra has 51 of its 100 columns on the face and is dropped, as is the third,
    // which lies inside it.
    ASSERT_EQ(context.faces.extraCount, 2);  // half covered stays
    EXPECT_EQ(context.faces.extraRect[0].left, 150);
    lists.faces.clear();
    ASSERT_EQ(lists.prepare(context), Status::ok);
    // Without faces no extra region is kept, not even the one far from everything.
    EXPECT_EQ(context.faces.extraCount, 0);
}

TEST(FaceList, TakesRectanglesFromAnywhere) {
    // The widths of these don't fit into 32 bits, so plain int arithmetic on them would overflow.
    constexpr __tag_rect all{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX},
        inverted{INT32_MAX, 5, INT32_MIN, 1};
    Lists lists{{all, inverted}, {all, inverted}, {inverted, all}, {}};
    TovZvkContext context;
    context.workWidth = 400;
    context.workHeight = 300;
    ASSERT_EQ(lists.prepare(context, 0.1f), Status::ok);
    for (const int degree : {0, 90, 180, 270}) {
        rotateFaceList(context, degree);
        const __tag_rect& r = context.faces.face[0].rect;
        EXPECT_TRUE(r.left < 0 && r.top < 0 && r.right > 400 && r.bottom > 400);
    }
}

TEST(FaceList, TurnsWithTheImageAndBack) {
    const __tag_rect face{10, 20, 30, 40};
    const struct {
        // In an image of 100 x 60, 90 degrees gives left = 60 - 40 = 20 and top = 10, while 270
        // degrees gives left = 20 and top = 100 - 30 = 70.
        int degree;
        __tag_rect rect;
        Head head;
    } cases[] = {{0, face, Head::up},
                 {90, {20, 10, 40, 30}, Head::right},
                 {180, {70, 20, 90, 40}, Head::down},
                 {270, {20, 70, 40, 90}, Head::left}};
    for (const auto& c : cases) {
        TovZvkContext context;
        context.workWidth = 100;
        context.workHeight = 60;
        Lists lists{{face}, {}, {}, {}};
        ASSERT_EQ(lists.prepare(context), Status::ok);
        const SubjectLists turned = rotateFaceList(context, c.degree);
        ASSERT_EQ(turned.faces.size(), 1);
        EXPECT_EQ(turned.extras.rects, nullptr);
        EXPECT_TRUE(turned.faces[0].rect == c.rect) << c.degree;
        EXPECT_EQ(turned.faces[0].head, c.head) << c.degree;
        // Turning back takes the size of the turned image, so the sides are swapped for 90 and 270
        // degrees.
        const MatSize map = c.degree % 180 ? MatSize{60, 100} : MatSize{100, 60};
        zvkRotateFaceListBack(context.faces, map, c.degree);
        EXPECT_TRUE(context.faces.face[0].rect == face) << c.degree;
        EXPECT_EQ(context.faces.face[0].head, Head::up) << c.degree;
    }
}

TEST(FaceList, TurnsFacesWithoutADirection) {
    TovZvkContext context;
    Lists lists{{{10, 20, 30, 40}}, {}, {}, {77}};
    ASSERT_EQ(lists.prepare(context), Status::ok);
    // A direction that isn't known, such as 77, stays unknown and isn't turned into a definite
    // one.
    EXPECT_EQ(rotateFaceList(context, 270).faces[0].head, Head::unknown);
}

TEST(FaceList, GrowsFacesByTheirOwnDirections) {
    __tag_rect inner, outer;
    expandFaceRect({{200, 200, 300, 300}, Head::left}, {0.125f, 0.25f, 0.5f, 0.75f}, 10, {1000, 1000}, inner,
                   outer);
    // The factors go to the left, right, top and bottom of an upright face. With the head to the
    // left, its top is on the left, which grows by 0.5 x 100 = 50, and the bottom edge gets 0.125,
    // or 12 whole pixels. The outer rectangle adds 10 on each side. The extra parentheses keep the
    // commas in braces from splitting the macro's argument.
    EXPECT_TRUE((inner == __tag_rect{150, 175, 375, 312}));
    EXPECT_TRUE((outer == __tag_rect{140, 165, 385, 322}));
    EXPECT_TRUE((expandRectByFactor({20, 30, 30, 50}, {90, 90}, 0.5f) == __tag_rect{15, 20, 35, 60}));
    // Each side would grow by 23, to -19 and 73. The result is clipped to 0 and to the last pixel,
    // 59 or 69.
    EXPECT_TRUE((expandRectByFactor({4, 4, 50, 50}, {60, 70}, 0.5f) == __tag_rect{0, 0, 59, 69}));
}

}  // namespace
}  // namespace tov
