/*
 * Checks the geometry of faces, masks and images on inputs small enough to work out by hand.
 * Several functions change what they are given, so a case often continues with the mask or image
 * that the previous step left, and its steps cannot be reordered freely. Bounds are inclusive, and
 * fractions are mostly cut off rather than rounded. Random rectangles and points cover what lies
 * beyond the image.
 */
#include "tovalin/toolkit/skin_geometry.h"

#include <gtest/gtest.h>

#include "pictures.h"

namespace tov::test {
namespace {

TEST(SkinGeometry, AnglesFollowTheEyes) {
    // The angle runs from the first eye to the second, against the clock, while y grows downwards.
    // With the second eye 10 to the right and 10 below, the line falls by 45 degrees, which is
    // 315.
    const struct {
        __tag_point left, right;
        int64_t angle;
    } cases[] = {{{10, 20}, {20, 20}, 0},   {{10, 20}, {0, 20}, 180},  {{10, 20}, {10, 10}, 90},
                 {{10, 20}, {10, 30}, 270}, {{10, 20}, {20, 30}, 315}, {{10, 20}, {0, 30}, 225}};
    for (const auto& c : cases) {
        __tag_rect rect{-5, 3, 200, 60};
        // The 7 is a wrong angle from the host, which the one found from the eyes must replace in
        // place.
        int64_t angle = 7;
        __tag_point points[] = {c.left, c.right, {15, 40}, {300, 40}};
        MskdPoints set{points, 4};
        const MskdFaceInfo faces{&rect, &angle, &set, 1};
        ASSERT_EQ(kfvideomskd_FaceinfoAdjust(&faces, 100, 50), 0);
        EXPECT_NEAR(static_cast<double>(angle), static_cast<double>(c.angle), 1)
            << c.right.x << ", " << c.right.y;
        EXPECT_EQ(rect.left, 0);
        // Coordinates end at the last column of the 100, so both the right side at 200 and the
        // point at 300 become 99.
        EXPECT_EQ(rect.right, 99);
        EXPECT_EQ(points[3].x, 99);
    }
}

TEST(SkinGeometry, MasksAreMeasuredAndMoved) {
    const OwnImage mask(nullptr, 20, 12);
    fill(mask, [](int x, int y) { return x >= 4 && x < 9 && y >= 2 && y < 5 ? 255 : 0; });
    int64_t x, y, radius = 0;
    __tag_rect bounds;
    __tag_point centre;
    ASSERT_EQ(kfvideomskd_GetMaskCenter(mask.get(), 255, &x, &y), 0);
    EXPECT_EQ(x, 6);
    EXPECT_EQ(y, 3);
    EXPECT_EQ(kfvideomskd_GetMskArear(mask.get(), 255), 15);
    // Of the 12 edge pixels, the four corners and the middles of the two short sides count 2 and
    // the other six count 1. That makes 18 / 12 = 1.5, cut to 1.
    ASSERT_EQ(kfvideomskd_CalcuCentrRadius(mask.get(), &centre, &radius, 255), 0);
    EXPECT_EQ(radius, 1);  // the 12 pixels at the edge are 18 away, in whole steps
    ASSERT_EQ(kfvideomskd_TranslateMsk(nullptr, mask.get(), 3, -1), 0);
    ASSERT_EQ(kfvideomskd_Get_BoundRect(mask.get(), &bounds), 0);
    EXPECT_EQ(bounds.left, 7);
    EXPECT_EQ(bounds.bottom, 3);
    centre = {9, 2};
    // Doubled about its moved centre, the block's five columns from 7 to 11 become ten, from 5 to
    // 14.
    ASSERT_EQ(kfvideomskd_TranformMsk(nullptr, mask.get(), &centre, 0, 0, 2), 0);
    ASSERT_EQ(kfvideomskd_Get_BoundRect(mask.get(), &bounds), 0);
    EXPECT_EQ(bounds.left, 5);
    EXPECT_EQ(bounds.right, 14);
    ASSERT_EQ(kfvideomskd_TranslateMsk(nullptr, mask.get(), 20, 0), 0);
    ASSERT_EQ(kfvideomskd_Get_BoundRect(mask.get(), &bounds), 0);
    // The whole block has left the mask. An empty mask still succeeds, but its left side, the last
    // column, is greater than its right side, 0.
    EXPECT_EQ(bounds.left, 19);
    EXPECT_EQ(bounds.right, 0);
}

TEST(SkinGeometry, TurnedImagesComeBack) {
    const OwnImage image(nullptr, 41, 30, 8, 3);
    fillColour(image, [](int x, int y) {
        const auto inside = static_cast<uint8_t>(x > 8 && x < 30 && y > 5 && y < 20 ? 40 : 90);
        return Bgr{inside, 1, 2};
    });
    // The images turned and map are passed on from one angle to the next and released only at the
    // end, while back is released in every round.
    MskdMyImg *turned = nullptr, *map = nullptr, *back = nullptr;
    for (const int64_t angle : {0, 30, 137, 300, -20}) {
        ASSERT_EQ(kfvideomskd_RotateImg(nullptr, image.get(), angle, &turned, &map, 5), 0);
        ASSERT_EQ(kfvideomskd_ReRotateImg(nullptr, map, turned, &back), 0);
        int missed = 0, wrong = 0;  // what no turned pixel came from is 255
        // Two pixels at each border are left out. Of the 962 that remain, fewer than 170 may have
        // no source and fewer than 20 may have the wrong colour, as happens along the edge of the
        // inner box.
        for (int y = 2; y < 28; ++y) {
            for (int x = 2; x < 39; ++x) {
                missed += back->rows[y][3 * x] == 255;
                wrong += back->rows[y][3 * x] != 255 && back->rows[y][3 * x] != image->rows[y][3 * x];
            }
        }
        EXPECT_LT(missed, 170) << angle;
        EXPECT_LT(wrong, 20) << angle;
        kfvideomskd_ReleaseImg(nullptr, &back);
    }
    // A right angle moves pixels as they are, there and back.
    ASSERT_EQ(kfvideomskd_RotateImg(nullptr, image.get(), 93, &turned, &map, 5), 0);
    EXPECT_EQ(turned->width, 30);
    // The pixel at 9, 6 is the first corner inside the box. A quarter turn clockwise takes it to
    // row 9 and column 29 - 6 = 23.
    EXPECT_EQ(turned->rows[9][3 * (29 - 6)], 40);
    ASSERT_EQ(kfvideomskd_rotate_unclockwise_90(nullptr, turned, &back), 0);
    for (int y = 0; y < 30; ++y) EXPECT_TRUE(std::equal(back->rows[y], back->rows[y] + 123, image->rows[y]));
    // In place.
    ASSERT_EQ(kfvideomskd_RotateImg(nullptr, back, 90, &back, &map, 5), 0);
    EXPECT_TRUE(std::equal(back->data, back->data + back->size, turned->data));
    ASSERT_EQ(kfvideomskd_RotateImg(nullptr, image.get(), 30, &turned, &map, 5), 0);
    ASSERT_EQ(kfvideomskd_rotate_unclockwise_90(nullptr, back, &back), 0);
    ASSERT_EQ(kfvideomskd_RotateImg(nullptr, back, 30, &back, &map, 5), 0);
    EXPECT_TRUE(std::equal(back->data, back->data + back->size, turned->data));
    for (MskdMyImg** i : {&turned, &map, &back}) kfvideomskd_ReleaseImg(nullptr, i);
}

TEST(SkinGeometry, RectanglesAndDrawingsStayInside) {
    Random random(5);
    for (int i = 0; i < 1000; ++i) {
        OwnPicture image(nullptr);
        fillPicture(image, MSKD_YUYV, random(1, 30), random(1, 30), [](int, int) {
            return Yuv{9, 128, 128};
        });
        __tag_point points[] = {random.point(40), random.point(40)};
        const MskdFaceFeat face{random.rect(20), 0, 2, points};
        ASSERT_EQ(kfvideomskd_DrawFeatures(nullptr, &image, &face, random(-2, 9), random(-2, 9)), 0);
        __tag_rect r;
        ASSERT_EQ(
            kfvideomskd_TransformRect(&face.rect, &r, image.width, image.height, random(-9, 9), 3, 0.7f), 0);
        // The left side must be a real column, whereas the bottom may equal the height.
        EXPECT_TRUE(r.left >= 0 && r.left < image.width && r.bottom >= 0 && r.bottom <= image.height);
    }
}

TEST(SkinGeometry, FaceListsShrinkWithTheirImage) {
    __tag_rect rect{101, 50, 201, 150};
    int64_t angle = 33;
    __tag_point points[] = {{11, 9}};
    MskdPoints set{points, 1};
    const MskdFaceInfo faces{&rect, &angle, &set, 1};
    skin::OwnFaces small(nullptr);
    ASSERT_EQ(kfvideomskd_FaceinfoResize(nullptr, &faces, &small, 2, 4), 0);
    // Columns are divided by 2 and rows by 4, with fractions dropped: 101 becomes 50 and 150
    // becomes 37. The angle stays, and a divisor of 0 is refused.
    EXPECT_EQ(small.rects[0].left, 50);
    EXPECT_EQ(small.rects[0].bottom, 37);
    EXPECT_EQ(small.angles[0], 33);
    EXPECT_EQ(small.points[0].points[0].x, 5);
    EXPECT_EQ(small.points[0].points[0].y, 2);
    skin::OwnFaces none(nullptr);
    EXPECT_EQ(kfvideomskd_FaceinfoResize(nullptr, &faces, &none, 0, 1), MSKD_INVALID);
}

TEST(SkinGeometry, MasksAreCutJoinedAndFramed) {
    const OwnImage a(nullptr, 6, 4), b(nullptr, 6, 4), wide(nullptr, 8, 5);
    const auto ramp = [&] { fill(a, [](int x, int y) { return 10 * x + y; }); };
    ramp();
    // Both masks are views of the images' own pixels, so later fills show in them and the results
    // can be read from the images.
    const MskdMsk maskA = kfvideomskd_TranToMyMask(a.get()), maskB = kfvideomskd_TranToMyMask(b.get());
    __tag_rect r;
    // The value has to match exactly: 32 occurs only at 3, 2, and the 33 below it does not count.
    // Without a match all four sides are 0.
    ASSERT_EQ(kfvideomskd_MskBound(&maskA, 32, &r), 0);
    EXPECT_TRUE(r.left == 3 && r.top == 2 && r.right == 3 && r.bottom == 2);
    ASSERT_EQ(kfvideomskd_MskBound(&maskA, 99, &r), 0);
    EXPECT_TRUE(r.left == 0 && r.top == 0 && r.right == 0 && r.bottom == 0);
    fill(b, [](int, int) { return 25; });
    // The larger value wins and goes into the second mask: 25 against 20 in column 2, 30 against
    // 25 in column 3.
    ASSERT_EQ(kfvideomskd_UnionMask(&maskA, &maskB), 0);
    EXPECT_EQ(b->rows[0][2], 25);
    EXPECT_EQ(b->rows[0][3], 30);

    // Above the threshold, not above it, and both.
    for (const auto& [mode, low, high] : {std::array{0, 9, 255}, {1, 0, 9}, {2, 0, 255}, {3, 9, 9}}) {
        // A 9 in the result means that the pixel was left as it was. Rows 0 and 1 of column 3 hold
        // 30 and 31, just at the threshold and just above it.
        fill(b, [](int, int) { return 9; });
        ASSERT_EQ(kfvideomskd_Thresh_Proces(a.get(), b.get(), 30, mode), 0);
        EXPECT_EQ(b->rows[0][3], low) << mode;
        EXPECT_EQ(b->rows[1][3], high) << mode;
    }
    ASSERT_EQ(kfvideomskd_Thres_Msk(&maskA, 30), 0);
    EXPECT_EQ(a->rows[0][3], 0);
    EXPECT_EQ(a->rows[1][3], 255);
    fill(b, [](int x, int) { return x == 4 ? 255 : 0; });
    // Keeps the pixels of the first mask that the second does not cover, in a new image that the
    // caller releases.
    MskdMyImg* rest = kfvideomskd_MskAbstract(nullptr, a.get(), b.get());
    ASSERT_TRUE(rest);
    EXPECT_EQ(rest->rows[0][4], 0);
    EXPECT_EQ(rest->rows[0][5], 255);
    kfvideomskd_ReleaseImg(nullptr, &rest);

    // The threshold has turned the ramp into 0 and 255, so it is drawn again.
    ramp();
    ASSERT_EQ(kfvideomskd_MakeSameSize(wide.get(), a.get(), 77), 0);
    EXPECT_EQ(wide->rows[3][5], 53);
    EXPECT_EQ(wide->rows[3][6], 77);
    EXPECT_EQ(wide->rows[4][0], 77);

    int64_t scale = 0;
    __tag_point centre;
    fill(a, [](int x, int y) { return y == 2 && x < 5 ? 255 : 0; });
    ASSERT_EQ(kfvideomskd_CalcuCentrScale(a.get(), &centre, &scale, 255), 0);
    EXPECT_TRUE(centre.x == 2 && centre.y == 2);
    EXPECT_EQ(scale, 1);  // the root of (4 + 1 + 0 + 1 + 4) / 5
    ASSERT_EQ(kfvideomskd_CalcuCentrScale(a.get(), &centre, &scale, 9), 0);
    // When no pixel has the value, the call still succeeds and a centre of -1 says so.
    EXPECT_EQ(centre.x, -1);
}

}  // namespace
}  // namespace tov::test
