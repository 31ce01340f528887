// Brings each plane to a mean of 0 and a variance of 1.
#include <cmath>

#include "nn/vector/images.h"
#include "nn/vector/normalize.h"
#include "nn/vector/plane_sums.h"
#include "nn/vector/relu.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// mean and factor(plane c): what to take off its bytes, and what to multiply them by then.
struct ByteScale {
    int mean;
    float factor;
};

// Needs a plane with at least one pixel, as it divides by their number. The input's scale and zero
// point play no part here: the zero point cancels out when the mean is taken off, and the scale is
// already in epsilon.
ByteScale scaleOfPlane(const Tensor<uint8_t>& in, int n, int c, float epsilon, double outScale) {
    const auto count = static_cast<int64_t>(in.h) * in.w;
    int64_t sum = 0, squares = 0;
    for (int y = 0; y < in.h; ++y) {
        const uint8_t* const row = &in.at(n, c, y, 0);
        for (int x = 0; x < in.w; ++x) {
            sum += row[x];
            squares += row[x] * row[x];
        }
    }
    // The mean loses its fraction, so that differences from it stay whole numbers.
    const int64_t mean = sum / count;
    // The sum of (q - mean)^2, multiplied out so that one pass over the bytes is enough. It holds
    // for the shortened mean too: 1, 2, 2, 4 have the sum 9, the squares 25 and the mean 2, which
    // gives 25 - 36 + 16 = 5 and a variance of 1.25.
    const auto variance =
        static_cast<double>(squares - 2 * mean * sum + mean * mean * count) / static_cast<double>(count);
    return {static_cast<int>(mean), static_cast<float>(1 / (std::sqrt(epsilon + variance) * outScale))};
}

NetStatus normalizeBytes(TovN_Net_Stru* net, const InstanceNormOp& op) {
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    if (!in || !out || !holds<uint8_t>(outBlob) || !sameStorage(in, out)) return NetStatus::invalid;
    if (in.h < 1 || in.w < 1) return NetStatus::ok;
    // Variances are taken in steps of the input, not in real values, so epsilon has to be brought
    // to squared steps as well.
    const float epsilon = op.epsilon / (inBlob->scale * inBlob->scale);
    // The half makes the cut in toByte() a rounding: with a zero point of 128, a result of 1.6
    // becomes 130.1 and then 130.
    const float half = static_cast<float>(zeroOf<uint8_t>(outBlob)) + 0.5f;
    forChannels(in, [&](int n, int c) {
        const ByteScale s = scaleOfPlane(in, n, c, epsilon, outBlob->scale);
        for (int y = 0; y < in.h; ++y) {
            const uint8_t* const from = &in.at(n, c, y, 0);
            uint8_t* const to = &out.at(n, c, y, 0);
            for (int x = 0; x < in.w; ++x)
                to[x] = toByte(half + s.factor * static_cast<float>(from[x] - s.mean));
        }
    });
    return NetStatus::ok;
}

}  // namespace

NetStatus mf_TovN_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr uint32_t kAffine = 4;
    const auto& op = *at<InstanceNormOp>(net, offset);
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    const bool affine = op.affine == kAffine;
    const float* const factors = affine ? constantData<float>(net, op) : nullptr;
    const float* const offsets = affine ? constantData<float>(net, op, op.consts.count > 1 ? 1 : 0) : nullptr;
    if (!in || !out || !sameStorage(in, out) || (affine && !(factors && offsets))) return NetStatus::invalid;
    // The means of all channels, followed by their variances. Each item of the batch overwrites
    // those of the one before.
    const auto means = tov::Buf<float>::alloc(2 * int64_t{in.c}, scratch(net));
    if (!means) return NetStatus::noMemory;
    float* const variances = means.data() + in.c;

    const ptrdiff_t pixels = ptrdiff_t{in.h} * in.w;
    const auto count = static_cast<float>(pixels);
    for (int n = 0; n < in.n; ++n) {
        const float* const item = in.planeAt(n, 0);
        forSums(item, in.plane, in.c, pixels, 4, [&](int c, float sum) { means[c] = sum / count; });
        // A second pass, because the squares need the finished means. It divides by the number of
        // pixels, not by one less.
        forSums(
            item, in.plane, in.c, pixels, 4, [&](int c, float sum) { variances[c] = sum / count; },
            [&](tov::f32x4 x, int c) { return (x - means[c]) * (x - means[c]); });
        for (int c = 0; c < in.c; ++c) {
            const float factor = (affine ? factors[c] : 1) / std::sqrt(op.epsilon + variances[c]);
            // Folds factor * (x - mean) + offset into one product and one sum. With mean 3, factor
            // 0.5 and offset 1 the shift is -0.5, and 5 becomes 2 either way.
            const float shift = (affine ? offsets[c] : 0) - means[c] * factor;
            const float* const from = in.planeAt(n, c);
            float* const to = out.planeAt(n, c);
            for (ptrdiff_t i = 0; i < pixels; ++i) to[i] = shift + factor * from[i];
        }
    }
    return activate(
        net, op, op.activation, out,
        {"mf_TovN_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide", "[ERROR]", "InstanceNorm", 711, 739, 746});
}

// The input's type alone picks the path; the byte path checks the output's type itself.
NetStatus mf_TovN_InstanceNorm_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_InstanceNorm_OpEnv_Neon_run";
    const auto& op = *at<InstanceNormOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    if (holds<float>(in)) {
        return trace(mf_TovN_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide(net, openv, offset), {kName, 792},
                     "[ERROR] mf_TovN_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide");
    }
    if (holds<uint8_t>(in)) return normalizeBytes(net, op);
    return fail({kName, 817}, NetStatus::invalid, "[ERROR] The data type is wrong.");
}
