// A dropout layer drops nothing any more: it multiplies by one factor. These return 388 without input data.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

QCNN_KERNELS(qcDropOutImgOutplace_c_Sgl, qcDropOutImgOutplace_neon_Sgl, const QCNNIMG* in, const QCNNIMG* out,
             float factor);
QCNN_KERNELS(qcDropOutImgInplace_c_Sgl, qcDropOutImgInplace_neon_Sgl, const QCNNIMG* map, float factor);
QCNN_KERNELS(qcDropOutVecOutplace_c_Sgl, qcDropOutVecOutplace_neon_Sgl, const QCNNVECT* in,
             const QCNNVECT* out, float factor);
QCNN_KERNELS(qcDropOutVecInplace_c_Sgl, qcDropOutVecInplace_neon_Sgl, const QCNNVECT* vector, float factor);

TOV_C_END
