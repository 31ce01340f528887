// Affine warps with bilinear sampling in fixed point: positions and weights in 1/2048 of a pixel.
#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "base/plane.h"
#include "tovalin/toolkit/geometry.h"

namespace tov {
namespace {

// A weight pair adds up to kOne, so a blend of bytes stays within 255 * 2048 and fits an int
// easily.
constexpr int kBits = 11, kOne = 1 << kBits;

/// Leads from destination pixels back to source positions.
class InverseMapping {
  public:
    // The matrix (a b c; d e f) takes source positions to destination positions; this inverts it
    // once, so that the loops need additions alone. With a = e = 2 and the rest 0 the determinant
    // is 4 and xx is 0.5, held as 1024. Destination column 3 then reads position 3072: source
    // column 1 and a fraction of 1024, half a pixel.
    explicit InverseMapping(const float* m) {
        const float a = m[0], b = m[1], c = m[2], d = m[3], e = m[4], f = m[5];
        const float determinant = std::fma(a, e, -(b * d));
        // A matrix that can't be inverted makes all steps and the start 0, so the whole
        // destination takes the source's first pixel instead of dividing by zero.
        const double inverse = determinant == 0 ? 0 : 1 / static_cast<double>(determinant);
        const auto xx = static_cast<float>(inverse * e), xy = static_cast<float>(-inverse * b);
        const auto yx = static_cast<float>(-inverse * d), yy = static_cast<float>(inverse * a);
        columnX_ = fixed(xx);
        columnY_ = fixed(yx);
        rowX_ = fixed(xy);
        rowY_ = fixed(yy);
        // The source position of destination pixel (0, 0). A pure shift of c = 10 gives -20480, so
        // the source's first column appears at destination column 10.
        startX_ = static_cast<float>(fixed(std::fma(-xy, f, -(xx * c))));
        startY_ = static_cast<float>(fixed(std::fma(-yy, f, -(yx * c))));
    }

    /// Calls sample(x, source x, source y) for the `width` pixels of the next row.
    template <class Sample>
    void nextRow(int width, Sample&& sample) {
        // Far outside the source positions wrap; unsigned arithmetic lets them.
        auto x = static_cast<uint32_t>(truncSat<int32_t>(startX_));
        auto y = static_cast<uint32_t>(truncSat<int32_t>(startY_));
        // The steps are whole units of 1/2048, so their error adds up along the row: after 1000
        // columns it can approach half a pixel.
        for (int i = 0; i < width; ++i) {
            sample(i, static_cast<int32_t>(x), static_cast<int32_t>(y));
            x += static_cast<uint32_t>(columnX_);
            y += static_cast<uint32_t>(columnY_);
        }
        // The object carries the position from row to row, so nextRow must be called once for each
        // row, from the top. The float sum is exact up to 2^24, which is 8192 source pixels;
        // beyond that it rounds.
        startX_ += static_cast<float>(rowX_);
        startY_ += static_cast<float>(rowY_);
    }

  private:
    static int32_t fixed(float v) { return truncSat<int32_t>(v * kOne); }

    // The column steps apply from one destination pixel to the next, the row steps from one row to
    // the next. Both have an x and a y part because a rotation moves through the source
    // diagonally.
    int32_t columnX_, columnY_, rowX_, rowY_;
    float startX_, startY_;
};

/// The four source pixels around a position and how far it lies beyond the first, in 1/2048.
struct Footprint {
    // x1 and y1 are clamped to the source, so they equal x0 and y0 in its last column and row.
    int x0, x1, y0, y1;
    int fx, fy;

    /// In a plane of half the size.
    Footprint halved(int width, int height) const {
        // Limits the index to the even part of the image before halving, since an odd last column
        // has no chroma of its own. In a source 7 wide, column 6 becomes min(6, 5) / 2 = 2, the
        // last chroma sample. The luma fraction is kept: columns 4 and 5 share sample 2 and don't
        // blend, 5 and 6 of a wider image blend samples 2 and 3.
        const auto half = [](int i, int size) { return std::min(i, size - 1) / 2; };
        const int w = width / 2 * 2, h = height / 2 * 2;
        return {half(x0, w), half(x1, w), half(y0, h), half(y1, h), fx, fy};
    }

