/*
 * Checks the rectification maps by geometry instead of stored pictures. pairRecord() makes a
 * calibration of two unlike cameras, a builder turns it into maps, and misalignment() projects
 * points into both cameras, finds them in the maps and measures how far rows and disparities are
 * off. Other tests compare maps that must agree: polynomial and tables, forward and inverse,
 * chained and direct, with and without threads. The rest feed extreme records and unusable
 * arguments and look mainly at the statuses. An inverse map needs the found parameters of a
 * forward one, so the forward build comes first.
 */
#include "calib/rectify.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <vector>

#include "calib/rotation.h"
#include "support/fail.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

// The map has half the main image's size, so one map pixel spans two image pixels. The canvas adds
// 64 columns and 48 rows on each side: (928 - 800) / 2 and (696 - 600) / 2.
constexpr ImageSize kMap{800, 600}, kCanvas{928, 696};  // the cameras have 1600 x 1200 and 1280 x 960

const Vec3 kTurn = vectorFromRotation(rotationFromAngles({0.8, -1.2, 1.5}));

/// Two unlike cameras, 20 apart, turned and distorted.
_tagRecCalibParam pairRecord(Vec3 translation) {
    _tagRecCalibParam r{};
    const float values[] = {1200, 1205, 812, 590, 0, 0.03f,  -0.02f, 0.005f, 160000, 120000,
                            1010, 1008, 630, 489, 0, -0.02f, 0.015f, 0,      128000, 96000};
    std::copy(std::begin(values), std::end(values), r.v);
    // The turn goes to v[20..22] and the translation to v[26..28]; what is not written stays zero
    // from r{}.
    for (size_t i = 0; i < 3; ++i) {
        r.v[20 + i] = static_cast<float>(kTurn[i]);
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
        // The cell is clamped so that its right and lower neighbours exist, but the fractions are
        // not: x = 805.5 at width 800 gives ix = 798 and fx = 7.5, a linear continuation that lets
        // the search step outside and return.
        const int ix = std::clamp(static_cast<int>(x), 0, s.width - 2),
                  iy = std::clamp(static_cast<int>(y), 0, s.height - 2);
        const float* p = &m[static_cast<size_t>(iy * s.width + ix)];
        const double fx = x - ix, fy = y - iy;
        return (p[0] * (1 - fx) + p[1] * fx) * (1 - fy) + (p[s.width] * (1 - fx) + p[s.width + 1] * fx) * fy;
    };
    double x = s.width / 2.0, y = s.height / 2.0;
    // A fixed number of steps without a test of convergence; a search that goes astray shows up as
    // a large misalignment.
    for (int i = 0; i < 30; ++i) {
        const double eu = u - at(mx, x, y), ev = v - at(my, x, y);
        // One-pixel differences stand in for the derivatives: a and b of the x map, c and d of the
        // y map.
        const double a = at(mx, x + 1, y) - at(mx, x, y), b = at(mx, x, y + 1) - at(mx, x, y);
        const double c = at(my, x + 1, y) - at(my, x, y), d = at(my, x, y + 1) - at(my, x, y);
        // Cramer's rule for the 2 x 2 system. With a = d = 2 and b = c = 0, an error of 10 in u
        // moves x by 10 · 2 / 4 = 5. Both errors were taken before x changes, so the step in y
        // uses the same state.
        x += (eu * d - ev * b) / (a * d - b * c);
        y += (ev * a - eu * c) / (a * d - b * c);
    }
    return {x, y};
}

