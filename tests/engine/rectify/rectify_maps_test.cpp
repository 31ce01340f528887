/*
 * Checks how lens distortion enters the rectifying maps: through a polynomial, through tables
 * sampled along the half diagonal, or through a blend of both. Each test makes maps from two
 * descriptions of the same lens and measures the largest distance between the positions in them.
 * Expected maps come from the same generator, so what is tested is that the descriptions agree,
 * not the positions themselves.
 */
#include "engine/rectify/rectify_maps.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "support/pools.h"
#include "tovalin/toolkit/rectification.h"

namespace tov {
namespace {

/// Two lenses calibrated on 4:3, and frames with all of that image or with a part cut from its middle.
MapsInput input(MatSize frame, bool anyAngle = false) {
    // The first ten values belong to the main camera and the next ten to the auxiliary one.
    // Entries from 26 on hold the baseline, here 20 long and along the rows.
    MapsInput in;
    in.mainFrame = in.auxFrame = frame;
    in.work = {frame.width / 2, frame.height / 2};
    const float values[] = {1150, 1152, 801, 599, 0, -0.08f, 0.01f, 0, 160000, 120000,
                            1140, 1141, 799, 602, 0, -0.06f, 0.02f, 0, 160000, 120000};
    std::copy(std::begin(values), std::end(values), in.cameras.begin());
    in.cameras[21] = 0.01f;
    in.cameras[26] = -20;
    if (anyAngle) {
        // The baseline keeps its length but turns by 30 degrees, to about (-17.3, -10). The image
        // angle is the rest of the full circle, 330.
        const float angle = 30 * std::numbers::pi_v<float> / 180;
        in.cameras[26] = -20 * std::cos(angle), in.cameras[27] = -20 * std::sin(angle);
        in.imageDegree = 330;
    }
    return in;
}

/// What the polynomial says at tenths of the frame's half diagonal.
DistortionTable tableOf(const MapsInput& in, int camera) {
    const float* const c = in.cameras.data() + 10 * camera;
    DistortionTable table;
    KSSC_k2Table(in.mainFrame.width, in.mainFrame.height, table.data(), c[0], c[5], c[6], c[7], 0, 0, 0);
    return table;
}

RectifyMaps mapsFor(const MapsInput& in) {
    const test::Pool pool;
    RectifyMaps maps;
    // An angle other than 0 selects the diagonal generator.
    EXPECT_EQ((in.imageDegree ? genRectifyMapsDiagonal : genRectifyMaps)(pool, in, maps), Status::ok);
    return maps;
}

/// In pixels of the frames. What lies outside of them is of no use.
float largestDifference(const RectifyMaps& a, const RectifyMaps& b) {
    const auto width = static_cast<float>(a.madeFrom.mainFrame.width),
               height = static_cast<float>(a.madeFrom.mainFrame.height);
    // Maps of different sizes count as infinitely far apart, so a comparison with a limit fails.
    float largest = a.mainMapX.size() == b.mainMapX.size() ? 0 : INFINITY;
    const auto compare = [&](const Buf<float>& ax, const Buf<float>& ay, const Buf<float>& bx,
                             const Buf<float>& by) {
        for (int64_t i = 0; i < std::min(ax.size(), bx.size()); ++i) {
            // The positions in `a` alone decide what is skipped, so the first argument has to be
            // the reference.
            if (ax[i] < 0 || ay[i] < 0 || ax[i] > width || ay[i] > height) continue;
            largest = std::max({largest, std::fabs(ax[i] - bx[i]), std::fabs(ay[i] - by[i])});
        }
    };
    compare(a.mainMapX, a.mainMapY, b.mainMapX, b.mainMapY);
    compare(a.auxMapX, a.auxMapY, b.auxMapX, b.auxMapY);
    return largest;
}

TEST(RectifyMaps, TablesOfTheLensChangeNothing) {
    for (const MapsInput& plain : {input({1600, 1200}), input({1600, 900}), input({1600, 900}, true)}) {
        // Names the failing case: 1200, 900, or 901 for the turned one.
        SCOPED_TRACE(plain.mainFrame.height + (plain.imageDegree ? 1 : 0));
        const RectifyMaps expected = mapsFor(plain);
        MapsInput in = plain;
        DistortionSettings& d = in.distortion;
        d.distortionTableMain = tableOf(in, 0), d.distortionTableAux = tableOf(in, 1);
        d.distortionCoefEnabled = true;
        EXPECT_LT(largestDifference(expected, mapsFor(in)), 0.2);  // outer entries as measured
        d.fullDistortionCoef = true;
        EXPECT_LT(largestDifference(expected, mapsFor(in)), 0.2);
    }
}

/// The lens's own curve up to each camera's start, and what was measured from there on.
TEST(RectifyMaps, BlendsTablesFromEachCamerasStartOn) {
    MapsInput blended = input({1600, 1200}), byHand = blended;
    // Odd terms, three per camera from entry 32 on: the linear one of the main camera and the
    // cubic one of the auxiliary camera. `byHand` was copied before and lacks them, so they reach
    // its maps through its table entries alone.
    blended.cameras[32] = 0.003f, blended.cameras[36] = -0.002f;
    DistortionSettings &d = blended.distortion, &e = byHand.distortion;
    // The nines before each start are far from the lens's curve and would show in the maps if they
    // were used.
    d.distortionTableMain = {9, 9, 9, 9, 2, 2.5f, 3, 3.5f, 4, 4.5f, 5};
    d.distortionTableAux = {9, 9, 9, 9, 9, 9, 9, -3, -4, -5, -6};
    d.distortionCoefEnabled = d.fullDistortionCoef = true;
    d.fullCoefStartMain = 4, d.fullCoefStartAux = 7;

    e = d;
    // With a start of 0 the whole table counts, including the entries computed below.
    e.fullCoefStartMain = e.fullCoefStartAux = 0;
    const auto inner = [&](size_t camera, size_t i) {
        const float* const c = blended.cameras.data() + 10 * camera;
        const float* const odd = blended.cameras.data() + 32 + 3 * camera;
        const float r = static_cast<float>(i) * 100 / c[0];  // half the diagonal has 1000 pixels
        // In percent of the radius. For the main camera's entry 3, r is 300 / 1150 = 0.261, and
        // the terms add up to about -0.46.
        return 100 * (c[5] * r * r + c[6] * r * r * r * r + odd[0] * r + odd[1] * r * r * r);
    };
    for (size_t i = 0; i < 4; ++i) (*e.distortionTableMain)[i] = inner(0, i);
    for (size_t i = 0; i < 7; ++i) (*e.distortionTableAux)[i] = inner(1, i);
    EXPECT_LT(largestDifference(mapsFor(byHand), mapsFor(blended)), 0.01);
}

/// A lens without a polynomial has nothing but its tables, in whatever order they are applied.
TEST(RectifyMaps, TablesCorrectThePolynomial) {
    MapsInput in = input({1600, 1200});
    // Clears the polynomials of both cameras, as the third coefficient is 0 already.
    for (const size_t i : {5, 6, 15, 16}) in.cameras[i] = 0;
    DistortionSettings& d = in.distortion;
    d.distortionTableMain = {0, 0.1f, 0.3f, 0.6f, 1, 1.5f, 2.1f, 2.8f, 3.6f, 4.5f, 5.5f};
    d.distortionTableAux = {0, 0, 0, 0, -1, -2, -3, -4, -5, -6, -7};
    d.distortionCoefEnabled = d.fullDistortionCoef = true;
    d.fullCoefStartMain = d.fullCoefStartAux = 0;
    const RectifyMaps expected = mapsFor(in);
    d.distortionCoefEnabled = d.fullDistortionCoef = false;
    // Without this the last check could pass with tables that do nothing. The main table's last
    // entry alone, 5.5 percent at 1000 pixels, amounts to some 55 pixels.
    EXPECT_GT(largestDifference(expected, mapsFor(in)), 20);
    d.undistortByTableFirst = true;
    EXPECT_LT(largestDifference(expected, mapsFor(in)), 0.01);
}

}  // namespace
}  // namespace tov
