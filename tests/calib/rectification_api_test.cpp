// The exported functions that rectify in one call, by their names: each must choose the turns, the lens and
// the sampling that its name says.
#include "tovalin/toolkit/rectification.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <vector>

#include "calib/camera_model.h"
#include "calib/warp.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

// Both are indexed by camera. The two maps differ in size, so that mixed-up sizes show.
constexpr ImageSize kIn[] = {{160, 120}, {128, 96}}, kMap[] = {{80, 60}, {92, 70}};

/// Two cameras that differ, are turned to each other and bend outwards.
const float kRecord[38] = {120,    120.5f, 81,     59,    0, 0.03f, -0.02f, 0,    16000, 12000,
                           101,    100.8f, 63,     48.9f, 0, 0.05f, 0.01f,  0,    12800, 9600,
                           0.014f, -0.02f, 0.026f, 0,     0, 0,     -20,    0.5f, 1};

// The buffers that a map builder fills for both cameras, with the parameters it reports. A buffer
// has the size of its camera's entry in kMap, even when a builder is told only the first size.
struct Maps {
    std::vector<float> x[2], y[2];
    _tagRecParameters found{};

    Maps() {
        for (int i = 0; i < 2; ++i) x[i].resize(static_cast<size_t>(kMap[i].width) * kMap[i].height);
        y[0] = x[0], y[1] = x[1];
    }
    // Views on the buffers without a mask, valid only while this object lives. The pitch is in
    // bytes, 4 per float, so 320 for the first map.
    MapPlanes planes(int i) {
        const auto plane = [&](std::vector<float>& v) {
            return Plane<float>{v.data(), kMap[i].width, kMap[i].height, 4 * ptrdiff_t{kMap[i].width}};
        };
        return {plane(x[i]), plane(y[i]), {}};
    }
};

/// What a lens does at each tenth of the way to the corner, and something that no lens here does.
struct Tables {
    // lens holds the curve of each camera's own polynomial, which must reproduce the polynomial's
    // maps. other rises by 0.5 per entry for the first camera and by 1 for the second, so that
    // ignored or swapped tables show.
    DistortionCurve lens[2], other[2];
    Tables() {
        for (size_t i = 0; i < 2; ++i) {
            const CameraModel c = CameraPair(kRecord).camera[i];
            lens[i] = curveOf(c, std::hypot(c.cx, c.cy));
            for (size_t k = 0; k < 11; ++k) other[i][k] = static_cast<float>(k * (i + 1)) / 2;
        }
    }
};

// Built once at first use and kept until the program ends, so the pointers into it that the
// functions below capture stay valid.
const Tables& tables() {
    static const Tables t;
    return t;
}

using Fill = std::function<int32_t(Maps&)>;

/// The map builders take their arguments in three orders.
template <class Builder, class... More>
Fill sized(Builder build, More... more) {
    // Captures by copy, because the returned function outlives this call; what the pointers in
    // more refer to must live as long. This order gives each camera its own map size.
    return [=](Maps& m) {
        return build(kIn[0].width, kIn[0].height, kIn[1].width, kIn[1].height, kMap[0].width, kMap[0].height,
                     kMap[1].width, kMap[1].height, m.x[0].data(), m.y[0].data(), m.x[1].data(),
                     m.y[1].data(), kRecord, &m.found, more...);
    };
}
// Passes one map size for both cameras. The second camera's buffers have 92 x 70 = 6440 entries,
// of which 80 x 60 = 4800 belong to the map; the rest stay zero, so difference() finds nothing
// there.
template <class Builder, class... More>
Fill alike(Builder build, More... more) {
    return [=](Maps& m) {
        return build(kIn[0].width, kIn[0].height, kIn[1].width, kIn[1].height, kMap[0].width, kMap[0].height,
                     m.x[0].data(), m.y[0].data(), m.x[1].data(), m.y[1].data(), kRecord, &m.found, more...);
    };
}
// Takes both map sizes, then 80 x 60 again after the record as the size that sets the scale. The
// two nulls leave out the masks.
template <class Builder, class... More>
Fill diagonal(Builder build, More... more) {
    return [=](Maps& m) {
        return build(kIn[0].width, kIn[0].height, kIn[1].width, kIn[1].height, kMap[0].width, kMap[0].height,
                     kMap[1].width, kMap[1].height, kRecord, 80, 60, m.x[0].data(), m.y[0].data(),
                     m.x[1].data(), m.y[1].data(), &m.found, nullptr, nullptr, more...);
    };
}

