#include "tensor/depthwise.h"

#include <algorithm>

#include "base/buf.h"
#include "tensor/lanes.h"

namespace tov {
namespace {

/// One input map with its border, columns sorted by their remainder modulo the stride: neighbouring output
/// pixels then read neighbouring floats whatever the stride.
class Bordered {
  public:
    /// For outputs of at least one tile, so that small maps need no other code.
    static Status make(const Window& window, int outWidth, int outHeight, Bordered& b) {
        b.window_ = &window;
        b.part_ = outWidth + (window.width - 1) * window.dilationX / window.strideX;
        b.rows_ = (outHeight - 1) * window.strideY + (window.height - 1) * window.dilationY + 1;
        b.data_ = Buf<float>::alloc(static_cast<int64_t>(b.rows_) * b.rowPitch());
        return b.data_ ? Status::ok : Status::noMemory;
    }

    void fill(Maps<const float> plane) const {
        for (int y = 0; y < rows_; ++y) {
            for (int phase = 0; phase < window_->strideX; ++phase) {
                gatherRow(plane, *window_, phase - window_->left, y - window_->top, window_->strideX, part_,
                          data_.data() + y * rowPitch() + phase * static_cast<ptrdiff_t>(part_));
            }
        }
    }

    /// What tap (i, j) of output pixel (0, 0) sees.
    const float* tap(int i, int j) const {
        const int x = i * window_->dilationX;
        return data_.data() + j * window_->dilationY * rowPitch() +
               static_cast<ptrdiff_t>(x % window_->strideX) * part_ + x / window_->strideX;
    }
    ptrdiff_t rowPitch() const { return static_cast<ptrdiff_t>(part_) * window_->strideX; }
    ptrdiff_t outputPitch() const { return rowPitch() * window_->strideY; }

  private:
    const Window* window_ = nullptr;
    int part_ = 0, rows_ = 0;
    Buf<float> data_;
};

/// Rows x V vectors of the output, from `offset` on in the bordered map.
template <int H, int V>
void convolveTile(const Bordered& in, const Window& window, ptrdiff_t offset, const float* weights,
                  float start, float* out, ptrdiff_t pitch) {
    const ptrdiff_t inPitch = in.outputPitch();
    Lanes sum[H][V];
    TOV_UNROLL for (int y = 0; y < H; ++y) {
        TOV_UNROLL for (int v = 0; v < V; ++v) sum[y][v] = lanesOf(start);
    }
    for (int j = 0; j < window.height; ++j) {
        for (int i = 0; i < window.width; ++i) {
            const Lanes weight = lanesOf(*weights++);
            const float* const p = in.tap(i, j) + offset;
            TOV_UNROLL for (int y = 0; y < H; ++y) {
                TOV_UNROLL for (int v = 0; v < V; ++v) {
                    sum[y][v] = multiplyAdd<Rounding::fused>(
                        weight, load<Lanes>(p + y * inPitch + v * kLanes), sum[y][v]);
                }
            }
        }
    }
    TOV_UNROLL for (int y = 0; y < H; ++y) {
        TOV_UNROLL for (int v = 0; v < V; ++v) store(out + y * pitch + v * kLanes, sum[y][v]);
    }
}

/// The last tile of a row or column moves back and computes some pixels twice.
template <int H, int V>
void convolveMap(const Bordered& in, const Window& window, const float* weights, float start,
                 Maps<float> out) {
    constexpr int kWide = V * kLanes;
    for (int y = 0; y < out.height; y += H) {
        const int top = std::max(0, std::min(y, out.height - H));
        for (int x = 0; x < out.width; x += kWide) {
            const int left = std::max(0, std::min(x, out.width - kWide));
            const ptrdiff_t offset = top * in.outputPitch() + left;
            if (out.height >= H && out.width >= kWide) {
                convolveTile<H, V>(in, window, offset, weights, start, out.row(0, top) + left, out.rowPitch);
                continue;
            }
            float tile[H][kWide];
            convolveTile<H, V>(in, window, offset, weights, start, tile[0], kWide);
            for (int row = top; row < std::min(out.height, top + H); ++row) {
                std::copy_n(tile[row - top], std::min(kWide, out.width), out.row(0, row) + left);
            }
        }
    }
}

}  // namespace

Status convolveEach(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                    Maps<float> out) {
    constexpr int kTallest = 8;
    Bordered bordered;
    TOV_TRY(Bordered::make(window, std::max(out.width, kLanes), std::max(out.height, kTallest), bordered));
    const int outputs = out.count / in.count;
    for (int c = 0; c < in.count; ++c) {
        bordered.fill(in.part(c, 1));
        for (int o = c * outputs; o < (c + 1) * outputs; ++o) {
            const float* const w = weights + static_cast<ptrdiff_t>(o) * window.taps();
            const float start = bias ? bias[o] : 0.0f;
            if (out.width >= 4 * kLanes) {
                convolveMap<2, 4>(bordered, window, w, start, out.part(o, 1));
            } else if (out.width == 2 * kLanes) {
                convolveMap<4, 2>(bordered, window, w, start, out.part(o, 1));
            } else {
                convolveMap<kTallest, 1>(bordered, window, w, start, out.part(o, 1));
            }
        }
    }
    return Status::ok;
}

}  // namespace tov
