// 1 / (1 + e^-x)
#include <cmath>

#include "qcnn/kernels/exp4.h"
#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

// The first lambda handles a vector of values from i on, the second a single value. The single one
// computes in double and the vector one in float, so the last digits may differ between them.
void sigmoid(int n, const float* in, float* out) {
    inGroups(
        n,
        [=](int i, auto v) {
            // `v` serves for its type alone; its value isn't used.
            const auto x = load<decltype(v)>(in + i);
            // For x = 0 this is 1 / (1 + 1) = 0.5.
            store(out + i, 1.0f / (exp4(-x) + 1.0f));
        },
        [=](int i) { out[i] = static_cast<float>(1.0 / (std::exp(static_cast<double>(-in[i])) + 1.0)); });
}

template <Form F>
uint32_t sigmoidMaps(const QCNNIMG* in, const QCNNIMG* out) {
    // The form decides just whether a refusal is logged; checks, return words and arithmetic are
    // the same for both.
    constexpr bool kLogs = F == Form::vector;
    if (!in || !out) {
        if (kLogs) QCNN_LOG("pstInpImgData: %p, pstOutImgData: %p\n", in, out);
        return 50;
    }
    if (!in->pfImgData || !out->pfImgData) {
        if (kLogs) QCNN_LOG("pfInImgData: %p, pfOutImgData: %p\n", in->pfImgData, out->pfImgData);
        return 51;
    }
    // The pitches must agree as well as the shapes, although the loop below takes planes one at a
    // time.
    if (!sameShape(*in, *out) || in->iImgPitch != out->iImgPitch) {
        if (kLogs) {
            QCNN_LOG(
                "iInW: %d, iOutW: %d, iInH: %d, iOutH: %d, iInCh: %d, iOutCh: %d, iInPitch: %d, iOutPitch: "
                "%d\n",
                in->iImgWth, out->iImgWth, in->iImgHgt, out->iImgHgt, in->iImgChnl, out->iImgChnl,
                in->iImgPitch, out->iImgPitch);
        }
        return 52;
    }
    // Goes plane by plane over the pixels, so padding between planes is neither read nor written.
    for (int c = 0; c < in->iImgChnl; ++c) sigmoid(pixelsOf(*in), planeOf(*in, c), planeOf(*out, c));
    return 0;
}

// The counterpart for vectors, with the same words: 50 for a null argument, 51 for a null buffer,
// 52 for differing lengths.
template <Form F>
uint32_t sigmoidVector(const QCNNVECT* in, const QCNNVECT* out) {
    constexpr bool kLogs = F == Form::vector;
    if (!in || !out) {
        if (kLogs) QCNN_LOG("pstInpVecData: %p, pstOutVecData: %p\n", in, out);
        return 50;
    }
    if (!in->pfVectData || !out->pfVectData) {
        if (kLogs) QCNN_LOG("pfInpVecData: %p, pfOutVecData: %p\n", in->pfVectData, out->pfVectData);
        return 51;
    }
    if (in->iVectLenth != out->iVectLenth) {
        if (kLogs) QCNN_LOG("iInpLen: %d, iOutLen: %d\n", in->iVectLenth, out->iVectLenth);
        return 52;
    }
    // A vector is one gapless run, so a single call does.
    sigmoid(in->iVectLenth, in->pfVectData, out->pfVectData);
    return 0;
}

}  // namespace
}  // namespace tov

uint32_t qcSigmoidImg_c_Sgl(const QCNNIMG* in, const QCNNIMG* out) {
    return tov::sigmoidMaps<tov::Form::portable>(in, out);
}
uint32_t qcSigmoidImg_neon_Sgl(const QCNNIMG* in, const QCNNIMG* out) {
    return tov::sigmoidMaps<tov::Form::vector>(in, out);
}
uint32_t qcSigmoidVec_c_Sgl(const QCNNVECT* in, const QCNNVECT* out) {
    return tov::sigmoidVector<tov::Form::portable>(in, out);
}
uint32_t qcSigmoidVec_neon_Sgl(const QCNNVECT* in, const QCNNVECT* out) {
    return tov::sigmoidVector<tov::Form::vector>(in, out);
}
