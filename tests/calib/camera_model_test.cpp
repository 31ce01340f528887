/*
 * Checks the geometry behind a calibrated camera pair: how records and distortion tables follow a
 * crop, how a distorted pixel leads back to its ray, and how the turn between the cameras moves
 * distant points. Expected values come from small sums written out in the tests or from going
 * forth and back. Some functions work in place or change the record they are given, so the order
 * of calls within a test matters.
 */
#include "calib/camera_model.h"

#include <gtest/gtest.h>

#include <cmath>

#include "calib/rotation.h"

namespace tov {
namespace {

TEST(ParamTransform, FollowsTheCropOfEachCamera) {
    _tagRecCalibParam record{};
    // The ninth and tenth number of each camera hold two things: a hundred times the image size,
    // and a coefficient as the fraction. 400000.25 is a width of 4000 and a coefficient of 0.25.
    const float cameras[] = {3000, 3010, 2010, 1490, 0, 0, 0, 0, 400000.25f, 300000.5f,
                             2500, 2510, 1630, 1190, 0, 0, 0, 0, 320000,     240000.75f};
    // The crop from 4000 to 3000 takes 500 from the left, so the centre becomes (2010 - 500) * 0.5
    // = 755. For the second camera it is (1630 - 400) * 0.25 = 307.5. The sizes are gone
    // afterwards and only the fractions stay.
    const float expected[] = {1500, 1505,   755,    495,    0, 0, 0, 0, 0.25f, 0.5f,
                              625,  627.5f, 307.5f, 222.5f, 0, 0, 0, 0, 0,     0.75f};
    std::copy(std::begin(cameras), std::end(cameras), record.v);
    // The first turn is too small to count and leaves the rotation at exactly zero. The second is
    // one degree.
    const float none[3] = {0, 0, 1e-8f}, turn[3] = {0, 0, 1};
    float out[38];
    ASSERT_EQ(KSSC_ParamTransform(record.v, 38, 3000, 2000, 2400, 1800, none, out, 0.5f, 0.25f), 0);
    for (int i = 0; i < 20; ++i) EXPECT_FLOAT_EQ(out[i], expected[i]) << i;
    EXPECT_EQ(out[22], 0);
    // A record without its last coefficients; what stood there stays.
    float shorter[38];
    std::fill(std::begin(shorter), std::end(shorter), 7.0f);
    ASSERT_EQ(KSSC_ParamTransform(record.v, 32, 3000, 2000, 2400, 1800, none, shorter, 0.5f, 0.25f), 0);
    EXPECT_TRUE(std::equal(out, out + 32, shorter));
    EXPECT_EQ(std::count(shorter + 32, shorter + 38, 7.0f), 6);
    // Input and output are the same record. The sizes are the full ones and the scales 1, so what
    // changes the rotation is the turn: one degree is 0.0174533, with its sign reversed.
    ASSERT_EQ(KSSC_ParamTransform(record.v, 38, 4000, 3000, 3200, 2400, turn, record.v, 1, 1), 0);
    EXPECT_NEAR(record.v[22], -0.0174533, 1e-6);
}

TEST(DistortionTables, ResampleAndExtend) {
    float table[11], same[11];
    // The table holds percents. Half of 2000 at a focal length of 1000 is a radius of 1, where 0.1
    // adds ten percent.
    KSSC_k2Table(2000, 0, table, 1000, 0.1f, 0, 0, 0, 0, 0);
    EXPECT_NEAR(table[10], 10, 1e-4);
    EXPECT_EQ(table[0], 0);
    // Without a crop the table must stay the same, even with the centre a little off the middle.
    ASSERT_EQ(KSSC_DistortionTransform(table, 11, 2000, 1500, 2000, 1500, same, 990, 760), 0);
    for (int i = 0; i < 11; ++i) EXPECT_NEAR(same[i], table[i], 1e-4);
    // Half the size around the middle ends at half the radius, so the new last entry is the old
    // entry 5. The table is overwritten in place; same still holds the old values.
    ASSERT_EQ(KSSC_DistortionTransform(table, 11, 2000, 1500, 1000, 750, table, 1000, 750), 0);
    EXPECT_NEAR(table[10], same[5], 1e-4);

    // The last entry stands for the farther corner. This table says how far away the crop's is.
    const float tenths[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
    const struct {
        float cx, cy, dx, dy;
    } corners[] = {{115, 60, 115, 60}, {115, 35, 115, 65}, {90, 60, 110, 60},
                   {90, 35, 110, 65},  {100, 60, 100, 40}, {115, 50, 85, 50}};
    for (const auto& c : corners) {
        ASSERT_EQ(KSSC_DistortionTransform(tenths, 11, 200, 100, 100, 60, same, c.cx, c.cy), 0);
        // A crop from 200 by 100 to 100 by 60 takes 50 and 20 from each side. For the first centre
        // the corner moves from (115, 60) to (65, 40), and 10 * 76.3 / 129.7 is 5.88.
        EXPECT_NEAR(same[10], 10 * std::hypot(c.dx - 50, c.dy - 20) / std::hypot(c.dx, c.dy), 1e-4)
            << c.cx << ' ' << c.cy;
    }
    int32_t size[2], margin[2];
    KSSC_LargerFOV_Map(4000, 3000, size, margin, 3000, 0);
    EXPECT_EQ(size[0], 4000);
    KSSC_LargerFOV_Map(4000, 3000, size, margin, 3000, 2);
    EXPECT_GT(margin[0], 50);
    EXPECT_EQ(margin[1] % 2, 0);
    int32_t w = 0, h = 0;
    _tagRecCalibParam plain{};
    for (const int i : {0, 1, 10, 11}) plain.v[i] = 1000;
    plain.v[2] = 500, plain.v[3] = 375, plain.v[26] = -60;
    ASSERT_EQ(KSSC_GetRotateImageSize(plain.v, 0, 0, 1000, 750, &w, &h), 0);
    // Without turn or distortion the size still grows from 1000 by 750 to these multiples of 64.
    EXPECT_EQ(w, 1024);
    EXPECT_EQ(h, 768);
}

TEST(CameraModel, FindsTheRayOfADistortedPixel) {
    const struct {
        const char* lens;
        float distortion[8];  // k1, k2, p1, p2, k3, o1, o2, o3
    } cases[] = {
        {"ideal", {}},
        {"barrel", {-0.25f, 0.05f, 0.01f, 0.02f, -0.002f, 0, 0, 0}},
        {"pincushion", {0.2f, 0.1f, 0, 0, 0.02f, 0.01f, 0.02f, 0.01f}},
    };
    const float focal[] = {1000, 1010}, centre[] = {640, 470};
    for (const auto& c : cases) {
        // The left edge, the column of the centre and the right edge, all near the top, where the
        // distortion is strong.
        for (const float x : {0.0f, 640.0f, 1279.0f}) {
            const float point[] = {x, 30};
            float distorted[2], back[2];
            ASSERT_EQ(KSSC_distortedPoints(c.distortion, nullptr, focal, centre, point, distorted), 0);
            ASSERT_EQ(KSSC_undistortedPoints(c.distortion, nullptr, focal, centre, distorted, back), 0);
            EXPECT_NEAR(back[0], point[0], 1e-3) << c.lens;
            EXPECT_NEAR(back[1], point[1], 1e-3) << c.lens;
        }
    }
    // This lens shows nothing beyond 0.667: the ray that comes nearest has radius 1.
    CameraModel folding{1, 1, 0, 0};
    // The radius r is shown at r - r^3 / 3, which rises up to r = 1 and reaches 2/3 there. For 0.9
    // the search has to stop at this peak.
    folding.k1 = -1 / 3.0;
    EXPECT_NEAR(folding.rayOf(0, 0.9)[1], 1, 0.01);
    // This one shows the same places once more from far outside, which no lens does.
    CameraModel returning{2960, 2960, 2000, 1500, -0.125, -0.138, 0.009};
    // The corner is 2500 / 2960 = 0.845 from the centre, but the curve peaks near radius 1 at
    // about 0.746 and rises again only far outside. The peak is the answer, and four fifths of it
    // lie along x: about 2000 - 2960 * 0.8 = -368.
    EXPECT_NEAR(returning.cx + returning.fx * returning.rayOf(0, 0)[0], -366, 10);
}

TEST(CameraModel, TangentialPartAndSkewAreUndoneToo) {
    const CameraModel c{1000, 1010, 640, 470, -0.1, 0.02, 0, 0.003, -0.002, 0.01, 0, 0, 0.01};
    const double x = 0.4, y = -0.3, r2 = x * x + y * y, g = c.radial(r2);
    // The lens formula is written out here, so that rayOf is held against something other than its
    // own inverse. Only the radial factor is taken from the model.
    const double xd = x * g + 2 * c.p1 * x * y + c.p2 * (r2 + 2 * x * x);
    const double yd = y * g + 2 * c.p2 * x * y + c.p1 * (r2 + 2 * y * y);
    // The skew shifts the column in proportion to the distorted y, before the focal length is
    // applied.
    const Vec3 ray = c.rayOf(c.cx + c.fx * (xd + c.skew * yd), c.cy + c.fy * yd);
    EXPECT_NEAR(ray[0], x, 1e-9);
    EXPECT_NEAR(ray[1], y, 1e-9);
}

TEST(CameraModel, AnglesComeBack) {
    // The middle angle stays within 90 degrees either way. Beyond that, other angles describe the
    // same rotation and the comparison would fail.
    for (const auto& [a, b, c] :
         {std::array{10.0f, -20.0f, 30.0f}, {0.0f, 0.0f, 100.0f}, {-120.0f, 40.0f, 5.0f}}) {
        const float degrees[] = {a, b, c};
        float vector[3], back[3];
        ASSERT_EQ(KSSC_Angle2Rad(degrees, vector), 0);
        ASSERT_EQ(KSSC_Rad2Angle(vector, back), 0);
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(back[i], degrees[i], 1e-3);
    }
}

/// What both cameras see of a distant point agrees with the homographies and with the corners' places.
TEST(CameraModel, DistantPointsMoveByAHomography) {
    _tagRecCalibParam record{};
    const float cameras[] = {1200, 1205, 812, 590, 0, 0, 0, 0, 160000, 120000,
                             1010, 1008, 630, 489, 0, 0, 0, 0, 160000, 120000};
    std::copy(std::begin(cameras), std::end(cameras), record.v);
    record.v[20] = 0.02f, record.v[21] = -0.03f, record.v[22] = 0.1f;
    const Mat3 turn = rotationFromVector({0.02f, -0.03f, 0.1f});
    // The ray of the upper right pixel (1599, 0) of the first camera, turned into the second one.
    // Translation is left out, because it does not matter for a distant point.
    const Vec3 seen = turn * Vec3{(1599 - 812) / 1200.0, -590 / 1205.0, 1};
    const double u = 630 + 1010 * seen[0] / seen[2], v = 489 + 1008 * seen[1] / seen[2];

    float corners[8], first[9], second[9];
    KSSC_teleMap2WideBlock(record.v, nullptr, corners);
    // The second pair of the corners belongs to the upper right.
    EXPECT_NEAR(corners[2], u, 1e-2);
    EXPECT_NEAR(corners[3], v, 1e-2);

    KSSC_WTGetHMatrix_W(1600, 1200, record.v, first, second);
    Mat3 h;
    std::copy_n(second, 9, h.m.begin());
    const Vec3 p = h * Vec3{u, v, 1};
    // The second matrix undoes the turn. The point lands relative to the centre of the first
    // camera, but at the scale of the second one's own focal lengths.
    EXPECT_NEAR(p[0] / p[2], 812 + 1010 * (1599 - 812) / 1200.0, 1e-2);
    EXPECT_NEAR(p[1] / p[2], 590 + 1008 * -590 / 1205.0, 1e-2);
    // The first camera's image stays as it is.
    EXPECT_NEAR(first[0], 1, 1e-6);
    EXPECT_NEAR(first[2], 0, 1e-3);

    // Images cut from the calibrated ones have their centres elsewhere, and so has the record then.
    KSSC_WTGetHMatrix_W(1000, 900, record.v, first, second);
    for (const auto& [at, centre] :
         {std::pair{2, 812 - 300}, {3, 590 - 150}, {12, 630 - 300}, {13, 489 - 150}})
        EXPECT_EQ(record.v[at], centre) << at;
}

}  // namespace
}  // namespace tov
