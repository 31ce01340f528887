// Resamplers of the toolkit that a detection doesn't need itself.
#include <algorithm>
#include <cstring>

#include "base/numeric.h"
#include "face/memory.h"
#include "face/zoom.h"

namespace {

using tov::Plane;

/// The edges of the destination pixels along one side, in source pixels: whole ones and 128ths.
struct Edges {
    int32_t *pos, *frac;

    // `scratch` must hold 2 * (count + 1) numbers, first the whole parts and then the fractions.
    // With a factor of 2.5, edge 1 lies at pixel 2 and 64 of 128ths.
    Edges(int32_t* scratch, int count, float factor) : pos(scratch), frac(scratch + count + 1) {
        for (int k = 0; k <= count; ++k) {
            const float at = factor * static_cast<float>(k);
            pos[k] = tov::truncSat<int32_t>(at);
            frac[k] = tov::truncSat<int32_t>((at - static_cast<float>(pos[k])) * 128);
        }
    }
};

/// From 1/65536 of a level.
uint8_t levelOf(int64_t scaled) {
    // 1 << 24 stands for level 256, so larger sums are held at 255 instead of wrapping.
    return scaled >= 1 << 24 ? 255 : scaled < 0 ? 0 : static_cast<uint8_t>(scaled >> 16);
}

// The share of one source pixel in a destination pixel, in 65536ths: 16384 for a factor of 2.
int64_t perPixel(float factor) { return tov::truncSat<int64_t>(65536 / (factor * factor) + 0.5f); }

/// Sums over areas that begin and end within pixels.
class AreaSums {
  public:
    explicit AreaSums(const KfdImage& integral) : sums_(tov::planeOf<const int32_t>(integral)) {}

    int64_t at(const Edges& e, int i, int j) const {
        // What lies above the lower edge less what lies above the upper one. Weights of 128 in
        // both directions make 14 bits; row has dropped 3 of them and the other 11 go here, which
        // leaves a plain sum of levels.
        return (below(e, i, e.pos[j + 1], e.frac[j + 1]) - below(e, i, e.pos[j], e.frac[j])) >> 11;
    }

  private:
    /// The last row and column have no fraction, so what would follow them doesn't matter.
    int64_t sum(int x, int y) const {
        return sums_.at(std::min(x, sums_.width - 1), std::min(y, sums_.height - 1));
    }
    int64_t row(const Edges& e, int i, int y) const {
        const int x0 = e.pos[i], x1 = e.pos[i + 1];
        // The whole columns from x0 to x1, plus the covered part of column x1, less the part of
        // column x0 that lies before the left edge.
        return ((sum(x1 + 1, y) - sum(x1, y)) * e.frac[i + 1] + (sum(x1, y) - sum(x0, y)) * 128 +
                (sum(x0, y) - sum(x0 + 1, y)) * e.frac[i]) >>
               3;
    }
    int64_t below(const Edges& e, int i, int y, int32_t fraction) const {
        return row(e, i, y) * (128 - fraction) + row(e, i, y + 1) * fraction;
    }

    Plane<const int32_t> sums_;
};

void copyRows(const KfdImage& src, const KfdImage& dst, int32_t rows) {
    const auto bytes = static_cast<size_t>(std::min(src.rowBytes, dst.rowBytes));
    for (int y = 0; y < rows; ++y) std::memcpy(tov::planeOf(dst).row(y), tov::planeOf(src).row(y), bytes);
}

// Enlargements count as not reduced too, so both callers copy rows for them instead of scaling.
bool isReduced(double factor) { return factor - 1 >= 0.00001; }

/// Calls pixel(index, weight) for the source pixels of destination pixel i, with weights in 128ths. What lies
/// outside the source looks like its nearest pixel.
template <class Pixel>
void forCovered(double scale, int64_t origin, int sourceSize, int i, Pixel pixel) {
    const int64_t from = tov::truncSat<int64_t>(scale * i * 128),
                  to = tov::truncSat<int64_t>(scale * (i + 1) * 128);
    const auto at = [=](int64_t edge) {
        return std::clamp<int64_t>(origin + (edge >> 7), 0, sourceSize - 1);
    };
    // `to` - 1 keeps out a pixel that the area merely touches with its edge.
    const int64_t first = at(from), last = at(to - 1);
    for (int64_t x = first; x <= last; ++x) {
        // The first and last pixel also take what was clamped away, so the weights add up to `to`
        // - `from`. With a scale of 1.5 and origin 0, destination pixel 1 runs from 192 to 384:
        // source pixel 1 weighs 64 and pixel 2 weighs 128.
        const int64_t begin = x == first ? from : (x - origin) * 128,
                      end = x == last ? to : (x + 1 - origin) * 128;
        pixel(static_cast<int>(x), end - begin);
    }
}

}  // namespace

