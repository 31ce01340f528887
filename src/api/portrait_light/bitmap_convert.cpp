// Conversion, size and tone of whole images.
#include "base/buf.h"
#include "imgproc/color/convert.h"
#include "imgproc/parallel/bands.h"
#include "mat/colour.h"
#include "mat/image_desc.h"
#include "tovalin/toolkit/bitmap.h"
#include "tovalin/toolkit/resize.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;
using tov::Bgr;
using tov::ChromaPair;
using tov::isNv12OrNv21;
using tov::Plane;

void copyPairsSwapped(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst) {
    // The swap works in place, so it is done on the copy and the source keeps its order.
    copyPlane(src, dst);
    tov::swapChromaPairs(pool, dst);
}

/// Colour from TOV_NV21 on the calling thread: columns by eights in 1/256, the rest as elsewhere in 1/16384.
void convertAlone(Plane<const uint8_t> luma, Plane<const ChromaPair> vu, Plane<Bgr> dst) {
    // A width of 22 gives 16 columns for the loop and 6 for the call after it. An odd last row is
    // left out, as it has no chroma.
    const int eights = dst.width & ~7, rows = dst.height & ~1;
    for (int y = 0; y < rows; ++y) {
        const uint8_t* const from = luma.row(y);
        // One row of pairs serves two rows of luma, and one pair serves two columns.
        const ChromaPair* const pairs = vu.row(y / 2);
        Bgr* const to = dst.row(y);
        for (int x = 0; x < eights; ++x) {
            // Luma is scaled by 256 to match the factors, and chroma is centred on 0. Luma 100
            // with u 128 and v 148 gives l = 25600 and v = 20: blue 100, green 21940 >> 8 = 85,
            // red 32780 >> 8 = 128. The clamp is needed because strong chroma leads outside 0 to
            // 255.
            const int l = 256 * from[x], u = pairs[x / 2].u - 128, v = pairs[x / 2].v - 128;
            to[x] = {tov::clampU8((l + 454 * u) >> 8), tov::clampU8((l - 88 * u - 183 * v) >> 8),
                     tov::clampU8((l + 359 * v) >> 8)};
        }
    }
    // Since eights is a multiple of 8, eights / 2 falls on a whole chroma pair, and both windows
    // begin at the same place in the picture.
    const int rest = dst.width - eights;
    tov::convertNv21ToBgrQ14(nullptr, luma.window(eights, 0, rest, rows),
                             vu.window(eights / 2, 0, rest / 2, rows / 2), dst.window(eights, 0, rest, rows));
}

using ResizePlane = decltype(&qcvResizeSingleComponentBilinear);

int32_t resizePlane(ResizePlane how, PlatMemHandle memory, const Image& src, const Image& dst) {
    constexpr int64_t kMostBytesAColumn = 16;
    // The scratch memory grows with the destination's width alone. bitmapResize_MT has refused
    // widths under 1 before this runs.
    const int64_t bytes = kMostBytesAColumn * dst.width;
    const auto scratch = tov::Buf<uint8_t>::alloc(bytes, memory);
    if (!scratch) return TOV_NO_MEMORY;
    return how(scratch.data(), static_cast<int32_t>(bytes), src.planes[0], src.width, src.height,
               src.pitches[0], dst.planes[0], dst.width, dst.height, dst.pitches[0]);
}

// Both images are copies, so the change of format below doesn't reach the caller.
int32_t resizeYuv(QcvParallelPool* pool, Image src, Image dst) {
    QcvResizeThreadRecord* const record = qcvResizeMultiThreadsInit(pool);
    if (!record) return TOV_NO_MEMORY;
    // The order of the two chroma bytes doesn't matter here, and only one is known there.
    src.format = dst.format = TOV_NV21;
    const int32_t status = qcvResizeMultiThreadsProcess(record, &src, &dst, QCV_RESIZE_BILINEAR);
    // Runs before the status is returned, so the record is released whether or not the resize
    // worked.
    qcvResizeMultiThreadsUninit(pool, record);
    return status;
}

}  // namespace

