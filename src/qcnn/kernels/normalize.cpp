// Divides a map by the length of its pixels, of its planes, or of the whole.
#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

// Computed in double and rounded once at the end: squares = 25 and factor = 2 give 0.4. A sum of 0
// would give infinity, which a positive fEps in the sum prevents.
float reciprocalRoot(float squares, float factor = 1.0f) {
    return static_cast<float>(1.0 / std::sqrt(static_cast<double>(squares)) * static_cast<double>(factor));
}

// Goes on from the given sum, so that calls can be chained over several planes or started with
// fEps.
float addSquares(const float* x, int n, float sum) {
    for (int i = 0; i < n; ++i) sum += x[i] * x[i];
    return sum;
}

/// x times 1 / length times the channel's factor, or the one that all share.
uint32_t byPixel(const QCNNIMG& in, const QCNNNORMALIZEPARAM& p, const QCNNIMG& out) {
    const int n = pixelsOf(in);
    // One value for each pixel, shared by all channels. It first gathers squares and is then
    // turned into factors in place.
    const auto lengths = Buf<float>::alloc(n);
    if (!lengths) return 819;
    std::fill_n(lengths.data(), n, p.fEps);
    for (int c = 0; c < in.iImgChnl; ++c) {
        const float* const x = planeOf(in, c);
        for (int i = 0; i < n; ++i) lengths[i] += x[i] * x[i];
    }
    const float* const factors = p.stScaleData.pfVectData;
    const bool shared = p.iIsChannelShared != 0;
    // A shared factor is folded in here once, and the loop below then multiplies by 1. With fEps =
    // 0 and a shared factor of 2, the pixel (3, 4) has the sum 25 and the multiplier 0.4, and
    // becomes (1.2, 1.6).
    for (float& l : lengths) l = reciprocalRoot(l, shared ? factors[0] : 1.0f);
    for (int c = 0; c < in.iImgChnl; ++c) {
        const float factor = shared ? 1.0f : factors[c];
        // The lengths are complete by now, so output may overwrite the input.
        mapValues(n, planeOf(in, c), planeOf(out, c),
                  [=, l = lengths.data()](float x, int i) { return x * l[i] * factor; });
    }
    return 0;
}

// With wholeMap one sum runs through all planes and fEps enters it once; otherwise each plane has
// its own sum, started with fEps.
void byPlane(const QCNNIMG& in, const QCNNNORMALIZEPARAM& p, const QCNNIMG& out, bool wholeMap) {
    const int n = pixelsOf(in);
    float all = p.fEps;
    // This sum has to be finished before the first plane is written, or working in place would mix
    // old and new values. Without wholeMap the loop doesn't run.
    for (int c = 0; c < in.iImgChnl && wholeMap; ++c) all = addSquares(planeOf(in, c), n, all);
    for (int c = 0; c < in.iImgChnl; ++c) {
        const float squares = wholeMap ? all : addSquares(planeOf(in, c), n, p.fEps);
        const float factor = p.stScaleData.pfVectData[p.iIsChannelShared ? 0 : c] * reciprocalRoot(squares);
        mapValues(n, planeOf(in, c), planeOf(out, c), [=](float x, int) { return x * factor; });
    }
}

