// Integral images, differences between frames and the sums that image alignment needs.
#include <algorithm>
#include <cstring>

#include "base/plane.h"
#include "tovalin/toolkit/geometry.h"

namespace tov {
namespace {

/// The rectangle, or all of a width x height image for null. False when it reaches outside.
bool wholeOrPart(const __tag_rect* rect, int64_t width, int64_t height, __tag_rect& part) {
    // Right and bottom are inclusive, so a null rectangle on a 640 x 480 image becomes 0, 0, 639,
    // 479. An empty image gives a right edge of -1, which passes the test below and describes no
    // pixels.
    part = rect ? *rect : __tag_rect{0, 0, static_cast<int32_t>(width - 1), static_cast<int32_t>(height - 1)};
    // Left and right aren't compared with each other, nor top with bottom, so a rectangle with
    // crossed edges passes too. Callers have to treat it as empty.
    return part.left >= 0 && part.top >= 0 && part.right < width && part.bottom < height;
}

// Subtracting the smaller from the larger keeps the result within 0 to 255, so the cast loses
// nothing: 10 and 250 give 240 in either order.
uint8_t distance(uint8_t a, uint8_t b) { return static_cast<uint8_t>(a > b ? a - b : b - a); }

// Adds the running sum of this row to the total that the output row above holds in the same
// column. With 1, 2, 3 under 10, 20, 30 the running sums are 1, 3, 6 and the output is 11, 23, 36.
// Totals wrap modulo 2^32.
void integralRow(const uint8_t* src, int count, const uint32_t* above, uint32_t* out) {
    uint32_t sum = 0;
    for (int x = 0; x < count; ++x) out[x] = above[x] + (sum += src[x]);
}

/// The change that the middle frame shows against both others.
void threeFrameRow(const uint8_t* before, const uint8_t* after, const uint8_t* middle, int count,
                   uint8_t* __restrict out) {
    for (int x = 0; x < count; ++x) {
        // The smaller difference wins, so a pixel has to differ from both neighbours to show up.
        // Middle 100, after 130 and before 105 give 30 and 5, and the output is 5.
        const uint8_t a = distance(middle[x], after[x]), b = distance(middle[x], before[x]);
        out[x] = a < b ? a : b;
    }
}

/// Unsigned, so that the sums may wrap.
struct AlignmentSums {
    // Negative errors enter as their value modulo 2^32, and products and sums keep the same low 32
    // bits as signed arithmetic would. A caller can therefore read a sum as signed if the true
    // value fits.
    uint32_t bx = 0, by = 0, gxx = 0, gxy = 0, gyy = 0;
};

// Compares each model pixel with the image sampled between four pixels and accumulates error times
// gradient and the gradient products. The image shares the model's pitch and must have one more
// readable row and column than the model. The gradient stride counts 32-bit elements, not bytes,
// and each pixel takes two of them.
AlignmentSums alignmentSums(Plane<const uint8_t> model, const uint8_t* image, const uint32_t* gradients,
                            uint32_t gradientStride, int fx, int fy) {
    AlignmentSums s;
    for (int y = 0; y < model.height; ++y) {
        const uint8_t* const upper = image + y * model.pitch;
        const uint8_t* const lower = upper + model.pitch;
        const uint32_t* const gradient = gradients + ptrdiff_t{y} * gradientStride;
        // The weights are in 256ths, and fy belongs to the upper row: 256 takes that row alone, 0
        // the lower one.
        const auto between = [&](int x) { return fy * upper[x] + (256 - fy) * lower[x]; };
        for (int x = 0; x < model.width; ++x) {
            const int left = between(x), right = between(x + 1);
            // Here fx is the weight of the left column, and the model is scaled by 256 to match.
            // With model 10, left 2560, right 4608 and fx 64, the shift gives -512, the sample is
            // 4096 and the error 2560 - 4096 = -1536.
            const auto error =
                static_cast<uint32_t>(256 * model.at(x, y) - right - (((left - right) * fx) >> 8));
            const uint32_t gx = gradient[2 * x], gy = gradient[2 * x + 1];
            s.bx += error * gx;
            s.by += error * gy;
            s.gxx += gx * gx;
            s.gxy += gx * gy;
            s.gyy += gy * gy;
        }
    }
    return s;
}

}  // namespace
}  // namespace tov

using namespace tov;

// Takes its arguments in another order than the function it calls: the sizes come before the
// pitches here and after them there.
int32_t qcvIntegral(const uint8_t* src, uint32_t width, uint32_t height, uint32_t srcPitch, uint32_t* dst,
                    uint32_t dstPitch) {
    return qcvIntegralWithRect(src, srcPitch, dst, dstPitch, width, height, nullptr);
}

