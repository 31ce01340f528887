/*
 * Warps known pictures through a homography and compares pixels with the place they come from,
 * which sourceOf finds by inverting the matrix. The pictures are a smooth formula, plain colours
 * or whatever the planes hold at first, wrapped as images by imageOf and wordsOf. warpProjective
 * leaves pixels without a source as they were, while the two-plane warps fill them by border mode.
 * The last tests compare two warps with each other and check which calls are refused.
 */
#include "engine/variants/warp_image.h"

#include <algorithm>
#include <cmath>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Both are odd, so half-size chroma has 33 x 22 pixels and none for the last luma column and row.
constexpr int kWidth = 67, kHeight = 45;

/// Five degrees about the middle, and some perspective.
Mat3 tilt() {
    const double c = std::cos(0.087), s = std::sin(0.087);
    // Turns about (33, 22), the middle pixel of 67 x 45, which itself lands on (34.3, 21.6).
    return Mat3::translation(33, 22) * Mat3{{c, -s, 1.3, s, c, -0.4, 1e-4, -5e-5, 1}} *
           Mat3::translation(-33, -22);
}

// Stays between 10 and 230, so it fits a byte and can't be mistaken for the 3 that marks untouched
// pixels.
double smooth(double x, double y) { return 120 + 60 * std::sin(x / 9) + 50 * std::cos(y / 7); }

// The scale turns plane positions into luma positions: at half size, chroma pixel (5, 4) gets the
// value of luma (10, 8).
template <class T>
void paint(Plane<T> p, double scale) {
    for (int y = 0; y < p.height; ++y) {
        for (int x = 0; x < p.width; ++x) {
            const auto value = static_cast<uint8_t>(smooth(x * scale, y * scale) + 0.5);
            if constexpr (sizeof(T) == 2) {
                // The two bytes add up to 255, so a test can check one against the other.
                p.at(x, y) = {value, static_cast<uint8_t>(255 - value)};
            } else {
                p.at(x, y) = value;
            }
        }
    }
}

Vec3 sourceOf(const Mat3& m, int x, int y) {
    const Vec3 p = inverse(m) * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
    return {p[0] / p[2], p[1] / p[2], 1};
}

// The image is kWidth x kHeight whatever size the planes have; just their pointers and pitches are
// used.
Image imageOf(uint32_t format, Plane<uint8_t> luma, Plane<ChromaPair> chroma = {}) {
    return {format,
            kWidth,
            kHeight,
            {luma.data, reinterpret_cast<uint8_t*>(chroma.data)},
            {static_cast<int>(luma.pitch), static_cast<int>(chroma.pitch)}};
}

TEST(WarpImage, FollowsTheHomographyAndLeavesTheRest) {
    test::Pool pool;
    const Mat3 m = tilt();
    for (const uint32_t format : {TOV_GRAY8, TOV_NV21, TOV_LPI444_VU}) {
        const int half = format == TOV_NV21 ? 2 : 1;
        GuardedPlane<uint8_t> src(kWidth, kHeight), dst(kWidth, kHeight, 2);
        GuardedPlane<ChromaPair> vu(kWidth / half, kHeight / half), vuOut(kWidth / half, kHeight / half, 2);
        paint(src.plane(), 1);
        paint(vu.plane(), half);
        dst.fill(3);
        vuOut.fill({3, 3});
        ASSERT_EQ(
            warpProjective(pool, imageOf(format, src, vu), imageOf(format, dst, vuOut), m, Filter::bilinear),
            Status::ok);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const Vec3 p = sourceOf(m, x, y);
                // Distance from the frame's edge, negative outside. Within 0.1 of the edge either
                // outcome passes, since rounding may put the source on either side.
                const double margin = std::min({p[0], p[1], kWidth - 1 - p[0], kHeight - 1 - p[1]});
                const int value = dst.plane().at(x, y);
                if (margin < -0.1) {
                    ASSERT_EQ(value, 3) << x << ", " << y;
                }
                if (margin > 0.1) {
                    ASSERT_NEAR(value, smooth(p[0], p[1]), 2) << x << ", " << y;
                }
                if (format == TOV_GRAY8 || margin < 2 || x / half >= vuOut.plane().width ||
                    y / half >= vuOut.plane().height)
                    continue;
                const ChromaPair pair = vuOut.plane().at(x / half, y / half);
                // At half size one chroma pixel answers for up to four luma positions, and the
                // pattern changes by up to about 7 per pixel in each direction, hence the wide
                // tolerance.
                ASSERT_NEAR(pair.v, smooth(p[0], p[1]), half == 2 ? 25 : 2) << x << ", " << y;
                ASSERT_NEAR(pair.u, 255 - pair.v, 1);
            }
        }
    }
}

