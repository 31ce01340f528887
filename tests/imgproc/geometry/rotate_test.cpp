/*
 * Checks turns by multiples of 90 degrees and mirroring. The template behind the turns is compared
 * pixel by pixel with a formula for the new position, for pixels of one to four bytes. The public
 * functions are checked against each other, since several turns or flips in a row must equal
 * another turn or give the original back, and against tiny pictures written out by hand. Sizes,
 * formats and angles that don't fit must leave the destination untouched.
 */
#include "imgproc/geometry/rotate_pixels.h"
#include "support/guarded_nv21.h"
#include "support/pools.h"
#include "tovalin/toolkit/geometry.h"

namespace tov {
namespace {

using test::GuardedNv21;
using test::GuardedPlane;

/// Where pixel (x, y) of a width x height image goes.
__tag_point turned(int x, int y, int width, int height, Turn turn) {
    // All turns are clockwise. In a 3 x 2 image the pixel (0, 0) goes to (1, 0) by a quarter, to
    // (2, 1) by a half and to (0, 2) by three quarters.
    if (turn == Turn::quarter) return {height - 1 - y, x};
    if (turn == Turn::half) return {width - 1 - x, height - 1 - y};
    return {y, width - 1 - x};
}

// N is the number of bytes in a pixel. Planes are measured in bytes across, so each width is
// multiplied by N, while heights are not.
template <int N>
void expectEveryPixelInPlace() {
    test::Pool pool;
    // Besides 16 x 16 these are sizes that leave remainders in both directions for code working in
    // blocks, and a single pixel.
    for (const test::Size s : {test::Size{1, 1}, {3, 2}, {16, 16}, {17, 33}, {50, 7}, {131, 70}}) {
        for (const Turn turn : {Turn::quarter, Turn::half, Turn::threeQuarters}) {
            // Quarter and three-quarter turns swap width and height, so the destination needs the
            // swapped size.
            const bool exchanged = turn != Turn::half;
            GuardedPlane<uint8_t> src(N * s.width, s.height, 1);
            GuardedPlane<uint8_t> dst(N * (exchanged ? s.height : s.width), exchanged ? s.width : s.height,
                                      2);
            rotatePixels<N>(pool, src, dst, turn);
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < N * s.width; ++x) {
                    // Here x counts bytes: with N = 3, x = 7 is byte 1 of pixel 2. The pixel
                    // moves, but its bytes must keep their order.
                    const __tag_point to = turned(x / N, y, s.width, s.height, turn);
                    ASSERT_EQ(dst.plane().at(N * to.x + x % N, to.y), src.plane().at(x, y))
                        << N << " bytes, " << s.width << " x " << s.height << ", turn "
                        << static_cast<int>(turn) << ", at " << x / N << ", " << y;
                }
            }
        }
    }
}

TEST(RotatePixels, PutsEveryPixelInPlace) {
    expectEveryPixelInPlace<1>();
    expectEveryPixelInPlace<2>();
    expectEveryPixelInPlace<3>();
    expectEveryPixelInPlace<4>();
}

TEST(Rotate, ComesBackAfterFourQuarterTurns) {
    for (const test::Size s : {test::Size{64, 40}, {37, 21}}) {
        // Every second image has its sides swapped to take the result of a quarter turn. The size
        // 37 x 21 adds odd sides.
        GuardedNv21 upright(s.width, s.height, 1), a(s.height, s.width, 3), b(s.width, s.height, 5),
            c(s.height, s.width, 7), d(s.width, s.height, 9), threeQuarters(s.height, s.width, 11);
        qcvRotate(&upright.image, &a.image, 1);
        qcvRotate(&a.image, &b.image, 1);
        qcvRotate(&b.image, &c.image, 1);
        qcvRotate(&c.image, &d.image, 1);
        EXPECT_EQ(d.y.pixels(), upright.y.pixels());
        EXPECT_EQ(d.vu.pixels(), upright.vu.pixels());
        // A single turn by three quarters must equal the three quarter turns that led to c, and a
        // half turn the two that led to b.
        qcvRotate(&upright.image, &threeQuarters.image, 3);
        EXPECT_EQ(threeQuarters.vu.pixels(), c.vu.pixels());
        // This writes over d, which was compared with the original before.
        qcvRotate(&upright.image, &d.image, 2);
        EXPECT_EQ(d.vu.pixels(), b.vu.pixels());
    }
}