/// Photographs points with both cameras, finds them in the rectified images and returns the largest distance
/// of their rows (or columns), and of their disparity from focal length x baseline / depth.
std::array<double, 2> misalignment(const _tagRecCalibParam& record, const Maps& maps, ImageSize map1,
                                   ImageSize map2, bool vertical) {
    CameraPair pair(record.v);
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
            // Scaling x and y with the depth keeps the point on one ray of the main camera, so
            // depth moves it only in the second image.
            const Vec3 point{tx * depth, ty * depth, depth};
            const Vec3 other = turn * point;
            const Vec3 seen{other[0] + pair.translation[0], other[1] + pair.translation[1],
                            other[2] + pair.translation[2]};
            const auto a = project(pair.camera[0], point), b = project(pair.camera[1], seen);
            const auto p = findInMap(maps.x1, maps.y1, map1, a[0], a[1]),
                       q = findInMap(maps.x2, maps.y2, map2, b[0], b[1]);
            // across runs perpendicular to the baseline and should vanish; along is the disparity.
            const double across = vertical ? p[0] - q[0] : p[1] - q[1],
                         along = vertical ? p[1] - q[1] : p[0] - q[0];
            // A wider second map holds its image in the middle, so q lies further right by half
            // the surplus, (928 - 800) / 2 = 64, which is added back below.
            const double shift = (map2.width - map1.width) / 2.0;
            // The depth must be taken after the rectifying turn. A focal length of 600, a baseline
            // of 20 and a depth of 1000 would give 600 · 20 / 1000 = 12 pixels.
            const double expected =
                maps.found.projection[vertical ? 1 : 0] * length(pair.translation) / (rectify * point)[2];
            worst[0] = std::max(worst[0], std::fabs(across + (map2.height - map1.height) / 2.0));
            worst[1] = std::max(worst[1], std::fabs(std::fabs(along + shift) - expected));
        }
    }
    return worst;
}

using Builder = decltype(&KSSC_Gen_WTRectificationMap);

int32_t build(Builder builder, const _tagRecCalibParam& record, Maps& maps) {
    return builder(1600, 1200, 1280, 960, kMap.width, kMap.height, maps.x1.data(), maps.y1.data(),
                   maps.x2.data(), maps.y2.data(), record.v, &maps.found);
}

void expectAligned(const _tagRecCalibParam& record, const Maps& maps, ImageSize second, bool vertical) {
    const auto [across, disparity] = misalignment(record, maps, kMap, second, vertical);
    EXPECT_LT(across, 0.1);
    EXPECT_LT(disparity, 0.1);
}

/// A baseline along the main camera's rows, which it needs when it keeps its orientation.
Vec3 alongRows() { return rotationFromVector(kTurn) * Vec3{-20, 0, 0}; }

