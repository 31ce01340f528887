/*
 * Multiplies each channel by a factor and adds an offset. mf_TovN_Scale_OpEnv_Neon_run chooses the
 * path by the input's type; either path checks tensors and constants, then fills a parameter
 * struct for each image and calls its kernel. The kernels return nothing and test nothing, so all
 * checks have to come before them. The path for floats finally applies the operator's activation
 * to the output.
 */
#include "nn/vector/scale.h"

#include <cmath>

#include "nn/vector/images.h"
#include "nn/vector/relu.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// The second constant, or the only one for both.
template <class T>
const T* offsetsOf(TovN_Net_Stru* net, const ScaleOp& op) {
    return constantData<T>(net, op, op.consts.count > 1 ? 1 : 0);
}

NetStatus scaleBytes(TovN_Net_Stru* net, const ScaleOp& op) {
    const auto in = tensor<uint8_t>(bottom(net, op)), out = tensor<uint8_t>(top(net, op));
    const TovN_Blob_Stru* const factors = constant(net, op);
    if (!in || !out || !sameStorage(in, out)) return NetStatus::invalid;
    // The kernel reads both arrays without looking at the pointers, so a missing one has to be
    // caught here.
    if (!constantData<uint8_t>(net, op) || !offsetsOf<int32_t>(net, op)) return NetStatus::invalid;
    for (int n = 0; n < in.n; ++n) {
        // The values follow the order of the fields in the struct. Many neighbours are int32_t, so
        // the compiler wouldn't notice two that were swapped.
        const TovN_ScaleQuantParam_Stru p{in.planeAt(n, 0),
                                          in.c,
                                          in.h,
                                          static_cast<int32_t>(in.row),
                                          static_cast<int32_t>(in.plane),
                                          out.planeAt(n, 0),
                                          static_cast<int32_t>(out.row),
                                          static_cast<int32_t>(out.plane),
                                          constantData<uint8_t>(net, op),
                                          op.multiplier,
                                          static_cast<int32_t>(op.shift),
                                          zeroOf<uint8_t>(factors),
                                          offsetsOf<int32_t>(net, op)};
        mf_TovN_Scale_Neon_Qua(&p);
    }
    return NetStatus::ok;
}

}  // namespace

void mf_TovN_ScaleOutplace_neon_FL(const TovN_ScaleParam_Stru* p) {
    // One `plane` serves as the distance for input and output and as the number of elements to
    // compute. This is why the operator insists on the same storage for both.
    for (int c = 0; c < p->channels; ++c) {
        const float* const in = p->in + ptrdiff_t{c} * p->plane;
        float* const out = p->out + ptrdiff_t{c} * p->plane;
        const float factor = p->factors[c], offset = p->offsets[c];
        for (int i = 0; i < p->plane; ++i) out[i] = std::fma(in[i], factor, offset);
    }
}

void mf_TovN_Scale_Neon_Qua(const TovN_ScaleQuantParam_Stru* p) {
    const float scale = scaleOf(p->multiplier, static_cast<uint32_t>(p->shift));
    for (int c = 0; c < p->channels; ++c) {
        // The subtraction is done in int and may turn negative: a factor of 120 with a zero point
        // of 128 gives -8, and with a scale of 0.5 the channel is multiplied by -4.
        const float factor = scale * static_cast<float>(p->factors[c] - p->factorZero);
        // The half is added once per channel, not for each pixel. With an offset of 10 and a
        // factor of 1, an input of 5 reaches toByte() as 15.5.
        const float offset = static_cast<float>(p->offsets[c]) + 0.5f;
        for (int y = 0; y < p->height; ++y) {
            const uint8_t* const in = p->in + ptrdiff_t{c} * p->inPlane + ptrdiff_t{y} * p->inRow;
            uint8_t* const out = p->out + ptrdiff_t{c} * p->outPlane + ptrdiff_t{y} * p->outRow;
            // The struct has no width, so the loop covers the whole input row with its gap. The
            // output's rows must therefore be at least `inRow` apart.
            for (int x = 0; x < p->inRow; ++x) out[x] = toByte(offset + factor * static_cast<float>(in[x]));
        }
    }
}

NetStatus mf_TovN_Scale_Float_OpEnv_Neon_KnlSlide(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Scale_Float_OpEnv_Neon_KnlSlide";
    constexpr uint32_t kPerChannel = 2;
    const auto& op = *at<ScaleOp>(net, offset);
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    const TovN_Blob_Stru* const factors = constant(net, op);
    if (!in || !out || !factors || !sameStorage(in, out)) return NetStatus::invalid;
    // The kernel looks factors up by channel number, so no other layout can be used.
    if (factors->layout != kPerChannel) {
        return fail({kName, 483}, NetStatus::invalid, "[ERROR] The layout of parameter data (%d).\n",
                    static_cast<int>(factors->layout));
    }
    if (!constantData<float>(net, op) || !offsetsOf<float>(net, op)) return NetStatus::invalid;
    for (int n = 0; n < out.n; ++n) {
        const TovN_ScaleParam_Stru p{in.planeAt(n, 0),
                                     in.c,
                                     static_cast<int32_t>(in.plane),
                                     out.planeAt(n, 0),
                                     offsetsOf<float>(net, op),
                                     constantData<float>(net, op)};
        mf_TovN_ScaleOutplace_neon_FL(&p);
    }
    // Runs after all images have been scaled, because it changes the output in place. PReLU takes
    // the last constant: of three, the first holds factors, the second offsets and the third
    // slopes.
    return activate(net, op, op.activation, out, {kName, "Error", "scale", 632, 660, 667});
}

NetStatus mf_TovN_Scale_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    const auto& op = *at<ScaleOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    if (holds<float>(in)) {
        return trace(mf_TovN_Scale_Float_OpEnv_Neon_KnlSlide(net, openv, offset),
                     {"mf_TovN_Scale_OpEnv_Neon_run", 714},
                     "[ERROR] mf_TovN_Scale_Float_OpEnv_Neon_KnlSlide.");
    }
    // Input that is neither floats nor bytes isn't reported as a failure but answered with
    // kSkipped.
    return holds<uint8_t>(in) ? scaleBytes(net, op) : kSkipped;
}
