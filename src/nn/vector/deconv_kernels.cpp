/*
 * Computes the full result of a transposed convolution for one group, on floats or on bytes. With
 * strides and dilations of one and more than one tap, it runs as an ordinary convolution over a
 * bordered input. Otherwise Products multiplies a block of input rows by the taps of a block of
 * output channels, then spreads these products over the output rows. The byte version takes off
 * the zero points, lets the float version sum without a bias, and scales the sums back to bytes.
 * Pads are not cut here, so outputs need room for every pixel that the spread reaches.
 */
#include "nn/vector/deconv_kernels.h"

#include <algorithm>

#include "base/buf.h"
#include "nn/vector/conv_float.h"
#include "tensor/convolve.h"

namespace tov::nn::vector {
namespace {

/// Products of some rows of the input with every tap, for some output channels at a time: few enough for the
/// cache.
constexpr int kPixelsAtOnce = 512, kProductsAtOnce = 1 << 15;

/// Puts in[i][x] at out[N x + i] for i below N, or adds it there.
template <int N, bool kAdd>
void interleave(const float* in, ptrdiff_t pitch, int n, float* __restrict out) {
    for (int x = 0; x < n; ++x) {
        for (int i = 0; i < N; ++i) {
            out[N * x + i] = kAdd ? out[N * x + i] + in[i * pitch + x] : in[i * pitch + x];
        }
    }
}

// Keeps references to the parameters and the spread, so both must outlive it. The product memory
// is reused, so the products of a block have to be spread before the next call of multiply.
class Products {
  public:
    Products(const TovN_DeConvParam_Stru& p, const Spread& s, MemorySource memory) : p_(p), s_(s) {
        // A row wider than 512 pixels still goes alone, as the lower bound is 1. For an input 100
        // wide and 20 high and 16 taps, 5 rows make a pitch of 500, and 32768 / (500 * 16) gives 4
        // output channels at a time.
        rowsAtOnce_ = std::clamp(kPixelsAtOnce / std::max(p.inWidth, 1), 1, std::max(p.inHeight, 1));
        pitch_ = static_cast<ptrdiff_t>(rowsAtOnce_) * p.inWidth;
        const auto most = std::max<ptrdiff_t>(kProductsAtOnce / std::max<ptrdiff_t>(pitch_ * s.taps(), 1), 1);
        mapsAtOnce_ = static_cast<int>(std::min<ptrdiff_t>(most, p.outChannels));
        const int64_t maps = int64_t{p.outChannels} * s.taps();
        weights_ = Buf<float>::alloc(maps * p.inChannels, memory);
        starts_ = Buf<float>::zeroed(maps, memory);
        products_ = Buf<float>::alloc(int64_t{mapsAtOnce_} * s.taps() * pitch_, memory);
    }
    bool ready() const { return weights_ && starts_ && products_; }

    NetStatus run() {
        orderByTap();
        for (int o = 0; o < p_.outChannels; o += mapsAtOnce_) {
            const int maps = std::min(mapsAtOnce_, p_.outChannels - o);
            // Tiles write every pixel that they reach.
            if (!s_.tiles() || p_.outHeight > s_.fullHeight(p_.inHeight) ||
                p_.outWidth > s_.fullWidth(p_.inWidth)) {
                // Tiles overwrite, so the bias filled in here remains only in pixels past their
                // reach. Other spreads add to it, so it must be in place before the first of them.
                fillWithBias(o, maps);
            }
            for (int y = 0; y < p_.inHeight; y += rowsAtOnce_) {
                const int rows = std::min(rowsAtOnce_, p_.inHeight - y);
                NN_TRY(multiply(o, maps, y, rows));
                for (int m = 0; m < maps; ++m)
                    s_.tiles() ? spread<false>(o, m, y, rows) : spread<true>(o, m, y, rows);
            }
        }
        return NetStatus::ok;
    }

  private:
    float bias(int o) const { return p_.hasBias ? p_.bias[o] : 0; }
    // Ordered by output channel within the block, tap and row. The pitch stays that of a full
    // block, even when the last block has fewer rows.
    const float* product(int m, int tap, int row) const {
        return products_.data() + (ptrdiff_t{m} * s_.taps() + tap) * pitch_ + ptrdiff_t{row} * p_.inWidth;
    }
    float* outRow(int o, int y) const {
        return p_.out + ptrdiff_t{o} * p_.outPlane + ptrdiff_t{y} * p_.outWidth;
    }

