// The core of all bilinear resizes, whatever the mapping of the pixels and the layout of the samples.
#pragma once

#include <utility>

#include "base/plane.h"
#include "imgproc/resize/axis.h"
#include "imgproc/resize/bilinear_rows.h"

namespace tov {

/// The caller's scratch block, cut up: 4 + 4 channels bytes for each destination column.
struct BilinearScratch {
    uint16_t* first;   ///< source column left of each destination column
    uint16_t* weight;  ///< of the column to the right of it, in 1/256
    uint16_t* upper;   ///< two resampled source rows
    uint16_t* lower;

    BilinearScratch(void* block, int width, int channels)
        : first(static_cast<uint16_t*>(block)),
          weight(first + width),
          upper(weight + width),
          lower(upper + ptrdiff_t{width} * channels) {}

    template <class Axis>
    void fillColumns(int width, Axis axis) const {
        for (int x = 0; x < width; ++x) {
            const Tap tap = axis(x);
            first[x] = static_cast<uint16_t>(tap.first);
            weight[x] = static_cast<uint16_t>(tap.weight);
        }
    }
};

/// Keeps the two source rows around the current destination row resampled.
template <class Layout>
class ResampledRows {
  public:
    ResampledRows(Plane<const uint8_t> src, int width, const BilinearScratch& scratch)
        : src_(src), width_(width), scratch_(scratch) {}

    void moveTo(int first) {
        if (first == held_) return;
        if (first == held_ + 1) {
            std::swap(scratch_.upper, scratch_.lower);
        } else {
            resample(first, scratch_.upper);
        }
        resample(first + 1, scratch_.lower);
        held_ = first;
    }
    void blend(int weight, uint8_t* out) const {
        qcvResizeBlendRows<Layout::dstStride>(scratch_.upper, scratch_.lower, Layout::channels * width_,
                                              weight, out);
    }

  private:
    void resample(int y, uint16_t* out) const {
        const uint8_t* const row = src_.row(std::min(y, src_.height - 1));
        if (src_.width > 1) {
            qcvResizeBilinearRow<Layout>(row, src_.width, width_, scratch_.first, scratch_.weight, out);
            return;
        }
        for (int i = 0; i < Layout::channels * width_; ++i) {
            out[i] = static_cast<uint16_t>(row[i % Layout::channels] << 8);
        }
    }

    Plane<const uint8_t> src_;
    int width_;
    BilinearScratch scratch_;
    int held_ = -2;  // the source row in `upper`; `lower` has the next one
};

/// Resizes into the rows [first, end) of `dst`; both planes count pixels in their width. `rows` is the axis
/// of the rows, called in ascending order. afterRow(y, source row at or above it) adds what isn't
/// interpolated.
template <class Layout, class Axis, class AfterRow>
void resizeBilinearRows(Plane<const uint8_t> src, Plane<uint8_t> dst, const BilinearScratch& scratch,
                        int first, int end, Axis rows, AfterRow&& afterRow) {
    ResampledRows<Layout> resampled(src, dst.width, scratch);
    constexpr bool plane = std::is_same_v<Layout, PlaneSamples>, packed = Layout::channels >= 3;
    const bool rowsServeOnce = (plane || packed) && (packed ? src.height / 2 : src.height) >= dst.height &&
                               src.height > 1 && src.width > 1 && src.width / 16 < dst.width;
    for (int y = first; y < end; ++y) {
        const Tap tap = rows(y);
        if (rowsServeOnce) {
            const uint8_t *const upper = src.row(tap.first), *const lower = src.row(tap.first + 1);
            if constexpr (packed)
                resizePackedRowPair<Layout::channels>(upper, lower, src.width, tap.weight, dst.width,
                                                      scratch.first, scratch.weight, dst.row(y));
            else
                resizeRowPair(upper, lower, tap.weight, dst.width, scratch.first, scratch.weight, dst.row(y));
        } else {
            resampled.moveTo(tap.first);
            resampled.blend(tap.weight, dst.row(y));
        }
        afterRow(y, tap.first);
    }
}

}  // namespace tov
