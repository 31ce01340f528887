// Rectifiers for plain arrays. `kind` is enReluType; only kinds 1 and 2 have a slope.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

TOV_API void qcReluCInplace_Sgl(int32_t rows, int32_t columns, float* data, int32_t kind, float slope);
TOV_API void qcReluCOutplace_Sgl(int32_t rows, int32_t columns, const float* in, float* out, int32_t kind,
                                 float slope);
TOV_API void qcReluNeonInplace_Sgl(int32_t count, float* data, int32_t kind, float slope);
TOV_API void qcReluNeonOutplace_Sgl(int32_t count, const float* in, float* out, int32_t kind, float slope);

TOV_C_END