/// 32-bit values, whose warps never mix them.
Image wordsOf(Plane<uint32_t> p) {
    // Zeros will do for the plane's size, because imageOf doesn't read it.
    return imageOf(TOV_WORD32, {reinterpret_cast<uint8_t*>(p.data), 0, 0, p.pitch});
}

TEST(WarpImage, CopiesShiftsByWholePixels) {
    GuardedPlane<uint32_t> wide(kWidth + 8, kHeight + 8), dst(kWidth, kHeight, 2);
    const Plane<uint32_t> src = wide.plane().window(4, 4, kWidth, kHeight);
    for (const WarpMargins& margins : {WarpMargins{}, WarpMargins{4, 4, 4, 4}}) {
        dst.fill(3);
        // The shift is rounded to (3, -2), so pixel (x, y) comes from (x - 3, y + 2).
        ASSERT_EQ(warpProjective(nullptr, wordsOf(src), wordsOf(dst), Mat3::translation(3.2, -1.9),
                                 Filter::nearest, margins),
                  Status::ok);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                // The first three columns and the last two rows keep their 3 in both runs, even
                // when margins are given.
                const bool inside = x >= 3 && y < kHeight - 2;
                ASSERT_EQ(dst.plane().at(x, y), inside ? src.at(x - 3, y + 2) : 3);
            }
        }
    }
}

TEST(WarpImage, ReadsMarginsThatAreThere) {
    constexpr int kMargin = 4;
    GuardedPlane<uint32_t> wide(kWidth + 2 * kMargin, kHeight + 2 * kMargin), dst(kWidth, kHeight, 2);
    ASSERT_EQ(warpProjective(nullptr, wordsOf(wide.plane().window(kMargin, kMargin, kWidth, kHeight)),
                             wordsOf(dst), tilt(), Filter::nearest, {kMargin, kMargin, kMargin, kMargin}),
              Status::ok);
    int fromMargins = 0;
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const Vec3 p = sourceOf(tilt(), x, y);
            const double inside = std::min({p[0], p[1], kWidth - 1 - p[0], kHeight - 1 - p[1]});
            // Sources further out than 3.9 pixels are at the end of the margins or past it, and
            // aren't compared.
            if (inside < 0.1 - kMargin) continue;
            fromMargins += inside < 0;
            // Adding the margin before the cast keeps the number positive, so that truncation
            // rounds down: -1.3 + 4 = 2.7 gives column 2 of the wide plane, which is column -2 of
            // the window.
            ASSERT_EQ(dst.plane().at(x, y),
                      wide.plane().at(static_cast<int>(p[0] + kMargin), static_cast<int>(p[1] + kMargin)))
                << x << ", " << y;
        }
    }
    // Makes sure that the tilt really reaches into the margins.
    EXPECT_GT(fromMargins, 50);
}

