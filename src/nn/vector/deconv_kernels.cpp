#include "nn/vector/deconv_kernels.h"

#include <algorithm>

#include "base/buf.h"
#include "tensor/convolve.h"

namespace tov::nn::vector {
namespace {

/// Products of some rows of the input with every tap, for some output channels at a time: few enough for the
/// cache.
constexpr int kPixelsAtOnce = 512, kProductsAtOnce = 1 << 15;

/// out[N x + i] = in[i][x] for i below N.
template <int N>
void interleave(const float* in, ptrdiff_t pitch, int n, float* __restrict out) {
    for (int x = 0; x < n; ++x) {
        for (int i = 0; i < N; ++i) out[N * x + i] = in[i * pitch + x];
    }
}

class Products {
  public:
    Products(const TovN_DeConvParam_Stru& p, const Spread& s, PlatMemHandle memory) : p_(p), s_(s) {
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
            if (!s_.tiles()) fillWithBias(o, maps);
            for (int y = 0; y < p_.inHeight; y += rowsAtOnce_) {
                const int rows = std::min(rowsAtOnce_, p_.inHeight - y);
                NN_TRY(multiply(o, maps, y, rows));
                for (int m = 0; m < maps; ++m) s_.tiles() ? place(o, m, y, rows) : add(o, m, y, rows);
            }
        }
        return NetStatus::ok;
    }

  private:
    float bias(int o) const { return p_.hasBias ? p_.bias[o] : 0; }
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
                if (s_.tiles()) starts_[map] = bias(o);
                for (int i = 0; i < p_.inChannels; ++i) {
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
        const ptrdiff_t map = ptrdiff_t{o} * taps;
        const Status status =
            convolve(in, Window{}, 1, weights_.data() + map * p_.inChannels, starts_.data() + map, out);
        return status == Status::ok ? NetStatus::ok : NetStatus::noMemory;
    }

    void place(int o, int m, int y, int rows) const {
        for (int r = 0; r < rows; ++r) {
            for (int j = 0; j < s_.height; ++j) {
                const float* const in = product(m, j * s_.width, r);
                float* const out = outRow(o + m, (y + r) * s_.strideY + j);
                switch (s_.width) {
                    case 2:
                        interleave<2>(in, pitch_, p_.inWidth, out);
                        break;
                    case 4:
                        interleave<4>(in, pitch_, p_.inWidth, out);
                        break;
                    default:
                        for (int i = 0; i < s_.width; ++i) {
                            for (int x = 0; x < p_.inWidth; ++x) out[x * s_.width + i] = in[i * pitch_ + x];
                        }
                }
            }
        }
    }
    void add(int o, int m, int y, int rows) const {
        for (int r = 0; r < rows; ++r) {
            for (int t = 0; t < s_.taps(); ++t) {
                const float* const in = product(m, t, r);
                float* const out = outRow(o + m, (y + r) * s_.strideY + t / s_.width * s_.dilationY) +
                                   t % s_.width * s_.dilationX;
                if (s_.strideX == 1) {
                    for (int x = 0; x < p_.inWidth; ++x) out[x] += in[x];
                } else {
                    for (int x = 0; x < p_.inWidth; ++x) out[x * s_.strideX] += in[x];
                }
            }
        }
    }

    const TovN_DeConvParam_Stru& p_;
    const Spread& s_;
    int rowsAtOnce_, mapsAtOnce_;
    ptrdiff_t pitch_;
    Buf<float> weights_, starts_, products_;
};

/// sums += the products of one input channel with one tap, for a row. Unsigned, since files may hold numbers
/// that overflow.
void multiplyRow(const uint8_t* in, int zero, uint32_t weight, int n, uint32_t* sums) {
    for (int x = 0; x < n; ++x) sums[x] += weight * static_cast<uint32_t>(in[x] - zero);
}

}  // namespace

NetStatus deconvolve(const TovN_DeConvParam_Stru& p, const Spread& spread, PlatMemHandle memory) {
    Products products(p, spread, memory);
    return products.ready() ? products.run() : NetStatus::noMemory;
}

NetStatus deconvolve(const TovN_DeConvQuantParam_Stru& p, const Spread& s, PlatMemHandle memory) {
    const int64_t count = int64_t{p.outHeight} * p.outWidth;
    const auto sums = Buf<uint32_t>::alloc(count + p.inWidth, memory);
    if (!sums) return NetStatus::noMemory;
    uint32_t* const row = sums.data() + count;
    const float factor = scaleOf(p.multiplier, p.shift);
    for (int o = 0; o < p.outChannels; ++o) {
        std::fill_n(sums.data(), count, p.hasBias ? static_cast<uint32_t>(p.bias[o]) : 0);
        for (int y = 0; y < p.inHeight; ++y) {
            for (int t = 0; t < s.taps(); ++t) {
                std::fill_n(row, p.inWidth, 0);
                for (int i = 0; i < p.inChannels; ++i) {
                    const int weight =
                        p.weights[(ptrdiff_t{o} * p.inChannels + i) * s.taps() + t] - p.weightZero;
                    multiplyRow(p.in + ptrdiff_t{i} * p.inPlane + ptrdiff_t{y} * p.inRow, p.inZero,
                                static_cast<uint32_t>(weight), p.inWidth, row);
                }
                uint32_t* const to = sums.data() +
                                     ptrdiff_t{y * s.strideY + t / s.width * s.dilationY} * p.outWidth +
                                     t % s.width * s.dilationX;
                for (int x = 0; x < p.inWidth; ++x) to[x * s.strideX] += row[x];
            }
        }
        for (int y = 0; y < p.outHeight; ++y) {
            const uint32_t* const from = sums.data() + ptrdiff_t{y} * p.outWidth;
            uint8_t* const to = p.out + ptrdiff_t{o} * p.outPlane + ptrdiff_t{y} * p.outRow;
            for (int x = 0; x < p.outWidth; ++x) {
                const auto sum = static_cast<float>(static_cast<int32_t>(from[x]));
                to[x] = toByte(factor * sum + 0.5f + static_cast<float>(p.outZero));
            }
        }
    }
    return NetStatus::ok;
}

}  // namespace tov::nn::vector