// Returns the largest deviation along either axis, not the distance: 0.04 in x and 0.05 in y give
// 0.05.
double difference(const Maps& a, const Maps& b, int camera) {
    double most = 0;
    for (size_t i = 0; i < a.x[camera].size(); ++i) {
        const double x = a.x[camera][i], y = a.y[camera][i];
        // Only pixels that a maps into the source image count; if there are none, the result is 0.
        if (x < 0 || y < 0 || x >= kIn[camera].width || y >= kIn[camera].height) continue;
        most = std::max({most, std::fabs(x - b.x[camera][i]), std::fabs(y - b.y[camera][i])});
    }
    return most;
}

TEST(RectificationNames, TablesStandForTheLens) {
    const float *first = tables().lens[0].data(), *second = tables().lens[1].data();
    const float *otherFirst = tables().other[0].data(), *otherSecond = tables().other[1].data();
    // Three ways to build the same kind of map: from the record's polynomial, from tables made of
    // that polynomial, and from tables that describe another lens.
    const struct {
        const char* name;
        Fill polynomial, byTables, byOthers;
    } cases[] = {{"centred", alike(KSSC_Gen_WTRectificationMap),
                  alike(KSSC_Gen_WTRectificationMapUsingTable, true, first, second),
                  alike(KSSC_Gen_WTRectificationMapUsingTable, true, otherFirst, otherSecond)},
                 {"main camera stays", alike(KSSC_Gen_WTRectificationMap_W),
                  alike(KSSC_Gen_WTRectificationMap_WUsingTable, true, first, second),
                  alike(KSSC_Gen_WTRectificationMap_WUsingTable, true, otherFirst, otherSecond)},
                 {"centred, larger", sized(KSSC_Gen_WTRectification_LargeFOV_Map),
                  sized(KSSC_Gen_WTRectificationMap_LargeFOV_UsingTable, true, first, second),
                  sized(KSSC_Gen_WTRectificationMap_LargeFOV_UsingTable, true, otherFirst, otherSecond)},
                 {"main camera stays, larger", sized(KSSC_Gen_WTRectificationMap_LargeFOV_W),
                  sized(KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable, true, first, second),
                  sized(KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable, true, otherFirst, otherSecond)},
                 {"diagonal", diagonal(KSSC_Gen_WTRectification_diagonal),
                  diagonal(KSSC_Gen_WTRectification_diagonal_UsingTable, true, first, second),
                  diagonal(KSSC_Gen_WTRectification_diagonal_UsingTable, true, otherFirst, otherSecond)}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Maps polynomial, byTables, byOthers;
        ASSERT_EQ(c.polynomial(polynomial), 0);
        ASSERT_EQ(c.byTables(byTables), 0);
        ASSERT_EQ(c.byOthers(byOthers), 0);
        for (const int camera : {0, 1}) {
            EXPECT_LT(difference(polynomial, byTables, camera), 0.06);  // straight between the entries
            // Without this, a builder that ignores its tables and uses the polynomial would pass
            // the check above.
            EXPECT_GT(difference(polynomial, byOthers, camera), 1);
        }

        // The way back, each with the lens that led there.
        std::vector<float> x(80 * 60), y(x), tableX(x), tableY(x);
        // Needs the found of a finished build: the inverse gets no record, only these parameters.
        ASSERT_EQ(KSSC_Gen_WTiRectTeleMap(80, 60, x.data(), y.data(), &polynomial.found), 0);
        ASSERT_EQ(KSSC_Gen_WTiRectTeleMap_UsingTable(80, 60, tableX.data(), tableY.data(), &byTables.found,
                                                     first, true),
                  0);
        for (size_t i = 0; i < x.size(); ++i) {
            // Compares only positions within the 80 x 60 rectified image; NaN fails the condition
            // too.
            if (x[i] >= 0 && y[i] >= 0 && x[i] < 80 && y[i] < 60) {
                ASSERT_NEAR(x[i], tableX[i], 0.03);
            }
        }
    }
}

