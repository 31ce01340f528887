#include "calib/rectify.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "calib/rotation.h"

namespace tov {
namespace {

constexpr ImageSize kMap{800, 600}, kCanvas{928, 696};  // the cameras have 1600 x 1200 and 1280 x 960

/// Two unlike cameras, 20 apart, turned and distorted.
_tagRecCalibParam pairRecord(Vec3 translation) {
    const Vec3 turn = vectorFromRotation(rotationFromAngles({0.8, -1.2, 1.5}));
    _tagRecCalibParam r{};
    const float values[] = {1200, 1205, 812, 590, 0, 0.03f,  -0.02f, 0.005f, 160000, 120000,
                            1010, 1008, 630, 489, 0, -0.02f, 0.015f, 0,      128000, 96000};
    std::copy(std::begin(values), std::end(values), r.v);
    for (size_t i = 0; i < 3; ++i) {
        r.v[20 + i] = static_cast<float>(turn[i]);
        r.v[26 + i] = static_cast<float>(translation[i]);
    }
    return r;
}

struct Maps {
    std::vector<float> x1, y1, x2, y2;
    std::vector<uint8_t> mask1, mask2;
    _tagRecParameters found{};

    Maps(ImageSize first, ImageSize second)
        : x1(size(first)),
          y1(size(first)),
          x2(size(second)),
          y2(size(second)),
          mask1(size(first)),
          mask2(size(second)) {}
    static size_t size(ImageSize s) { return static_cast<size_t>(s.width) * static_cast<size_t>(s.height); }
};

/// Finds by Newton's method the rectified pixel whose map value is (u, v).
std::array<double, 2> findInMap(const std::vector<float>& mx, const std::vector<float>& my, ImageSize s,
                                double u, double v) {
    const auto at = [&](const std::vector<float>& m, double x, double y) {
        const int ix = std::clamp(static_cast<int>(x), 0, s.width - 2),
                  iy = std::clamp(static_cast<int>(y), 0, s.height - 2);
        const float* p = &m[static_cast<size_t>(iy * s.width + ix)];
        const double fx = x - ix, fy = y - iy;
        return (p[0] * (1 - fx) + p[1] * fx) * (1 - fy) + (p[s.width] * (1 - fx) + p[s.width + 1] * fx) * fy;
    };
    double x = s.width / 2.0, y = s.height / 2.0;
    for (int i = 0; i < 30; ++i) {
        const double eu = u - at(mx, x, y), ev = v - at(my, x, y);
        const double a = at(mx, x + 1, y) - at(mx, x, y), b = at(mx, x, y + 1) - at(mx, x, y);
        const double c = at(my, x + 1, y) - at(my, x, y), d = at(my, x, y + 1) - at(my, x, y);
        x += (eu * d - ev * b) / (a * d - b * c);
        y += (ev * a - eu * c) / (a * d - b * c);
    }
    return {x, y};
}

/// Photographs points with both cameras, finds them in the rectified images and returns the largest distance
/// of their rows (or columns), and of their disparity from focal length x baseline / depth.
std::array<double, 2> misalignment(const _tagRecCalibParam& record, const Maps& maps, ImageSize map1,
                                   ImageSize map2, bool vertical) {
    CameraPair pair(record);
    const Mat3 turn = rotationFromVector(pair.rotation);
    const auto project = [](const CameraModel& c, const Vec3& p) {
        const double x = p[0] / p[2], y = p[1] / p[2], g = c.radial(x * x + y * y);
        return std::array{c.cx + c.fx * x * g, c.cy + c.fy * y * g};
    };
    Mat3 rectify;
    std::copy_n(maps.found.rotation, 9, rectify.m.begin());
    std::array<double, 2> worst{};
    for (const double depth : {400.0, 1000.0, 5000.0}) {
        for (const auto& [tx, ty] :
             {std::array{-0.3, -0.2}, {0.0, 0.0}, {0.25, 0.2}, {0.3, -0.25}, {-0.2, 0.25}}) {
            const Vec3 point{tx * depth, ty * depth, depth};
            const Vec3 other = turn * point;
            const Vec3 seen{other[0] + pair.translation[0], other[1] + pair.translation[1],
                            other[2] + pair.translation[2]};
            const auto a = project(pair.camera[0], point), b = project(pair.camera[1], seen);
            const auto p = findInMap(maps.x1, maps.y1, map1, a[0], a[1]),
                       q = findInMap(maps.x2, maps.y2, map2, b[0], b[1]);
            const double across = vertical ? p[0] - q[0] : p[1] - q[1],
                         along = vertical ? p[1] - q[1] : p[0] - q[0];
            const double shift = (map2.width - map1.width) / 2.0;
            const double expected =
                maps.found.projection[vertical ? 1 : 0] * length(pair.translation) / (rectify * point)[2];
            worst[0] = std::max(worst[0], std::fabs(across + (map2.height - map1.height) / 2.0));
            worst[1] = std::max(worst[1], std::fabs(std::fabs(along + shift) - expected));
        }
    }
    return worst;
}

TEST(Rectify, PointsLieOnEqualRows) {
    // The main camera keeps its orientation, so this mode needs a baseline along its rows.
    const Vec3 alongRows =
        rotationFromVector(vectorFromRotation(rotationFromAngles({0.8, -1.2, 1.5}))) * Vec3{-20, 0, 0};
    _tagRecCalibParam record = pairRecord(alongRows);
    for (const ImageSize second : {kMap, kCanvas}) {
        Maps maps(kMap, second);
        ASSERT_EQ(KSSC_Gen_WTRectificationMap_LargeFOV_W(
                      1600, 1200, 1280, 960, 800, 600, second.width, second.height, maps.x1.data(),
                      maps.y1.data(), maps.x2.data(), maps.y2.data(), record.v, &maps.found),
                  0);
        const auto [rows, disparity] = misalignment(record, maps, kMap, second, false);
        EXPECT_LT(rows, 0.1);
        EXPECT_LT(disparity, 0.1);
    }
    for (const bool vertical : {false, true}) {
        record = pairRecord(vertical ? Vec3{2, 18, 0.5} : Vec3{-19, 3, 1});
        Maps maps(kMap, kMap);
        ASSERT_EQ(
            KSSC_Gen_WTRectification_diagonal(1600, 1200, 1280, 960, 800, 600, 800, 600, record.v, 800, 600,
                                              maps.x1.data(), maps.y1.data(), maps.x2.data(), maps.y2.data(),
                                              &maps.found, maps.mask1.data(), maps.mask2.data()),
            0);
        EXPECT_EQ(maps.found.verticalBaseline, vertical);
        const auto [across, disparity] = misalignment(record, maps, kMap, kMap, vertical);
        EXPECT_LT(across, 0.1);
        EXPECT_LT(disparity, 0.1);
        for (size_t i = 0; i < maps.mask1.size(); i += 97) {
            const bool inside =
                maps.x1[i] >= 0 && maps.x1[i] <= 1599 && maps.y1[i] >= 0 && maps.y1[i] <= 1199;
            ASSERT_EQ(maps.mask1[i], inside ? 255 : 0);
        }
    }
}

TEST(Rectify, DistortionByTableEqualsThePolynomial) {
    const _tagRecCalibParam record = pairRecord({-20, 0, 0});
    const auto table = [&](size_t camera, float* to) {
        // The maps take the table's last entry to lie at the distance of the principal point from the origin.
        const CameraModel m = CameraPair(record).camera[camera];
        const DistortionCurve curve = curveOf(m, std::hypot(m.cx, m.cy));
        std::copy(curve.begin(), curve.end(), to);
    };
    float first[11], second[11], zero[11] = {};
    table(0, first);
    table(1, second);
    Maps plain(kMap, kMap), tables(kMap, kMap), both(kMap, kMap);
    ASSERT_EQ(KSSC_Gen_WTRectificationMap_W(1600, 1200, 1280, 960, 800, 600, plain.x1.data(), plain.y1.data(),
                                            plain.x2.data(), plain.y2.data(), record.v, &plain.found),
              0);
    ASSERT_EQ(KSSC_Gen_WTRectificationMap_WUsingTable(1600, 1200, 1280, 960, 800, 600, tables.x1.data(),
                                                      tables.y1.data(), tables.x2.data(), tables.y2.data(),
                                                      record.v, &tables.found, 1, first, second),
              0);
    ASSERT_EQ(KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst(
                  1600, 1200, 1280, 960, 800, 600, both.x1.data(), both.y1.data(), both.x2.data(),
                  both.y2.data(), record.v, &both.found, zero, zero),
              0);
    for (size_t i = 0; i < plain.x1.size(); i += 31) {
        ASSERT_NEAR(plain.x1[i], tables.x1[i], 0.6) << i;
        ASSERT_NEAR(plain.y2[i], tables.y2[i], 0.6) << i;
        ASSERT_NEAR(plain.x1[i], both.x1[i], 1e-3) << i;
        ASSERT_NEAR(plain.x2[i], both.x2[i], 1e-3) << i;
    }
}

TEST(Rectify, InverseMapIsTheMainMapAtItsOwnScale) {
    const _tagRecCalibParam record = pairRecord({-20, 0, 0});
    Maps maps(kMap, kMap);
    ASSERT_EQ(KSSC_Gen_WTRectificationMap_W(1600, 1200, 1280, 960, 800, 600, maps.x1.data(), maps.y1.data(),
                                            maps.x2.data(), maps.y2.data(), record.v, &maps.found),
              0);
    std::vector<float> x(maps.x1.size()), y(maps.x1.size());
    ASSERT_EQ(KSSC_Gen_WTiRectTeleMap(800, 600, x.data(), y.data(), &maps.found), 0);
    for (size_t i = 0; i < x.size(); i += 13) {
        ASSERT_NEAR(x[i], maps.x1[i] / 2, 1e-3);
        ASSERT_NEAR(y[i], maps.y1[i] / 2, 1e-3);
    }
    EXPECT_EQ(KSSC_Gen_WTRectificationMap_W(1600, 1200, 1280, 960, 0, 600, x.data(), x.data(), x.data(),
                                            x.data(), record.v, &maps.found),
              2);
}

TEST(ParamTransform, FollowsTheCrop) {
    _tagRecCalibParam record{};
    record.v[0] = 3000, record.v[2] = 2010, record.v[8] = 400000.25f, record.v[9] = 300000;
    const float none[3] = {0, 0, 1e-8f}, turn[3] = {0, 0, 1};
    float out[38];
    ASSERT_EQ(KSSC_ParamTransform(record.v, 38, 3000, 3000, 0, 0, none, out, 0.5f, 1), 0);
    EXPECT_FLOAT_EQ(out[0], 1500);
    EXPECT_FLOAT_EQ(out[2], 755);
    EXPECT_FLOAT_EQ(out[8], 0.25f);
    EXPECT_EQ(out[22], 0);
    ASSERT_EQ(KSSC_ParamTransform(record.v, 38, 4000, 3000, 0, 0, turn, record.v, 1, 1), 0);
    EXPECT_NEAR(record.v[22], -0.0174533, 1e-6);
}

TEST(DistortionTables, ResampleAndExtend) {
    float table[11], same[11];
    KSSC_k2Table(2000, 0, table, 1000, 0.1f, 0, 0, 0, 0, 0);
    EXPECT_NEAR(table[10], 10, 1e-4);
    EXPECT_EQ(table[0], 0);
    ASSERT_EQ(KSSC_DistortionTransform(table, 11, 2000, 1500, 2000, 1500, same, 990, 760), 0);
    for (int i = 0; i < 11; ++i) EXPECT_NEAR(same[i], table[i], 1e-4);
    ASSERT_EQ(KSSC_DistortionTransform(table, 11, 2000, 1500, 1000, 750, table, 1000, 750), 0);
    EXPECT_NEAR(table[10], same[5], 1e-4);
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
    EXPECT_EQ(w, 1024);
    EXPECT_EQ(h, 768);
}

}  // namespace
}  // namespace tov
