#include "tensor/depthwise.h"

#include <algorithm>

#include "base/numeric.h"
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

/// H rows of the output by one vector, for any window. All tiles sum row by row, but for one.
template <int H>
struct AnyTile {
    static constexpr int kHeight = H;

    [[gnu::always_inline]] static void add(const Kernel& kernel, const float* in, Lanes (&sum)[H]) {
        const ptrdiff_t inPitch = kernel.in.outputPitch();
        for (int t = 0; t < kernel.window.taps(); ++t) {
            const Lanes weight = lanesOf(kernel.weights[t]);
            const float* const p = in + kernel.in.taps()[t];
            TOV_UNROLL for (int y = 0; y < H; ++y) {
                sum[y] = multiplyAdd<Rounding::fused>(weight, load<Lanes>(p + y * inPitch), sum[y]);
            }
        }
    }
};

/// The same for K x K windows that move by S pixels and aren't dilated. An input pixel is read once for all
/// output rows that see it. The 25 weights of 5 x 5 windows don't fit into the registers, and those of a
/// column do: these go column by column, which takes a fifth less time.
template <int K, int S, int H>
struct SharingTile {
    static constexpr int kHeight = H;

    [[gnu::always_inline]] static void add(const Kernel& kernel, const float* in, Lanes (&sum)[H]) {
        const ptrdiff_t rowPitch = kernel.in.outputPitch() / S;
        constexpr bool kByColumn = K == 5;
        constexpr int kRows = (H - 1) * S + K;
        unrolled<kRows * K>([&](auto n) __attribute__((always_inline)) {
            constexpr int i = kByColumn ? n / kRows : n % K, row = kByColumn ? n % kRows : n / K;
            const Lanes x = load<Lanes>(in + kernel.in.taps()[i] + row * rowPitch);
            unrolled<H>([&](auto y) __attribute__((always_inline)) {
                constexpr int j = row - y * S;
                if constexpr (j >= 0 && j < K) {
                    sum[y] = multiplyAdd<Rounding::fused>(lanesOf(kernel.weights[j * K + i]), x, sum[y]);
                }
            });
        });
    }
};

/// As many rows as the tile has, at least one vector wide. The last vector moves back and computes some
/// pixels twice.
template <class Tile>
void convolveRows(const Kernel& kernel, const float* in, float* out, ptrdiff_t outPitch, int width) {
    for (int next = 0; next < width; next += kLanes) {
        const int x = std::min(next, width - kLanes);
        Lanes sum[Tile::kHeight];
        TOV_UNROLL for (int y = 0; y < Tile::kHeight; ++y) sum[y] = lanesOf(kernel.start);
        Tile::add(kernel, in + x, sum);
        TOV_UNROLL for (int y = 0; y < Tile::kHeight; ++y) store(out + y * outPitch + x, sum[y]);
    }
}

/// The last tiles move up likewise. Maps smaller than a tile take a detour.
template <class Tile>
void convolveMap(const Kernel& kernel, Maps<float> out) {
    constexpr int kHigh = Tile::kHeight;
    for (int next = 0; next < out.height; next += kHigh) {
        const int y = std::max(0, std::min(next, out.height - kHigh));
        const float* const in = kernel.in.data() + y * kernel.in.outputPitch();
        if (out.height >= kHigh && out.width >= kLanes) {
            convolveRows<Tile>(kernel, in, out.row(0, y), out.rowPitch, out.width);
            continue;
        }
        for (int x = 0; x < out.width; x += kLanes) {
            float tile[kHigh * kLanes];
            convolveRows<Tile>(kernel, in + x, tile, kLanes, kLanes);
            for (int row = y; row < std::min(out.height, y + kHigh); ++row) {
                std::copy_n(tile + (row - y) * kLanes, std::min(kLanes, out.width - x), out.row(0, row) + x);
            }
        }
    }
}

using Convolution = void (*)(const Kernel&, Maps<float>);

constexpr int kLow = 8, kHigh = 10;

template <int H>
Convolution choose(const Window& w) {
    const bool square = w.height == w.width && w.strideY == w.strideX && w.dilationY == 1 && w.dilationX == 1;
    const auto is = [&](int side, int stride) { return square && w.height == side && w.strideX == stride; };
    if (is(3, 1)) return convolveMap<SharingTile<3, 1, H>>;
    if (is(3, 2)) return convolveMap<SharingTile<3, 2, H>>;
    if (is(5, 1)) return convolveMap<SharingTile<5, 1, H>>;
    if (is(5, 2)) return convolveMap<SharingTile<5, 2, H>>;
    return convolveMap<AnyTile<H>>;
}

}  // namespace

Status convolveEach(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                    Maps<float> out, MemorySource memory) {
    // Whichever computes fewer rows twice.
    const bool high = roundUp(out.height, kHigh) <= roundUp(out.height, kLow);
    const int tile = high ? kHigh : kLow;
    const Convolution convolution = high ? choose<kHigh>(window) : choose<kLow>(window);
    // A copy that stays in the first cache, together with what comes in and goes out.
    const int band = roundUp(Bordered::rowsWithin(4096, window, out.width, out.height, 1), tile);
    Bordered bordered;
    // Room for a whole tile even if the output is smaller.
    TOV_TRY(Bordered::make(window, roundUp(out.width, kLanes), band, 1, memory, bordered));
    const int outputs = out.count / in.count;
    for (int c = 0; c < in.count; ++c) {
        for (int next = 0; next < out.height; next += band) {
            const int y = std::max(0, std::min(next, out.height - tile));
            bordered.fill(in.part(c, 1), 0, y);
            for (int o = c * outputs; o < (c + 1) * outputs; ++o) {
                convolution({bordered, window, weights + static_cast<ptrdiff_t>(o) * window.taps(),
                             bias ? bias[o] : 0.0f},
                            out.part(o, 1).rows(y, std::min(band, out.height - y)));
            }
        }
    }
    return Status::ok;
}

}  // namespace tov
