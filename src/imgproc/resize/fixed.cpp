// The resizes that step through the source in fixed point: packed RGB, semi-planar YUV and YUYV.
#include <cstring>

#include "imgproc/resize/arguments.h"
#include "imgproc/resize/bilinear.h"
#include "imgproc/resize/chroma.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

using Rgb = SampleLayout<3, 3>;
using Rgba = SampleLayout<4, 4>;
using LumaOfYuyv = SampleLayout<1, 2>;
using LumaOfYuyvToYuyv = SampleLayout<1, 2, 2>;
using LumaToYuyv = SampleLayout<1, 1, 2>;

/// Resizes what `Layout` interpolates and calls afterRow(y, source row, source columns) for each row.
template <class Layout, class AfterRow>
int32_t resizeStepwise(void* block, Plane<const uint8_t> src, Plane<uint8_t> dst, AfterRow&& afterRow,
                       int fractionBits = 16) {
    // An empty destination counts as done, even when the source would be refused.
    if (dst.width < 1 || dst.height < 1) return 0;
    if (!sourceFits(src.width, src.height)) return -2;
    const BilinearScratch scratch(block, dst.width, Layout::channels);
    // Column positions are worked out once and serve every row. The same table goes to afterRow,
    // so chroma follows the columns that luma used.
    scratch.fillColumns(dst.width, StepAxis(src.width, dst.width, fractionBits));
    resizeBilinearRows<Layout>(src, dst, scratch, 0, dst.height,
                               StepAxis(src.height, dst.height, fractionBits),
                               [&](int y, int sourceY) { afterRow(y, sourceY, scratch.first); });
    return 0;
}

// For layouts whose channels are all interpolated, or where only luma is wanted; nothing is left
// to do after a row.
template <class Layout>
int32_t resizePacked(void* scratch, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return resizeStepwise<Layout>(scratch, src, dst, [](int, int, const uint16_t*) {});
}

// Interpolates luma and copies chroma row by row. The two chroma views may differ in order,
// spacing and row sharing, which is how one routine converts between layouts while resizing.
template <class Layout>
int32_t resizeYuv(void* scratch, Plane<const uint8_t> src, const ChromaView<const uint8_t>& srcChroma,
                  Plane<uint8_t> dst, const ChromaView<uint8_t>& dstChroma, int fractionBits = 16) {
    return resizeStepwise<Layout>(
        scratch, src, dst,
        [&](int y, int sourceY, const uint16_t* columns) {
            // Called for every luma row; copyChromaRow itself drops those that start no chroma
            // row. With rowShift 1, y = 3 gives row 1, which starts at luma row 2, so nothing is
            // written.
            copyChromaRow(srcChroma, sourceY, columns, dstChroma, y);
        },
        fractionBits);
}

/// A semi-planar image in one block.
int32_t resizeContiguous(void* scratch, int32_t scratchBytes, Plane<const uint8_t> src, Plane<uint8_t> dst,
                         int fractionBits) {
    // Comes before any row address is formed from these pointers.
    if (anyNull(scratch, src.data, dst.data)) return -1;
    if (scratchWithPairs(dst.width) > scratchBytes) return -2;
    // Chroma starts right after the last luma row and has the same pitch: at pitch 640 and height
    // 480 its offset is 307200. Reading both sides as U, V also serves V, U data, since the first
    // byte of a pair is copied to the first and the second to the second.
    return resizeYuv<PlaneSamples>(
        scratch, src, uvPairs(src.row(src.height), src.pitch, src.width, src.height, 1), dst,
        uvPairs(dst.row(dst.height), dst.pitch, dst.width, dst.height, 1), fractionBits);
}

// Strict comparison: with a limit of 2 the smallest side accepted is 3.
template <class... Side>
constexpr bool allAbove(int limit, Side... sides) {
    return (... && (sides > limit));
}

// The sums are 64-bit, so a large x plus width cannot wrap around and seem to fit. The signs of
// width and height are not tested here; callers check those sides separately.
constexpr bool inside(int x, int y, int width, int height, int srcWidth, int srcHeight) {
    return x >= 0 && y >= 0 && int64_t{x} + width <= srcWidth && int64_t{y} + height <= srcHeight;
}