TEST(Rotate, TurnsPlanesClockwiseAndNothingElse) {
    const uint8_t src[] = {1, 2, 3, 4, 5, 6};
    const struct {
        int angle, width, height;
        std::vector<uint8_t> expected;
    } cases[] = {
        {90, 2, 3, {4, 1, 5, 2, 6, 3}}, {180, 3, 2, {6, 5, 4, 3, 2, 1}}, {270, 2, 3, {3, 6, 2, 5, 1, 4}},
        {45, 3, 2, {0, 0, 0, 0, 0, 0}}, {180, 2, 2, {0, 0, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> dst(6);
        qcvRotateYRestrictAngle(c.angle, src, 3, 3, 2, dst.data(), static_cast<uint64_t>(c.width), c.width,
                                static_cast<uint64_t>(c.height));
        EXPECT_EQ(dst, c.expected) << c.angle;
    }
    std::vector<uint8_t> pairs(4);
    // Widths count bytes here, so the row holds two pairs. They change places, but the bytes
    // within each keep their order.
    qcvRotateUVRestrictAngle(180, src, 4, 4, 1, pairs.data(), 4, 4, 1);
    EXPECT_EQ(pairs, (std::vector<uint8_t>{3, 4, 1, 2}));
}

TEST(Flip, MirrorsLumaAndChromaPairs) {
    // Mirroring in both directions equals a half turn, so another half turn must give the source
    // back.
    GuardedNv21 src(10, 5, 1), across(10, 5, 3), down(10, 5, 5), back(10, 5, 7);
    ASSERT_EQ(qcvflip_horizontal_nv21(&src.image, &across.image), 0);
    ASSERT_EQ(qcvflip_vertical_nv21(&across.image, &down.image), 0);
    qcvRotate(&down.image, &back.image, 2);
    EXPECT_EQ(back.y.pixels(), src.y.pixels());
    EXPECT_EQ(back.vu.pixels(), src.vu.pixels());
    EXPECT_EQ(across.y.plane().at(0, 4), src.y.plane().at(9, 4));
    // Chroma is mirrored by pairs: the last of the five starts at byte 8, and its first byte comes
    // to byte 0. Mirroring single bytes would take byte 9 and swap V with U.
    EXPECT_EQ(across.vu.plane().at(0, 1), src.vu.plane().at(8, 1));

    // A picture that doesn't fit stays out.
    const std::vector<uint8_t> before = down.pixels();
    for (const auto& [format, width, height] : {std::tuple{TOV_NV12, 10, 5},
                                                {TOV_NV21, 9, 5},
                                                {TOV_NV21, 10, 6},
                                                {TOV_NV21, 0, 5},
                                                {TOV_NV21, 10, -1}}) {
        // Only the description changes; the planes are still those of the source. Each case breaks
        // one thing: the format, the width, the height, or a size that isn't positive.
        __tag_PXFR_OFFSCREEN other = src.image;
        other.format = format;
        other.width = width;
        other.height = height;
        EXPECT_EQ(qcvflip_horizontal_nv21(&other, &down.image), -2);
        EXPECT_EQ(qcvflip_vertical_nv21(&other, &down.image), -2);
        // No status is looked at here; that the turn was refused shows in the comparison at the
        // end.
        qcvRotate(&other, &down.image, 2);
    }
    // A quarter turn of 10 x 5 needs a destination of 5 x 10, so this one must write nothing
    // either.
    qcvRotate(&src.image, &down.image, 1);
    EXPECT_EQ(down.pixels(), before);
}

}  // namespace
}  // namespace tov
