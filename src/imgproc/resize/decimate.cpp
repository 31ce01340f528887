// Exact reductions that leave out pixels instead of weighting them.
#include "imgproc/resize/arguments.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

/// Mean of 8 columns of rows 4, 6, 8 and 10 of a 16 x 16 block: sparse, and enough for statistics.
uint8_t lumaOfBlock(Plane<const uint8_t> block) {
    // The block is assumed to hold at least rows 4 to 10 and columns 4 to 11, which the exact 16:1
    // size check in qcvResizeMeanX16 ensures for every window it passes.
    int sum = 0;
    for (int y = 4; y <= 10; y += 2) {
        for (int x = 4; x < 12; ++x) sum += block.at(x, y);
    }
    // Four rows of eight columns make 32 samples, and the division drops the fraction: a sum of
    // 3215 gives 100.
    return static_cast<uint8_t>(sum / 32);
}

/// Means of the first and second bytes of four pairs in each of two chroma rows.
void chromaOfBlock(const uint8_t* upper, const uint8_t* lower, uint8_t* out) {
    // Pass 0 reads bytes 4, 6, 8 and 10 of both rows, pass 1 reads bytes 5, 7, 9 and 11. Each sum
    // therefore has eight samples, and the two components keep their order from source to output.
    for (int c = 0; c < 2; ++c) {
        int sum = 0;
        for (int x = 4 + c; x < 12; x += 2) sum += upper[x] + lower[x];
        out[c] = static_cast<uint8_t>(sum / 8);
    }
}

}  // namespace
}  // namespace tov

using namespace tov;

// Luma takes one sparse mean per 16 x 16 block; chroma takes one per 2 x 2 group of destination
// pixels. Formats must match unless the source is NV21, and the chroma bytes are written in source
// order either way.
int32_t qcvResizeMeanX16(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst, int32_t mode) {
    if (anyNull(src, dst)) return -1;
    if (dst->width <= 2 || dst->height <= 2) return -2;
    // Widened to 64 bits so that 16 times a large side cannot overflow and match by accident.
    if (src->width != 16 * int64_t{dst->width} || src->height != 16 * int64_t{dst->height}) return -2;
    if (src->format != dst->format && src->format != TOV_NV21) return -2;
    if (mode != 1) return -2;
    if (anyNull(src->planes[0], src->planes[1], dst->planes[0], dst->planes[1])) return -1;

    const Plane<const uint8_t> luma = lumaPlane(*src);
    const Plane<const uint8_t> chroma = chromaPlane(*src).as<uint8_t>();
    const Plane<uint8_t> out = lumaPlane(*dst), outChroma = chromaPlane(*dst).as<uint8_t>();
    for (int y = 0; y < out.height; ++y) {
        for (int x = 0; x < out.width; ++x) out.at(x, y) = lumaOfBlock(luma.window(16 * x, 16 * y, 16, 16));
    }
    // An odd last row or column gets no chroma. For y = 2 and x = 2 the means come from chroma
    // rows 18 and 20, bytes 36 to 43.
    for (int y = 0; y + 1 < out.height; y += 2) {
        uint8_t* const pairs = outChroma.row(y / 2);
        for (int x = 0; x + 1 < out.width; x += 2) {
            chromaOfBlock(chroma.row(8 * y + 2) + 16 * x, chroma.row(8 * y + 4) + 16 * x, pairs + x);
        }
    }
    return 0;
}

// Keeps every second row, and from each group of four pixels the luma of the first and third with
// the first U and V. The outputs are written without gaps and the unnamed pitch is ignored: 160
// groups give 320 luma, 160 U and 160 V bytes per row.
int32_t qcvResizeYUYVtoI422HDownSampleby2(const uint8_t* src, int64_t srcPitch, int64_t srcWidth,
                                          int64_t srcHeight, uint8_t* dstY, int64_t, uint8_t* dstU,
                                          int64_t groups, uint8_t* dstV) {
    if (anyNull(src, dstY, dstU, dstV)) return -1;
    if (srcWidth < 0 || srcHeight < 0 || groups > srcWidth / 4) return -2;
    for (int64_t r = 0; r < srcHeight / 2; ++r) {
        const uint8_t* in = src + 2 * r * srcPitch;
        for (int64_t g = 0; g < groups; ++g, in += 8) {
            *dstY++ = in[0];
            *dstY++ = in[4];
            *dstU++ = in[1];
            *dstV++ = in[3];
        }
    }
    return 0;
}

// Each group of four source pixels gives one sample to each of the three planes, so all three have
// the same size. The rectangle is in destination coordinates with right and bottom included, and
// samples land at their absolute position in the planes, not relative to the rectangle.
int32_t qcvResizeYUYVtoI422HDownSampleby2WithRect(const uint8_t* src, int64_t srcPitch, int64_t srcWidth,
                                                  int64_t srcHeight, uint8_t* dstY, int64_t dstYPitch,
                                                  uint8_t* dstU, int64_t dstUPitch, uint8_t* dstV,
                                                  int64_t dstVPitch, const __tag_rect* rect) {
    if (anyNull(src, dstY, dstU, dstV)) return -1;
    const int64_t columns = srcWidth / 4, rows = srcHeight / 2;
    // Inclusive bounds: a source 640 wide has 160 columns, so right is 159. With no columns right
    // is -1 and the loop does not run.
    const __tag_rect whole{0, 0, static_cast<int32_t>(columns - 1), static_cast<int32_t>(rows - 1)};
    const __tag_rect part = rect ? *rect : whole;
    if (part.left < 0 || part.top < 0 || part.right >= columns || part.bottom >= rows) return -2;
    for (int64_t y = part.top; y <= part.bottom; ++y) {
        // Starts at the even column at or before left: 5 becomes 4.
        for (int64_t x = part.left & ~1; x <= part.right; ++x) {
            const uint8_t* const in = src + 2 * y * srcPitch + 8 * x;
            dstY[y * dstYPitch + x] = in[0];
            dstU[y * dstUPitch + x] = in[1];
            dstV[y * dstVPitch + x] = in[3];
        }
    }
    return 0;
}
