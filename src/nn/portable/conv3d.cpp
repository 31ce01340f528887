// Convolution over volumes.
#include <algorithm>

#include "nn/graph/activation.h"
#include "nn/portable/border.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// Adds a tap to a row of outputs. Without a row the tap sees `outside` only.
void addTap(const Conv3dOp& op, const float* in, int size, int first, float weight, int width, float* out) {
    // Output x sees this tap at x * stride + first. With a stride of 2 and first = -1 the outputs
    // read columns -1, 1, 3 and so on. A negative result of paddedFrom stands for a place outside
    // the input, which counts as pad_value.
    for (int x = 0; x < width; ++x) {
        const int at = x * static_cast<int>(op.stride_w) + first;
        const int from = in ? paddedFrom(op.pad_mode, at, size) : -1;
        out[x] += weight * (from < 0 ? op.pad_value : in[from]);
    }
}

void sumRow(const Conv3dOp& op, const Tensor<float>& in, const float* weights, int z, int y, int width,
            float* out) {
    // The weights are consumed in exactly this order: input channel, depth, row, column. Each call
    // uses up in.c * kernel_d * kernel_h * kernel_w of them, the same number as taps in conv3d.
    for (int c = 0; c < in.c; ++c) {
        for (int a = 0; a < static_cast<int>(op.kernel_d); ++a) {
            const int depth = paddedFrom(
                op.pad_mode,
                z * static_cast<int>(op.stride_d) - op.pad_front + a * static_cast<int>(op.dilation_d), in.d);
            for (int i = 0; i < static_cast<int>(op.kernel_h); ++i) {
                const int row = paddedFrom(
                    op.pad_mode,
                    y * static_cast<int>(op.stride_h) - op.pad_top + i * static_cast<int>(op.dilation_h),
                    in.h);
                // A row outside the input isn't skipped but passed as null: its taps still add
                // weight * pad_value, and the weight pointer has to move on past them.
                const float* const from = depth < 0 || row < 0 ? nullptr : &in.at(0, c, row, 0, depth);
                for (int j = 0; j < static_cast<int>(op.kernel_w); ++j) {
                    addTap(op, from, in.w, j * static_cast<int>(op.dilation_w) - op.pad_left, *weights++,
                           width, out);
                }
            }
        }
    }
}

/// Whether a window may be mirrored at both ends of an axis without leaving it.
bool fits(const Conv3dOp& op, int begin, int in, int out, uint32_t kernel, uint32_t stride,
          uint32_t dilation) {
    // This is the position of the last tap of the last output. For 5 inputs, 5 outputs, a kernel
    // of 3, a stride of 1 and begin = 1 it is 4 - 1 + 2 = 5, which makes the padding at the end 5
    // - 5 + 1 = 1. The narrowing to int happens only after the limit of twice the input has been
    // passed.
    const int64_t last = int64_t{out - 1} * stride - begin + (int64_t{kernel} - 1) * dilation;
    return last < 2 * int64_t{in} && padsFit(op.pad_mode, begin, static_cast<int>(last) - in + 1, in);
}

}  // namespace

NetStatus conv3d(TovN_Net_Stru* net, Conv3dOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    if (op.group != 1) return refuse("Group conv3d Unsupported yet!", NetStatus::invalid);
    // Modes below kPadReplicate go on, and those other than constant padding must pass the fits
    // checks further down.
    if (op.pad_mode >= kPadReplicate) {
        return refuse("conv3d only support constant paddinig!", NetStatus::invalid);
    }
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    // The weights of one output channel, so channel o starts at weights + o * taps.
    const ptrdiff_t taps = static_cast<ptrdiff_t>(in.c) * op.kernel_d * op.kernel_h * op.kernel_w;
    const float* const weights = constantData<float>(net, op, 0, out.c * taps);
    const float* const bias = op.bias_term ? constantData<float>(net, op, 1) : nullptr;
    if (!weights || (op.bias_term && !bias)) return NetStatus::invalid;
    if (op.pad_mode != kPadConstant &&
        !(fits(op, op.pad_front, in.d, out.d, op.kernel_d, op.stride_d, op.dilation_d) &&
          fits(op, op.pad_top, in.h, out.h, op.kernel_h, op.stride_h, op.dilation_h) &&
          fits(op, op.pad_left, in.w, out.w, op.kernel_w, op.stride_w, op.dilation_w))) {
        return NetStatus::invalid;
    }

    Tensor<float> first = out;  // of a batch only this image is computed
    first.n = std::min(out.n, 1);
    for (int o = 0; o < out.c; ++o) {
        for (int z = 0; z < out.d; ++z) {
            for (int y = 0; y < out.h; ++y) {
                float* const row = &first.at(0, o, y, 0, z);
                // sumRow only adds to the row, so it has to start from the bias or from 0.
                std::fill_n(row, out.w, bias ? bias[o] : 0.0f);
                sumRow(op, in, weights + o * taps, z, y, out.w, row);
            }
        }
    }
    // Passing first instead of out limits the activation to the image that was computed.
    return activate(net, op, first);
}

}  // namespace tov::nn::portable
