// The activation that operators apply to their output before they hand it on.
#pragma once

#include "nn/graph/graph.h"

namespace tov::nn {

/// What the `activation` of an operator's record says. Other values change nothing.
enum Activation : uint32_t { kNoActivation = 0, kRelu = 1, kRelu6 = 2, kPrelu = 3 };

/// Negative zeros and what isn't a number become 0.
inline float relu(float x) { return x > 0 ? x : 0; }
inline float relu6(float x) { return x > 0 ? (x < 6 ? x : 6) : 0; }
inline float prelu(float x, float slope) { return x < 0 ? x * slope : x; }

/// Applies it to all of `out`. `slopes`, one for each channel, are needed for kPrelu only; without them it is
/// refused.
inline NetStatus activate(const Tensor<float>& out, uint32_t activation, const float* slopes) {
    if (activation == kNoActivation || activation > kPrelu) return NetStatus::ok;
    if (activation == kPrelu && !slopes) return NetStatus::invalid;
    for (int n = 0; n < out.n; ++n) {
        for (int c = 0; c < out.c; ++c) {
            float* const v = out.planeAt(n, c);
            if (activation == kRelu) {
                for (ptrdiff_t i = 0; i < out.volume; ++i) v[i] = relu(v[i]);
            } else if (activation == kRelu6) {
                for (ptrdiff_t i = 0; i < out.volume; ++i) v[i] = relu6(v[i]);
            } else {
                for (ptrdiff_t i = 0; i < out.volume; ++i) v[i] = prelu(v[i], slopes[c]);
            }
        }
    }
    return NetStatus::ok;
}

/// The same for an operator whose record has the field `activation`; slopes are its last constant.
template <class Op>
NetStatus activate(TovN_Net_Stru* net, const Op& op, const Tensor<float>& out) {
    const float* const slopes = op.consts.count ? constantData<float>(net, op, op.consts.count - 1) : nullptr;
    return activate(out, op.activation, slopes);
}

}  // namespace tov::nn
