// Multiplication by stored factors, with an offset.
#include "nn/graph/activation.h"
#include "nn/graph/requant.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {

// Multiplies by factors that are stored per element of an image or per channel, adds the offsets
// if there are any, and then applies the activation to the output in place. All images of a batch
// use the same factors.
NetStatus scale(TovN_Net_Stru* net, ScaleOp& op) {
    enum FactorLayout : uint32_t { kPerElement = 0, kPerChannel = 2 };
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    // The layout is read from this constant below, so it must exist.
    if (!constant(net, op)) return NetStatus::invalid;
    if (!sameSize(in, out)) return NetStatus::badShape;
    const uint32_t layout = constant(net, op)->layout;
    // A layout that is neither of the two also gets the channel count here, but is refused before
    // the factors are used.
    const int64_t count = layout == kPerElement ? out.item : out.c;
    const float* const factors = constantData<float>(net, op, 0, count);
    const float* const offsets = constantData<float>(net, op, 1, count);
    // Offsets are optional: without constant 1 the product stands alone, but a constant 1 that
    // yields no data is an error.
    if (!factors || (constant(net, op, 1) && !offsets)) return NetStatus::invalid;
    if (layout != kPerElement && layout != kPerChannel) {
        return refuse("Unsupport dataLayout in param.", NetStatus::invalid);
    }
    forChannels(out, [&](int n, int c) {
        const float* const from = in.planeAt(n, c);
        float* const to = out.planeAt(n, c);
        for (ptrdiff_t i = 0; i < out.volume; ++i) {
            // The image number n plays no part. With 4 elements per channel, element 1 of channel
            // 2 uses factor 2 or factor 2 * 4 + 1 = 9, depending on the layout.
            const ptrdiff_t k = layout == kPerChannel ? c : c * out.volume + i;
            to[i] = offsets ? from[i] * factors[k] + offsets[k] : from[i] * factors[k];
        }
    });
    return activate(net, op, out);
}

NetStatus scaleQuant(TovN_Net_Stru* net, ScaleOp& op) {
    return forIntegers(bottom(net, op), top(net, op), kSkipped, [&](auto element) {
        using T = decltype(element);
        const auto in = tensor<T>(bottom(net, op)), out = tensor<T>(top(net, op));
        const TovN_Blob_Stru* const factorBlob = constant(net, op);
        const int32_t* const offsets = constantData<int32_t>(net, op, 1);
        // Unlike the float version, this one can't do without offsets.
        if (!factorBlob || !offsets) return NetStatus::invalid;
        // The offsets make up for the zero points.
        if (factorBlob->data_type == kI32) {
            const int32_t* const factors = constantData<int32_t>(net, op);
            if (!factors) return NetStatus::invalid;
            // Factors of 32 bits go straight to requant as multipliers, one for each channel, with
            // a common shift.
            return forElements(in, out,
                               [&](int q, int c) { return requant<T>(q, factors[c], op.shift, offsets[c]); });
        }
        // Factors of 8 bits are accepted for 8-bit unsigned data only.
        if (!std::is_same_v<T, uint8_t> || factorBlob->data_type != kU8) return NetStatus::invalid;
        const uint8_t* const factors = constantData<uint8_t>(net, op);
        if (!factors) return NetStatus::invalid;
        const int zero = zeroOf<uint8_t>(factorBlob);
        return forElements(in, out, [&](int q, int c) {
            // The factor's zero point is subtracted here, but not the input's: that would add a
            // term depending only on the channel, which the offset can hold. For q = 100, a factor
            // of 140 and a zero point of 128, requant receives 100 * 12 = 1200, and one multiplier
            // serves all channels.
            return requant<T>(q * (factors[c] - zero), op.multiplier, op.shift, offsets[c]);
        });
    });
}

}  // namespace tov::nn::portable
