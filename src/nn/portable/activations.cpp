// Operators that replace each element by a function of it.
#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "nn/graph/activation.h"
#include "nn/graph/move.h"
#include "nn/graph/requant.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// out = f(in, channel), if the input holds floats.
template <class Op, class F>
NetStatus mapFloats(TovN_Net_Stru* net, const Op& op, F f, NetStatus otherwise = kSkipped) {
    // An input of another type costs no work: the caller's `otherwise` comes back, so each
    // operator decides whether that is a skip or an error.
    if (!holds<float>(bottom(net, op))) return otherwise;
    return forElements(tensor<float>(bottom(net, op)), tensor<float>(top(net, op)), f);
}

/// Looks up every value that an integer tensor can hold.
template <class Op>
NetStatus lookUp(TovN_Net_Stru* net, const Op& op) {
    // The callback is compiled once per integer type, and `element` serves only to carry that
    // type.
    return forIntegers(bottom(net, op), top(net, op), NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        const T* table;
        if constexpr (std::is_same_v<T, uint8_t>) {
            // Bytes have their table inside the operator's record, while 16-bit values need a
            // constant of 65536 entries, one for each q, so that table[q] needs no range check.
            table = op.lut;
        } else {
            table = constantData<uint16_t>(net, op, 0, 1 << 16);
        }
        if (!table) return NetStatus::invalid;
        return forElements(tensor<T>(bottom(net, op)), tensor<T>(top(net, op)),
                           [&](T q, int) { return table[q]; });
    });
}

}  // namespace

NetStatus relu(TovN_Net_Stru* net, ReLUOp& op) {
    // The qualified nn::prelu is the function of one number; the bare name would find the operator
    // of this namespace. An input without floats is an error here, not a skip.
    return mapFloats(
        net, op, [&](float x, int) { return nn::prelu(x, op.negative_slope); }, NetStatus::invalid);
}

NetStatus reluQuant(TovN_Net_Stru* net, ReLUOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (!holds<uint8_t>(in) || !holds<uint8_t>(out)) return kSkipped;
    constexpr int kBits = 22;
    // The ratio of the scales as a fixed-point number with 22 bits after the point. With scales
    // 0.5 in and 0.25 out it is 2, stored as 8388608.
    const int32_t multiplier = truncSat<int32_t>(in->scale / out->scale * float{1 << kBits});
    const int32_t zero = zeroOf<uint8_t>(in);
    return forElements(tensor<uint8_t>(in), tensor<uint8_t>(out), [&](int q, int) {
        // A quantized value stands for zero at q == zero, so that is where the negative part is
        // cut off, not at q == 0. With zero = 128, q = 100 gives 0 and q = 130 gives 2 before
        // rescaling.
        return requant<uint8_t>(q < zero ? 0 : q - zero, multiplier, kBits, out->zero_point);
    });
}

NetStatus relu6(TovN_Net_Stru* net, ReLU6Op& op) {
    // NaN fails both comparisons and so passes through unchanged.
    return mapFloats(net, op, [](float x, int) { return x < 0 ? 0 : x > 6 ? 6 : x; });
}

NetStatus sigmoid(TovN_Net_Stru* net, SigmoidOp& op) {
    // The order of the two tests matters: integers on both sides are skipped here, but would be an
    // error in the next line. That line catches a float on one side with integers on the other.
    if (!holds<float>(bottom(net, op)) && !holds<float>(top(net, op))) return kSkipped;
    if (holdsIntegers(bottom(net, op)) || holdsIntegers(top(net, op))) return NetStatus::invalid;
    // For a strongly negative x the exponential becomes infinite and the quotient 0, which is the
    // right limit, so no range check is needed. x = 0 gives 1 / 2.
    return forElements(tensor<float>(bottom(net, op)), tensor<float>(top(net, op)),
                       [](double x, int) { return static_cast<float>(1 / (std::exp(-x) + 1)); });
}

NetStatus sigmoidQuant(TovN_Net_Stru* net, SigmoidOp& op) { return lookUp(net, op); }

NetStatus tanh(TovN_Net_Stru* net, TanhOp& op) {
    return mapFloats(net, op, [](double x, int) { return static_cast<float>(std::tanh(x)); });
}

NetStatus tanhQuant(TovN_Net_Stru* net, TanhOp& op) { return lookUp(net, op); }

NetStatus prelu(TovN_Net_Stru* net, PreluOp& op) {
    const float* const slopes = constantData<float>(net, op);
    // Slopes are required before the input's type is looked at, so without them even an input that
    // would be skipped is invalid.
    if (!slopes) return NetStatus::invalid;
    return mapFloats(net, op, [&](float x, int c) { return nn::prelu(x, slopes[c]); });
}

NetStatus preluQuant(TovN_Net_Stru* net, PreluOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    const int32_t* const negative = constantData<int32_t>(net, op);
    return forIntegers(in, out, NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        if (!negative) return NetStatus::invalid;
        const int32_t zero = zeroOf<T>(in);
        return forElements(tensor<T>(in), tensor<T>(out), [&](int q, int c) {
            // Both branches share op.shift, so the multiplier for positive values and those of the
            // channels for negative ones must be scaled by the same power of two. With zero = 128,
            // q = 120 becomes -8 and takes negative[c].
            return requant<T>(q - zero, q >= zero ? op.multiplier : negative[c], op.shift, out->zero_point);
        });
    });
}