// The order matters: the records are tested before their fields are read, and the data pointers
// before the sizes. The results are 818 for a missing record, 819 for missing data and 820 for
// sizes that don't match.
template <Form F>
uint32_t check(const QCNNIMG* in, const QCNNNORMALIZEPARAM* p, const QCNNIMG* out) {
    constexpr bool kLogs = F == Form::vector;
    if (!in || !p || !out) {
        if (kLogs) QCNN_LOG("pstInpImg: %p, pstNormalizeParam: %p, pstOutImg: %p\n", in, p, out);
        return 818;
    }
    const QCNNVECT& factors = p->stScaleData;
    if (!in->pfImgData || !factors.pfVectData || !out->pfImgData) {
        if (kLogs) {
            QCNN_LOG(
                "pstInpImg->pfImgData: %p, pstNormalizeParam->stScaleData.pfVectData: %p, "
                "pstOutImg->pfImgData: %p\n",
                in->pfImgData, factors.pfVectData, out->pfImgData);
        }
        return 819;
    }
    // Pitches may differ, since each map is walked with its own.
    if (!sameShape(*in, *out)) {
        if (kLogs) {
            QCNN_LOG(
                "pstInpImg->iImgChnl: %d, pstOutImg->iImgChnl: %d, pstInpImg->iImgHgt: %d, "
                "pstOutImg->iImgHgt: %d, pstInpImg->iImgWth: %d, pstOutImg->iImgWth: %d \n",
                in->iImgChnl, out->iImgChnl, in->iImgHgt, out->iImgHgt, in->iImgWth, out->iImgWth);
        }
        return 820;
    }
    // A shared factor has to be a vector of exactly one value.
    if (p->iIsChannelShared && factors.iVectLenth != 1) {
        if (kLogs) {
            QCNN_LOG(
                "pstNormalizeParam->iIsChannelShared: %d, pstNormalizeParam->stScaleData.iVectLenth: %d\n",
                p->iIsChannelShared, factors.iVectLenth);
        }
        return 820;
    }
    // byPixel and byPlane read factors[c] for each channel, so the vector must be as long as there
    // are channels.
    if (!p->iIsChannelShared && factors.iVectLenth != in->iImgChnl) {
        if (kLogs) {
            QCNN_LOG(
                "pstNormalizeParam->iIsChannelShared: %d, pstNormalizeParam->stScaleData.iVectLenth: %d, "
                "pstInpImg->iImgChnl: %d\n",
                0, factors.iVectLenth, in->iImgChnl);
        }
        return 820;
    }
    return 0;
}

// Nothing is touched before the check has passed. A failed buffer in byPixel comes back as 819,
// the same word as for missing data.
template <Form F>
uint32_t normalize(const QCNNIMG* in, const QCNNNORMALIZEPARAM* p, const QCNNIMG* out) {
    if (const uint32_t word = check<F>(in, p, out)) return word;
    // Callers may count on the gaps behind the input's planes being 0 from now on.
    const int n = pixelsOf(*in);
    // This writes to the input although its record is const. With 9 pixels and a pitch of 12, the
    // last 3 floats of each plane are cleared, the last plane's included, so the data must span
    // channels times pitch and the pitch must not be below the pixel count.
    for (int c = 0; c < in->iImgChnl; ++c) std::fill(planeOf(*in, c) + n, planeOf(*in, c + 1), 0.0f);
    // Both flags set divide by the length of the whole map, the first alone by that of each plane,
    // the second alone by that of each pixel across the channels. With neither, the result is 820.
    const bool acrossPixels = p->iNormParam0 != 0, acrossChannels = p->iNormParam1 != 0;
    if (acrossPixels) {
        byPlane(*in, *p, *out, acrossChannels);
        return 0;
    }
    if (acrossChannels) {
        const uint32_t word = byPixel(*in, *p, *out);
        if (word && F == Form::vector) QCNN_LOG("pfSquareSumBuf: %p\n", nullptr);
        return word;
    }
    if (F == Form::vector) QCNN_LOG("normalize op not supported\n");
    return 820;
}

}  // namespace
}  // namespace tov

uint32_t qcNormalize_c(const QCNNIMG* in, const QCNNNORMALIZEPARAM* param, const QCNNIMG* out) {
    return tov::normalize<tov::Form::portable>(in, param, out);
}
uint32_t qcNormalize_neon(const QCNNIMG* in, const QCNNNORMALIZEPARAM* param, const QCNNIMG* out) {
    return tov::normalize<tov::Form::vector>(in, param, out);
}
