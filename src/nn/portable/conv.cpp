// Convolution. The sum of an output pixel always runs over input channels, then rows, then columns of the
// kernel, one rounding for each product and each sum.
#include <algorithm>
#include <cstring>

#include "base/numeric.h"
#include "nn/graph/activation.h"
#include "nn/graph/requant.h"
#include "nn/graph/scratch.h"
#include "nn/portable/border.h"
#include "nn/portable/operators.h"
#include "tensor/convolve.h"

namespace tov::nn::portable {
namespace {

/// -1 for a kernel that is larger than the padded input.
int outputSize(int in, int begin, int end, int kernel, int dilation, int stride) {
    const int room = in + begin + end - 1 - dilation * (kernel - 1);
    return room < 0 ? -1 : div0(room, stride) + 1;
}

/// What the record and the weights say about a convolution. Sizes come from the weights.
struct Shape {
    int groups, mapsIn, mapsOut;  ///< maps of one group
    Window window;
    Pads pads;

    template <class T>
    NetStatus read(const ConvOp& op, const TovN_Blob_Stru* weights, const Tensor<T>& in,
                   const Tensor<T>& out) {
        if (!weights || op.group == 0 || op.pad_mode > kPadReplicate) return NetStatus::invalid;
        groups = static_cast<int>(op.group);
        mapsIn = in.c / groups;
        mapsOut = out.c / groups;
        pads = {op.pad_top, op.pad_left, op.pad_bottom, op.pad_right};
        window.height = weights->dims[2];
        window.width = weights->dims[3];
        window.dilationY = static_cast<int>(op.dilation_h);
        window.dilationX = static_cast<int>(op.dilation_w);
        const int strideY = static_cast<int>(op.stride_h), strideX = static_cast<int>(op.stride_w);
        const bool fits =
            in.n == out.n && mapsIn * groups == in.c && mapsOut * groups == out.c &&
            weights->dims[0] == out.c && weights->dims[1] == mapsIn &&
            out.h == outputSize(in.h, pads.top, pads.bottom, window.height, window.dilationY, strideY) &&
            out.w == outputSize(in.w, pads.left, pads.right, window.width, window.dilationX, strideX);
        // A stride of 0 leaves one output, which any stride reaches.
        window.strideY = std::max(strideY, 1);
        window.strideX = std::max(strideX, 1);
        return fits ? NetStatus::ok : NetStatus::badShape;
    }
};

Maps<float> maps(const Tensor<float>& t, int n) { return {t.planeAt(n, 0), t.c, t.h, t.w, t.volume, t.row}; }

void addBias(const Tensor<float>& out, const float* bias) {
    forChannels(out, [&](int n, int c) {
        float* const v = out.planeAt(n, c);
        for (ptrdiff_t i = 0; i < out.volume; ++i) v[i] += bias[c];
    });
}

/// Sums of `width` neighbouring outputs. `in` is the pixel under the first one's first tap.
template <class T>
void sumWindows(const Shape& s, const Tensor<T>& image, const T* in, int zeroIn, const uint8_t* weights,
                int zeroWeight, int width, int64_t* sums) {
    for (int c = 0; c < s.mapsIn; ++c) {
        for (int i = 0; i < s.window.height; ++i) {
            for (int j = 0; j < s.window.width; ++j) {
                const int weight = *weights++ - zeroWeight;
                const T* const p =
                    in + c * image.volume + i * s.window.dilationY * image.row + j * s.window.dilationX;
                for (int x = 0; x < width; ++x) {
                    sums[x] += weight * (p[static_cast<ptrdiff_t>(x) * s.window.strideX] - zeroIn);
                }
            }
        }
    }
}

struct Quantised {
    const TovN_Blob_Stru *weights, *in, *out;
    const uint8_t* weightData;
    const int32_t* bias;
};

template <class T>
void convolveImage(const ConvOp& op, const Shape& s, const Quantised& q, const Tensor<T>& image, int n,
                   const Tensor<T>& out) {
    constexpr int kStrip = 64;
    // Networks with 8 bits have the input's zero in their bias.
    const int zeroIn = std::is_same_v<T, uint8_t> ? 0 : zeroOf<T>(q.in);
    const int zeroWeight = zeroOf<uint8_t>(q.weights);
    const ptrdiff_t taps = static_cast<ptrdiff_t>(s.mapsIn) * s.window.taps();
    for (int o = 0; o < out.c; ++o) {
        for (int y = 0; y < out.h; ++y) {
            const T* const in = &image.at(0, o / s.mapsOut * s.mapsIn, y * s.window.strideY, 0);
            for (int x = 0; x < out.w; x += kStrip) {
                const int width = std::min(kStrip, out.w - x);
                int64_t sums[kStrip];
                std::fill_n(sums, width, q.bias ? q.bias[o] : 0);
                sumWindows(s, image, in + static_cast<ptrdiff_t>(x) * s.window.strideX, zeroIn,
                           q.weightData + o * taps, zeroWeight, width, sums);
                for (int i = 0; i < width; ++i) {
                    out.at(n, o, y, x + i) = requant<T>(sums[i], op.multiplier, op.shift, q.out->zero_point);
                }
            }
        }
    }
}

}  // namespace

NetStatus conv(TovN_Net_Stru* net, ConvOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    // With two inputs the second one is the weights.
    const bool computedWeights = op.bottoms.count > 1;
    const TovN_Blob_Stru* const weightBlob = computedWeights ? bottom(net, op, 1) : constant(net, op);
    const float* const weights =
        computedWeights ? tensor<float>(weightBlob).data : constantData<float>(net, op);
    const float* const bias = op.bias_term ? constantData<float>(net, op, computedWeights ? 0 : 1) : nullptr;
    if (!weights || (op.bias_term && !bias)) return NetStatus::invalid;

    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    Shape shape;
    NN_TRY(shape.read(op, weightBlob, in, out));
    const bool mirrored = op.pad_mode == kPadReflect || op.pad_mode == kPadSymmetric;
    if (!mirrored) {
        shape.window.top = shape.pads.top;
        shape.window.left = shape.pads.left;
        shape.window.outside = op.pad_value;
        shape.window.repeatEdge = op.pad_mode == kPadReplicate;
        shape.pads = {};
    }
    // The bias is the last summand, but the first one in very large convolutions.
    const int64_t columns = int64_t{out.h} * out.w * in.c * op.kernel_h * op.kernel_w;
    const bool biasFirst = columns >= int64_t{1} << 29 && shape.groups == 1;
    PaddedImage<float> padded(scratch(net));
    for (int n = 0; n < in.n; ++n) {
        NN_TRY(padded.make(in, n, shape.pads, op.pad_mode, op.pad_value));
        if (convolve(maps(padded.image(), 0), shape.window, shape.groups, weights, biasFirst ? bias : nullptr,
                     maps(out, n), Rounding::separate) != Status::ok) {
            return NetStatus::noMemory;
        }
    }
    if (bias && !biasFirst) addBias(out, bias);
    return activate(net, op, out);
}

NetStatus convQuant(TovN_Net_Stru* net, ConvOp& op) {
    const Quantised q{constant(net, op), bottom(net, op), top(net, op), constantData<uint8_t>(net, op),
                      op.bias_term ? constantData<int32_t>(net, op, 1) : nullptr};
    return forIntegers(q.in, q.out, NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        const auto in = tensor<T>(q.in), out = tensor<T>(q.out);
        Shape shape;
        NN_TRY(shape.read(op, q.weights, in, out));
        if (op.bias_term && !q.bias) return NetStatus::invalid;
        T outside;
        std::memcpy(&outside, &op.pad_value, sizeof outside);
        PaddedImage<T> padded(scratch(net));
        for (int n = 0; n < in.n; ++n) {
            NN_TRY(padded.make(in, n, shape.pads, op.pad_mode, outside));
            convolveImage(op, shape, q, padded.image(), n, out);
        }
        return NetStatus::ok;
    });
}

}  // namespace tov::nn::portable