    void orderByTap() {
        const int taps = s_.taps();
        for (int o = 0; o < p_.outChannels; ++o) {
            for (int t = 0; t < taps; ++t) {
                const ptrdiff_t map = ptrdiff_t{o} * taps + t;
                // Where taps tile, an output pixel is a single product, so the bias can join the
                // multiplication. Elsewhere several products meet in a pixel and each would bring
                // the bias along; it stays zero here, and fillWithBias puts it in once.
                if (s_.tiles()) starts_[map] = bias(o);
                for (int i = 0; i < p_.inChannels; ++i) {
                    // Input channels become the innermost index. With 3 input channels and 4 taps,
                    // the weight of output 0, input 2 and tap 1 moves from 2 * 4 + 1 = 9 to 1 * 3
                    // + 2 = 5.
                    weights_[map * p_.inChannels + i] =
                        p_.weights[(ptrdiff_t{o} * p_.inChannels + i) * taps + t];
                }
            }
        }
    }
    void fillWithBias(int o, int maps) {
        for (int m = o; m < o + maps; ++m) {
            std::fill_n(outRow(m, 0), ptrdiff_t{p_.outHeight} * p_.outWidth, bias(m));
        }
    }

    /// A convolution whose maps are the pairs of output channel and tap.
    NetStatus multiply(int o, int maps, int y, int rows) {
        const int taps = s_.taps();
        const Maps<const float> in{
            p_.in + ptrdiff_t{y} * p_.inWidth, p_.inChannels, rows, p_.inWidth, p_.inPlane, p_.inWidth};
        const Maps<float> out{products_.data(), maps * taps, rows, p_.inWidth, pitch_, p_.inWidth};
        // Weights and biases cover all output channels, while the products hold the current block
        // alone, so only the former are offset by o.
        const ptrdiff_t map = ptrdiff_t{o} * taps;
        const float *const weights = weights_.data() + map * p_.inChannels, *const bias =
                                                                                starts_.data() + map;
        Status status = convolveGroup(in, Window{}, weights, bias, out);
        // The last pixels of a row that don't make a group of four have their products rounded.
        const int last = s_.tiles() ? p_.inWidth % 4 : 0, first = p_.inWidth - last;
        // For a width of 10, columns 8 and 9 are computed again and replace the first result. The
        // pitches stay those of whole rows.
        if (last > 0 && status == Status::ok) {
            status = convolveGroup(
                {in.data + first, in.count, rows, last, in.planePitch, in.rowPitch}, Window{}, weights, bias,
                {out.data + first, out.count, rows, last, out.planePitch, out.rowPitch}, Rounding::separate);
        }
        return status == Status::ok ? NetStatus::ok : NetStatus::noMemory;
    }

    /// The products of some input rows go to output channel o + m.
    template <bool kAdd>
    void spread(int o, int m, int y, int rows) const {
        // With a stride of 2 and 3 undilated rows of taps, input row 1 reaches output rows 2, 3
        // and 4. Row 2 already has products of input row 0, which is why overlapping spreads must
        // add.
        for (int r = 0; r < rows; ++r) {
            for (int j = 0; j < s_.height; ++j) {
                spreadRow<kAdd>(product(m, j * s_.width, r),
                                outRow(o + m, (y + r) * s_.strideY + j * s_.dilationY));
            }
        }
    }
    template <bool kAdd>
    void spreadRow(const float* in, float* out) const {
        // With 3 undilated taps and a stride of 2, taps 0 and 1 are interleaved in one pass, and
        // tap 2 is left to the last loop, which adds to every second pixel from out + 2.
        const int stride = s_.strideX, n = p_.inWidth;
        int i = 0;
        // As many taps as the stride is wide fill a row without gaps.
        for (; s_.dilationX == 1 && stride <= 4 && i + stride <= s_.width;
             i += stride, in += stride * pitch_) {
            if (stride == 1) interleave<1, kAdd>(in, pitch_, n, out + i);
            if (stride == 2) interleave<2, kAdd>(in, pitch_, n, out + i);
            if (stride == 3) interleave<3, kAdd>(in, pitch_, n, out + i);
            if (stride == 4) interleave<4, kAdd>(in, pitch_, n, out + i);
        }
        // All taps come here if they are dilated, if they are fewer than the stride, or if the
        // stride is above 4.
        for (; i < s_.width; ++i, in += pitch_) {
            float* const column = out + i * s_.dilationX;
            for (int x = 0; x < n; ++x) column[x * stride] = kAdd ? column[x * stride] + in[x] : in[x];
        }
    }

