/*
 * Turns, mirrors and flips 8-bit luma and interleaved chroma planes. The template parameter N is
 * the number of bytes that move as one pixel: 1 for luma, 2 for chroma, so a V and U pair keeps
 * its order. The functions for single planes go through rotateRestricted, which fits the result
 * into a destination of a given size. Those for whole images first pass checkNv21, then treat luma
 * and chroma one after the other with the same operation.
 */
#include <cstring>

#include "imgproc/geometry/rotate_pixels.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/geometry.h"

namespace tov {
namespace {

/// The half turn and the turn by 270 degrees place pixels from the far edges of the destination, as large as
/// the caller says it is. One that is too small is left alone.
template <int N>
void rotateRestricted(int64_t angle, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    if (!src || !dst) return;
    // Widths count bytes, so an odd chroma width loses its unpaired byte.
    src.width = src.width / N * N;
    dst.width = dst.width / N * N;
    // Negative when the destination is too small. For a half turn of 640 x 480 into 656 x 490
    // these are 16 and 10, and the window starts at that column and row.
    const int right = dst.width - src.width, below = dst.height - src.height;
    const int belowTurned = dst.height - src.width / N;
    if (angle == 90) {
        rotatePixels<N>(nullptr, src, dst, Turn::quarter);
    } else if (angle == 180 && right >= 0 && below >= 0) {
        rotatePixels<N>(nullptr, src, dst.window(right, below, src.width, src.height), Turn::half);
    } else if (angle == 270 && belowTurned >= 0) {
        // The turned image has src.width / N rows, and they go to the bottom of the destination.
        // Angles other than these three, such as -90, change nothing.
        rotatePixels<N>(nullptr, src, dst.rows(belowTurned, dst.height), Turn::threeQuarters);
    }
}

/// `turned`: the destination is as wide as the source is high.
int32_t checkNv21(const __tag_PXFR_OFFSCREEN* src, const __tag_PXFR_OFFSCREEN* dst, bool turned = false) {
    // Null is ruled out first because the sizes are read next. The result is -1 for null images or
    // planes and -2 for a wrong format or size.
    if (!src || !dst) return -1;
    const int width = turned ? src->height : src->width, height = turned ? src->width : src->height;
    if (src->format != TOV_NV21 || width < 1 || height < 1 || dst->width != width || dst->height != height)
        return -2;
    return src->planes[0] && src->planes[1] && dst->planes[0] && dst->planes[1] ? 0 : -1;
}

template <int N>
void mirrorRows(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    for (int y = 0; y < src.height; ++y) mirrorRow<N>(src.row(y), src.width / N, dst.row(y));
}

// `dst` must be separate memory: in place, the first row would overwrite the last before that is
// read.
void flipRows(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    for (int y = 0; y < src.height; ++y) {
        std::memcpy(dst.row(src.height - 1 - y), src.row(y), static_cast<size_t>(src.width));
    }
}

}  // namespace
}  // namespace tov

using namespace tov;

void qcvRotateYRestrictAngle(int64_t angle, const uint8_t* src, uint32_t srcPitch, int64_t width,
                             int64_t height, uint8_t* dst, uint64_t dstPitch, int32_t dstWidth,
                             uint64_t dstHeight) {
    rotateRestricted<1>(angle, {src, static_cast<int>(width), static_cast<int>(height), srcPitch},
                        {dst, dstWidth, static_cast<int>(dstHeight), static_cast<ptrdiff_t>(dstPitch)});
}

void qcvRotateUVRestrictAngle(int64_t angle, const uint8_t* src, uint32_t srcPitch, int64_t width,
                              int64_t height, uint8_t* dst, uint64_t dstPitch, int32_t dstWidth,
                              uint64_t dstHeight) {
    // The width is in bytes, two for each pair, and the height in chroma rows.
    rotateRestricted<2>(angle, {src, static_cast<int>(width), static_cast<int>(height), srcPitch},
                        {dst, dstWidth, static_cast<int>(dstHeight), static_cast<ptrdiff_t>(dstPitch)});
}

void qcvRotate(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst, int32_t mode) {
    if (checkNv21(src, dst, mode == 1 || mode == 3) != 0) return;
    // Any mode except 1 and 3 is a half turn, which needs a destination of the source's own size.
    const Turn turn = mode == 1 ? Turn::quarter : mode == 3 ? Turn::threeQuarters : Turn::half;
    rotatePixels<1>(nullptr, lumaPlane(*src), lumaPlane(*dst), turn);
    rotatePixels<2>(nullptr, chromaPlane(*src).as<uint8_t>(), chromaPlane(*dst).as<uint8_t>(), turn);
}

int32_t qcvflip_horizontal_nv21(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst) {
    if (const int32_t result = checkNv21(src, dst); result != 0) return result;
    mirrorRows<1>(lumaPlane(*src), lumaPlane(*dst));
    mirrorRows<2>(chromaPlane(*src).as<uint8_t>(), chromaPlane(*dst).as<uint8_t>());
    return 0;
}

int32_t qcvflip_vertical_nv21(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst) {
    if (const int32_t result = checkNv21(src, dst); result != 0) return result;
    flipRows(lumaPlane(*src), lumaPlane(*dst));
    flipRows(chromaPlane(*src).as<uint8_t>(), chromaPlane(*dst).as<uint8_t>());
    return 0;
}
