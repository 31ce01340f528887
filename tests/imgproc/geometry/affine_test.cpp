/*
 * Checks the affine warps in two steps. First the single-channel warp is compared with expected
 * pixels that are worked out by hand for simple matrices. Then that same warp serves as the
 * reference for the layouts with several channels: each channel is taken out, warped alone and
 * compared with what the NV21, I420 or RGBA function wrote. A mistake in the single-channel warp
 * would therefore reach the later comparisons too, so look at the first test first when several
 * fail.
 */
#include <functional>

#include "support/guarded_nv21.h"
#include "tovalin/toolkit/geometry.h"

namespace tov {
namespace {

using test::GuardedNv21;
using test::GuardedPlane;

uint32_t pitchOf(GuardedPlane<uint8_t>& p) { return static_cast<uint32_t>(p.plane().pitch); }

// Takes sizes and pitches from the planes themselves and hands the status back unchecked, so that
// the same helper serves the calls that must fail.
int32_t warp(GuardedPlane<uint8_t>& src, GuardedPlane<uint8_t>& dst, const float* matrix) {
    const auto size = [](GuardedPlane<uint8_t>& p) {
        return std::pair(static_cast<uint32_t>(p.plane().width), static_cast<uint32_t>(p.plane().height));
    };
    return qcvWarpAffineSingleComponentu8(src.plane().data, size(src).first, size(src).second, pitchOf(src),
                                          dst.plane().data, size(dst).first, size(dst).second, pitchOf(dst),
                                          matrix);
}

TEST(WarpAffine, CopiesShiftsAndTurns) {
    GuardedPlane<uint8_t> src(12, 9, 1), dst(14, 12, 2);
    // Positions outside the 12 x 9 source count as 0, which is what the warp has to write there.
    const auto at = [&](int x, int y) -> int {
        return x >= 0 && x < 12 && y >= 0 && y < 9 ? src.plane().at(x, y) : 0;
    };
    // Two neighbours at equal distance weigh 1024 of 2048 each, and the shift cuts the fraction
    // off: 10 and 13 give 23552 >> 11 = 11.
    const auto mean = [](int a, int b) { return (1024 * a + 1024 * b) >> 11; };
    // The matrices lead from source to destination, while the expected values go the opposite way.
    // For the quarter turn x' = 8 - y and y' = x, so the destination pixel (x, y) comes from the
    // source at (y, 8 - x); 8 is the last row of the source.
    const struct {
        const char* name;
        float matrix[6];
        std::function<int(int, int)> expected;
    } cases[] = {
        {"identity", {1, 0, 0, 0, 1, 0}, [&](int x, int y) { return at(x, y); }},
        {"shift", {1, 0, 2, 0, 1, 1}, [&](int x, int y) { return at(x - 2, y - 1); }},
        {"quarter turn", {0, -1, 8, 1, 0, 0}, [&](int x, int y) { return at(y, 8 - x); }},
        {"half a pixel",
         {1, 0, 0.5f, 0, 1, 0},
         [&](int x, int y) {
             // Destination x reads the source at x - 0.5. At x = 12 that is 11.5, where the right
             // neighbour is missing and the last column counts alone instead of being mixed with
             // 0. At x = 0 it is -0.5, which is outside.
             return x > 0 && x < 12 ? mean(at(x - 1, y), at(x, y)) : x == 12 ? at(11, y) : 0;
         }},
        {"singular", {1, 1, 0, 1, 1, 0}, [&](int, int) { return at(0, 0); }},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(warp(src, dst, c.matrix), 0);
        // The destination is larger than the source and is used again for each case, so pixels
        // without a source must be written as 0; otherwise those of the previous case would show.
        for (int y = 0; y < 12; ++y) {
            for (int x = 0; x < 14; ++x) {
                ASSERT_EQ(dst.plane().at(x, y), c.expected(x, y)) << c.name << ", at " << x << ", " << y;
            }
        }
    }
    // A source 4 pixels wide is refused with -2, even with the identity, and a missing matrix with
    // -1.
    GuardedPlane<uint8_t> narrow(4, 100, 3);
    EXPECT_EQ(warp(narrow, dst, cases[0].matrix), -2);
    EXPECT_EQ(warp(src, dst, nullptr), -1);
}

TEST(WarpAffine, MovesAllChannelsAlike) {
    // The same picture in all layouts; a scaling by 1.3 and a shear.
    const float matrix[] = {1.3f, 0.1f, -2, 0.05f, 1.2f, 1};
    // All sides are odd, so chroma sizes are rounded down: 7 x 5 pairs for the 15 x 11 source and
    // 8 x 6 for the 17 x 13 destination. The planes below are sized accordingly.
    GuardedNv21 src(15, 11, 1), dst(17, 13, 3);
    GuardedPlane<uint8_t> luma(17, 13, 5), u(7, 5, 6), v(7, 5, 7), outU(8, 6, 8), outV(8, 6, 9),
        outY(17, 13, 10);
    ASSERT_EQ(qcvWarpAffineNV21u8(src.y.plane().data, pitchOf(src.y), src.vu.plane().data, pitchOf(src.vu),
                                  15, 11, dst.y.plane().data, pitchOf(dst.y), dst.vu.plane().data,
                                  pitchOf(dst.vu), 17, 13, matrix),
              0);
    ASSERT_EQ(warp(src.y, luma, matrix), 0);
    EXPECT_EQ(dst.y.pixels(), luma.pixels());

    // In the interleaved plane V stands at the even bytes and U at the odd ones. Splitting them
    // here gives the I420 call the same chroma, so both results must agree pair by pair.
    for (int y = 0; y < 5; ++y) {
        for (int x = 0; x < 7; ++x) {
            v.plane().at(x, y) = src.vu.plane().at(2 * x, y);
            u.plane().at(x, y) = src.vu.plane().at(2 * x + 1, y);
        }
    }
    ASSERT_EQ(
        qcvWarpAffineI420u8(src.y.plane().data, pitchOf(src.y), u.plane().data, pitchOf(u), v.plane().data,
                            pitchOf(v), 15, 11, outY.plane().data, pitchOf(outY), outU.plane().data,
                            pitchOf(outU), outV.plane().data, pitchOf(outV), 17, 13, matrix),
        0);
    for (int y = 0; y < 6; ++y) {
        for (int x = 0; x < 8; ++x) {
            EXPECT_EQ(dst.vu.plane().at(2 * x, y), outV.plane().at(x, y));
            EXPECT_EQ(dst.vu.plane().at(2 * x + 1, y), outU.plane().at(x, y));
        }
    }

    // The planes count bytes, so an RGBA row is four times as wide as the picture, while the call
    // takes its widths in pixels and its pitches in bytes.
    GuardedPlane<uint8_t> rgba(4 * 15, 11, 1), out(4 * 17, 13, 2), one(15, 11, 3), expected(17, 13, 4);
    ASSERT_EQ(qcvWarpAffineRGBA8888u8(rgba.plane().data, 15, 11, pitchOf(rgba), out.plane().data, 17, 13,
                                      pitchOf(out), matrix),
              0);
    // Every fourth byte from c on forms one channel. Warped alone it must give the same bytes as
    // in the RGBA result, which also shows that the channels don't mix.
    for (int c = 0; c < 4; ++c) {
        for (int y = 0; y < 11; ++y) {
            for (int x = 0; x < 15; ++x) one.plane().at(x, y) = rgba.plane().at(4 * x + c, y);
        }
        ASSERT_EQ(warp(one, expected, matrix), 0);
        for (int y = 0; y < 13; ++y) {
            for (int x = 0; x < 17; ++x) EXPECT_EQ(out.plane().at(4 * x + c, y), expected.plane().at(x, y));
        }
    }
}

/// Chroma keeps its own place: with the identity every pair comes back as it was.
TEST(WarpAffine, KeepsChromaUnderTheIdentity) {
    // With this matrix every sample falls exactly on a source pixel. Any offset between the chroma
    // and luma grids would mix neighbouring pairs and change the comparison at the end.
    const float identity[] = {1, 0, 0, 0, 1, 0};
    GuardedNv21 src(14, 10, 1), dst(14, 10, 3);
    ASSERT_EQ(qcvWarpAffineNV21u8(src.y.plane().data, pitchOf(src.y), src.vu.plane().data, pitchOf(src.vu),
                                  14, 10, dst.y.plane().data, pitchOf(dst.y), dst.vu.plane().data,
                                  pitchOf(dst.vu), 14, 10, identity),
              0);
    EXPECT_EQ(dst.pixels(), src.pixels());
}

}  // namespace
}  // namespace tov
