/*
 * Multiplies the planes of a map, or a vector, by one factor, into another buffer or back into the
 * same one. The Inter kernels first check their records, then call the same timesMaps and
 * timesVector that the Outplace and Inplace kernels reach directly, so callers of those must pass
 * real records. The portable and vector forms share the arithmetic; they differ in what they log
 * and in the portable form's test of the pitch. Missing records give 386, missing input data 388.
 */
#include "qcnn/kernels/dropout.h"

#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

void times(int n, const float* in, float* out, float factor) {
    mapValues(n, in, out, [=](float x, int) { return factor * x; });
}

uint32_t timesMaps(const QCNNIMG& in, const QCNNIMG& out, float factor) {
    if (!in.pfImgData) return 388;
    // In place, factor 1 would change nothing, so the pass is saved. With separate buffers it
    // still has to copy.
    if (in.pfImgData == out.pfImgData && factor == 1.0f) return 0;
    // The output has the planes of the input, whatever its record says.
    for (int c = 0; c < in.iImgChnl; ++c) {
        // The output plane starts as far into its buffer as the input plane does into its own, so
        // the output needs room by the input's pitch.
        times(pixelsOf(in), planeOf(in, c), out.pfImgData + (planeOf(in, c) - in.pfImgData), factor);
    }
    return 0;
}

uint32_t timesVector(const QCNNVECT& in, const QCNNVECT& out, float factor) {
    if (!in.pfVectData) return 388;
    if (in.pfVectData == out.pfVectData && factor == 1.0f) return 0;
    // The input's length counts; the output's isn't read.
    times(in.iVectLenth, in.pfVectData, out.pfVectData, factor);
    return 0;
}

template <Form F>
bool given(const void* in, const void* out, bool vector) {
    if (in && out) return true;
    if (F == Form::portable) {
        QCNN_LOG("NULL == pstInpVecData ||NULL == pstOutVecData");
    } else {
        // `vector` changes only the log: for maps both pointers are printed as null.
        QCNN_LOG("pstInpVecData: %p, pstOutVecData: %p \n", vector ? in : nullptr, vector ? out : nullptr);
    }
    return false;
}

template <Form F>
uint32_t timesMapsLayer(const QCNNIMG* in, const QCNNIMG* out, float factor) {
    if (!given<F>(in, out, false)) return 386;
    // Both pitches must pass, though timesMaps goes by the input's planes alone.
    if (F == Form::portable && (in->iImgPitch % 4 || out->iImgPitch % 4)) {
        QCNN_LOG("error:ImgPitch must be an integer multiple of 4 \n ");
        return 388;
    }
    return timesMaps(*in, *out, factor);
}

template <Form F>
uint32_t timesVectorLayer(const QCNNVECT* in, const QCNNVECT* out, float factor) {
    return given<F>(in, out, true) ? timesVector(*in, *out, factor) : 386;
}

}  // namespace
}  // namespace tov

using tov::Form;

uint32_t qcDropOutImgInter_c_Sgl(const QCNNIMG* in, const QCNNIMG* out, float factor) {
    return tov::timesMapsLayer<Form::portable>(in, out, factor);
}
uint32_t qcDropOutImgInter_neon_Sgl(const QCNNIMG* in, const QCNNIMG* out, float factor) {
    return tov::timesMapsLayer<Form::vector>(in, out, factor);
}
uint32_t qcDropOutVecInter_c_Sgl(const QCNNVECT* in, const QCNNVECT* out, float factor) {
    return tov::timesVectorLayer<Form::portable>(in, out, factor);
}
uint32_t qcDropOutVecInter_neon_Sgl(const QCNNVECT* in, const QCNNVECT* out, float factor) {
    return tov::timesVectorLayer<Form::vector>(in, out, factor);
}

uint32_t qcDropOutImgOutplace_c_Sgl(const QCNNIMG* in, const QCNNIMG* out, float factor) {
    return tov::timesMaps(*in, *out, factor);
}
QCNN_ALSO(qcDropOutImgOutplace_neon_Sgl, qcDropOutImgOutplace_c_Sgl);
uint32_t qcDropOutImgInplace_c_Sgl(const QCNNIMG* map, float factor) {
    return tov::timesMaps(*map, *map, factor);
}
QCNN_ALSO(qcDropOutImgInplace_neon_Sgl, qcDropOutImgInplace_c_Sgl);
uint32_t qcDropOutVecOutplace_c_Sgl(const QCNNVECT* in, const QCNNVECT* out, float factor) {
    return tov::timesVector(*in, *out, factor);
}
QCNN_ALSO(qcDropOutVecOutplace_neon_Sgl, qcDropOutVecOutplace_c_Sgl);
uint32_t qcDropOutVecInplace_c_Sgl(const QCNNVECT* vector, float factor) {
    return tov::timesVector(*vector, *vector, factor);
}
QCNN_ALSO(qcDropOutVecInplace_neon_Sgl, qcDropOutVecInplace_c_Sgl);