    /// Sample `channel` of pixels that lie `step` bytes apart. Truncates after each of the three blends.
    uint8_t sample(const uint8_t* plane, ptrdiff_t pitch, int step, int channel) const {
        // Blends along one row. Samples 100 and 200 with fx = 512 give (200 * 512 + 100 * 1536) >>
        // 11 = 125. Since the weights add up to 2048, equal samples keep their value despite the
        // truncation.
        const auto along = [&](int y) {
            const uint8_t* const row = plane + y * pitch + channel;
            return (row[step * x1] * fx + row[step * x0] * (kOne - fx)) >> kBits;
        };
        return static_cast<uint8_t>((along(y1) * fy + along(y0) * (kOne - fy)) >> kBits);
    }
};

/// Calls pixel(x, y, footprint) for every destination pixel, with null for those from outside the source.
template <class Pixel>
void forEachPixel(int srcWidth, int srcHeight, int dstWidth, int dstHeight, const float* matrix,
                  Pixel&& pixel) {
    // One mapping serves all rows, which ties the loop to running from top to bottom.
    InverseMapping mapping(matrix);
    for (int y = 0; y < dstHeight; ++y) {
        mapping.nextRow(dstWidth, [&](int x, int32_t sx, int32_t sy) {
            // The shift rounds down, so -1 becomes pixel -1 and counts as outside. A division
            // would round it to 0 and smear the first column and row outwards.
            const int ix = sx >> kBits, iy = sy >> kBits;
            if (ix < 0 || ix >= srcWidth || iy < 0 || iy >= srcHeight) {
                pixel(x, y, nullptr);
                return;
            }
            // In the last column and row the fraction is 0: there is nothing to blend with.
            const Footprint footprint{ix,
                                      std::min(ix + 1, srcWidth - 1),
                                      iy,
                                      std::min(iy + 1, srcHeight - 1),
                                      ix == srcWidth - 1 ? 0 : sx & (kOne - 1),
                                      iy == srcHeight - 1 ? 0 : sy & (kOne - 1)};
            // The footprint lives on the stack, so the callback must not keep the pointer.
            pixel(x, y, &footprint);
        });
    }
}

// Blends all channels alike, alpha included, and clears them all for pixels from outside. `dst`
// must not overlap `src`, because the matrix decides when a source pixel is read. Returns -1 for a
// null pointer and -2 for a side below 5.
template <int Channels>
int32_t warpPacked(const uint8_t* src, int srcWidth, int srcHeight, uint32_t srcPitch, uint8_t* dst,
                   int dstWidth, int dstHeight, uint32_t dstPitch, const float* matrix) {
    if (!src || !dst || !matrix) return -1;
    if (std::min({srcWidth, srcHeight, dstWidth, dstHeight}) < 5) return -2;
    forEachPixel(srcWidth, srcHeight, dstWidth, dstHeight, matrix, [&](int x, int y, const Footprint* from) {
        uint8_t* const out = dst + ptrdiff_t{y} * dstPitch + Channels * x;
        for (int c = 0; c < Channels; ++c)
            out[c] = from ? from->sample(src, srcPitch, Channels, c) : uint8_t{0};
    });
    return 0;
}

/// One of the two kinds of chroma samples: its plane, and the bytes from one to the next.
template <class Byte>
struct ChromaSamples {
    Byte* data;
    uint32_t pitch;
    int step;
};

// Warps luma and chroma in one pass over the luma pixels. A chroma sample is written at the upper
// left pixel of its 2 x 2 block and reuses that pixel's footprint, halved.
int32_t warpYuv420(const uint8_t* srcY, uint32_t srcYPitch, const ChromaSamples<const uint8_t> (&src)[2],
                   int srcWidth, int srcHeight, uint8_t* dstY, uint32_t dstYPitch,
                   const ChromaSamples<uint8_t> (&dst)[2], int dstWidth, int dstHeight, const float* matrix) {
    if (!srcY || !dstY || !matrix) return -1;
    for (int c = 0; c < 2; ++c) {
        if (!src[c].data || !dst[c].data) return -1;
    }
    if (std::min({srcWidth, srcHeight, dstWidth, dstHeight}) < 5) return -2;
    forEachPixel(srcWidth, srcHeight, dstWidth, dstHeight, matrix, [&](int x, int y, const Footprint* from) {
        dstY[ptrdiff_t{y} * dstYPitch + x] = from ? from->sample(srcY, srcYPitch, 1, 0) : uint8_t{0};
        // Blocks cut off by an odd size are skipped, so the chroma planes need just dstWidth / 2
        // by dstHeight / 2 samples. At a width of 7 the columns 0, 2 and 4 write chroma and 6
        // doesn't.
        if (x % 2 != 0 || y % 2 != 0 || x + 1 == dstWidth || y + 1 == dstHeight) return;
        for (int c = 0; c < 2; ++c) {
            uint8_t& out = dst[c].data[ptrdiff_t{y / 2} * dst[c].pitch + dst[c].step * (x / 2)];
            out = from ? from->halved(srcWidth, srcHeight).sample(src[c].data, src[c].pitch, src[c].step, 0)
                       : uint8_t{0};
        }
    });
    return 0;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t qcvWarpAffineSingleComponentu8(const uint8_t* src, uint32_t srcWidth, uint32_t srcHeight,
                                       uint32_t srcPitch, uint8_t* dst, uint32_t dstWidth, uint32_t dstHeight,
                                       uint32_t dstPitch, const float* matrix) {
    // A size above the range of int turns negative in the cast and is refused with -2.
    return warpPacked<1>(src, static_cast<int>(srcWidth), static_cast<int>(srcHeight), srcPitch, dst,
                         static_cast<int>(dstWidth), static_cast<int>(dstHeight), dstPitch, matrix);
}

int32_t qcvWarpAffineRGBA8888u8(const uint8_t* src, uint32_t srcWidth, uint32_t srcHeight, uint32_t srcPitch,
                                uint8_t* dst, uint32_t dstWidth, uint32_t dstHeight, uint32_t dstPitch,
                                const float* matrix) {
    return warpPacked<4>(src, static_cast<int>(srcWidth), static_cast<int>(srcHeight), srcPitch, dst,
                         static_cast<int>(dstWidth), static_cast<int>(dstHeight), dstPitch, matrix);
}

int32_t qcvWarpAffineNV21u8(const uint8_t* srcY, uint32_t srcYPitch, const uint8_t* srcVU,
                            uint32_t srcVUPitch, uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                            uint32_t dstYPitch, uint8_t* dstVU, uint32_t dstVUPitch, uint32_t dstWidth,
                            uint32_t dstHeight, const float* matrix) {
    // This has to come before the call: srcVU + 1 and dstVU + 1 would no longer be null and would
    // slip through the check in warpYuv420.
    if (!srcVU || !dstVU) return -1;
    // The interleaved plane is passed as two sample sets one byte apart with a step of 2, so V and
    // U are never blended with each other.
    return warpYuv420(srcY, srcYPitch, {{srcVU, srcVUPitch, 2}, {srcVU + 1, srcVUPitch, 2}},
                      static_cast<int>(srcWidth), static_cast<int>(srcHeight), dstY, dstYPitch,
                      {{dstVU, dstVUPitch, 2}, {dstVU + 1, dstVUPitch, 2}}, static_cast<int>(dstWidth),
                      static_cast<int>(dstHeight), matrix);
}

int32_t qcvWarpAffineI420u8(const uint8_t* srcY, uint32_t srcYPitch, const uint8_t* srcU, uint32_t srcUPitch,
                            const uint8_t* srcV, uint32_t srcVPitch, uint32_t srcWidth, uint32_t srcHeight,
                            uint8_t* dstY, uint32_t dstYPitch, uint8_t* dstU, uint32_t dstUPitch,
                            uint8_t* dstV, uint32_t dstVPitch, uint32_t dstWidth, uint32_t dstHeight,
                            const float* matrix) {
    return warpYuv420(srcY, srcYPitch, {{srcU, srcUPitch, 1}, {srcV, srcVPitch, 1}},
                      static_cast<int>(srcWidth), static_cast<int>(srcHeight), dstY, dstYPitch,
                      {{dstU, dstUPitch, 1}, {dstV, dstVPitch, 1}}, static_cast<int>(dstWidth),
                      static_cast<int>(dstHeight), matrix);
}
