#include "nn/vector/rectifiers.h"

#include "base/numeric.h"
#include "nn/graph/move.h"
#include "nn/graph/requant.h"
#include "nn/vector/images.h"
#include "nn/vector/relu.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// Image by image: one that fails doesn't keep the others from being done.
NetStatus rectify(const TovN_Blob_Stru* inBlob, const TovN_Blob_Stru* outBlob, int32_t type,
                  const float* slopes, int32_t slopeCount) {
    const auto in = tensor<float>(inBlob), out = tensor<float>(outBlob);
    NetStatus status = NetStatus::ok;
    for (int n = 0; n < out.n; ++n) {
        const float* const from = in && n < in.n ? in.planeAt(n, 0) : nullptr;
        const uint32_t item = mf_TovN_Relu_Neon_FL(from, in.c, in.h, in.w, static_cast<int32_t>(in.plane),
                                                   out ? out.planeAt(n, 0) : nullptr, out.c, out.h, out.w,
                                                   type, slopes, slopeCount);
        if (item != 0) status = NetStatus::invalid;
    }
    return status;
}

constexpr int32_t kPlain = 0, kSloped = 2, kUpTo6 = 3;
constexpr float kNoSlope = 0;

}  // namespace

NetStatus mf_TovN_ReLUCommon_Neon_Qua(TovN_Net_Stru*, const TovN_Blob_Stru* inBlob,
                                      const TovN_Blob_Stru* outBlob) {
    constexpr int kBits = 22;
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    if (!in || !out || !sameStorage(in, out)) return NetStatus::invalid;
    const int32_t multiplier = tov::truncSat<int32_t>(inBlob->scale / outBlob->scale * float{1 << kBits});
    const int32_t zero = zeroOf<uint8_t>(inBlob);
    mapBytes(in, out, [&](int q) {
        return requant<uint8_t>(q < zero ? 0 : q - zero, multiplier, kBits, outBlob->zero_point);
    });
    return NetStatus::ok;
}

NetStatus mf_TovN_PReLU_Quant_OpEnv_Neon_Quant(TovN_Net_Stru* net, const TovN_Op_Stru* header,
                                               const TovN_Blob_Stru* inBlob, const TovN_Blob_Stru* outBlob,
                                               const TovN_Blob_Stru* slopes) {
    const auto& op = *static_cast<const PreluOp*>(header);
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    if (!in || !out || !slopes || !sameStorage(in, out)) return NetStatus::invalid;
    const auto* const negative = reinterpret_cast<const int32_t*>(net->weight_base + slopes->location);
    const int32_t zero = zeroOf<uint8_t>(inBlob);
    mapChannels(in, out, [&](int q, int c) {
        return requant<uint8_t>(q - zero, q >= zero ? op.multiplier : negative[c], op.shift,
                                outBlob->zero_point);
    });
    return NetStatus::ok;
}

NetStatus mf_TovN_ReLU_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_ReLU_OpEnv_Neon_run";
    const auto& op = *at<ReLUOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (holds<float>(in)) {
        return trace(rectify(in, out, kPlain, &kNoSlope, 1), {kName, 402}, "Error: mf_TovN_Relu_Neon_FL");
    }
    if (!holds<uint8_t>(in)) return kSkipped;
    return trace(mf_TovN_ReLUCommon_Neon_Qua(net, in, out), {kName, 321},
                 "Error: mf_TovN_ReLUCommon_Neon_Qua");
}

NetStatus mf_TovN_ReLU6_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_ReLU6_OpEnv_Neon_run";
    const auto& op = *at<ReLU6Op>(net, offset);
    if (!holds<float>(bottom(net, op))) {
        return fail({kName, 163}, NetStatus::unsupported, "Error: Unsupported Data Type.");
    }
    return trace(rectify(bottom(net, op), top(net, op), kUpTo6, &kNoSlope, 1), {kName, 155},
                 "Error: mf_TovN_Relu_Neon_FL");
}

NetStatus mf_TovN_PReLU_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_PReLU_OpEnv_Neon_run";
    const auto& op = *at<PreluOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (holds<float>(in)) {
        return trace(rectify(in, out, kSloped, constantData<float>(net, op), out ? out->dims[1] : 0),
                     {kName, 406}, "Error: mf_TovN_Relu_Neon_FL(PReLU)");
    }
    if (holds<uint8_t>(in)) {
        return trace(mf_TovN_PReLU_Quant_OpEnv_Neon_Quant(net, &op, in, out, constant(net, op)), {kName, 337},
                     "Error: mf_TovN_PReLU_Quant_OpEnv_Neon_Quant.");
    }
    return fail({kName, 414}, NetStatus::unsupported, "Error: Unsupported Data Type in PReLU.");
}

/// Only training drops anything.
NetStatus mf_TovN_Dropout_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<DropoutOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    if (!holds<float>(in) && !holds<uint8_t>(in)) return kSkipped;
    return copy(view(in), view(top(net, op)));
}