TEST(WarpImage, BordersFillWhatTheFrameDoesNotShow) {
    const Mat3 m = tilt();
    GuardedPlane<uint8_t> src(kWidth, kHeight), luma(kWidth, kHeight, 3);
    GuardedPlane<ChromaPair> vu(kWidth, kHeight), vuOut(kWidth, kHeight, 2), half(kWidth / 2, kHeight / 2),
        halfOut(kWidth / 2, kHeight / 2, 2);
    // With plain colours the filter can't change a value inside the frame, and luma that is
    // reflected or replicated must be 100 as well. Chroma outside the frame gets the constant 128
    // instead, which tells the two apart.
    src.fill(100), vu.fill({90, 170}), half.fill({90, 170});
    const TwoPlanes full{src, vu}, fullOut{luma, vuOut}, two{src, half}, twoOut{luma, halfOut};
    ASSERT_EQ(warpTwoPlane899(nullptr, full, fullOut, m, {kBorderReflect101}, {kBorderConstant, 128}),
              Status::ok);
    EXPECT_EQ(luma.plane().at(0, 0), 100);
    ASSERT_EQ(warpTwoPlaneNv21(nullptr, two, twoOut, m, {kBorderReplicate}, {kBorderConstant, 128}),
              Status::ok);
    EXPECT_EQ(luma.plane().at(kWidth - 1, 0), 100);
    int outside = 0;
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const Vec3 p = sourceOf(m, x, y);
            const double margin = std::min({p[0], p[1], kWidth - 1 - p[0], kHeight - 1 - p[1]});
            outside += margin < -3;
            // Near the edge a pixel may mix frame and border, so three pixels on either side are
            // passed over. Half-size chroma is coarser and gets five.
            if (margin > -3 && margin < 3) continue;
            ASSERT_EQ(vuOut.plane().at(x, y).u, margin > 0 ? 170 : 128);
            if (x < 2 * (kWidth / 2) && y < 2 * (kHeight / 2) && std::fabs(margin) > 5) {
                ASSERT_EQ(halfOut.plane().at(x / 2, y / 2).v, margin > 0 ? 90 : 128);
            }
        }
    }
    EXPECT_GT(outside, 0);
}

TEST(WarpImage, AgreesWithTheWarpOfResults) {
    GuardedPlane<uint8_t> src(kWidth, kHeight), dst(kWidth, kHeight, 2), results(kWidth, kHeight, 3);
    // warpProjective leaves pixels without a source alone, so they start at the 0 that the other
    // warp must show there.
    dst.fill(0);
    ASSERT_EQ(
        warpProjective(nullptr, imageOf(TOV_GRAY8, src), imageOf(TOV_GRAY8, dst), tilt(), Filter::nearest),
        Status::ok);
    // This warp takes the matrix from result to source, the inverse of what warpProjective is
    // given.
    warpDisparityToView(nullptr, src, results, inverse(tilt()), Filter::nearest);
    EXPECT_EQ(dst.pixels(), results.pixels());
}

TEST(WarpImage, RefusesWhatItCannotDraw) {
    GuardedPlane<uint8_t> a(kWidth, kHeight), b(kWidth, kHeight, 2);
    GuardedPlane<ChromaPair> vu(kWidth, kHeight), vuOut(kWidth, kHeight);
    const Image gray = imageOf(TOV_GRAY8, a);
    EXPECT_EQ(warpProjective(nullptr, gray, gray, {}, Filter::nearest), Status::invalid);
    // Here the formats of source and result differ.
    EXPECT_EQ(warpProjective(nullptr, gray, imageOf(TOV_LPI444_VU, b, vu), {}, Filter::nearest),
              Status::invalid);
    EXPECT_EQ(warpProjective(nullptr, imageOf(TOV_LPI444_VU, a, vu), imageOf(TOV_LPI444_VU, b, vuOut), {},
                             Filter::nearest),
              Status::invalid);
    const TwoPlanes src{a, vu}, dst{b, vuOut};
    // A shift of 100 exceeds the width of 67, so no source pixel reaches the result. That has a
    // status of its own.
    EXPECT_EQ(warpTwoPlane899(nullptr, src, dst, Mat3::translation(100, 0), {}, {}), Status::outOfRange);
}

}  // namespace
}  // namespace tov
