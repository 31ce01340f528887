/*
 * Applies sigmoid, hyperbolic tangent and hard swish to every element of an operator's input. A
 * run function finds its operator record at an offset in the network and lets the data type of the
 * input choose the path. Each path checks both tensors first and writes after that, through
 * mapElements() or mapBytes() with a small function of one element. Float paths compute that
 * function directly; bytes go through a table for sigmoid and through rescaled float arithmetic
 * for hard swish.
 */
#include "nn/vector/smooth.h"

#include <algorithm>

#include "nn/vector/exponential.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// Input and output of a tensor that is one row count by their length only.
NetStatus checkVectors(const Tensor<float>& in, const Tensor<float>& out) {
    constexpr const char* kName = "mf_TovN_Sigmoid_Neon_Vec_FL";
    // Lengths come before pointers, so tensors that are wrong in both ways report the lengths.
    if (in.w != out.w) {
        return fail({kName, 402}, NetStatus::invalid, "iInpLen: %d, iOutLen: %d\n", in.w, out.w);
    }
    if (!in || !out) {
        return fail({kName, 395}, NetStatus::invalid, "pfInpVecData: %p, pfOutVecData: %p\n",
                    static_cast<const void*>(in.data), static_cast<const void*>(out.data));
    }
    return sameStorage(in, out) ? NetStatus::ok : NetStatus::invalid;
}

NetStatus mf_TovN_Sigmoid_FLOAT_Neon_OpEnv(const Tensor<float>& in, const Tensor<float>& out) {
    constexpr const char* kName = "mf_TovN_Sigmoid_FLOAT_Neon_OpEnv";
    // The shape of the input selects only the check and its messages; the arithmetic below is the
    // same for both cases.
    if (in.c == 1 && in.h == 1) {
        NN_TRY(trace(checkVectors(in, out), {kName, 197}, "Error: mf_TovN_Sigmoid_Neon_Vec_FL."));
    } else {
        NN_TRY(trace(checkImages(in, out, {"mf_TovN_Sigmoid_Neon_Img_FL", 243, 253}), {kName, 225},
                     "Error: mf_TovN_Sigmoid_Neon_Img_FL."));
    }
    // x = 0 gives 1 / (1 + 1) = 0.5, and the result nears 1 as x grows because the exponential of
    // -x vanishes.
    mapElements(in, out, [](float x) { return 1 / (1 + exponential(-x)); });
    return NetStatus::ok;
}

}  // namespace

// Only the input's type is tested; the output is then viewed as the same type. Anything but float
// and bytes ends as unsupported before a tensor is touched.
NetStatus mf_TovN_Sigmoid_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Sigmoid_OpEnv_Neon_run";
    const auto& op = *at<SigmoidOp>(net, offset);
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    if (holds<float>(inBlob)) {
        return trace(mf_TovN_Sigmoid_FLOAT_Neon_OpEnv(tensor<float>(inBlob), tensor<float>(outBlob)),
                     {kName, 316}, "Error: mf_TovN_Sigmoid_FLOAT_Neon_OpEnv.");
    }
    if (!holds<uint8_t>(inBlob)) {
        return fail({kName, 323}, NetStatus::unsupported, "Error: Unsupported Data type in Sigmoid.");
    }
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    if (!in || !out || !sameStorage(in, out)) return NetStatus::invalid;
    // The table in the operator record must already hold the output byte for each of the 256 input
    // bytes, with scales and zero points worked in, since none are applied here.
    mapElements(in, out, [&](uint8_t q) { return op.lut[q]; });
    return NetStatus::ok;
}

NetStatus mf_TovN_TanH_Quant_OpEnv_Neon_FL(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<TanhOp>(net, offset);
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    NN_TRY(trace(checkImages(in, out, {"mf_TovN_TanH_Neon_FL_InterFace", 106, 116}),
                 {"mf_TovN_TanH_Quant_OpEnv_Neon_FL", 176}, "[ERROR] mf_TovN_TanH_Neon_FL_InterFace."));
    // Dividing both sinh and cosh by their common factor leaves a single exponential to compute.
    // For x = 0.5, e is about 2.718 and the result 1.718 / 3.718, about 0.462.
    mapElements(in, out, [](float x) {
        const float e = exponential(2 * x);
        return (e - 1) / (e + 1);
    });
    return NetStatus::ok;
}

