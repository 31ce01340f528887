/*
 * Enlarges small planes by a power of two, either whole or one row at a time. The entries wrap raw
 * pointers as planes and hand them to two shared templates, which check the input and let
 * UpsampledRow blend between source rows and columns. Each output row splits into a source row,
 * its high bits, and a fraction, its low `shift` bits. A separate path for 16-bit maps picks the
 * nearest sample instead of blending, so that no new values arise. Rectangles are clipped to the
 * output, and an empty one succeeds without writing.
 */
#include "hdr/variants/upsample.h"

#include "hdr/frames/plane_tools.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

// There is no status, so bad input leaves the row as it was. A negative x0 is raised to 0, but x1
// isn't limited: `out` must have room for x1 samples, counted from column 0 and not from x0.
template <class T>
void upsampleLine(T* out, int x0, int x1, int row, int fraction, Plane<const T> source, uint32_t shift) {
    if (!out || !source || source.width < 1 || source.height < 1 || shift > kMostShift) return;
    UpsampledRow<T>(source, row, fraction, shift).write(out, std::max(x0, 0), x1);
}

/// The part inside the output; without one, all of it.
__tag_rect inside(const __tag_rect* part, int width, int height) {
    // A part that lies outside comes back with its left not below its right, or its top not below
    // its bottom; the loops of the callers then do nothing.
    if (!part) return {0, 0, width, height};
    return {std::max(part->left, 0), std::max(part->top, 0), std::min(part->right, width),
            std::min(part->bottom, height)};
}

template <class T>
int32_t upsample(Plane<T> out, Plane<const T> source, const __tag_rect* part, uint32_t shift) {
    if (!out || !source || source.width < 1 || source.height < 1 || shift > kMostShift) return TOV_INVALID;
    const __tag_rect r = inside(part, out.width, out.height);
    // With a shift of 2, output row 7 becomes source row 1 and fraction 3, which UpsampledRow
    // places three quarters of the way from row 0 to row 1. The test of left against right spares
    // building rows that would write nothing.
    for (int y = r.top; y < r.bottom && r.left < r.right; ++y)
        UpsampledRow<T>(source, y >> shift, y & ((1 << shift) - 1), shift).write(out.row(y), r.left, r.right);
    return TOV_OK;
}

}  // namespace
}  // namespace tov

using namespace tov;

void UpscaleCalLine8(uint8_t* row, int32_t x0, int32_t x1, int32_t sy, int32_t fy, const uint8_t* source,
                     int32_t width, int32_t height, int32_t pitch, uint32_t shift) {
    upsampleLine(row, x0, x1, sy, fy, planeOf(source, width, height, pitch), shift);
}
void UpscaleCalLine16s(int16_t* row, int32_t x0, int32_t x1, int32_t sy, int32_t fy, const int16_t* source,
                       int32_t width, int32_t height, int32_t pitch, uint32_t shift) {
    upsampleLine(row, x0, x1, sy, fy, planeOf(source, width, height, pitch), shift);
}
void UpscaleCalLine32(int32_t* row, int32_t x0, int32_t x1, int32_t sy, int32_t fy, const int32_t* source,
                      int32_t width, int32_t height, int32_t pitch, uint32_t shift) {
    upsampleLine(row, x0, x1, sy, fy, planeOf(source, width, height, pitch), shift);
}

int32_t KME_UpSampleImage4_MByte(uint8_t* destination, int32_t width, int32_t height, int32_t pitch,
                                 const uint8_t* source, int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                 const __tag_rect* part, uint32_t shift) {
    return upsample(planeOf(destination, width, height, pitch),
                    planeOf(source, srcWidth, srcHeight, srcPitch), part, shift);
}
int32_t UpSampleImage4_16s(int16_t* destination, int32_t width, int32_t height, int32_t pitch,
                           const int16_t* source, int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                           const __tag_rect* part, uint32_t shift) {
    return upsample(planeOf(destination, width, height, pitch),
                    planeOf(source, srcWidth, srcHeight, srcPitch), part, shift);
}

// Here maxX and maxY are the last valid indexes of the source, not its size, so 0 is allowed. Both
// pitches count samples, not bytes.
int32_t UpSampleImageNearest(uint16_t* destination, int32_t width, int32_t height, int32_t pitch,
                             const uint16_t* source, int32_t maxX, int32_t maxY, int32_t srcPitch,
                             const __tag_rect* part, uint32_t shift) {
    if (!destination || !source || maxX < 0 || maxY < 0 || shift < 1 || shift > kMostShift)
        return TOV_INVALID;
    const __tag_rect r = inside(part, width, height);
    // Adding half a step rounds to the nearest sample: with a shift of 2, position 5 gives 1 and
    // position 6 gives 2. The cap stops the last positions from rounding past the edge.
    const auto nearest = [=](int at, int most) { return std::min((at + (1 << shift) / 2) >> shift, most); };
    for (int y = r.top; y < r.bottom; ++y)
        for (int x = r.left; x < r.right; ++x)
            destination[ptrdiff_t{y} * pitch + x] =
                source[ptrdiff_t{nearest(y, maxY)} * srcPitch + nearest(x, maxX)];
    return TOV_OK;
}

// Enlarges the luma plane alone; chroma in the destination is left as it was.
int32_t UpcaleCropGray(PlatMemHandle, const __tag_PXFR_OFFSCREEN* source,
                       const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* part, uint32_t shift) {
    if (!source || !destination) return TOV_INVALID;
    return upsample(lumaPlane(*destination), Plane<const uint8_t>(lumaPlane(*source)), part, shift);
}
int32_t UpcaleCropImage(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                        const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* part, uint32_t shift) {
    if (!source || !destination) return TOV_INVALID;
    return source->format == TOV_GRAY8 ? UpcaleCropGray(memory, source, destination, part, shift) : TOV_OK;
}