// Source and target images for both cameras. The image structs point into the vectors of the same
// object, so a copied Pictures would still refer to the original's pixels.
struct Pictures {
    std::vector<uint8_t> in[2], out[2];
    Image src[2], dst[2];

    Pictures() {
        for (int i = 0; i < 2; ++i) {
            const auto image = [](std::vector<uint8_t>& pixels, ImageSize s) {
                pixels.resize(static_cast<size_t>(s.width) * s.height);
                return Image{TOV_GRAY8, s.width, s.height, {pixels.data()}, {s.width}};
            };
            src[i] = image(in[i], kIn[i]);
            dst[i] = image(out[i], kMap[i]);
            // The steps of this pattern change along a row, so a shifted sample shows. Values wrap
            // at 256 and are the same in each Pictures: for k = 50 in the first image, 2500 / 7 =
            // 357 is stored as 101.
            for (size_t k = 0; k < in[i].size(); ++k) in[i][k] = static_cast<uint8_t>(k * k / 7 + 50 * i);
        }
    }
};

TEST(RectificationNames, ImagesAreDrawnThroughTheMapsOfTheSameName) {
    const float *first = tables().other[0].data(), *second = tables().other[1].data();
    using Draw = std::function<int32_t(Pictures&, _tagRecParameters&)>;
    const auto plain = [](auto draw, auto... more) -> Draw {
        return [=](Pictures& p, _tagRecParameters& found) {
            return draw(&p.src[0], &p.src[1], kRecord, &p.dst[0], &p.dst[1], &found, more...);
        };
    };
    const auto turned = [](auto draw, auto... more) -> Draw {
        return [=](Pictures& p, _tagRecParameters& found) {
            return draw(&p.src[0], &p.src[1], kRecord, 80, 60, &p.dst[0], &p.dst[1], &found, nullptr, nullptr,
                        more...);
        };
    };
    // draw does in one call what maps and sampling do in two steps. The maps are built by the
    // functions that take both sizes, since the two target images differ in size.
    const struct {
        const char* name;
        Draw draw;
        Fill maps;
        Sampling sampling;
    } cases[] = {
        {"centred", plain(KSSC_WTRectification), sized(KSSC_Gen_WTRectification_LargeFOV_Map),
         Sampling::bilinear},
        {"main camera stays", plain(KSSC_WTRectification_W), sized(KSSC_Gen_WTRectificationMap_LargeFOV_W),
         Sampling::bilinear},
        {"centred, by tables", plain(KSSC_WTRectificationUsingTable, true, first, second),
         sized(KSSC_Gen_WTRectificationMap_LargeFOV_UsingTable, true, first, second), Sampling::box},
        {"main camera stays, by tables", plain(KSSC_WTRectification_WUsingTable, true, first, second),
         sized(KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable, true, first, second), Sampling::box},
        {"diagonal", turned(KSSC_WTRectification_diagonal), diagonal(KSSC_Gen_WTRectification_diagonal),
         Sampling::box},
        {"diagonal, by tables", turned(KSSC_WTRectification_diagonal_UsingTable, true, first, second),
         diagonal(KSSC_Gen_WTRectification_diagonal_UsingTable, true, first, second), Sampling::box}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Pictures p, expected;
        Maps maps;
        _tagRecParameters found;
        ASSERT_EQ(c.draw(p, found), 0);
        ASSERT_EQ(c.maps(maps), 0);
        for (int i = 0; i < 2; ++i) {
            // Draws the same source pixels through the separately built map. The comparison is
            // byte for byte, so that another map or sampling shows.
            ASSERT_EQ(findRectifyIMGMultiThread(nullptr, expected.src[i], maps.planes(i), expected.dst[i],
                                                c.sampling),
                      Status::ok);
            EXPECT_TRUE(p.out[i] == expected.out[i]) << i;
        }
    }
}