NetStatus mf_TovN_TanH_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_TanH_OpEnv_Neon_run";
    const TovN_Blob_Stru* const in = bottom(net, *at<TanhOp>(net, offset));
    // The type is read through this pointer next, so a tensor that can't be found has to stop
    // here.
    if (!in) return NetStatus::invalid;
    // Float is the one type that runs. The other cases share the status invalid and differ only in
    // their message.
    switch (in->data_type) {
        case kFloat32:
            return trace(mf_TovN_TanH_Quant_OpEnv_Neon_FL(net, openv, offset), {kName, 217},
                         "[ERROR] mf_TovN_TanH_Quant_OpEnv_Neon_FL");
        case kU8:
            return fail({kName, 224}, NetStatus::invalid, "[ERROR] Unsupported Data Type (U8) in TanH");
        case kU16:
            return fail({kName, 229}, NetStatus::invalid, "[ERROR] Unsupported Data Type (U16) in TanH");
        default:
            return fail({kName, 198}, NetStatus::invalid, "[ERROR] Unsupported Data Type (%d) in TanH\n",
                        static_cast<int>(in->data_type));
    }
}

NetStatus mf_TovN_HardSwish_Quant_OpEnv_Neon_FL(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<HardSwishOp>(net, offset);
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    NN_TRY(trace(checkImages(in, out, {"mf_TovN_HardSwish_Neon_FL_InterFace", 118, 128}),
                 {"mf_TovN_HardSwish_Quant_OpEnv_Neon_FL", 236},
                 "[ERROR] mf_TovN_HardSwish_Neon_FL_InterFace."));
    mapElements(in, out, [](float x) {
        // The gate is x + 3 held between 0 and 6. x = 1 gives 1 * 4 / 6, about 0.667; x = -4 gives
        // 0; x = 5 gives 5 back. A NaN fails both comparisons and so stays a NaN.
        const float gate = x + 3 < 0 ? 0 : x + 3 > 6 ? 6 : x + 3;
        return x * gate * 0.16666667f;
    });
    return NetStatus::ok;
}

NetStatus mf_TovN_HardSwish_Quant_OpEnv_Neon_U8(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<HardSwishOp>(net, offset);
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    NN_TRY(trace(checkImages(in, out, {"mf_TovN_HardSwish_Neon_U8_InterFace", 146, 156}),
                 {"mf_TovN_HardSwish_Quant_OpEnv_Neon_U8", 199},
                 "[ERROR] mf_TovN_HardSwish_Neon_FL_InterFace."));
    // This is the value at which the gate is fully open, a power of two set by the shift.
    const float one = std::ldexp(1.0f, static_cast<int>(op.shift));
    const float factor = scaleOf(op.multiplier, op.shift);
    // The output's zero point and the rounding half are joined, so that one addition per element
    // covers both.
    const float half = 0.5f + static_cast<float>(zeroOf<uint8_t>(outBlob));
    mapBytes(in, out, [&](int q) {
        const auto x = static_cast<float>(q - zeroOf<uint8_t>(inBlob));
        // The gate runs from 0 to `one` and is half open at the input's zero point. With shift 8
        // and multiplier2 4, `one` is 256: x = 16 gives 128 + 64 = 192, a gate of 0.75 after the
        // division below, and x = 32 or more gives 1.
        const float gate = std::clamp(one / 2 + static_cast<float>(op.multiplier2) * x, 0.0f, one);
        return toByte(half + factor * (gate * (1 / one)) * x);
    });
    return NetStatus::ok;
}

// Chooses the float or the byte part by the input's type. Other types end as unsupported here,
// whereas TanH answers invalid.
NetStatus mf_TovN_HardSwish_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_HardSwish_OpEnv_Neon_run";
    const TovN_Blob_Stru* const in = bottom(net, *at<HardSwishOp>(net, offset));
    if (holds<float>(in)) {
        return trace(mf_TovN_HardSwish_Quant_OpEnv_Neon_FL(net, openv, offset), {kName, 270},
                     "[ERROR] mf_TovN_HardSwish_Quant_OpEnv_Neon_FL");
    }
    if (holds<uint8_t>(in)) {
        return trace(mf_TovN_HardSwish_Quant_OpEnv_Neon_U8(net, openv, offset), {kName, 283},
                     "[ERROR] mf_TovN_HardSwish_Quant_OpEnv_Neon_U8");
    }
    return fail({kName, 290}, NetStatus::unsupported, "[ERROR] Unsupported data type in HardSwish.");
}
