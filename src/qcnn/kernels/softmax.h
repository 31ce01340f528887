// Softmax without the choice between in place and not; the output has the shape of the input.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

QCNN_KERNELS(qcSoftMaxOutplaceImg_c_Sgl, qcSoftMaxOutplaceImg_neon_Sgl, const QCNNIMG* in, const QCNNIMG* out,
             uint32_t dim, uint32_t axis);
QCNN_KERNELS(qcSoftMaxInplaceImg_c_Sgl, qcSoftMaxInplaceImg_neon_Sgl, const QCNNIMG* map, uint32_t dim,
             uint32_t axis);

TOV_C_END
