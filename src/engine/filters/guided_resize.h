// The two changes of size of the guided filter's quick mode: images become smaller before the work, and the
// coefficients larger after it. Both are bilinear, between the middles of pixels.
#pragma once

#include "base/buf.h"
#include "base/plane.h"
#include "base/status.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// Plane `index` of a buffer of equal planes.
template <class T>
Plane<T> planeOf(const Buf<T>& planes, int index, int width, int height) {
    return {planes.data() + int64_t{index} * width * height, width, height,
            ptrdiff_t{width} * static_cast<int>(sizeof(T))};
}

/// Where a position of one image lies in another: `weight` of the way from `index` to `next`.
struct ResampleTap {
    int index, next;
    float weight;
};
ResampleTap resampleTapAt(int position, int sourceLength, int length);
/// Of all positions along one side. Empty without memory.
Buf<ResampleTap> guidedFilterResampleTables(int sourceLength, int length);

/// Makes an image smaller, with weights in steps of 1/128.
Status guidedFilterResizeU8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// The rows of `count` small planes, stretched to the full width. The last two stay, as neighbouring rows of
/// the large image share them.
class EnlargedRows {
  public:
    EnlargedRows(const Buf<float>& planes, int count, int width, int height, const Buf<ResampleTap>& columns,
                 float* scratch)
        : planes_(planes),
          count_(count),
          width_(width),
          height_(height),
          columns_(columns),
          scratch_(scratch) {}

    static int64_t scratchSize(int count, int width) { return 2 * int64_t{count} * width; }

    /// Row y of every plane, one behind the other.
    const float* rows(int y) {
        const int64_t width = columns_.size();
        float* const all = scratch_ + y % 2 * count_ * width;
        if (held_[y % 2] == y) return all;
        held_[y % 2] = y;
        for (int k = 0; k < count_; ++k) {
            const float* const in = planeOf(planes_, k, width_, height_).row(y);
            float* __restrict const out = all + k * width;
            for (int x = 0; x < width; ++x) {
                const auto [left, right, weight] = columns_[x];
                out[x] = in[left] + weight * (in[right] - in[left]);
            }
        }
        return all;
    }

  private:
    const Buf<float>& planes_;
    int count_, width_, height_;
    const Buf<ResampleTap>& columns_;
    float* scratch_;
    int held_[2] = {-1, -1};
};

/// Makes `count` planes of width x height larger, row by row, as somebody needs them: calls use(y, value) for
/// each of the `rows` rows of `columns` pixels, where value(k, x) is that of plane k at column x.
template <int count, class Use>
Status guidedFilterResizeF32(QcvParallelPool* pool, const Buf<float>& planes, int width, int height,
                             int columns, int rows, Use use) {
    const BandRule rule = bands(8);
    const int64_t perBand = EnlargedRows::scratchSize(count, columns);
    const Buf<ResampleTap> taps = guidedFilterResampleTables(width, columns);
    const auto scratch = Buf<float>::alloc(rule.count * perBand);
    if (!taps || !scratch) return Status::noMemory;
    forBands(pool, rows, rule, [&](int first, int end, int band) {
        EnlargedRows stretched(planes, count, width, height, taps, scratch.data() + band * perBand);
        for (int y = first; y < end; ++y) {
            const ResampleTap tap = resampleTapAt(y, height, rows);
            const float *const upper = stretched.rows(tap.index), *const lower = stretched.rows(tap.next);
            use(y, [upper, lower, weight = tap.weight, columns](int k, int x) {
                const float a = upper[k * columns + x], b = lower[k * columns + x];
                return a + weight * (b - a);
            });
        }
    });
    return Status::ok;
}

}  // namespace tov
