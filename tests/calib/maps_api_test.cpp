/*
 * Checks the separate steps of rectification against each other and against numbers worked out by
 * hand. A camera pair is first turned into rotations, projections and lens data, from which a map
 * step finds where each output pixel looks in the input. The lens comes as a polynomial, as a
 * curve of 11 values or as a lookup of factors, and these have to agree where they describe the
 * same lens. Rectifying writes to the record it gets, and the map steps then use that changed
 * record. Lookups handed out by these steps are released by the caller with PlatMemFree.
 */
#include "tovalin/toolkit/rectification_maps.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "calib/rectify.h"
#include "support/fail.h"

namespace tov {
namespace {

constexpr int32_t kIn[] = {800, 600}, kOut[] = {203, 151}, kCanvas[] = {231, 187};

/// Two cameras 60 apart, turned to each other, with lenses that bend outwards. They were calibrated on images
/// of 1000 x 720, from whose middle kIn is cut.
_tagRecCalibParam pairRecord() {
    _tagRecCalibParam r{};
    // Ten values per camera, then rotation and translation. 100000 and 72000 are the sizes 1000
    // and 720 times 100, with no coefficient added. The 0.04 lands in v[27], which rectifying sets
    // to 0.
    const float values[] = {700,   702,    505,    357, 0, 0.05f, -0.01f, 0,     100000, 72000,
                            690,   691,    498,    363, 0, 0.04f, -0.01f, 0,     100000, 72000,
                            0.01f, -0.02f, 0.015f, 0,   0, 0,     -60,    0.04f, 2};
    std::copy(std::begin(values), std::end(values), r.v);
    return r;
}

// mapx and mapy point into x and y of the same object, so those of a copy would still refer to the
// original. The order of the members matters: y is initialised from x, and the two headers from
// both.
struct Map {
    std::vector<float> x, y;
    tag_TovMatf mapx, mapy;

    // Sizes have the width first, while the headers take rows and then columns. An entry that no
    // function has written stays at -1e6, far from the positions expected.
    explicit Map(const int32_t* size = kOut)
        : x(static_cast<size_t>(size[0] * size[1]), -1e6f),
          y(x),
          mapx{nullptr, size[1], size[0], x.data()},
          mapy{nullptr, size[1], size[0], y.data()} {}

    void expectNear(const std::vector<float>& otherX, const std::vector<float>& otherY,
                    double tolerance) const {
        // A failing ASSERT leaves just this function; the calling test goes on.
        ASSERT_EQ(x.size(), otherX.size());
        for (size_t i = 0; i < x.size(); ++i) {
            ASSERT_NEAR(x[i], otherX[i], tolerance) << i;
            ASSERT_NEAR(y[i], otherY[i], tolerance) << i;
        }
    }
};

// projection points into p, so a copy would refer to the matrices of the original. Rotations,
// lenses and p hold nothing usable until make has succeeded.
struct Rectified {
    _tag_Matrix3f rotation[2];
    float lens[2][8], p[2][12];
    tag_TovMatf projection[2] = {{nullptr, 3, 4, p[0]}, {nullptr, 3, 4, p[1]}};
    _tagRecParameters found{};