    const TovN_DeConvParam_Stru& p_;
    const Spread& s_;
    int rowsAtOnce_, mapsAtOnce_;
    ptrdiff_t pitch_;
    Buf<float> weights_, starts_, products_;
};

/// Where strides are 1, each output sees a window of the input, and the taps from the last one on.
NetStatus gather(const TovN_DeConvParam_Stru& p, const Spread& s, MemorySource memory) {
    const int64_t taps = s.taps(), count = taps * p.inChannels * p.outChannels;
    const auto turned = Buf<float>::alloc(count, memory);
    if (!turned) return NetStatus::noMemory;
    // Reversing all taps of a channel pair flips rows and columns at once. In one dimension with
    // taps a, b, c, output 2 is in[2] a + in[1] b + in[0] c: a window over in[0] to in[2] with
    // weights c, b, a.
    for (int64_t i = 0; i < count; i += taps)
        std::reverse_copy(p.weights + i, p.weights + i + taps, turned.data() + i);
    // A border of one less than the kernel lets the first window touch the input with its last
    // weight alone. 5 pixels and 3 taps thus give 7 outputs.
    const FloatLayer layer{.in = {p.in, p.inChannels, p.inHeight, p.inWidth, p.inPlane, p.inWidth},
                           .window = {s.height, s.width, 1, 1, 1, 1, s.height - 1, s.width - 1},
                           .weights = turned.data(),
                           .bias = p.hasBias ? p.bias : nullptr,
                           .out = {p.out, p.outChannels, p.outHeight, p.outWidth, p.outPlane, p.outWidth},
                           .memory = memory};
    return convolveWindows(layer) == Status::ok ? NetStatus::ok : NetStatus::noMemory;
}

/// The levels of some planes as their distance from `zero`.
void toFloats(const uint8_t* in, int zero, int64_t n, float* out) {
    for (int64_t i = 0; i < n; ++i) out[i] = static_cast<float>(in[i] - zero);
}

}  // namespace

NetStatus deconvolve(const TovN_DeConvParam_Stru& p, const Spread& spread, MemorySource memory) {
    // A single tap with these strides is left to Products, where it counts as a tile.
    const bool everyPixel = spread.strideY == 1 && spread.strideX == 1 && spread.dilationY == 1 &&
                            spread.dilationX == 1 && spread.taps() > 1;
    if (everyPixel && p.inChannels > 0) return gather(p, spread, memory);
    Products products(p, spread, memory);
    return products.ready() ? products.run() : NetStatus::noMemory;
}

/// Works on floats, which hold sums up to 2^24 exactly; rounding larger ones doesn't change a level.
NetStatus deconvolve(const TovN_DeConvQuantParam_Stru& p, const Spread& s, MemorySource memory) {
    const int pixels = p.inHeight * p.inWidth, outPixels = p.outHeight * p.outWidth;
    const int64_t weightCount = int64_t{p.outChannels} * p.inChannels * s.taps();
    const auto in = Buf<float>::alloc(int64_t{p.inChannels} * pixels, memory);
    const auto weights = Buf<float>::alloc(weightCount, memory);
    // A product is at most 255 * 255 = 65025 in size, so sums of up to 258 products are exact.
    const auto sums = Buf<float>::alloc(int64_t{p.outChannels} * outPixels, memory);
    if (!in || !weights || !sums) return NetStatus::noMemory;
    for (int row = 0; row < p.inChannels * p.inHeight; ++row) {
        // Rows are numbered through all channels. Copying them one by one drops the gaps between
        // rows and planes, so the float version gets dense planes.
        const int c = row / p.inHeight, y = row % p.inHeight;
        toFloats(p.in + ptrdiff_t{c} * p.inPlane + ptrdiff_t{y} * p.inRow, p.inZero, p.inWidth,
                 in.data() + ptrdiff_t{row} * p.inWidth);
    }
    toFloats(p.weights, p.weightZero, weightCount, weights.data());
    // Passing no bias makes the sums start from zero where products are added; the integer bias
    // follows below.
    NN_TRY(deconvolve({in.data(), p.inChannels, p.inHeight, p.inWidth, pixels, sums.data(), p.outChannels,
                       p.outHeight, p.outWidth, outPixels, weights.data(), nullptr, 0, nullptr},
                      s, memory));

    // The bias is in units of the sums and is scaled with them, while the zero point is in output
    // levels and is added afterwards. With a factor of 0.02, a sum of 1000, a bias of 50 and an
    // output zero of 10, toByte gets 21 + 10.5 = 31.5.
    const float factor = scaleOf(p.multiplier, p.shift), half = 0.5f + static_cast<float>(p.outZero);
    for (int o = 0; o < p.outChannels; ++o) {
        const float bias = p.hasBias ? static_cast<float>(p.bias[o]) : 0;
        for (int y = 0; y < p.outHeight; ++y) {
            const float* const from = sums.data() + ptrdiff_t{o} * outPixels + ptrdiff_t{y} * p.outWidth;
            uint8_t* const to = p.out + ptrdiff_t{o} * p.outPlane + ptrdiff_t{y} * p.outRow;
            for (int x = 0; x < p.outWidth; ++x) to[x] = toByte(factor * (from[x] + bias) + half);
        }
    }
    return NetStatus::ok;
}

}  // namespace tov::nn::vector
