/*
 * Blurs 8-bit images of one channel, with the mean of a square window or with three such means in
 * a row, which come close to a Gaussian. The Gaussian way works on a padded copy, passes it to and
 * fro between two buffers and cuts the frame off at the end. The stripe way keeps running sums of
 * the rows in the window: they are filled for the first row, then one row enters and one leaves
 * after each row written. Those sums carry over from row to row, so the steps must keep that
 * order.
 */
#include <algorithm>
#include <limits>

#include "base/buf.h"
#include "base/numeric.h"
#include "imgproc/filter/window_sums.h"
#include "tovalin/toolkit/bitmap.h"
#include "tovalin/toolkit/filter.h"

namespace {

using tov::Plane;

/// Repeats the edge pixels in a frame of `r` pixels.
void pad(Plane<const uint8_t> src, Plane<uint8_t> dst, int r) {
    for (int y = 0; y < dst.height; ++y) {
        // With 100 source rows and r = 2, rows 0 and 1 repeat source row 0, rows 2 to 101 hold the
        // picture, and rows 102 and 103 repeat source row 99.
        const uint8_t* const from = src.row(std::clamp(y - r, 0, src.height - 1));
        // Each call returns where it stopped, so the three writes join up to r + width + r bytes,
        // which dst must be wide enough to hold.
        uint8_t* to = std::fill_n(dst.row(y), r, from[0]);
        to = std::copy_n(from, src.width, to);
        std::fill_n(to, r, from[src.width - 1]);
    }
}

}  // namespace

int32_t Utils_GaussianBlur(PlatMemHandle memory, QcvParallelPool* pool, const uint8_t* src, int32_t width,
                           int32_t height, int32_t srcPitch, uint8_t* dst, int32_t dstPitch,
                           int32_t kernelSize, uint8_t* work, int32_t workSize) {
    if (!src || !dst || width < 1 || height < 1) return TOV_INVALID;
    const Plane<const uint8_t> from{src, width, height, srcPitch};
    const Plane<uint8_t> to{dst, width, height, dstPitch};
    if (kernelSize <= 1) {
        if (src != dst) copyPlane(from, to);
        return TOV_OK;
    }
    // An even size acts like the next odd one: 10 and 11 both give r = 5, a window of 11 pixels.
    const int r = kernelSize / 2;
    // A width of 101 with r = 5 gives a pitch of 104 + 10 = 114 for 111 pixels. 64 bits keep the
    // sums exact for the test below.
    const int64_t pitch = tov::roundUp<int64_t>(width, 4) + 2 * int64_t{r}, rows = height + 2 * int64_t{r};
    if (pitch > std::numeric_limits<int32_t>::max() || rows > std::numeric_limits<int32_t>::max())
        return TOV_NO_MEMORY;
    const int64_t size = pitch * rows;
    // The caller's memory can replace one of the two padded images. If it is missing or too small,
    // both come from the buffer, which is then twice as large.
    const bool useWork = work && workSize >= size;
    const auto buffer = tov::Buf<uint8_t>::alloc(useWork ? size : 2 * size, memory);
    if (!buffer) return TOV_NO_MEMORY;

    const int paddedWidth = width + 2 * r, paddedRows = static_cast<int>(rows);
    const Plane<uint8_t> a{useWork ? work : buffer.data() + size, paddedWidth, paddedRows, pitch};
    const Plane<uint8_t> b{buffer.data(), paddedWidth, paddedRows, pitch};
    pad(from, a, r);
    // The first pass reads the padded picture from a. Three passes end in b, where the copy below
    // reads, so another number of passes may need another buffer there.
    for (const auto& [in, out] : {std::pair{a, b}, {b, a}, {a, b}}) {
        const auto step = static_cast<int32_t>(pitch);
        if (const int32_t status =
                qcvBoxFilterU8(pool, in.data, out.data, paddedWidth, paddedRows, step, step, r))
            return status;
    }
    // The source was last read while padding, so dst may be the same image as src. A failed pass
    // returns earlier and leaves dst untouched.
    copyPlane(b.window(r, r, width, height), to);
    return TOV_OK;
}

// Takes a radius, unlike Utils_GaussianBlur, which takes the width of the window.
int32_t Utils_BoxBlur_C1(PlatMemHandle, QcvParallelPool* pool, const uint8_t* src, int32_t width,
                         int32_t height, int32_t srcPitch, uint8_t* dst, int32_t dstPitch, int32_t radius) {
    return qcvBoxFilterU8(pool, src, dst, width, height, srcPitch, dstPitch, radius);
}

void ImageBoxBlur_Stripe(const uint8_t* src, int32_t width, int32_t height, int32_t srcPitch, uint8_t* dst,
                         int32_t dstPitch, int32_t firstRow, int32_t endRow, int32_t radius, uint32_t* sums) {
    // Rows beyond the top or bottom repeat the nearest one, so every window has the same number of
    // rows.
    const auto row = [=](int y) { return src + int64_t{std::clamp(y, 0, height - 1)} * srcPitch; };
    std::fill_n(sums, tov::windowSumsSize(width, radius), 0u);
    // Fills the window from the source alone, so stripes don't depend on one another as long as
    // each has its own sums.
    for (int y = firstRow - radius; y <= firstRow + radius; ++y)
        tov::enterWindow(row(y), width, radius, sums);
    for (int y = firstRow; y < endRow; ++y) {
        tov::writeMeans<22, false>(sums, width, radius, dst + int64_t{y} * dstPitch);
        // After row 10 with radius 3, row 14 enters and row 7 leaves, which gives rows 8 to 14 for
        // row 11. The leaving row must still have its first values, so dst must not be src.
        tov::moveWindow(row(y + 1 + radius), row(y - radius), width, radius, sums);
    }
}

void* thread_image_box_blur(void* record) {
    auto& r = *static_cast<ImageBoxBlurStripeRec*>(record);
    // Threads that run at the same time need records with separate sums and separate rows.
    ImageBoxBlur_Stripe(r.source, r.width, r.height, r.sourcePitch, r.destination, r.destinationPitch,
                        r.firstRow, r.endRow, r.radius, r.sums);
    r.result = 0;
    return nullptr;
}

void boxBlurProcessRow_add(uint32_t* sums, const uint8_t* row, int32_t width, int32_t radius) {
    tov::enterWindow(row, width, radius, sums);
}

void boxBlurProcessRow_add_sub(uint32_t* sums, const uint8_t* entering, const uint8_t* leaving, int32_t width,
                               int32_t radius) {
    tov::moveWindow(entering, leaving, width, radius, sums);
}

void boxBlurProcessRow(uint8_t* dst, const uint8_t*, const uint32_t* sums, int32_t width, int32_t radius,
                       int32_t reciprocal) {
    // The sums must be running totals along the row. Two entries 2 * radius + 1 apart then differ
    // by the sum of the window.
    const uint32_t* const high = sums + 2 * int64_t{radius} + 1;
    for (int x = 0; x < width; ++x) {
        // The reciprocal is 2^22 divided by the window's area. For radius 1 that is about 466034,
        // so a sum of 900 gives 419430600 >> 22 = 100, the mean of nine pixels.
        const auto scaled = static_cast<int32_t>((high[x] - sums[x]) * static_cast<uint32_t>(reciprocal));
        dst[x] = tov::clampU8(scaled >> 22);
    }
}
