// Convolution. The sum of an output pixel always runs over input channels, then rows, then columns of the
// kernel, one rounding for each product and each sum.
#include "nn/graph/activation.h"
#include "nn/graph/scratch.h"
#include "nn/portable/conv_shape.h"
#include "nn/portable/operators.h"
#include "tensor/convolve.h"

namespace tov::nn::portable {
namespace {

Maps<float> maps(const Tensor<float>& t, int n) { return {t.planeAt(n, 0), t.c, t.h, t.w, t.volume, t.row}; }

void addBias(const Tensor<float>& out, const float* bias) {
    forChannels(out, [&](int n, int c) {
        float* const v = out.planeAt(n, c);
        for (ptrdiff_t i = 0; i < out.volume; ++i) v[i] += bias[c];
    });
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
    ConvShape shape;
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
                     maps(out, n), Rounding::separate, scratch(net)) != Status::ok) {
            return NetStatus::noMemory;
        }
    }
    if (bias && !biasFirst) addBias(out, bias);
    return activate(net, op, out);
}

}  // namespace tov::nn::portable
