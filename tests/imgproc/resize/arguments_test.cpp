/*
 * Gives the exported resize functions argument lists that fit a small 8 x 8 image and expects -1
 * once a pointer among them is null. All calls share one pixel buffer, as source and as
 * destination, and one scratch buffer of 1024 bytes.
 */
#include "support/refuses_null.h"
#include "tovalin/toolkit/resize.h"

namespace {

TEST(ResizeArguments, NullIsRefused) {
    using Image = __tag_PXFR_OFFSCREEN;
    uint8_t pixels[8 * 8 * 4] = {}, scratch[1024] = {};
    uint8_t* const p = pixels;
    const uint8_t* const in = pixels;
    void* const s = scratch;
    Image image{TOV_NV21, 8, 8, {p, p + 64, p + 96}, {8, 8, 8}};
    const Image* const source = &image;

    REFUSES_NULL(-1, qcvResize, nullptr, 0, source, &image, 1, 0, 8);
    REFUSES_NULL(-1, qcvResizeMeanX16, source, &image, 1);
    // A braced list in a range-for needs one element type, so functions can share a loop only if
    // their signatures are identical.
    for (const auto resize :
         {qcvResizeSingleComponentNearest, qcvResizeSingleComponentBilinear, qcvResizeRGB888Bilinear,
          qcvResizeRGBA8888Bilinear, qcvResizeNV12Bilinear, qcvResizeNV21Bilinear_v1,
          qcvResizeYUYVToYUYVBilinear, qcvResizeYUYVToYBilinear})
        REFUSES_NULL(-1, resize, s, 1024, in, 8, 8, 8, p, 8, 8, 8);
    for (const auto resize : {qcvResizeSingleComponentNearestByRows, qcvResizeSingleComponentBilinearByRows,
                              qcvResizeNV21NearestByRows, qcvResizeNV21BilinearByRows})
        REFUSES_NULL(-1, resize, s, 1024, source, &image, 0, 8);
    for (const auto resize : {qcvResizeNV21Nearest, qcvResizeNV21Bilinear, qcvResizeI420Bilinear,
                              qcvResizeNV21ToLPI422HBilinear, qcvResizeYUYVToLPI422HBilinear})
        REFUSES_NULL(-1, resize, s, 1024, source, &image);
    REFUSES_NULL(-1, qcvResizeNV21toYUYVBilinear, source, &image, s, 1024);
    REFUSES_NULL(-1, qcvResizeNV21ToI420Bilinear, s, 1024, in, 8, in, 8, 8, 8, p, 8, p, 4, p, 4, 8, 8);
    REFUSES_NULL(-1, qcvResizeLPI422HToI420Bilinear, s, 1024, in, 8, in, 8, 8, 8, p, 8, p, 4, p, 4, 8, 8);
    REFUSES_NULL(-1, qcvResizeYUYVToI420BilinearY, s, 1024, in, 8, 8, 16, p, p, p, 8, 8, 8, 4, 4);
    REFUSES_NULL(-1, qcvResizeYUYVToI422HBilinearY, s, 1024, in, 8, 8, 16, p, p, p, 8, 8, 8, 4, 4);
    // The bicubic targets are 6 x 6, unlike the 8 x 8 source. At equal sizes the NV21 function
    // copies and succeeds even with an empty scratch, so a missing scratch would not have to be
    // refused there.
    REFUSES_NULL(-1, qcvResizeSingleComponentBicubicu8, s, 1024, in, 8, 8, 8, p, 6, 6, 6);
    REFUSES_NULL(-1, qcvResizeNV21Bicubicu8, s, 1024, in, 8, in, 8, 8, 8, p, 6, p, 6, 6, 6);
    REFUSES_NULL(-1, qcvResizeI420Bicubicu8, s, 1024, in, 8, in, 4, in, 4, 8, 8, p, 6, p, 3, p, 3, 6, 6);
}

}  // namespace
