// Some columns of a convolution's output, summed in an order of their own: see adding_orders.h.
#pragma once

#include "base/buf.h"
#include "nn/vector/adding_orders.h"
#include "nn/vector/conv_float.h"
#include "tensor/bordered.h"

namespace tov::nn::vector {

/// What the windows of a layer's outputs see, laid out so that neighbouring outputs read neighbouring floats.
/// Columns too few to fill a vector are turned: neighbours are then above each other. Outputs are counted by
/// line and place in it.
class SeenPixels {
  public:
    static Status make(const FloatLayer& layer, SeenPixels& seen);

    int lines() const { return turned_ ? out_.width : out_.height; }
    int places() const { return turned_ ? out_.height : out_.width; }
    /// Of one input map, for the outputs from `place` on.
    Taps taps(const float* weights, int map, int line, int place) const {
        const ptrdiff_t start = map * pixels_.mapPitch() + line * pixels_.outputPitch() + place;
        return {weights, pixels_.data() + start, offsets_.data(), static_cast<int>(offsets_.size()),
                upperRows(line, place)};
    }
    void write(int map, int line, int place, Lanes sums) const;

  private:
    Status turn(const FloatLayer& layer);
    LaneMask upperRows(int line, int place) const {
        LaneMask upper;
        TOV_UNROLL for (int i = 0; i < kLanes; ++i) {
            const int y = turned_ ? place + i : line;
            upper[i] = -(y % 2 == 0 && y + 1 < out_.height);
        }
        return upper;
    }

    Maps<float> out_;
    bool turned_ = false;
    Bordered pixels_;
    Buf<ptrdiff_t> offsets_;  ///< of the taps, row by row
};

/// M output maps from `o` on.
template <class Order, int M>
void sumMaps(const FloatLayer& l, Mapping maps, const SeenPixels& seen, int o) {
    const int taps = l.window.taps(), deep = maps == kEach ? 1 : l.in.count, first = maps == kEach ? o : 0;
    const float* const weights = l.weights + static_cast<ptrdiff_t>(o) * deep * taps;
    for (int line = 0; line < seen.lines(); ++line) {
        for (int place = 0; place < seen.places(); place += kLanes) {
            Lanes sum[M];
            TOV_UNROLL for (int m = 0; m < M; ++m) sum[m] = lanesOf(l.bias ? l.bias[o + m] : 0.0f);
            for (int c = 0; c < deep; ++c) {
                TOV_UNROLL for (int m = 0; m < M; ++m) {
                    sum[m] = Order::add(sum[m],
                                        seen.taps(weights + (m * deep + c) * taps, first + c, line, place));
                }
            }
            TOV_UNROLL for (int m = 0; m < M; ++m) seen.write(o + m, line, place, sum[m]);
        }
    }
}

/// Computes `count` columns of the layer from `first` on.
template <class Order>
Status sumColumns(const FloatLayer& layer, Mapping maps, int first, int count) {
    constexpr int kTogether = 4;
    FloatLayer l = layer;
    l.window.left -= first * l.window.strideX;
    l.out.data += first;
    l.out.width = count;
    SeenPixels seen;
    TOV_TRY(SeenPixels::make(l, seen));
    int o = 0;
    for (; maps == kMixed && o + kTogether <= l.out.count; o += kTogether) {
        sumMaps<Order, kTogether>(l, maps, seen, o);
    }
    for (; o < l.out.count; ++o) sumMaps<Order, 1>(l, maps, seen, o);
    return Status::ok;
}

}  // namespace tov::nn::vector