/// YUYV into three planes; `rowShift` is 1 for chroma in every second row.
int32_t resizeYuyvToPlanes(void* scratch, int32_t scratchBytes, Plane<const uint8_t> src, Plane<uint8_t> dstY,
                           const ChromaView<uint8_t>& dstChroma) {
    // The view holds the caller's plane pointers unchanged, so a null U or V plane is still seen
    // here.
    if (anyNull(scratch, src.data, dstY.data, dstChroma.u, dstChroma.v)) return -1;
    if (scratchWithPairs(dstY.width) > scratchBytes) return -2;
    // YUYV has chroma in every row. When the destination shares chroma between two rows, the pair
    // takes it from the source row of the upper one, without averaging.
    return resizeYuv<LumaOfYuyv>(scratch, src, yuyvChroma(src.data, src.pitch, src.width, src.height), dstY,
                                 dstChroma);
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t qcvResizeRGB888Bilinear(void* scratch, int32_t scratchBytes, const uint8_t* src, int32_t srcWidth,
                                int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth,
                                int32_t dstHeight, int32_t dstPitch) {
    if (anyNull(scratch, src, dst)) return -1;
    // Scratch is 16 bytes per destination column, computed in 64 bits so that a huge width cannot
    // wrap to a small need.
    if (16 * int64_t{dstWidth} > scratchBytes) return -2;
    return resizePacked<Rgb>(scratch, {src, srcWidth, srcHeight, srcPitch},
                             {dst, dstWidth, dstHeight, dstPitch});
}

// The whole image is the region from 0, 0, so the scratch need and the rule that every side
// exceeds 2 are those of the region version.
int32_t qcvResizeRGBA8888Bilinear(void* scratch, int32_t scratchBytes, const uint8_t* src, int32_t srcWidth,
                                  int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth,
                                  int32_t dstHeight, int32_t dstPitch) {
    return qcvResizeRGBA8888BilinearFromRegion(scratch, scratchBytes, src, srcWidth, srcHeight, srcPitch, dst,
                                               dstWidth, dstHeight, dstPitch, 0, 0, srcWidth, srcHeight);
}

// The region must lie wholly within the source, and the sides of image, region and destination
// must all exceed 2. The source pitch stays that of the full image.
int32_t qcvResizeRGBA8888BilinearFromRegion(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                            int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                            uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                            int32_t dstPitch, int32_t x, int32_t y, int32_t width,
                                            int32_t height) {
    if (anyNull(scratch, src, dst)) return -1;
    if (20 * int64_t{dstWidth} > scratchBytes) return -2;
    if (!inside(x, y, width, height, srcWidth, srcHeight)) return -2;
    if (!allAbove(2, srcWidth, srcHeight, dstWidth, dstHeight, width, height)) return -2;
    const Plane<const uint8_t> image{src, srcWidth, srcHeight, srcPitch};
    // The plane is addressed in bytes, so pixel x begins at 4 * x: x = 10 starts at byte 40. The
    // width stays in pixels, because the Rgba layout does the stepping by four.
    return resizePacked<Rgba>(scratch, image.window(4 * x, y, width, height),
                              {dst, dstWidth, dstHeight, dstPitch});
}

// Copies whole pixels with no weighting, so scratch holds just one 16-bit source column per
// destination column.
int32_t qcvResizeRGBA8888NearestFromRegion(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                           int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                           uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                           int32_t dstPitch, int32_t x, int32_t y, int32_t width,
                                           int32_t height) {
    if (anyNull(scratch, src, dst)) return -1;
    if (2 * int64_t{dstWidth} > scratchBytes) return -2;
    if (!inside(x, y, width, height, srcWidth, srcHeight)) return -2;
    // An empty destination succeeds here too, but only after the region has passed its check.
    if (dstWidth < 1 || dstHeight < 1) return 0;
    if (!sourceFits(width, height)) return -2;
    auto* const column = static_cast<uint16_t*>(scratch);
    StepAxis across(width, dstWidth), down(height, dstHeight);
    // Columns are relative to the region; the offset x is added once per row below.
    for (int i = 0; i < dstWidth; ++i) column[i] = static_cast<uint16_t>(across(i).first);
    for (int i = 0; i < dstHeight; ++i) {
        // Widening before the multiplication keeps large images from overflowing int. With y = 2,
        // a step row of 3, pitch 4000 and x = 10 the offset is 5 * 4000 + 40 = 20040.
        const uint8_t* const from = src + ptrdiff_t{y + down(i).first} * srcPitch + 4 * ptrdiff_t{x};
        uint8_t* const to = dst + ptrdiff_t{i} * dstPitch;
        // Copying four bytes with memcpy puts no alignment demand on either image.
        for (int j = 0; j < dstWidth; ++j) std::memcpy(to + 4 * j, from + 4 * column[j], 4);
    }
    return 0;
}

// Both images are single blocks with chroma directly below luma, so neither side takes a separate
// chroma pointer.
int32_t qcvResizeNV12Bilinear(void* scratch, int32_t scratchBytes, const uint8_t* src, int32_t srcWidth,
                              int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth,
                              int32_t dstHeight, int32_t dstPitch) {
    return resizeContiguous(scratch, scratchBytes, {src, srcWidth, srcHeight, srcPitch},
                            {dst, dstWidth, dstHeight, dstPitch}, 16);
}

// Takes the same path as qcvResizeNV12Bilinear but with 8 fraction bits instead of 16, so the two
// can pick different positions when the ratio is not exact in 1/256 steps.
int32_t qcvResizeNV21Bilinear_v1(void* scratch, int32_t scratchBytes, const uint8_t* src, int32_t srcWidth,
                                 int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth,
                                 int32_t dstHeight, int32_t dstPitch) {
    return resizeContiguous(scratch, scratchBytes, {src, srcWidth, srcHeight, srcPitch},
                            {dst, dstWidth, dstHeight, dstPitch}, 8);
}

// Chroma changes from V, U pairs shared by two rows to U, V pairs in every row. Source rows 6 and
// 7 both read chroma row 3, so chroma rows are repeated rather than interpolated. The format
// fields are not looked at: the caller must pass images in these two layouts.
int32_t qcvResizeNV21ToLPI422HBilinear(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                                       __tag_PXFR_OFFSCREEN* dst) {
    if (anyNull(scratch, src, dst)) return -1;
    // The plane pointers can be read only once both descriptors are known to be non-null.
    if (anyNull(src->planes[0], src->planes[1], dst->planes[0], dst->planes[1])) return -1;
    if (scratchWithPairs(dst->width) > scratchBytes) return -2;
    const __tag_PXFR_OFFSCREEN from = withPitches(*src, *layoutOf(TOV_NV21)),
                               to = withPitches(*dst, *layoutOf(TOV_LPI422H));
    return resizeYuv<PlaneSamples>(
        scratch, lumaPlane(from), vuPairs(from.planes[1], from.pitches[1], from.width, from.height, 1),
        lumaPlane(to), uvPairs(to.planes[1], to.pitches[1], to.width, to.height, 0));
}

// Luma and chroma share the destination rows: luma goes to every second byte, then the copy fills
// the bytes between. Pair k = 1 has its U at byte 5 and its V at byte 7. With an odd width the
// chroma byte after the last luma stays as it was.
int32_t qcvResizeYUYVToYUYVBilinear(void* scratch, int32_t scratchBytes, const uint8_t* src, int32_t srcWidth,
                                    int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth,
                                    int32_t dstHeight, int32_t dstPitch) {
    if (anyNull(scratch, src, dst)) return -1;
    if (16 * int64_t{dstWidth} > scratchBytes) return -2;
    return resizeYuv<LumaOfYuyvToYuyv>(
        scratch, {src, srcWidth, srcHeight, srcPitch}, yuyvChroma(src, srcPitch, srcWidth, srcHeight),
        {dst, dstWidth, dstHeight, dstPitch}, yuyvChroma(dst, dstPitch, dstWidth, dstHeight));
}

// Luma is read at every second byte and chroma is skipped, so the work is that of a one-channel
// packed image.
int32_t qcvResizeYUYVToYBilinear(void* scratch, int32_t scratchBytes, const uint8_t* src, int32_t srcWidth,
                                 int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth,
                                 int32_t dstHeight, int32_t dstPitch) {
    if (anyNull(scratch, src, dst)) return -1;
    if (12 * int64_t{dstWidth} > scratchBytes) return -2;
    return resizePacked<LumaOfYuyv>(scratch, {src, srcWidth, srcHeight, srcPitch},
                                    {dst, dstWidth, dstHeight, dstPitch});
}

// Both formats are compared here, unlike in the NV21 conversions of this group. Scratch and
// formats are checked before the planes, so a call that fails on both counts returns -2, not -1.
int32_t qcvResizeYUYVToLPI422HBilinear(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                                       __tag_PXFR_OFFSCREEN* dst) {
    if (anyNull(scratch, src, dst)) return -1;
    if (10 * int64_t{dst->width} > scratchBytes) return -2;
    if (src->format != TOV_YUYV || dst->format != TOV_LPI422H) return -2;
    if (anyNull(src->planes[0], dst->planes[0], dst->planes[1])) return -1;
    const __tag_PXFR_OFFSCREEN from = withPitches(*src, *layoutOf(TOV_YUYV)),
                               to = withPitches(*dst, *layoutOf(TOV_LPI422H));
    // U and V lie two bytes apart in the source and next to each other in the destination; the two
    // views take care of the regrouping.
    return resizeYuv<LumaOfYuyv>(scratch, lumaPlane(from),
                                 yuyvChroma(from.planes[0], from.pitches[0], from.width, from.height),
                                 lumaPlane(to), uvPairs(to.planes[1], to.pitches[1], to.width, to.height, 0));
}

// Building the views only stores pointers and sizes, so null and scratch checks can wait for
// resizeYuyvToPlanes. The last argument 0 gives each luma row its own chroma row.
int32_t qcvResizeYUYVToI422HBilinearY(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                      int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dstY,
                                      uint8_t* dstU, uint8_t* dstV, int32_t dstWidth, int32_t dstHeight,
                                      int32_t dstYPitch, int32_t dstUPitch, int32_t dstVPitch) {
    return resizeYuyvToPlanes(scratch, scratchBytes, {src, srcWidth, srcHeight, srcPitch},
                              {dstY, dstWidth, dstHeight, dstYPitch},
                              uvPlanes(dstU, dstUPitch, dstV, dstVPitch, dstWidth, dstHeight, 0));
}

// As the I422H version, but with chroma for every second row. A height of 5 has two chroma rows,
// and luma row 4 starts none.
int32_t qcvResizeYUYVToI420BilinearY(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                     int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dstY,
                                     uint8_t* dstU, uint8_t* dstV, int32_t dstWidth, int32_t dstHeight,
                                     int32_t dstYPitch, int32_t dstUPitch, int32_t dstVPitch) {
    // Repeated ahead of the shared helper so that a null pointer gives -1 even when a side is too
    // small as well.
    if (anyNull(scratch, src, dstY, dstU, dstV)) return -1;
    if (!allAbove(2, srcWidth, srcHeight, dstWidth, dstHeight)) return -2;
    return resizeYuyvToPlanes(scratch, scratchBytes, {src, srcWidth, srcHeight, srcPitch},
                              {dstY, dstWidth, dstHeight, dstYPitch},
                              uvPlanes(dstU, dstUPitch, dstV, dstVPitch, dstWidth, dstHeight, 1));
}

// The images come first and the scratch last, unlike in the neighbouring functions.
int32_t qcvResizeNV21toYUYVBilinear(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst, void* scratch,
                                    int32_t scratchBytes) {
    if (anyNull(scratch, src, dst)) return -1;
    if (anyNull(src->planes[0], src->planes[1], dst->planes[0])) return -1;
    if (scratchWithPairs(dst->width) > scratchBytes) return -2;
    // Even sides mean that every source pixel belongs to a full chroma pair and row.
    if (src->width < 1 || src->height < 1 || src->width % 2 != 0 || src->height % 2 != 0) return -2;
    const __tag_PXFR_OFFSCREEN from = withPitches(*src, *layoutOf(TOV_NV21)),
                               to = withPitches(*dst, *layoutOf(TOV_YUYV));
    // V, U pairs are swapped into the U and V places of YUYV, and each source chroma row serves
    // both of its luma rows.
    return resizeYuv<LumaToYuyv>(scratch, lumaPlane(from),
                                 vuPairs(from.planes[1], from.pitches[1], from.width, from.height, 1),
                                 lumaPlane(to), yuyvChroma(to.planes[0], to.pitches[0], to.width, to.height));
}
