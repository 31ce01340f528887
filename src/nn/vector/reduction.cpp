#include "nn/vector/reduction.h"

#include <algorithm>

#include "nn/vector/images.h"
#include "nn/vector/plane_sums.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

enum Kind : uint32_t { kMean = 0, kSum = 1, kMaximum = 5 };

struct Lines {
    const char* routine;
    int sizes, data, kind;
};

NetStatus check(const Lines& l, const float* in, int channels, int height, int width, const float* out,
                int outChannels, bool fits) {
    const int size = height * width;
    if (height < 1 || width < 1 || !fits) {
        return fail({l.routine, l.sizes}, NetStatus::invalid,
                    "iInpOriHgt: %d, iInpOriWth: %d, size: %d, iInpOriChnl: %d, pstOutImg->iImgChnl: %d\n",
                    height, width, size, channels, outChannels);
    }
    if (in && out) return NetStatus::ok;
    return fail({l.routine, l.data}, NetStatus::invalid, "pfInpDataBuf: %p, pfOutDataBuf: %p\n",
                static_cast<const void*>(in), static_cast<const void*>(out));
}

NetStatus refuse(const Lines& l, uint32_t kind) {
    return fail({l.routine, l.kind}, NetStatus::invalid, "[Error]: Unsupported Reduction Type (%d).\n",
                static_cast<int>(kind));
}

}  // namespace

NetStatus mf_TovN_Reduction_C_Neon_FL(const float* in, int32_t channels, int32_t height, int32_t width,
                                      int32_t plane, float* out, int32_t outChannels, uint32_t kind) {
    constexpr Lines kLines{"mf_TovN_Reduction_C_Neon_FL", 176, 184, 298};
    NN_TRY(check(kLines, in, channels, height, width, out, outChannels, channels > 0));
    if (kind != kMean && kind != kSum && kind != kMaximum) return refuse(kLines, kind);
    const int size = height * width;
    std::copy_n(in, size, out);
    for (int c = 1; c < channels; ++c) {
        const float* const from = in + ptrdiff_t{c} * plane;
        if (kind == kMaximum) {
            for (int i = 0; i < size; ++i) out[i] = out[i] > from[i] ? out[i] : from[i];
        } else {
            for (int i = 0; i < size; ++i) out[i] += from[i];
        }
    }
    for (int i = 0; i < size && kind == kMean; ++i) out[i] /= static_cast<float>(channels);
    return NetStatus::ok;
}

NetStatus mf_TovN_Reduction_HW_Neon_FL(const float* in, int32_t channels, int32_t height, int32_t width,
                                       int32_t plane, float* out, int32_t outChannels, int32_t outPlane,
                                       uint32_t kind) {
    constexpr Lines kLines{"mf_TovN_Reduction_HW_Neon_FL", 51, 59, 126};
    NN_TRY(check(kLines, in, channels, height, width, out, outChannels, channels == outChannels));
    if (kind != kMean && kind != kSum) return refuse(kLines, kind);
    const int size = height * width;
    forSums(in, plane, channels, size, 8, [&](int c, float sum) {
        out[ptrdiff_t{c} * outPlane] = kind == kMean ? sum / static_cast<float>(size) : sum;
    });
    return NetStatus::ok;
}

NetStatus mf_TovN_Reduction_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Reduction_OpEnv_Neon_run";
    const auto& op = *at<ReductionOp>(net, offset);
    const TovN_Blob_Stru* const blob = bottom(net, op);
    if (!holds<float>(blob)) return kSkipped;
    const bool overChannels = op.reduce_c == 1 && op.reduce_h == 0 && op.reduce_w == 0;
    const bool overPlanes = op.reduce_c == 0 && op.reduce_h == 1 && op.reduce_w == 1;
    if (op.reduce_n != 0 || op.reduce_d != 0 || !(overChannels || overPlanes)) {
        return fail({kName, 198}, NetStatus::invalid, "Unsupportedattribute of axis in ReductionOp.");
    }
    const auto in = tensor<float>(blob), out = tensor<float>(top(net, op));
    if (in.n != out.n || (overChannels && (out.c < 1 || out.plane < in.plane))) return NetStatus::invalid;
    const auto plane = static_cast<int32_t>(in.plane);
    for (int n = 0; n < in.n; ++n) {
        const float* const from = in ? in.planeAt(n, 0) : nullptr;
        float* const to = out ? out.planeAt(n, 0) : nullptr;
        NN_TRY(trace(overChannels
                         ? mf_TovN_Reduction_C_Neon_FL(from, in.c, in.h, in.w, plane, to, out.c, op.reduce_op)
                         : mf_TovN_Reduction_HW_Neon_FL(from, in.c, in.h, in.w, plane, to, out.c,
                                                        static_cast<int32_t>(out.plane), op.reduce_op),
                     {kName, overChannels ? 189 : 141}, "[Error]: mf_TovN_Reduction_Neon_FL."));
    }
    return NetStatus::ok;
}