TEST(Rectify, PointsLieOnEqualRows) {
    // The translation belongs to the second camera's frame, where a point is R·P + t. For
    // alongRows() the second centre, -Rᵀt, is then (20, 0, 0) seen from the main camera. The other
    // builders get slanted baselines; with (2, 18, 0.5) the cameras lie mostly above each other,
    // and columns are compared instead of rows.
    const struct {
        Builder builder;
        Vec3 translation;
        bool vertical;
    } cases[] = {
        {KSSC_Gen_WTRectificationMap_W, alongRows(), false},
        {KSSC_Gen_WTRectificationMap_W_ori, alongRows(), false},
        {KSSC_Gen_WTRectificationMap, {-19, 3, 1}, false},
        {KSSC_Gen_WTRectificationMap, {2, 18, 0.5}, true},
        {KSSC_Gen_WTRectificationMap_ori, {-19, 3, 1}, false},
        {KSSC_Gen_WTRectificationMap_ori, {2, 18, 0.5}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const _tagRecCalibParam record = pairRecord(c.translation);
        Maps maps(kMap, kMap);
        ASSERT_EQ(build(c.builder, record, maps), 0);
        expectAligned(record, maps, kMap, c.vertical);
    }
}

TEST(Rectify, LargerSecondMapHoldsTheImageInItsMiddle) {
    for (const auto builder :
         {KSSC_Gen_WTRectificationMap_LargeFOV_W, KSSC_Gen_WTRectification_LargeFOV_Map}) {
        const _tagRecCalibParam record = pairRecord(alongRows());
        Maps maps(kMap, kCanvas);
        ASSERT_EQ(builder(1600, 1200, 1280, 960, 800, 600, kCanvas.width, kCanvas.height, maps.x1.data(),
                          maps.y1.data(), maps.x2.data(), maps.y2.data(), record.v, &maps.found),
                  0);
        expectAligned(record, maps, kCanvas, false);
    }
}

TEST(Rectify, ImagesAtAnyAngleHaveMasks) {
    for (const bool vertical : {false, true}) {
        const _tagRecCalibParam record = pairRecord(vertical ? Vec3{2, 18, 0.5} : Vec3{-19, 3, 1});
        Maps maps(kMap, kMap);
        ASSERT_EQ(
            KSSC_Gen_WTRectification_diagonal(1600, 1200, 1280, 960, 800, 600, 800, 600, record.v, 800, 600,
                                              maps.x1.data(), maps.y1.data(), maps.x2.data(), maps.y2.data(),
                                              &maps.found, maps.mask1.data(), maps.mask2.data()),
            0);
        EXPECT_EQ(maps.found.verticalBaseline, vertical);
        expectAligned(record, maps, kMap, vertical);
        for (size_t i = 0; i < maps.mask1.size(); i += 97) {
            // Both ends count: 1599 and 1199 are the last column and row, so x = 1599.5 is already
            // masked out. The step of 97 shares no factor with the width of 800, so the samples
            // wander through the columns.
            const bool inside =
                maps.x1[i] >= 0 && maps.x1[i] <= 1599 && maps.y1[i] >= 0 && maps.y1[i] <= 1199;
            ASSERT_EQ(maps.mask1[i], inside ? 255 : 0);
        }
    }
}

// The loop runs over the size of a.x1 for all buffers, so both cameras' maps must be equally
// large. The first miss ends only this helper.
void expectNear(const Maps& a, const Maps& b, double tolerance) {
    for (size_t i = 0; i < a.x1.size(); i += 31) {
        ASSERT_NEAR(a.x1[i], b.x1[i], tolerance) << i;
        ASSERT_NEAR(a.y1[i], b.y1[i], tolerance) << i;
        ASSERT_NEAR(a.x2[i], b.x2[i], tolerance) << i;
        ASSERT_NEAR(a.y2[i], b.y2[i], tolerance) << i;
    }
}

TEST(Rectify, TablesOfThePolynomialGiveItsMaps) {
    const _tagRecCalibParam record = pairRecord({-20, 0, 0});
    DistortionCurve curves[2];
    for (size_t i = 0; i < 2; ++i) {
        // The maps take the table's last entry to lie at the distance of the principal point from the origin.
        const CameraModel m = CameraPair(record.v).camera[i];
        curves[i] = curveOf(m, std::hypot(m.cx, m.cy));
    }
    Maps plain(kMap, kMap), tables(kMap, kMap);
    ASSERT_EQ(build(KSSC_Gen_WTRectificationMap_W, record, plain), 0);
    // Tables with the flag on, the same with the flag off, and two nulls in their place must all
    // give the polynomial's maps.
    const struct {
        bool complete;
        const float *first, *second;
    } cases[] = {{true, curves[0].data(), curves[1].data()},
                 {false, curves[0].data(), curves[1].data()},
                 {true, nullptr, nullptr}};
    for (const auto& c : cases) {
        ASSERT_EQ(KSSC_Gen_WTRectificationMap_WUsingTable(
                      1600, 1200, 1280, 960, 800, 600, tables.x1.data(), tables.y1.data(), tables.x2.data(),
                      tables.y2.data(), record.v, &tables.found, c.complete, c.first, c.second),
                  0);
        expectNear(plain, tables, 0.6);  // straight lines between the table's entries
    }
}

/// Only corrections by tables apply the tangential part of the lens.
TEST(Rectify, CorrectionsBendTheLensSideways) {
    // These are 1/32 and -1/64, so adding them to the 160000 and 120000 in the record loses
    // nothing to rounding: near 160000, floats lie 1/64 apart.
    const float zero[11] = {}, p1 = 0.03125f, p2 = -0.015625f;
    _tagRecCalibParam record = pairRecord({-20, 0, 0});
    record.v[8] += p1, record.v[9] += p2;
    Maps plain(kMap, kMap), bent(kMap, kMap);
    ASSERT_EQ(build(KSSC_Gen_WTRectificationMap_W, record, plain), 0);
    ASSERT_EQ(KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst(
                  1600, 1200, 1280, 960, 800, 600, bent.x1.data(), bent.y1.data(), bent.x2.data(),
                  bent.y2.data(), record.v, &bent.found, zero, zero),
              0);
    const size_t x = 700, y = 150, at = y * 800 + x;
    // Twice the map pixel is the image pixel, as the main camera isn't turned: u = (1400 - 812) /
    // 1200 = 0.49 and v = (300 - 590) / 1205 = -0.24. The expected shifts are about -23.4 and 20.0
    // pixels. The float constants also keep the unsigned 2 * y from wrapping below zero.
    const float u = (2 * x - 812.0f) / 1200, v = (2 * y - 590.0f) / 1205, r2 = u * u + v * v;
    EXPECT_NEAR(bent.x1[at] - plain.x1[at], 1200 * (p1 * 2 * u * v + p2 * (r2 + 2 * u * u)), 0.01);
    EXPECT_NEAR(bent.y1[at] - plain.y1[at], 1205 * (p2 * 2 * u * v + p1 * (r2 + 2 * v * v)), 0.01);
}

TEST(Rectify, CorrectionByZeroChangesNothing) {
    const float zero[11] = {};
    _tagRecCalibParam record = pairRecord({-20, 0, 0});
    // The factors multiply up in record. As the first is 1, the second camera's focal lengths are
    // 1010 and 1008, then 2020 and 2016.
    for (const float longer : {1.0f, 2.0f}) {
        // Seen through a longer lens, most of the main image lies far outside the second one.
        record.v[10] *= longer;
        record.v[11] *= longer;
        Maps plain(kMap, kMap), corrected(kMap, kMap);
        ASSERT_EQ(build(KSSC_Gen_WTRectificationMap_W, record, plain), 0);
        ASSERT_EQ(KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst(
                      1600, 1200, 1280, 960, 800, 600, corrected.x1.data(), corrected.y1.data(),
                      corrected.x2.data(), corrected.y2.data(), record.v, &corrected.found, zero, zero),
                  0);
        expectNear(plain, corrected, 2e-3);
    }
}

/// Whatever describes the lens, for whole images and for those cut from them, and in a canvas for any angle.
TEST(Rectify, InverseMapIsTheMainMapAtItsOwnScale) {
    const float measured[] = {0, 0.1f, 0.2f, 0.4f, 0.6f, 0.9f, 1.3f, 1.8f, 2.3f, 2.9f, 3.6f};
    const _tagRecCalibParam record = pairRecord({-20, 0, 0});
    Maps maps(kCanvas, kCanvas);
    const auto forward = [&](int height, RectifyOptions o) {
        o.in[0] = {1600, height}, o.in[1] = {1280, height * 4 / 5}, o.out = {800, height / 2};
        o.map[0] = o.map[1] = o.mode == RectifyOptions::Mode::anyAngle ? kCanvas : o.out;
        const auto planes = [&](std::vector<float>& x, std::vector<float>& y) -> MapPlanes {
            const auto [w, h] = o.map[0];
            // Rows are packed at the width in use, 3200 bytes for 800 columns, so index i means
            // the same pixel here and in the inverse map.
            return {{x.data(), w, h, 4 * w}, {y.data(), w, h, 4 * w}, {}};
        };
        const MapPlanes both[] = {planes(maps.x1, maps.y1), planes(maps.x2, maps.y2)};
        // EXPECT instead of ASSERT, because a failing ASSERT returns without a value and this
        // lambda has to return a size.
        EXPECT_EQ(buildRectifyMaps(nullptr, record.v, o, both, maps.found), Status::ok);
        return o.map[0];
    };
    std::vector<float> x(maps.x1.size()), y(maps.x1.size());
    for (const auto mode : {RectifyOptions::Mode::mainStays, RectifyOptions::Mode::anyAngle}) {
        for (const int height : {1200, 900}) {
            // 0 is the polynomial, 1 and 2 are tables with the flag on and off, 3 is the
            // correction by tables. The forward build must come first, since it fills maps.found
            // for the inverse.
            for (int lens = 0; lens < 4; ++lens) {
                SCOPED_TRACE(testing::Message() << static_cast<int>(mode) << ' ' << height << ' ' << lens);
                RectifyOptions o{mode};
                if (lens == 1 || lens == 2) o.useTables(lens == 1, measured, measured);
                if (lens == 3) o.correctByTables(measured, measured);
                const auto [w, h] = forward(height, o);
                if (lens == 0) KSSC_Gen_WTiRectTeleMap(w, h, x.data(), y.data(), &maps.found);
                if (lens == 1 || lens == 2)
                    KSSC_Gen_WTiRectTeleMap_UsingTable(w, h, x.data(), y.data(), &maps.found, measured,
                                                       lens == 1);
                if (lens == 3)
                    KSSC_Gen_WTiRectTeleMap_WTUsingTableUndistortFirst(w, h, x.data(), y.data(), measured,
                                                                       &maps.found);
                for (size_t i = 0; i < Maps::size({w, h}); i += 13) {
                    // The forward map gives pixels of the main image, the inverse map pixels at
                    // half that scale: 1000 becomes 500. The divisor stays 2 in the 928 x 696
                    // canvas, because o.out sets the scale and not the map's size.
                    ASSERT_NEAR(x[i], maps.x1[i] / 2, 2e-3) << i;
                    ASSERT_NEAR(y[i], maps.y1[i] / 2, 2e-3) << i;
                }
            }
        }
    }
}

TEST(Rectify, MapsCanBeChained) {
    // A lens measured as a map of half the image's size, here made from its polynomial.
    const CameraModel lens = CameraPair(pairRecord({-20, 0, 0}).v).camera[0];
    const ImageSize image{1600, 1200};
    const Mat3 ideal{{lens.fx, 0, lens.cx, 0, lens.fy, lens.cy, 0, 0, 1}};
    // half leads from image pixels to map pixels. The views need the inverse of the whole product,
    // which leads from a map pixel to a ray.
    const Mat3 turn = rotationFromVector(kTurn), half = Mat3::scale(0.5, 0.5);
    Maps maps(kMap, kMap), chained(kMap, kMap);
    const auto planes = [](std::vector<float>& x, std::vector<float>& y) -> MapPlanes {
        const ptrdiff_t pitch = kMap.width * ptrdiff_t{sizeof(float)};
        return {{x.data(), kMap.width, kMap.height, pitch}, {y.data(), kMap.width, kMap.height, pitch}, {}};
    };
    const MapPlanes measured = planes(maps.x1, maps.y1), expected = planes(maps.x2, maps.y2);
    mapByPolynomial(nullptr, {inverse(half * ideal), lens, image}, measured);
    const MapView view{inverse(half * ideal * turn), lens, image};
    mapByPolynomial(nullptr, view, expected);
    // measured already holds the lens, so going through it must equal applying the polynomial
    // directly. The factors of 0.5 fit its samples, which lie two image pixels apart.
    mapThroughMap(nullptr, view, measured, 0.5f, 0.5f, planes(chained.x2, chained.y2));
    // Leaves out a border of 50 pixels, where the turn can lead beyond the measured map.
    for (int y = 50; y < 550; y += 7) {
        for (int x = 50; x < 750; x += 7) {
            const size_t i = static_cast<size_t>(y * kMap.width + x);
            ASSERT_NEAR(chained.x2[i], maps.x2[i], 2e-3);
            ASSERT_NEAR(chained.y2[i], maps.y2[i], 2e-3);
        }
    }
}

TEST(Rectify, NeedsNoThreads) {
    const _tagRecCalibParam record = pairRecord({-20, 0, 0});
    Maps threads(kMap, kMap), none(kMap, kMap);
    ASSERT_EQ(build(KSSC_Gen_WTRectificationMap_W, record, threads), 0);
    // Declared after the first build, which thus runs undisturbed. happened() shows that the
    // second build did meet the failure; without it, equal maps would prove nothing.
    const test::FailThread fail(1);
    ASSERT_EQ(build(KSSC_Gen_WTRectificationMap_W, record, none), 0);
    EXPECT_TRUE(fail.happened());
    EXPECT_TRUE(threads.x1 == none.x1 && threads.y2 == none.y2);
}

/// Calibration comes from outside: whatever a record holds, there is a status, and the sanitizers are silent.
TEST(Rectify, AnyRecordIsSafe) {
    constexpr ImageSize size{24, 18};
    const float wild[] = {0, 1e-30f, 1e30f, -1e30f, NAN};
    const float none[3] = {}, table[11] = {};
    for (size_t i = 0; i < 38; ++i) {
        for (const float value : wild) {
            _tagRecCalibParam record = pairRecord({-19, 3, 1}), cropped;
            record.v[i] = value;
            Maps maps(size, size);
            float *const x1 = maps.x1.data(), *const y1 = maps.y1.data();
            float *const x2 = maps.x2.data(), *const y2 = maps.y2.data();
            for (const auto build : {KSSC_Gen_WTRectificationMap, KSSC_Gen_WTRectificationMap_W,
                                     KSSC_Gen_WTRectificationMap_ori}) {
                const int32_t status = build(1600, 1200, 1280, 960, size.width, size.height, x1, y1, x2, y2,
                                             record.v, &maps.found);
                EXPECT_TRUE(status == 0 || status == 2) << i << ' ' << value;
            }
            // From here some statuses are ignored, as these calls only have to return. maps.found
            // starts out zeroed, so the inverse map below has defined values to read even after
            // refused builds.
            KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst(1600, 1200, 1280, 960, size.width,
                                                                   size.height, x1, y1, x2, y2, record.v,
                                                                   &maps.found, table, table);
            KSSC_Gen_WTiRectTeleMap(size.width, size.height, x1, y1, &maps.found);
            KSSC_ParamTransform(record.v, 38, 1600, 1200, 1280, 960, none, cropped.v, 1, 1);
            int32_t width = 0, height = 0, canvas[2], margin[2];
            KSSC_GetRotateImageSize(record.v, 0, 0, 1600, 1200, &width, &height);
            EXPECT_TRUE(width > 0 && height > 0);
            // For i = 0 the wild value itself is passed in; even NaN or 1e30 may not give a canvas
            // smaller than the image.
            KSSC_LargerFOV_Map(1600, 1200, canvas, margin, record.v[0], 2);
            EXPECT_TRUE(canvas[0] >= 1600 && canvas[1] >= 1200) << i << ' ' << value;
        }
    }
}

/// Callers go on with what a function has written, unless its status says that it hasn't.
TEST(Rectify, SaysWhatArgumentsCannotBeUsed) {
    float record[38] = {}, out[38] = {}, table[11] = {};
    uint8_t pixels[12] = {};
    Image image{TOV_GRAY8, 4, 3, {pixels}, {4}}, none{};
    _tagRecParameters found;
    // The calls run while this array is built; the loop below only compares their statuses. A
    // length of 28 ends at v[27], before the last translation component in v[28], and 39 exceeds
    // the 38 values of a record.
    const struct {
        const char* what;
        int32_t status;
    } cases[] = {
        {"no record", KSSC_ParamTransform(nullptr, 38, 4, 3, 4, 3, record, out, 1, 1)},
        {"a record without a translation", KSSC_ParamTransform(record, 28, 4, 3, 4, 3, record, out, 1, 1)},
        {"too long a record", KSSC_ParamTransform(record, 39, 4, 3, 4, 3, record, out, 1, 1)},
        {"no table", KSSC_DistortionTransform(nullptr, 11, 4, 3, 4, 3, out, 2, 1)},
        {"a table of nothing", KSSC_DistortionTransform(table, 11, 0, 0, 0, 0, out, 0, 0)},
        {"an infinite crop", KSSC_DistortionTransform(table, 11, 4, 3, 4, 3, out, INFINITY, 1)},
        {"nowhere to write", KSSC_k2Table(4, 3, nullptr, 3000, 0, 0, 0, 0, 0, 0)},
        {"no height", KSSC_GetRotateImageSize(record, 0, 0, 4, 0, &found.width, &found.height)},
        {"no angles", KSSC_Angle2Rad(nullptr, out)},
        {"no vector", KSSC_Rad2Angle(nullptr, out)},
        {"no pixels", KSSC_WTRectification_WTUsingMap(&image, &none, record, nullptr, nullptr, nullptr,
                                                      nullptr, nullptr, nullptr, &image, &image, &found)},
        {"no second image", KSSC_WTRectification(&image, nullptr, record, &image, &image, &found)},
        {"nothing found", KSSC_WTiRectTele(&image, &image, nullptr)},
        {"no place for a turned image", KSSC_RotateImage(&image, record, record, &none)},
        {"no rows", tovRemapBack_Gray(&image, &image, record, nullptr)},
    };
    for (const auto& c : cases) EXPECT_EQ(c.status, TOV_INVALID) << c.what;
}

/// Of the size that tells the scale, earlier versions read the width alone.
TEST(Rectify, EarlierImagesNeedNoHeight) {
    const _tagRecCalibParam record = pairRecord({-20, 0, 0});
    std::vector<uint8_t> from(1600 * 1200), to[2];
    for (size_t i = 0; i < from.size(); ++i) from[i] = static_cast<uint8_t>(i % 1600 / 8);
    const Image src{TOV_GRAY8, 1600, 1200, {from.data()}, {1600}};
    for (int i = 0; i < 2; ++i) {
        to[i].resize(800 * 600);
        Image dst{TOV_GRAY8, 800, 600, {to[i].data()}, {800}}, second = dst;
        std::vector<uint8_t> other(800 * 600);
        // The copy shares dst's pixels, so it gets a buffer of its own; otherwise the second image
        // would overwrite the first.
        second.planes[0] = other.data();
        _tagRecParameters found;
        // The height passed after the width of 800 is 0 in the first round and 600 in the second.
        ASSERT_EQ(KSSC_WTRectification_diagonal_ori(&src, &src, record.v, 800, i * 600, &dst, &second, &found,
                                                    nullptr, nullptr),
                  0);
    }
    EXPECT_TRUE(to[0] == to[1]);
    // Two untouched targets would also be equal, so something must have been drawn.
    EXPECT_GT(std::accumulate(to[0].begin(), to[0].end(), 0), 0);
}

TEST(Rectify, RefusesWhatCannotBe) {
    Maps maps(kMap, kMap);
    _tagRecCalibParam record = pairRecord({-20, 0, 0});
    const auto sized = [&](int width) {
        return KSSC_Gen_WTRectificationMap_W(1600, 1200, 1280, 960, width, 600, maps.x1.data(),
                                             maps.y1.data(), maps.x2.data(), maps.y2.data(), record.v,
                                             &maps.found);
    };
    EXPECT_EQ(sized(0), 2);
    // Makes the second camera's focal length zero; it stays so for the rest of the test.
    record.v[10] = 0;
    EXPECT_EQ(sized(800), 2);

    float table[11] = {}, wild[11] = {};
    wild[10] = -100.5f;
    // One table without the other, and a table whose last entry is -100.5, are refused with a
    // status of their own. As v[10] is still 0, this status must win over the 2 that the record
    // earned above.
    for (const float* const second : {static_cast<const float*>(nullptr), static_cast<const float*>(wild)}) {
        EXPECT_EQ(KSSC_Gen_WTRectificationMap_WUsingTable_ori(1600, 1200, 1280, 960, 800, 600, maps.x1.data(),
                                                              maps.y1.data(), maps.x2.data(), maps.y2.data(),
                                                              record.v, &maps.found, true, table, second),
                  0xC000);
    }
}

}  // namespace
}  // namespace tov