int32_t bitmapColorConvert_MT(PlatMemHandle, QcvParallelPool* pool, const Image* source,
                              const Image* destination) {
    if (!source || !destination || source->width != destination->width ||
        source->height != destination->height)
        return TOV_INVALID;
    const Image &src = *source, &dst = *destination;
    // With equal formats nothing is written to the destination. bitmapCopy is the call that copies
    // pixels.
    if (src.format == dst.format) return TOV_OK;
    // Equal formats are gone by now, so of the two images at least one is TOV_NV12 or TOV_NV21
    // after this loop.
    for (const Image* const i : {source, destination})
        if (!isNv12OrNv21(*i) && i->format != TOV_BGR888) return TOV_UNSUPPORTED;
    Plane<uint8_t> in[4], out[4];
    if (planesOf(src, in) != tov::Status::ok || planesOf(dst, out) != tov::Status::ok) return TOV_INVALID;
    // The formats differ, so one is TOV_NV12 and the other TOV_NV21. Their luma is the same and
    // their chroma pairs are always swapped.
    if (isNv12OrNv21(src) && isNv12OrNv21(dst)) {
        copyPlane(in[0], out[0]);
        copyPairsSwapped(pool, in[1].as<ChromaPair>(), out[1].as<ChromaPair>());
        return TOV_OK;
    }
    // Without a pool this direction takes the coarser factors of convertAlone, so its colours can
    // differ slightly from those that the bands below give for the same picture.
    if (!pool && src.format == TOV_NV21) {
        convertAlone(in[0], in[1].as<ChromaPair>(), out[0].as<Bgr>());
        return TOV_OK;
    }
    if (!pool && dst.format == TOV_NV21) {
        tov::convertBgrToNv21Q14(nullptr, in[0].as<Bgr>(), out[0], out[1].as<ChromaPair>());
        return TOV_OK;
    }
    auto conversion = tov::planConversion(src, src.format, dst, dst.format, 255);
    if (!conversion) return TOV_INVALID;
    // Chroma of an odd last row or column has no room here.
    conversion->width &= ~1;
    conversion->height &= ~1;
    // Two rows of luma share one row of chroma, so the border between two bands must not fall
    // inside such a pair.
    tov::forBands(pool, conversion->height, tov::evenBands(8),
                  [&](int first, int end, int) { conversion->qcvColorBandWorker(first, end); });
    return TOV_OK;
}

int32_t bitmapResize_MT(PlatMemHandle memory, QcvParallelPool* pool, const Image* source,
                        const Image* destination) {
    if (!source || !destination || destination->width < 1) return TOV_INVALID;
    if (source->format != destination->format) return TOV_UNSUPPORTED;
    // The pool serves this branch only. Grey and BGR images are resized on the calling thread and
    // take their scratch from memory.
    if (isNv12OrNv21(*source)) return resizeYuv(pool, *source, *destination);
    const bool gray = source->format == TOV_GRAY8;
    if (!gray && source->format != TOV_BGR888) return TOV_UNSUPPORTED;
    // Just two formats get this far and both have a layout, so the pointer can be used without a
    // test.
    const tov::Layout& layout = *tov::layoutOf(source->format);
    return resizePlane(gray ? qcvResizeSingleComponentBilinear : qcvResizeRGB888Bilinear, memory,
                       withPitches(*source, layout), withPitches(*destination, layout));
}

// Replaces each value in place by its entry in the table, from startRow up to but not including
// endRow. It works on the luma plane, so the chroma of a YUV image stays as it is.
int32_t bitmapAdjust_Table(const Image* image, const uint8_t table[256], int32_t startRow, int32_t endRow) {
    if (!image || !image->planes[0] || !table || startRow < 0 || endRow > image->height) return TOV_INVALID;
    const Plane<uint8_t> plane = tov::lumaPlane(*image);
    for (int y = startRow; y < endRow; ++y) {
        uint8_t* const row = plane.row(y);
        for (int x = 0; x < plane.width; ++x) row[x] = table[row[x]];
    }
    return TOV_OK;
}

int32_t bitmapAdjust_Table_MT(PlatMemHandle, QcvParallelPool* pool, const Image* image,
                              const uint8_t table[256]) {
    if (!image || !image->planes[0] || !table) return TOV_INVALID;
    // The bands cover different rows and only read the table, so they need no lock. Their results
    // are dropped because the pointers were tested above.
    tov::forBands(pool, image->height, tov::bands(8),
                  [&](int first, int end, int) { bitmapAdjust_Table(image, table, first, end); });
    return TOV_OK;
}