// Writes a table one row and one column larger than the image, whose entry (x, y) sums the
// rectangle's pixels left of x and above y. Entries beyond the rectangle's span are 0, also those
// to the right of it and below it.
int32_t qcvIntegralWithRect(const uint8_t* src, uint32_t srcPitch, uint32_t* dst, uint32_t dstPitch,
                            uint32_t width, uint32_t height, const __tag_rect* rect) {
    if (!src || !dst) return -1;
    __tag_rect part;
    if (!wholeOrPart(rect, width, height, part)) return -2;
    const Plane<uint32_t> out{dst, static_cast<int>(width) + 1, static_cast<int>(height) + 1, dstPitch};
    for (int y = 0; y < out.height; ++y) {
        uint32_t* const row = out.row(y);
        // Output row y ends with source row y - 1, so a rectangle from row 2 to 4 fills output
        // rows 3 to 5. Row 2 has to be zeroed first, as it is the row above the first sums. The
        // last condition sends crossed or empty columns to the zero fill.
        const bool inside = y > part.top && y <= part.bottom + 1 && part.left <= part.right;
        if (!inside) {
            std::fill_n(row, out.width, 0u);
            continue;
        }
        // With width 8 and columns 2 to 5, entries 0 to 2 are zeroed, 3 to 6 get sums and 7 to 8
        // are zeroed again.
        std::fill_n(row, part.left + 1, 0u);
        // Reads the output row written in the previous pass, so the rows must be made from top to
        // bottom.
        integralRow(src + ptrdiff_t{y - 1} * srcPitch + part.left, part.right - part.left + 1,
                    out.row(y - 1) + part.left + 1, row + part.left + 1);
        std::fill(row + part.right + 2, row + out.width, 0u);
    }
    return 0;
}

int32_t qcvGetMotionCue(const uint8_t* a, const uint8_t* b, uint32_t width, uint32_t height, uint32_t pitch,
                        uint8_t* out) {
    if (!a || !b || !out) return -1;
    for (uint32_t y = 0; y < height; ++y) {
        // All three images share this offset and so one pitch. Widening before the multiplication
        // keeps large images from wrapping at 32 bits.
        const ptrdiff_t at = ptrdiff_t{y} * pitch;
        const uint8_t *const rowA = a + at, *const rowB = b + at;
        // The promise of no overlap means that the output can't share memory with either input.
        uint8_t* __restrict const row = out + at;
        for (uint32_t x = 0; x < width; ++x) row[x] = distance(rowA[x], rowB[x]);
    }
    return 0;
}

int32_t qcvDetectMotion3FrameDiffY(const uint8_t* before, uint32_t beforePitch, const uint8_t* after,
                                   uint32_t afterPitch, const uint8_t* middle, uint32_t middlePitch,
                                   int64_t width, int64_t height, uint8_t* out, uint32_t outPitch) {
    return qcvDetectMotion3FrameDiffYWithRect(before, beforePitch, after, afterPitch, middle, middlePitch,
                                              width, height, out, outPitch, nullptr);
}

int32_t qcvDetectMotion3FrameDiffYWithRect(const uint8_t* before, uint32_t beforePitch, const uint8_t* after,
                                           uint32_t afterPitch, const uint8_t* middle, uint32_t middlePitch,
                                           int64_t width, int64_t height, uint8_t* out, uint32_t outPitch,
                                           const __tag_rect* rect) {
    if (!before || !after || !middle || !out) return -1;
    __tag_rect part;
    if (width < 1 || height < 1 || !wholeOrPart(rect, width, height, part)) return -2;
    for (int64_t y = 0; y < height; ++y) {
        uint8_t* const row = out + y * outPitch;
        // Without a rectangle every pixel of the row gets written below, so clearing is needed
        // just when a part is chosen.
        if (rect) std::memset(row, 0, static_cast<size_t>(width));
        if (y < part.top || y > part.bottom) continue;
        // A rectangle with crossed columns gives a count of 0 or less, and the row stays cleared.
        threeFrameRow(before + y * beforePitch + part.left, after + y * afterPitch + part.left,
                      middle + y * middlePitch + part.left, part.right - part.left + 1, row + part.left);
    }
    return 0;
}

int32_t qcvICmCalc_Bx_By(const uint8_t* model, const uint8_t* image, int32_t pitch, uint32_t width,
                         uint32_t height, const uint32_t* gradients, uint32_t gradientStride, int32_t fx,
                         int32_t fy, uint32_t* bx, uint32_t* by) {
    // The full calculation refuses null results, so the sums that aren't wanted go to locals.
    uint32_t gxx, gxy, gyy;
    return qcvIcmCalc_Bx_By_Gxx_Gxy_Gyy(model, image, pitch, width, height, gradients, gradientStride, fx, fy,
                                        bx, by, &gxx, &gxy, &gyy);
}

int32_t qcvIcmCalc_Bx_By_Gxx_Gxy_Gyy(const uint8_t* model, const uint8_t* image, int32_t pitch,
                                     uint32_t width, uint32_t height, const uint32_t* gradients,
                                     uint32_t gradientStride, int32_t fx, int32_t fy, uint32_t* bx,
                                     uint32_t* by, uint32_t* gxx, uint32_t* gxy, uint32_t* gyy) {
    if (!model || !image || !gradients || !bx || !by || !gxx || !gxy || !gyy) return -1;
    const AlignmentSums s = alignmentSums({model, static_cast<int>(width), static_cast<int>(height), pitch},
                                          image, gradients, gradientStride, fx, fy);
    *bx = s.bx;
    *by = s.by;
    *gxx = s.gxx;
    *gxy = s.gxy;
    *gyy = s.gyy;
    return 0;
}

int32_t qcvExtract_Y_From_YUYV(const uint8_t* src, uint8_t* dst, uint32_t width, uint32_t height,
                               uint32_t srcPitch, uint32_t dstPitch) {
    if (!src || !dst) return -1;
    if (width < 8) return -2;
    for (uint32_t y = 0; y < height; ++y) {
        const uint8_t* const in = src + ptrdiff_t{y} * srcPitch;
        uint8_t* __restrict const out = dst + ptrdiff_t{y} * dstPitch;
        // YUYV stores luma in the even bytes, with U and V in turn between them, so a source row
        // holds at least two bytes for each pixel.
        for (uint32_t x = 0; x < width; ++x) out[x] = in[2 * x];
    }
    return 0;
}
