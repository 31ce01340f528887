/*
 * Converts between interleaved bytes and planes of floats, without scaling the values. Each
 * conversion is a type whose byte positions are template arguments, and fromPixels and toPixels
 * run it over all pixels of the map once they have seen that it has data. The macros at the end
 * turn each type into an exported function and give it a second name for the same code. One
 * further entry compares the sizes and then picks a conversion by a layout number.
 */
#include "qcnn/kernels/pixels.h"

#include <utility>

#include "base/numeric.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

/// Plane k gets byte kOrder[k] of each pixel.
template <int kBytes, int... kOrder>
struct Split {
    // Split<3, 2, 1, 0> puts byte 2 of each pixel into plane 0 and byte 0 into plane 2. A position
    // may be repeated or left out: Split<1, 0, 0, 0> copies one byte into three planes.
    static void from(const uint8_t* __restrict pixels, int n, float* __restrict out, ptrdiff_t pitch) {
        for (int i = 0; i < n; ++i) {
            // Starts one pitch early because the fold adds the pitch before each access, so the
            // first plane lands at offset 0.
            ptrdiff_t plane = -pitch;
            ((out[(plane += pitch) + i] = pixels[i * kBytes + kOrder]), ...);
        }
    }
    // The inverse walk, with the same meaning of kOrder: plane k goes to byte kOrder[k].
    static void to(const float* __restrict in, ptrdiff_t pitch, int n, uint8_t* __restrict pixels) {
        for (int i = 0; i < n; ++i) {
            ptrdiff_t plane = -pitch;
            ((pixels[i * kBytes + kOrder] = truncSat<uint8_t>(in[(plane += pitch) + i])), ...);
        }
    }
};

/// One plane of grey values; red and blue are these bytes.
template <int kBytes, int kRed, int kBlue>
struct Grey {
    // The weights add up to 256, so the shift by 8 brings the sum back to 0..255: white stays 255,
    // and red alone at 255 gives 19635 >> 8 = 76. The pitch has no name since only one plane is
    // written.
    static void from(const uint8_t* __restrict pixels, int n, float* __restrict out, ptrdiff_t) {
        for (int i = 0; i < n; ++i) {
            const uint8_t* const p = pixels + i * kBytes;
            out[i] = static_cast<float>((77 * p[kRed] + 150 * p[1] + 29 * p[kBlue]) >> 8);
        }
    }
};

// The channel count isn't compared, so the map must have as many planes as the conversion writes.
template <class Conversion>
uint32_t fromPixels(const uint8_t* pixels, const QCNNIMG* out) {
    if (!out->pfImgData) return 578;
    Conversion::from(pixels, pixelsOf(*out), out->pfImgData, out->iImgPitch);
    return 0;
}

template <class Conversion>
uint32_t toPixels(const QCNNIMG* in, uint8_t* pixels) {
    if (!in->pfImgData) return 578;
    Conversion::to(in->pfImgData, in->iImgPitch, pixelsOf(*in), pixels);
    return 0;
}

}  // namespace
}  // namespace tov

// The sizes are compared before the layout is looked at, and a mismatch returns 580. A layout
// without a case returns 0 and leaves the map as it was.
uint32_t qcImgPixFmtConverse_Sgl(const uint8_t* pixels, int32_t width, int32_t height, int32_t layout,
                                 const QCNNIMG* out) {
    if (out->iImgHgt != height || out->iImgWth != width) return 580;
    switch (layout) {
        case 1:
        case 2:
            return from_rgb_Sgl(pixels, out);
        case 4:
            return from_gray_Sgl(pixels, out);
        case 8:
            return from_rgba_Sgl(pixels, out);
        // One conversion serves both layouts, since swapping the first and third byte is its own
        // inverse.
        case 0x10002:
        case 0x20001:
            return from_rgb2bgr_Sgl(pixels, out);
        case 0x10004:
        case 0x20004:
            return from_gray2rgb_Sgl(pixels, out);
        case 0x10008:
            return from_rgba2rgb_Sgl(pixels, out);
        case 0x20008:
            return from_rgba2bgr_Sgl(pixels, out);
        case 0x40001:
            return from_rgb2gray_Sgl(pixels, out);
        case 0x40002:
            return from_bgr2gray_Sgl(pixels, out);
        case 0x40008:
            return from_rgba2gray_Sgl(pixels, out);
        default:
            return 0;
    }
}
// An alias needs its target defined in the same source file, so this stands behind the definition.
QCNN_ALSO(qcImgPixFmtConverse_neon, qcImgPixFmtConverse_Sgl);

// The conversion comes last as variable arguments because its template list contains commas.
#define FROM(c, neon, ...)                                     \
    uint32_t c(const uint8_t* pixels, const QCNNIMG* out) {    \
        return tov::fromPixels<tov::__VA_ARGS__>(pixels, out); \
    }                                                          \
    QCNN_ALSO(neon, c)
FROM(from_rgb_Sgl, from_rgb_neon, Split<3, 0, 1, 2>);
FROM(from_rgb2bgr_Sgl, from_rgb2bgr_neon, Split<3, 2, 1, 0>);
FROM(from_gray_Sgl, from_gray_neon, Split<1, 0>);
FROM(from_gray2rgb_Sgl, from_gray2rgb_neon, Split<1, 0, 0, 0>);
FROM(from_rgba_Sgl, from_rgba_neon, Split<4, 0, 1, 2, 3>);
FROM(from_rgba2rgb_Sgl, from_rgba2rgb_neon, Split<4, 0, 1, 2>);
// Byte 3 of each pixel is in no position of the list and so is dropped.
FROM(from_rgba2bgr_Sgl, from_rgba2bgr_neon, Split<4, 2, 1, 0>);
FROM(from_rgb2gray_Sgl, from_rgb2gray_neon, Grey<3, 0, 2>);
// Only the places of red and blue change with the byte order; green is byte 1 either way.
FROM(from_bgr2gray_Sgl, from_bgr2gray_neon, Grey<3, 2, 0>);
FROM(from_rgba2gray_Sgl, from_rgba2gray_neon, Grey<4, 0, 2>);

#define TO(c, neon, ...)                                                                                   \
    uint32_t c(const QCNNIMG* in, uint8_t* pixels) { return tov::toPixels<tov::__VA_ARGS__>(in, pixels); } \
    QCNN_ALSO(neon, c)
TO(to_rgb_Sgl, to_rgb_neon, Split<3, 0, 1, 2>);
TO(to_bgr2rgb_Sgl, to_bgr2rgb_neon, Split<3, 2, 1, 0>);
TO(to_gray_Sgl, to_gray_neon, Split<1, 0>);
TO(to_rgba_Sgl, to_rgba_neon, Split<4, 0, 1, 2, 3>);