NetStatus softPlus(TovN_Net_Stru* net, SoftPlusOp& op) {
    // x is a double because e^x leaves the range of a float near 88 already, but that of a double
    // only near 709, beyond the limit of 700 below.
    return mapFloats(net, op, [](double x, int) {
        // Far out both are the same, and the exponential would overflow.
        return static_cast<float>(x > 700 ? x : std::log(std::exp(x) + 1));
    });
}

NetStatus math(TovN_Net_Stru* net, MathOp& op) {
    // Tested ahead of the switch, so that an input without floats is skipped even if the operation
    // is unknown.
    if (!holds<float>(bottom(net, op))) return kSkipped;
    switch (op.operation) {
        case 0:
            return mapFloats(net, op, [](double x, int) { return static_cast<float>(std::exp(x)); });
        case 1:
            return mapFloats(net, op, [](double x, int) { return static_cast<float>(std::log(x)); });
        case 2:
            return mapFloats(net, op, [](float x, int) { return -x; });
        case 3:
            return mapFloats(net, op, [](float x, int) { return std::sqrt(x); });
        default:
            return refuse("Unsupported math function type in Math Op!", NetStatus::unsupported);
    }
}

NetStatus clamp(TovN_Net_Stru* net, ClampOp& op) {
    constexpr uint32_t kVector = 2;
    // The constant must be known to exist before its layout is read.
    if (!constant(net, op)) return NetStatus::invalid;
    if (constant(net, op)->layout != kVector) return kSkipped;
    const float* const upper = constantData<float>(net, op);
    const float* const lower = op.consts.count > 1 ? constantData<float>(net, op, 1) : upper;
    if (!upper || !lower) return NetStatus::invalid;
    return mapFloats(net, op, [&](float x, int c) {
        // The upper bound is applied first, so the lower one wins if they cross. With bounds 0 and
        // 6, x = 9 gives 6 and x = -2 gives 0.
        const float below = x < upper[c] ? x : upper[c];
        return below > lower[c] ? below : lower[c];
    });
}

NetStatus hardSwish(TovN_Net_Stru* net, HardSwishOp& op) {
    // Up to -3 the factor is 0, from 3 on it is 1 and x is kept; x = 1 gives 1 * 4 / 6.
    return mapFloats(
        net, op, [](float x, int) { return x * nn::relu6(x + 3) / 6; }, NetStatus::invalid);
}

NetStatus hardSwishQuant(TovN_Net_Stru* net, HardSwishOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (!holds<uint8_t>(in) || !holds<uint8_t>(out)) return NetStatus::invalid;
    // Half of `one` needs at least one bit, and the later shift by twice this number has to stay
    // within 64 bits: 30 makes it 60.
    if (op.shift < 1 || op.shift > 30) return NetStatus::invalid;
    const int64_t one = int64_t{1} << op.shift;
    const int32_t zero = zeroOf<uint8_t>(in);
    return forElements(tensor<uint8_t>(in), tensor<uint8_t>(out), [&](int q, int) {
        const int64_t x = q - zero;
        // This is relu6(x + 3) / 6 written as x / 6 + 1 / 2 and limited to 0..1, where `one`
        // stands for 1. With shift = 10, x = 0 gives 512 of 1024.
        const int64_t gate = std::clamp<int64_t>(one / 2 + x * op.multiplier2, 0, one);
        // Each factor carries op.shift bits after the point, so their product carries twice as
        // many, and all are removed in one rounding.
        return saturate<uint8_t>(roundedShift(product(x * op.multiplier, gate), 2 * op.shift) +
                                 out->zero_point);
    });
}

NetStatus gman(TovN_Net_Stru* net, GmanOp& op) {
    constexpr int kHinges = 16;
    // Widened before multiplying, so that a large channel count can't overflow an int.
    const int64_t hinges = int64_t{kHinges} * top(net, op)->dims[1];
    const float* const slopes = constantData<float>(net, op, 0, hinges);
    const float* const points = constantData<float>(net, op, 1, hinges);
    if (!slopes || !points) return NetStatus::invalid;
    NN_TRY(fill(view(top(net, op)), 0));
    return mapFloats(
        net, op,
        [&](float x, int c) {
            float sum = 0;
            // Channel c owns entries 16c to 16c + 15, so channel 2 reads 32 to 47. Each hinge adds
            // its slope from its point onwards, which makes a piecewise linear curve that is 0
            // left of all points.
            for (int k = kHinges * c; k < kHinges * (c + 1); ++k) sum += slopes[k] * nn::relu(x - points[k]);
            return sum;
        },
        NetStatus::invalid);
}

NetStatus mul(TovN_Net_Stru* net, MulOp& op) {
    const float* const factors = constantData<float>(net, op);
    if (!factors) return NetStatus::invalid;
    // One factor per channel, shared by all elements of it.
    return mapFloats(net, op, [&](float x, int c) { return x * factors[c]; });
}

}  // namespace tov::nn::portable
