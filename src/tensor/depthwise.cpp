#include "tensor/depthwise.h"

#include <algorithm>

#include "tensor/bordered.h"
#include "tensor/lanes.h"

namespace tov {
namespace {

/// What turns a bordered map into an output map.
struct Kernel {
    const Bordered& in;
    const Window& window;
    const float* weights;
    float start;
};

/// H rows of V vectors of the output, for any window.
template <int H, int V>
struct AnyTile {
    static constexpr int kHeight = H, kWidth = V * kLanes;

    static void compute(const Kernel& kernel, const float* in, float* out, ptrdiff_t outPitch) {
        const ptrdiff_t inPitch = kernel.in.outputPitch();
        Lanes sum[H][V];
        TOV_UNROLL for (int y = 0; y < H; ++y) {
            TOV_UNROLL for (int v = 0; v < V; ++v) sum[y][v] = lanesOf(kernel.start);
        }
        const int columns = kernel.window.width;
        for (int i = 0; i < columns; ++i) {
            for (int t = i; t < kernel.window.taps(); t += columns) {
                const Lanes weight = lanesOf(kernel.weights[t]);
                const float* const p = in + kernel.in.taps()[t];
                TOV_UNROLL for (int y = 0; y < H; ++y) {
                    TOV_UNROLL for (int v = 0; v < V; ++v) {
                        const Lanes x = load<Lanes>(p + y * inPitch + v * kLanes);
                        sum[y][v] = multiplyAdd<Rounding::fused>(weight, x, sum[y][v]);
                    }
                }
            }
        }
        TOV_UNROLL for (int y = 0; y < H; ++y) {
            TOV_UNROLL for (int v = 0; v < V; ++v) store(out + y * outPitch + v * kLanes, sum[y][v]);
        }
    }
};

/// The same for windows of K rows with stride S and without dilation: an input pixel is read once for all
/// output rows that see it.
template <int K, int S, int H, int V>
struct SharingTile {
    static constexpr int kHeight = H, kWidth = V * kLanes;

    static void compute(const Kernel& kernel, const float* in, float* out, ptrdiff_t outPitch) {
        const ptrdiff_t inPitch = kernel.in.outputPitch() / S;
        const int columns = kernel.window.width;
        Lanes sum[H][V];
        TOV_UNROLL for (int y = 0; y < H; ++y) {
            TOV_UNROLL for (int v = 0; v < V; ++v) sum[y][v] = lanesOf(kernel.start);
        }
        for (int i = 0; i < columns; ++i) {
            Lanes weight[K];
            TOV_UNROLL for (int j = 0; j < K; ++j) weight[j] = lanesOf(kernel.weights[j * columns + i]);
            const float* const p = in + kernel.in.taps()[i];
            unrolled<(H - 1) * S + K>([&](auto row) __attribute__((always_inline)) {
                unrolled<V>([&](auto v) __attribute__((always_inline)) {
                    const Lanes x = load<Lanes>(p + row * inPitch + v * kLanes);
                    unrolled<H>([&](auto y) __attribute__((always_inline)) {
                        constexpr int j = row - y * S;
                        if constexpr (j >= 0 && j < K) {
                            sum[y][v] = multiplyAdd<Rounding::fused>(weight[j], x, sum[y][v]);
                        }
                    });
                });
            });
        }
        TOV_UNROLL for (int y = 0; y < H; ++y) {
            TOV_UNROLL for (int v = 0; v < V; ++v) store(out + y * outPitch + v * kLanes, sum[y][v]);
        }
    }
};

/// The last tile of a row or column moves back and computes some pixels twice.
template <class Tile>
void convolveMap(const Kernel& kernel, Maps<float> out) {
    constexpr int kHigh = Tile::kHeight, kWide = Tile::kWidth;
    for (int y = 0; y < out.height; y += kHigh) {
        const int top = std::max(0, std::min(y, out.height - kHigh));
        for (int x = 0; x < out.width; x += kWide) {
            const int left = std::max(0, std::min(x, out.width - kWide));
            const float* const from = kernel.in.data() + top * kernel.in.outputPitch() + left;
            if (out.height >= kHigh && out.width >= kWide) {
                Tile::compute(kernel, from, out.row(0, top) + left, out.rowPitch);
                continue;
            }
            float tile[kHigh][kWide];
            Tile::compute(kernel, from, tile[0], kWide);
            for (int row = top; row < std::min(out.height, top + kHigh); ++row) {
                std::copy_n(tile[row - top], std::min(kWide, out.width), out.row(0, row) + left);
            }
        }
    }
}

using Convolution = void (*)(const Kernel&, Maps<float>);

Convolution choose(const Window& w, int width) {
    if (w.strideY <= 2 && w.dilationY == 1) {
        const bool each = w.strideY == 1;
        if (w.height == 3)
            return each ? convolveMap<SharingTile<3, 1, 8, 1>> : convolveMap<SharingTile<3, 2, 8, 1>>;
        if (w.height == 5)
            return each ? convolveMap<SharingTile<5, 1, 8, 1>> : convolveMap<SharingTile<5, 2, 8, 1>>;
    }
    return width >= 2 * kLanes ? convolveMap<AnyTile<4, 2>> : convolveMap<AnyTile<8, 1>>;
}

}  // namespace

Status convolveEach(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                    Maps<float> out, PlatMemHandle memory) {
    Bordered bordered;
    // Room for a whole tile even if the output is smaller.
    TOV_TRY(
        Bordered::make(window, std::max(out.width, kLanes), std::max(out.height, 8), 1, memory, bordered));
    const Convolution convolution = choose(window, out.width);
    const int outputs = out.count / in.count;
    for (int c = 0; c < in.count; ++c) {
        c == 0 ? bordered.fill(in.part(c, 1), 0) : bordered.refill(in.part(c, 1));
        for (int o = c * outputs; o < (c + 1) * outputs; ++o) {
            convolution({bordered, window, weights + static_cast<ptrdiff_t>(o) * window.taps(),
                         bias ? bias[o] : 0.0f},
                        out.part(o, 1));
        }
    }
    return Status::ok;
}

}  // namespace tov