TEST(RectificationNames, TheCorrectedLensAndItsWayBack) {
    const float *first = tables().other[0].data(), *second = tables().other[1].data();
    Pictures p, expected;
    // These maps come in a single size for both cameras, so the second target shrinks from 92 x 70
    // to 80 x 60 within the same buffer.
    p.dst[1] = expected.dst[1] = {TOV_GRAY8, 80, 60, {p.out[1].data()}, {80}};
    // The chained assignment pointed both images at p's pixels; this returns expected to its own.
    expected.dst[1].planes[0] = expected.out[1].data();
    Maps maps;
    _tagRecParameters found;
    ASSERT_EQ(KSSC_WTRectification_WTUsingTableUndistortFirst(&p.src[0], &p.src[1], kRecord, &p.dst[0],
                                                              &p.dst[1], &found, first, second),
              0);
    ASSERT_EQ(alike(KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst, first, second)(maps), 0);
    ASSERT_EQ(findRectifyIMGMultiThread(nullptr, expected.src[0], maps.planes(0), expected.dst[0],
                                        Sampling::bilinear),
              Status::ok);
    EXPECT_TRUE(p.out[0] == expected.out[0]);

    // What was drawn goes back through the inverse map of the same name.
    std::vector<float> x(80 * 60), y(x);
    std::vector<uint8_t> back[2] = {std::vector<uint8_t>(80 * 60), std::vector<uint8_t>(80 * 60)};
    Image to[2];
    for (int i = 0; i < 2; ++i) to[i] = {TOV_GRAY8, 80, 60, {back[i].data()}, {80}};
    ASSERT_EQ(KSSC_Gen_WTiRectTeleMap_WTUsingTableUndistortFirst(80, 60, x.data(), y.data(), first, &found),
              0);
    // back[0] takes the picture drawn through an explicit inverse map and back[1] the one drawn in
    // a single call; the two must match.
    ASSERT_EQ(tovRemapBack_Gray(&p.dst[0], &to[0], x.data(), y.data()), 0);
    ASSERT_EQ(KSSC_WTiRectTele_WTUsingTableUndistortFirst(&p.dst[0], &to[1], first, &found), 0);
    EXPECT_TRUE(back[0] == back[1]);
    // The inverse without the correction step redraws only back[0], so it must now differ from
    // back[1], until the matching single call redraws that one too.
    ASSERT_EQ(KSSC_Gen_WTiRectTeleMap_UsingTable(80, 60, x.data(), y.data(), &found, first, true), 0);
    ASSERT_EQ(tovRemapBack_Gray(&p.dst[0], &to[0], x.data(), y.data()), 0);
    EXPECT_FALSE(back[0] == back[1]);
    ASSERT_EQ(KSSC_WTiRectTele_UsingTable(&p.dst[0], first, true, &to[1], &found), 0);
    EXPECT_TRUE(back[0] == back[1]);
}

TEST(RectificationNames, MapsOfMakersOnlyDescribe) {
    _tagRecParameters found{}, same{};
    Maps maps;
    ASSERT_EQ(alike(KSSC_Gen_WTRectificationMap_W)(maps), 0);
    // With null images and maps the call still succeeds and fills found, whose projection must be
    // that of the map that keeps the main camera.
    ASSERT_EQ(
        KSSC_Gen_WTRectificationMap_WTUsingMap(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 160, 120,
                                               128, 96, 80, 60, kRecord, &found, nullptr, nullptr),
        0);
    EXPECT_EQ(found.projection[0], maps.found.projection[0]);
    EXPECT_EQ(KSSC_Gen_WTiRectTeleMap_WTUsingMap(80, 60, maps.x[0].data(), maps.y[0].data(), nullptr, nullptr,
                                                 nullptr, &same),
              TOV_UNSUPPORTED);
    Pictures p;
    EXPECT_EQ(KSSC_WTiRectTele_WTUsingMap(&p.src[0], &p.dst[0], nullptr, nullptr, nullptr, &found),
              TOV_UNSUPPORTED);

    // A map that a caller holds draws like one of ours.
    Pictures own;
    // Rows come before columns here: 60, 80 for a map that is 80 wide.
    const tag_TovMatf mapx{nullptr, 60, 80, maps.x[0].data()}, mapy{nullptr, 60, 80, maps.y[0].data()};
    WarpLocalRectImage(&p.src[0], &mapx, &mapy, &p.dst[0]);
    ASSERT_EQ(findRectifyIMGMultiThread(nullptr, own.src[0], maps.planes(0), own.dst[0], Sampling::box),
              Status::ok);
    EXPECT_TRUE(p.out[0] == own.out[0]);
}

}  // namespace
}  // namespace tov