    // Changes the record, so a test that needs the original values has to copy it before or call
    // pairRecord() again.
    int32_t make(_tagRecCalibParam& record, int32_t mode) {
        return innerRectify(record.v, kIn, kIn, kOut, kOut, mode == 2 ? kCanvas : kOut, kOut, mode,
                            &rotation[0], &rotation[1], lens[0], lens[1], &projection[0], &projection[1],
                            &found);
    }
};

const float* cameraOf(const _tagRecCalibParam& record, int i) { return record.v + 10 * i; }

// Step by step gives what the functions that do all at once give.
TEST(MapSteps, LeadToTheSameMaps) {
    _tagRecCalibParam record = pairRecord();
    Rectified r;
    ASSERT_EQ(r.make(record, 1), TOV_OK);
    EXPECT_EQ(record.v[27], 0);  // noise
    Map whole[2];
    _tagRecParameters found{};
    RectifyOptions o;
    o.in[0] = o.in[1] = {kIn[0], kIn[1]};
    o.map[0] = o.map[1] = {kOut[0], kOut[1]};
    MapPlanes planes[2];
    for (int i = 0; i < 2; ++i) {
        // The pitch is in bytes: 812 for a row of 203 floats.
        const ptrdiff_t pitch = 4 * kOut[0];
        planes[i] = {
            {whole[i].x.data(), kOut[0], kOut[1], pitch}, {whole[i].y.data(), kOut[0], kOut[1], pitch}, {}};
    }
    // Takes a fresh record, since make has already written to the other one.
    ASSERT_EQ(buildRectifyMaps(nullptr, pairRecord().v, o, planes, found), Status::ok);
    for (int i = 0; i < 2; ++i) {
        Map map;
        std::vector<uint8_t> mask(map.x.size());
        ASSERT_EQ(findDiagonalMapMultiThread(cameraOf(record, i), r.lens[i], &r.rotation[i], &r.projection[i],
                                             kIn[0], kIn[1], &map.mapx, &map.mapy, mask.data()),
                  TOV_OK);
        map.expectNear(whole[i].x, whole[i].y, 0.01);
        for (size_t k = 0; k < mask.size(); ++k) {
            // The last pixel centres, 799 and 599, still count as inside.
            const bool inside = map.x[k] >= 0 && map.x[k] <= 799 && map.y[k] >= 0 && map.y[k] <= 599;
            ASSERT_EQ(mask[k], inside ? 255 : 0);
        }
        Map plain;
        ASSERT_EQ(findMapMultiThread(cameraOf(record, i), r.lens[i], &r.rotation[i], &r.projection[i],
                                     &plain.mapx, &plain.mapy),
                  TOV_OK);
        // Tolerance 0: asking for a mask must not change the map.
        plain.expectNear(map.x, map.y, 0);
    }
    EXPECT_EQ(found.width, r.found.width);
    EXPECT_EQ(found.projection[0], r.found.projection[0]);
}

// Tables from the polynomial describe the same lens, whether a map takes them as a curve or as a lookup.
TEST(MapSteps, TablesAndLookupsFollowThePolynomial) {
    for (const int32_t mode : {0, 1, 2}) {
        // Copied before either function has run, so both start from the same record. They must
        // also leave the same one behind.
        _tagRecCalibParam record = pairRecord(), again = record;
        const int32_t* const canvas = mode == 2 ? kCanvas : kOut;
        Rectified r;
        ASSERT_EQ(r.make(record, mode), TOV_OK);
        _tag_Matrix3f toRay[2];
        // Without measured tables, the two nullptrs below, the 11 values are derived from the
        // polynomial.
        float table[2][11] = {}, *lookup[2];
        _tagRecParameters found{};
        ASSERT_EQ(innerRectify_UsingTable(again.v, kIn, kIn, kOut, kOut, canvas, canvas, mode, false, nullptr,
                                          nullptr, &toRay[0], &toRay[1], table[0], table[1], &lookup[0],
                                          &lookup[1], &found),
                  TOV_OK);
        EXPECT_TRUE(std::equal(again.v, again.v + 38, record.v));
        for (int i = 0; i < 2; ++i) {
            Map polynomial(canvas), curve(canvas), looked(canvas);
            const float* const camera = cameraOf(record, i);
            findMapMultiThread(camera, r.lens[i], &r.rotation[i], &r.projection[i], &polynomial.mapx,
                               &polynomial.mapy);
            findUsingTableMapMultiThread(camera, nullptr, &r.rotation[i], &r.projection[i], table[i],
                                         &curve.mapx, &curve.mapy);
            findUsingTableMapMultiThread_Dis(camera, toRay[i].m, nullptr, lookup[i], &looked.mapx,
                                             &looked.mapy);
            int inside = 0;
            for (size_t k = 0; k < curve.x.size(); ++k) {
                const float x = polynomial.x[k], y = polynomial.y[k];
                // The negated condition also skips a position that isn't a number. Outside the
                // image the three maps aren't compared.
                if (!(x >= 0 && x < 800 && y >= 0 && y < 600)) continue;
                ++inside;
                ASSERT_NEAR(curve.x[k], x, 0.5);
                ASSERT_NEAR(curve.y[k], y, 0.5);
                ASSERT_NEAR(looked.x[k], curve.x[k], 0.15);
                ASSERT_NEAR(looked.y[k], curve.y[k], 0.15);
            }
            // Keeps the test from passing with hardly anything compared; the smaller map has 203 *
            // 151 = 30653 entries.
            EXPECT_GT(inside, 20000);
            PlatMemFree(nullptr, lookup[i]);
        }
    }
}

// Where a lens was measured towards the corners only, its cameras leave the polynomial at different radii.
TEST(MapSteps, MeasuredTablesCorrectTheCorners) {
    _tagRecCalibParam record = pairRecord();
    const float measured[] = {0, 31, 32, 33, 34, 35, 36, 37, 38, 39, 40};
    _tag_Matrix3f toRay[2];
    float table[2][11], own[11], *lookup[2];
    _tagRecParameters found{};
    ASSERT_EQ(
        innerRectify_UsingTable(record.v, kIn, kIn, kOut, kOut, kOut, kOut, 1, false, measured, measured,
                                &toRay[0], &toRay[1], table[0], table[1], &lookup[0], &lookup[1], &found),
        TOV_OK);
    for (size_t i = 0; i < 2; ++i) {
        const float* const c = record.v + 10 * i;
        KSSC_k2Table(kIn[0], kIn[1], own, c[0], c[5], c[6], c[7], 0, 0, 0);
        // Entries below the joint come from the polynomial, those above it from the measurement,
        // and at the joint the two are averaged. For camera 0 entry 9 is (own[9] + 39) / 2 and
        // entry 10 is 40; for camera 1 the mean is already at 8.
        const size_t joint = i == 0 ? 9 : 8;
        for (size_t k = 0; k < 11; ++k) {
            const float expected = k < joint ? own[k] : k > joint ? measured[k] : (own[k] + measured[k]) / 2;
            EXPECT_NEAR(table[i][k], expected, 1e-5) << i << ' ' << k;
        }
        PlatMemFree(nullptr, lookup[i]);
    }
}

TEST(MapSteps, LookupsEndWithTheirLastFactor) {
    // Entries stand for tenths of the corner's radius and values for percent: 1 at 0.9 and 2 at
    // the corner. With 400 and 300 the corner is 500 away, so a step is 50.
    const float table[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2};
    float lookup[1200] = {};
    ASSERT_EQ(findDisMapMultiThread(table, 700, 400, 300, lookup), TOV_OK);
    EXPECT_EQ(lookup[0], 1);
    // Entry i belongs to the squared radius 1024 * i. For 269 the radius is 524.8 or 10.5 steps,
    // and the last slope, carried on past the corner, gives about 2.5 percent.
    EXPECT_NEAR(lookup[269], 1 + 0.02 * 1 + 0.01 * (std::sqrt(1024 * 269.0) / 50 - 10),
                1e-5);          // 1.05 corners
    EXPECT_EQ(lookup[352], 1);  // 1.2 corners
    // 700 is the last entry to be filled, so 701 keeps its 0.
    EXPECT_EQ(lookup[701], 0);

    // A map far larger than what the lookup was made for stays a map.
    const float camera[] = {500, 500, 400, 300}, short_lookup[] = {1.5f, 1.5f, 0};
    const float toRay[] = {0.01f, 0, 0, 0, 0.01f, 0, 0, 0, 1};
    Map map;
    ASSERT_EQ(findUsingTableMapMultiThread_Dis(camera, toRay, nullptr, short_lookup, &map.mapx, &map.mapy),
              TOV_OK);
    // Pixel 202 looks 1010 pixels to the right, and 1010 * 1010 / 1024 asks for entry 996. The
    // lookup ends at its 0, so the factor before it, 1.5, is used.
    EXPECT_NEAR(map.x[202], 400 + 500 * 2.02 * 1.5, 0.01);

    Map same;
    std::vector<uint8_t> mask(same.x.size());
    ASSERT_EQ(findDiagonalUsingTableMapMultiThread_Dis(camera, toRay, nullptr, short_lookup, 800, 600,
                                                       &same.mapx, &same.mapy, mask.data()),
              TOV_OK);
    same.expectNear(map.x, map.y, 0);
    // The first pixel looks at (400, 300), while pixel 202 looks at x = 1915, to the right of an
    // image 800 wide.
    EXPECT_EQ(mask[0], 255);
    EXPECT_EQ(mask[202], 0);

    int32_t largest = 0;
    findMaxR2(toRay, 201, 101, 500, 400, &largest);
    // The last pixel, (200, 100), has the ray (2, 1), which times 500 and 400 gives 1000 and 400.
    EXPECT_EQ(largest, 1000 * 1000 + 400 * 400 + 10 * 201);  // the farthest corner, and room behind it

    // Nothing has to stand behind the entries that the map asks for.
    findMaxR2(toRay, kOut[0], kOut[1], 500, 500, &largest);
    // 1010 * 1010 + 750 * 750 + 10 * 203, shifted by 10, is 1547, and entry 0 makes it 1548
    // elements. No 0 ends this lookup, so a search for one would run out of the vector.
    std::vector<float> exact(static_cast<size_t>(largest >> 10) + 1);
    ASSERT_EQ(findDisMapMultiThread(table, largest >> 10, 900, 700, exact.data()), TOV_OK);
    ASSERT_EQ(findUsingTableMapMultiThread_Dis(camera, toRay, nullptr, exact.data(), &map.mapx, &map.mapy),
              TOV_OK);
    // 1258 / 1140 is 1.103 corners, which makes the factor about 1.0303.
    const double corner = std::hypot(1010, 750) / std::hypot(900, 700);
    EXPECT_NEAR(map.x[202 + 150 * 203], 400 + 1010 * (1 + 0.01 * (10 * corner - 8)), 0.2);
}

TEST(MapSteps, EachCameraKeepsItsViewWithoutTurning) {
    _tagRecCalibParam record = pairRecord();
    const float measured[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    _tag_Matrix3f toRay[2], tele;
    float table[2][11] = {}, *lookup[3];
    ASSERT_EQ(innerUndistort_UsingTable(record.v, kIn, kIn, kIn, nullptr, kIn, kIn, measured, measured,
                                        &toRay[0], &toRay[1], table[0], table[1], &lookup[0], &lookup[1]),
              TOV_OK);
    const float* const c = cameraOf(record, 1);
    // The projection repeats the camera's own focal lengths and centre. Without rotation, and with
    // measured tables of zeros, each pixel has to look at itself.
    float p[] = {c[0], 0, c[2], 0, 0, c[1], c[3], 0, 0, 0, 1, 0};
    const tag_TovMatf projection{nullptr, 3, 4, p};
    const _tag_Matrix3f one{{1, 0, 0, 0, 1, 0, 0, 0, 1}};
    ASSERT_EQ(innerUndistortTele_UsingTable(c, &projection, one, kIn[0], kIn[1], measured, &tele, table[1],
                                            &lookup[2]),
              TOV_OK);
    Map map(kIn);
    for (const auto& [ray, factors] : {std::pair{&toRay[1], lookup[1]}, {&tele, lookup[2]}}) {
        findUsingTableMapMultiThread_Dis(c, ray->m, nullptr, factors, &map.mapx, &map.mapy);
        // 997 and 800 have no common factor, so the samples move through different columns instead
        // of repeating a few.
        for (int i = 0; i < 800 * 600; i += 997) {
            ASSERT_NEAR(map.x[static_cast<size_t>(i)], i % 800, 0.01);
            ASSERT_NEAR(map.y[static_cast<size_t>(i)], i / 800, 0.01);
        }
    }
    for (float* l : lookup) PlatMemFree(nullptr, l);
}

TEST(MapSteps, CombinesLensesAndOtherMaps) {
    const float camera[] = {500, 500, 400, 300}, k[] = {500, 0, 400, 0, 500, 300, 0, 0, 1};
    // twice is a lookup with a single factor, ended by its 0.
    const float lens[] = {0.1f, 0, 0.01f, 0.02f, 0, 0, 0, 0}, twice[] = {1.25f, 0};
    float p[] = {100, 0, 101, 0, 0, 100, 75, 0, 0, 0, 1, 0};
    const tag_TovMatf projection{nullptr, 3, 4, p};
    const _tag_Matrix3f one{{1, 0, 0, 0, 1, 0, 0, 0, 1}};
    Map map, ideal, through;
    ASSERT_EQ(findMapMultiThread_UsingTableUndistortFirst(camera, lens, &one, &projection, nullptr, twice,
                                                          &map.mapx, &map.mapy),
              TOV_OK);
    // Pixel (150, 20) gives u = 0.49 and v = -0.55. The factor 1.25 applies to the radial part
    // alone; the tangential terms take u and v as they are. x comes to about 730.4.
    const double u = (150 - 101) / 100.0, v = (20 - 75) / 100.0, r2 = u * u + v * v, g = 1 + 0.1 * r2;
    const size_t at = 20 * 203 + 150;
    EXPECT_NEAR(map.x[at], 400 + 500 * (1.25 * u * g + 0.01 * 2 * u * v + 0.02 * (r2 + 2 * u * u)), 0.01);
    EXPECT_NEAR(map.y[at], 300 + 500 * (1.25 * v * g + 0.02 * 2 * u * v + 0.01 * (r2 + 2 * v * v)), 0.01);

    ASSERT_EQ(InitDistortRectifyMap(k, &one, &projection, &ideal.mapx, &ideal.mapy), TOV_OK);
    EXPECT_NEAR(ideal.x[at], 400 + 500 * u, 0.001);
    // The last piece of a curve goes on up to 1.1 corners.
    const float curve[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2};
    ASSERT_EQ(findUsingTableMapMultiThread(camera, nullptr, &one, &projection, curve, &map.mapx, &map.mapy),
              TOV_OK);
    // 505 to the right and 150 down is 1.054 corners, where the last slope still holds. Row 127 is
    // at 1.136 corners, where the factor falls back to 1.
    EXPECT_NEAR(map.x[105 * 203 + 202], 400 + 505 * (1 + 0.01 * (10 * std::hypot(1.01, 0.3) - 8)), 0.01);
    EXPECT_NEAR(map.x[127 * 203 + 202], 400 + 505, 0.001);

    // A map of a quarter of the size that shifts by (3, -2).
    std::vector<float> shiftX(200 * 150), shiftY(shiftX.size());
    for (size_t i = 0; i < shiftX.size(); ++i) {
        shiftX[i] = static_cast<float>(4 * (i % 200) + 3);
        shiftY[i] = static_cast<float>(4 * (i / 200)) - 2;
    }
    const int32_t size[] = {200, 150}, scale[] = {4, 4};
    // 800 is the pitch of the other map in bytes, 200 floats. The ideal x of 645 falls on its
    // column 161.25, so interpolation has to give 4 * 161.25 + 3 = 648.
    ASSERT_EQ(findMapMultiThread_UsingMap(shiftX.data(), shiftY.data(), size, 800, scale, 0, camera, &one,
                                          &projection, &through.mapx, &through.mapy),
              TOV_OK);
    EXPECT_NEAR(through.x[at], ideal.x[at] + 3, 0.01);
    EXPECT_NEAR(through.y[at], ideal.y[at] - 2, 0.01);
    // The first pixel looks to the left of the other map, which goes on there; the last one beyond its end.
    EXPECT_NEAR(through.x[0], 400 - 505 + 3, 0.01);
    EXPECT_NEAR(through.y[0], 300 - 375 - 2, 0.01);
    // The ideal x is 905 here. To the right the last column is repeated, not carried on as on the
    // left.
    EXPECT_NEAR(through.x[202], 4 * 199 + 3, 0.01);
}

TEST(MapSteps, RefuseWhatCannotBe) {
    _tagRecCalibParam record = pairRecord();
    Rectified r;
    EXPECT_EQ(r.make(record, 3), TOV_INVALID);
    Map map, other(kIn);
    // mapx is 203 x 151 but the other mapy 800 x 600; the two have to be of one size.
    EXPECT_EQ(
        findMapMultiThread(record.v, r.lens[0], &r.rotation[0], &r.projection[0], &map.mapx, &other.mapy),
        TOV_INVALID);
    _tag_Matrix3f toRay[2];
    float table[2][11] = {}, *lookup[2] = {};
    // Whichever of the two allocations fails, no first lookup may be left for the caller.
    for (const int failing : {1, 2}) {
        const test::FailAllocation fail(failing);
        EXPECT_EQ(innerRectify_UsingTable(record.v, kIn, kIn, kOut, kOut, kOut, kOut, 1, false, nullptr,
                                          nullptr, &toRay[0], &toRay[1], table[0], table[1], &lookup[0],
                                          &lookup[1], &r.found),
                  TOV_NO_MEMORY);
        EXPECT_EQ(lookup[0], nullptr);
    }
    // A focal length of 0 leaves no way to turn pixels into rays.
    record.v[0] = 0;
    EXPECT_EQ(r.make(record, 1), TOV_INVALID);
}

}  // namespace
}  // namespace tov
