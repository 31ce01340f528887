// Transposed convolution: every input pixel spreads its kernel over the output. Computed from the output's
// side, a tap at a time: products are summed over the input channels first, then the taps, in their order.
#include <algorithm>

#include "base/buf.h"
#include "nn/graph/activation.h"
#include "nn/graph/requant.h"
#include "nn/graph/scratch.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

struct Shape {
    int groups, mapsIn, mapsOut;  ///< maps of one group
    int height, width;            ///< of the kernel

    template <class T>
    NetStatus read(const DeConvOp& op, const TovN_Blob_Stru* weights, const Tensor<T>& in,
                   const Tensor<T>& out) {
        if (!weights || op.group == 0 || op.stride_h == 0 || op.stride_w == 0) return NetStatus::invalid;
        groups = static_cast<int>(op.group);
        mapsIn = in.c / groups;
        mapsOut = out.c / groups;
        height = weights->dims[2];
        width = weights->dims[3];
        const bool fits = in.n == out.n && mapsIn * groups == in.c && mapsOut * groups == out.c &&
                          weights->dims[0] == in.c && weights->dims[1] == mapsOut;
        return fits ? NetStatus::ok : NetStatus::badShape;
    }
};

/// What the numbers 0 are in integer tensors.
struct Zeros {
    int in = 0, weight = 0;
};

/// Row y of output map o, without bias, into `sums`. `products` holds a row of the input's width.
template <class Sum, class T, class W>
void sumRow(const DeConvOp& op, const Shape& s, const Tensor<T>& in, int n, const W* weights, Zeros zero,
            int o, int y, int outWidth, Sum* products, Sum* sums) {
    std::fill_n(sums, outWidth, Sum{});
    const int strideY = static_cast<int>(op.stride_h), strideX = static_cast<int>(op.stride_w);
    const int firstMap = o / s.mapsOut * s.mapsIn;
    for (int i = 0; i < s.height; ++i) {
        const int down = y + op.pad_top - i * static_cast<int>(op.dilation_h);
        if (down < 0 || down % strideY != 0 || down / strideY >= in.h) continue;
        for (int j = 0; j < s.width; ++j) {
            std::fill_n(products, in.w, Sum{});
            for (int c = firstMap; c < firstMap + s.mapsIn; ++c) {
                const int tap = ((c * s.mapsOut + o % s.mapsOut) * s.height + i) * s.width + j;
                const auto weight = weights[tap] - static_cast<W>(zero.weight);
                const T* const row = &in.at(n, c, down / strideY, 0);
                for (int x = 0; x < in.w; ++x) products[x] += weight * (row[x] - static_cast<T>(zero.in));
            }
            const int first = j * static_cast<int>(op.dilation_w) - op.pad_left;
            for (int x = 0; x < in.w; ++x) {
                const int at = first + x * strideX;
                if (at >= 0 && at < outWidth) sums[at] += products[x];
            }
        }
    }
}

/// store(sum, o) gives the outputs of map o.
template <class Sum, class T, class W, class Store>
NetStatus deconvolve(const TovN_Net_Stru* net, const DeConvOp& op, const Shape& s, const Tensor<T>& in,
                     const W* weights, Zeros zero, const Tensor<T>& out, Store store) {
    if (!weights) return NetStatus::invalid;
    auto memory = Buf<Sum>::alloc(int64_t{in.w} + out.w, scratch(net));
    if (!memory) return NetStatus::noMemory;
    Sum* const sums = memory.data() + in.w;
    forChannels(out, [&](int n, int o) {
        for (int y = 0; y < out.h; ++y) {
            sumRow(op, s, in, n, weights, zero, o, y, out.w, memory.data(), sums);
            for (int x = 0; x < out.w; ++x) out.at(n, o, y, x) = store(sums[x], o);
        }
    });
    return NetStatus::ok;
}

}  // namespace

NetStatus deconv(TovN_Net_Stru* net, DeConvOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    Shape shape;
    NN_TRY(shape.read(op, constant(net, op), in, out));
    const float* const bias = op.bias_term ? constantData<float>(net, op, 1) : nullptr;
    if (op.bias_term && !bias) return NetStatus::invalid;
    NN_TRY(deconvolve<float>(net, op, shape, in, constantData<float>(net, op), {}, out,
                             [&](float sum, int o) { return bias ? sum + bias[o] : sum; }));
    return activate(net, op, out);
}

NetStatus deconvQuant(TovN_Net_Stru* net, DeConvOp& op) {
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    return forIntegers(inBlob, outBlob, NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        const auto in = tensor<T>(inBlob), out = tensor<T>(outBlob);
        Shape shape;
        NN_TRY(shape.read(op, constant(net, op), in, out));
        const int32_t* const bias = op.bias_term ? constantData<int32_t>(net, op, 1) : nullptr;
        if (op.bias_term && !bias) return NetStatus::invalid;
        const Zeros zero{zeroOf<T>(inBlob), zeroOf<uint8_t>(constant(net, op))};
        return deconvolve<int64_t>(
            net, op, shape, in, constantData<uint8_t>(net, op), zero, out, [&](int64_t sum, int o) {
                return requant<T>(bias ? sum + bias[o] : sum, op.multiplier, op.shift, outBlob->zero_point);
            });
    });
}

}  // namespace tov::nn::portable
