/*
 * Goes through the geometry functions with arguments that fit together, so that a missing pointer
 * is the one thing wrong with a call, and expects -1 for it. The buffers are shared by all calls
 * and sized for the largest of them. A last check covers a rectangle that leaves the image, which
 * has a status of its own, -2.
 */
#include "support/refuses_null.h"
#include "tovalin/toolkit/geometry.h"

namespace {

TEST(GeometryArguments, NullIsRefused) {
    using Image = __tag_PXFR_OFFSCREEN;
    // Room for the largest use, 8 rows of 32 bytes in the RGBA warp.
    uint8_t pixels[8 * 8 * 4] = {};
    uint8_t* const p = pixels;
    const uint8_t* const in = pixels;
    // An integral of 8 x 8 pixels has 9 x 9 = 81 entries; its pitch of 36 is 9 entries of 4 bytes.
    uint32_t sums[100] = {};
    const uint32_t* const gradients = sums;
    const float turn[] = {1, 0, 0, 0, 1, 0};
    const __tag_rect rect{0, 0, 7, 7};
    // The chroma plane starts behind 8 * 8 = 64 bytes of luma.
    Image image{TOV_NV21, 8, 8, {p, p + 64}, {8, 8}};
    const Image* const source = &image;

    REFUSES_NULL(-1, qcvflip_horizontal_nv21, source, &image);
    REFUSES_NULL(-1, qcvflip_vertical_nv21, source, &image);
    REFUSES_NULL(-1, qcvWarpAffineSingleComponentu8, in, 8, 8, 8, p, 8, 8, 8, turn);
    REFUSES_NULL(-1, qcvWarpAffineRGBA8888u8, in, 8, 8, 32, p, 8, 8, 32, turn);
    REFUSES_NULL(-1, qcvWarpAffineNV21u8, in, 8, in, 8, 8, 8, p, 8, p, 8, 8, 8, turn);
    REFUSES_NULL(-1, qcvWarpAffineI420u8, in, 8, in, 4, in, 4, 8, 8, p, 8, p, 4, p, 4, 8, 8, turn);
    REFUSES_NULL(-1, qcvIntegral, in, 8, 8, 8, sums, 36);
    REFUSES_NULL(-1, qcvIntegralWithRect, in, 8, sums, 36, 8, 8, nullptr);
    REFUSES_NULL(-1, qcvGetMotionCue, in, in, 8, 8, 8, p);
    REFUSES_NULL(-1, qcvDetectMotion3FrameDiffY, in, 8, in, 8, in, 8, 8, 8, p, 8);
    REFUSES_NULL(-1, qcvDetectMotion3FrameDiffYWithRect, in, 8, in, 8, in, 8, 8, 8, p, 8, nullptr);
    REFUSES_NULL(-1, qcvICmCalc_Bx_By, in, in, 8, 4, 4, gradients, 8, 0, 0, sums, sums);
    REFUSES_NULL(-1, qcvIcmCalc_Bx_By_Gxx_Gxy_Gyy, in, in, 8, 4, 4, gradients, 8, 0, 0, sums, sums, sums,
                 sums, sums);
    // The rectangle includes its lower edge, so it reaches row 7, while an image of height 7 ends
    // with row 6.
    EXPECT_EQ(qcvIntegralWithRect(in, 8, sums, 36, 8, 7, &rect), -2) << "a rectangle that stands out";
}

}  // namespace
