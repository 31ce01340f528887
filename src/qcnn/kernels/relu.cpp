/*
 * Applies a rectifier to feature maps, vectors or plain arrays, with all arithmetic in rectify.
 * The map and vector entries check their arguments first and return 66 for a missing record, 67
 * for missing data and 68 for sizes that don't match. Their portable and vector forms compute the
 * same values and differ only in what they log. The plain array entries check nothing and all end
 * in qcReluNeonOutplace_Sgl.
 */
#include "qcnn/kernels/relu.h"

#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

/// `slope(i)` is the factor of element i below 0.
template <class Slope>
void rectify(int n, const float* in, float* out, int kind, Slope slope) {
    // slope is called for kinds 1 and 2 alone, and only for elements below 0. With a slope of
    // 0.25, -4 becomes -1, while kind 0 gives 0.
    if (kind == 0) {
        mapValues(n, in, out, [](float x, int) { return x < 0 ? 0 : x; });
    } else if (kind == 1 || kind == 2) {
        mapValues(n, in, out, [=](float x, int i) { return x < 0 ? slope(i) * x : x; });
    } else {
        // Every other kind, negative ones included, lands here: -3 becomes 0, 4 stays and 9
        // becomes 6.
        mapValues(n, in, out, [](float x, int) { return x < 0 ? 0 : x > 6 ? 6 : x; });
    }
}

template <Form F>
uint32_t rectifyMaps(const QCNNIMG* in, const QCNNVECT* slope, int kind, const QCNNIMG* out) {
    constexpr bool kLogs = F == Form::vector;
    if (!in || !slope || !out) return 66;
    // Slope data is demanded for every kind, even those that never read it, so callers of kind 0
    // must still pass a slope vector of valid length.
    if (!in->pfImgData || !out->pfImgData || !slope->pfVectData) {
        if (kLogs) {
            QCNN_LOG("pfInpImgData: %p, pfOutImgData: %p, pfSlopeBuf: %p \n", in->pfImgData, out->pfImgData,
                     slope->pfVectData);
        }
        return 67;
    }
    const int slopes = slope->iVectLenth;
    // Either one slope serves all channels or each channel has its own: 16 channels take 1 or 16
    // slopes.
    if (slopes != 1 && slopes != in->iImgChnl) {
        if (kLogs) QCNN_LOG("iSlopeNum: %d, iInpImgChnl: %d, iSlopeNum: %d \n", slopes, in->iImgChnl, slopes);
        return 68;
    }
    if (!sameShape(*in, *out)) {
        if (kLogs) {
            QCNN_LOG(
                "iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d,  iInpImgChnl: %d, "
                "iOutImgChnl: %d\n",
                in->iImgWth, out->iImgWth, in->iImgHgt, out->iImgHgt, in->iImgChnl, out->iImgChnl);
        }
        return 68;
    }
    // Going plane by plane leaves the padding between planes untouched, and lets one factor hold
    // for the whole call.
    for (int c = 0; c < in->iImgChnl; ++c) {
        const float factor = slope->pfVectData[slopes == 1 ? 0 : c];
        rectify(pixelsOf(*in), planeOf(*in, c), planeOf(*out, c), kind, [=](int) { return factor; });
    }
    return 0;
}

// Works like rectifyMaps, but slopes belong to single elements instead of channels, and the vector
// form also logs missing records.
template <Form F>
uint32_t rectifyVector(const QCNNVECT* in, const QCNNVECT* slope, int kind, const QCNNVECT* out) {
    constexpr bool kLogs = F == Form::vector;
    if (!in || !slope || !out) {
        if (kLogs) QCNN_LOG("pstInpVecData: %p, pstSlopeData: %p, pstOutVecData: %p\n", in, slope, out);
        return 66;
    }
    const float* const slopes = slope->pfVectData;
    if (!in->pfVectData || !out->pfVectData || !slopes) {
        if (kLogs) {
            QCNN_LOG("pfInpVecData: %p, pfOutVecData: %p, pfSlopeBuf: %p\n", in->pfVectData, out->pfVectData,
                     slopes);
        }
        return 67;
    }
    const int n = in->iVectLenth;
    if (slope->iVectLenth != 1 && slope->iVectLenth != n) {
        if (kLogs) QCNN_LOG("iSlopeNum: %d, iInpLen: %d \n", slope->iVectLenth, n);
        return 68;
    }
    if (out->iVectLenth != n) {
        if (kLogs) QCNN_LOG("iInpLen: %d, iOutLen: %d \n", n, out->iVectLenth);
        return 68;
    }
    // A step of 0 makes every element read slopes[0], so a single slope needs no second loop.
    const int step = slope->iVectLenth == 1 ? 0 : 1;
    rectify(n, in->pfVectData, out->pfVectData, kind, [=](int i) { return slopes[i * step]; });
    return 0;
}

}  // namespace
}  // namespace tov

uint32_t qcReluImgC_Sgl(const QCNNIMG* in, const QCNNVECT* slope, int32_t kind, const QCNNIMG* out) {
    return tov::rectifyMaps<tov::Form::portable>(in, slope, kind, out);
}
uint32_t qcReluImgNeon_Sgl(const QCNNIMG* in, const QCNNVECT* slope, int32_t kind, const QCNNIMG* out) {
    return tov::rectifyMaps<tov::Form::vector>(in, slope, kind, out);
}
uint32_t qcReluVecC_Sgl(const QCNNVECT* in, const QCNNVECT* slope, int32_t kind, const QCNNVECT* out) {
    return tov::rectifyVector<tov::Form::portable>(in, slope, kind, out);
}
uint32_t qcReluVecNeon_Sgl(const QCNNVECT* in, const QCNNVECT* slope, int32_t kind, const QCNNVECT* out) {
    return tov::rectifyVector<tov::Form::vector>(in, slope, kind, out);
}

// The caller vouches for the pointers and for count elements in both arrays.
void qcReluNeonOutplace_Sgl(int32_t count, const float* in, float* out, int32_t kind, float slope) {
    tov::rectify(count, in, out, kind, [=](int) { return slope; });
}
// Input and output are the same array here, so rectify must keep working element by element, with
// no result depending on another element.
void qcReluNeonInplace_Sgl(int32_t count, float* data, int32_t kind, float slope) {
    qcReluNeonOutplace_Sgl(count, data, data, kind, slope);
}
// The rows must lie without gaps, and rows * columns must fit in 32 bits.
void qcReluCInplace_Sgl(int32_t rows, int32_t columns, float* data, int32_t kind, float slope) {
    qcReluNeonOutplace_Sgl(rows * columns, data, data, kind, slope);
}
void qcReluCOutplace_Sgl(int32_t rows, int32_t columns, const float* in, float* out, int32_t kind,
                         float slope) {
    qcReluNeonOutplace_Sgl(rows * columns, in, out, kind, slope);
}
