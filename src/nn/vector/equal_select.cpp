#include "nn/vector/equal_select.h"

#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

NetStatus mf_TovN_EqualSelect_Neon_FL_InterFace(const Tensor<float>& a, const Tensor<float>& b,
                                                const Tensor<float>& out) {
    constexpr const char* kName = "mf_TovN_EqualSelect_Neon_FL_InterFace";
    if (!a || !b || !out) {
        return fail({kName, 105}, NetStatus::invalid,
                    "pfIn0ImgData: %p, pfIn1ImgData: %p, pfOutImgData: %p\n",
                    static_cast<const void*>(a.data), static_cast<const void*>(b.data),
                    static_cast<const void*>(out.data));
    }
    NN_TRY(checkImages(a, out, {kName, 105, 115}));
    NN_TRY(checkImages(b, out, {kName, 105, 115}));
    const ptrdiff_t count = out.n * out.item;
    for (ptrdiff_t i = 0; i < count; ++i) out.data[i] = a.data[i] == b.data[i] ? a.data[i] : 0;
    return NetStatus::ok;
}

}  // namespace

NetStatus mf_TovN_EqualSelect_OpEnv_Neon_FL(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<EqualSelectOp>(net, offset);
    const TovN_Blob_Stru *const first = bottom(net, op), *const second = op.bottoms.count > 1
                                                                             ? bottom(net, op, 1)
                                                                             : first;
    if (!holds<float>(first) || !holds<float>(second)) return NetStatus::invalid;
    const auto a = tensor<float>(first), b = tensor<float>(second), out = tensor<float>(top(net, op));
    if (out.n < 1) return NetStatus::ok;
    return trace(mf_TovN_EqualSelect_Neon_FL_InterFace(a, b, out), {"mf_TovN_EqualSelect_OpEnv_Neon_FL", 156},
                 "[ERROR] mf_TovN_EqualSelect_Neon_FL_InterFace.");
}

NetStatus mf_TovN_EqualSelect_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_EqualSelect_OpEnv_Neon_run";
    if (!holds<float>(top(net, *at<EqualSelectOp>(net, offset)))) {
        return fail({kName, 203}, NetStatus::unsupported, "[ERROR] Unsupported data type in EqualSelect.");
    }
    return trace(mf_TovN_EqualSelect_OpEnv_Neon_FL(net, openv, offset), {kName, 196},
                 "[ERROR] mf_TovN_EqualSelect_OpEnv_Neon_FL.");
}