// One factor, taken from the widths, serves both directions, and so does one list of edges, as
// long as the larger side. `rows` matters only for the plain copy.
void kfResize_area(int32_t* scratch, const KfdImage* src, KfdImage* dst, const KfdImage* srcIntegral,
                   int32_t srcWidth, int32_t rows, int32_t dstWidth, int32_t dstHeight) {
    if (dstWidth < 1 || dstHeight < 1) return;
    const float factor = static_cast<float>(srcWidth) / static_cast<float>(dstWidth);
    if (!isReduced(factor)) return copyRows(*src, *dst, rows);
    const Edges edges(scratch, std::max(dstWidth, dstHeight), factor);
    const AreaSums sums(*srcIntegral);
    for (int j = 0; j < dstHeight; ++j) {
        uint8_t* const out = tov::planeOf(*dst).row(j);
        for (int i = 0; i < dstWidth; ++i) out[i] = levelOf(sums.at(edges, i, j) * perPixel(factor));
    }
}

void kfResize_area_rect(void*, const KfdImage* src, KfdImage* dst, void*, int32_t srcWidth, int32_t srcHeight,
                        int32_t dstWidth, int32_t dstHeight, int32_t cx, int32_t cy, double scale) {
    // A plain copy ignores the centre and the destination's width and height passed in.
    if (!isReduced(scale)) return copyRows(*src, *dst, std::min(srcHeight, dst->height));
    if (srcWidth < 1 || srcHeight < 1 || scale > 65536) return;
    const Plane<uint8_t> in = tov::planeOf(*src), out = tov::planeOf(*dst);
    const int64_t step = tov::zoomStep(scale), inverse = tov::truncSat<int64_t>(65536 / scale);
    // Only destination pixels between `first` and `end` of both directions are written; others
    // keep what they held.
    const tov::Around columns(dstWidth, srcWidth, cx, step, inverse, 4, 16),
        rows(dstHeight, srcHeight, cy, step, inverse, 1, 16);
    // 2^32 over the scale squared. At a scale of 2 the weights of a pixel add up to 65536; level
    // 100 gives 6553600, times 2^30 and shifted by 30 the same again, and levelOf returns 100.
    const auto perArea = tov::truncSat<int64_t>(0x1p32 / (scale * scale) + 0.5);
    for (int j = rows.first; j < rows.end; ++j)
        for (int i = columns.first; i < columns.end; ++i) {
            int64_t sum = 0;
            forCovered(scale, rows.origin, srcHeight, j, [&](int y, int64_t wy) {
                forCovered(scale, columns.origin, srcWidth, i,
                           [&](int x, int64_t wx) { sum += wx * wy * in.at(x, y); });
            });
            out.at(i, j) = levelOf(sum * perArea >> 30);
        }
}

// `step` is in 1024ths of a source pixel and 512 rounds to the nearest: with 1536, pixels 0, 1 and
// 2 read 0, 2 and 3. Nothing is clamped, so the source must reach as far as the last step.
void NNResize_fixZoomLevel(uint8_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight,
                           const uint8_t* src, int32_t srcPitch, int32_t step) {
    for (int y = 0; y < dstHeight; ++y) {
        const uint8_t* const from = src + ((512 + int64_t{y} * step) >> 10) * srcPitch;
        uint8_t* const to = dst + int64_t{y} * dstPitch;
        for (int x = 0; x < dstWidth; ++x) to[x] = from[(512 + int64_t{x} * step) >> 10];
    }
}

// The source packs two pixels into four bytes, with luma at the even ones. The chroma planes have
// half the pitch of the luma plane.
void ZoomFDYUV_YUV422(uint8_t* dstY, uint8_t* dstU, uint8_t* dstV, int32_t srcPitch, int32_t step,
                      int32_t dstPitch, const uint8_t* src, int32_t dstWidth, int32_t dstHeight) {
    for (int y = 0; y < dstHeight; ++y) {
        const uint8_t* const from = src + ((512 + int64_t{y} * step) >> 10) * srcPitch;
        uint8_t *const luma = dstY + int64_t{y} * dstPitch, *const u = dstU + int64_t{y / 2} * (dstPitch / 2),
                       *const v = dstV + int64_t{y / 2} * (dstPitch / 2);
        for (int x = 0; x < dstWidth; ++x) {
            const int64_t column = (512 + int64_t{x} * step) >> 10;
            luma[x] = from[2 * column];
            // Chroma is taken on odd rows and even columns only, one sample for a block of two by
            // two pixels.
            if (y % 2 == 0 || x % 2) continue;
            // Column 5 belongs to the group at byte 8: its luma is byte 10, its chroma bytes 9 and
            // 11.
            const uint8_t* const group = from + column / 2 * 4;
            u[x / 2] = group[1];
            v[x / 2] = group[3];
        }
    }
}
