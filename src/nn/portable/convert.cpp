// Operators that move values between number formats.
#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {

NetStatus quantize(TovN_Net_Stru* net, QuantizeOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (!holds<float>(in) || !holds<uint8_t>(out)) return NetStatus::invalid;
    return forElements(tensor<float>(in), tensor<uint8_t>(out), [&](float x, int) {
        // Rounding comes before the zero point is added, so that halves go away from real zero.
        // With a scale of 0.5 and a zero point of 128, x = -1.25 gives -2.5, then -3, then 125;
        // adding first would give 126.
        return truncSat<uint8_t>(std::round(x / out->scale) + static_cast<float>(out->zero_point));
    });
}

NetStatus dequant(TovN_Net_Stru* net, DequantOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (!holds<uint8_t>(in) || !holds<float>(out)) return NetStatus::invalid;
    const int zero = zeroOf<uint8_t>(in);
    return forElements(tensor<uint8_t>(in), tensor<float>(out),
                       [&](int q, int) { return in->scale * static_cast<float>(q - zero); });
}

NetStatus fakeQuant(TovN_Net_Stru* net, FakeQuantOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    if (op.num_bits < 1 || op.num_bits > 16) return NetStatus::invalid;
    const int least = op.narrow_range ? 1 : 0, most = (1 << op.num_bits) - 1;
    // One bit with a narrow range leaves a single level and thus no step, so it's refused. Writing
    // the comparison as a negation refuses NaN limits too.
    if (most <= least || !(op.max > op.min)) return NetStatus::invalid;

    // The zero follows from the end of the range that lies nearer to it, and then goes onto the grid.
    const float scale = (op.max - op.min) / static_cast<float>(most - least);
    // The 64 bits matter for the most negative 32-bit value, whose magnitude doesn't fit in 32.
    const auto steps = [](float x) { return std::abs(int64_t{truncSat<int32_t>(x)}); };
    const bool fromMin = steps(op.min / scale) + least < steps(op.max / scale) + most;
    const float exact =
        fromMin ? static_cast<float>(least) - op.min / scale : static_cast<float>(most) - op.max / scale;
    const float low = static_cast<float>(least), high = static_cast<float>(most);
    // A whole zero makes 0.0 come back as exactly 0. For -1 to 3 in 8 bits, -1 / scale is -63.75,
    // so exact is 63.75 and zero 64. The clamp matters when the range doesn't contain 0.
    const float zero = std::clamp(std::round(exact), low, high);
    return forElements(tensor<float>(bottom(net, op)), tensor<float>(top(net, op)), [=](float x, int) {
        return scale * (std::clamp(std::round(x / scale + zero), low, high) - zero);
    });
}

NetStatus dataTypeConvert(TovN_Net_Stru* net, DataTypeConvertOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (op.convert_kind == 0 && holds<uint8_t>(in) && holds<uint16_t>(out)) {
        // 257 copies the byte into both halves, so 255 becomes 65535 and the full range is used.
        return forElements(tensor<uint8_t>(in), tensor<uint16_t>(out),
                           [](int q, int) { return static_cast<uint16_t>(q * 257); });
    }
    if (op.convert_kind == 1 && holds<uint16_t>(in) && holds<uint8_t>(out)) {
        // Undoes the multiplication by 257 exactly: 65535 - 255 = 65280, and shifted by 8 that is
        // 255. Values in between are rounded down.
        return forElements(tensor<uint16_t>(in), tensor<uint8_t>(out),
                           [](int q, int) { return static_cast<uint8_t>((q - (q >> 8)) >> 8); });
    }
    return NetStatus::invalid;
}

}  // namespace tov::nn::portable
