// The loops of batch normalisation, y = a + b x, without checks. A channel has its a and b, or (`Vec`) each
// element of a vector.
#pragma once

#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/maps.h"

TOV_C_BEGIN

QCNN_LOOPS(qcBatchNormOutplace_c_Sgl, qcBatchNormOutplace_neon_Sgl, const QCNNIMG* in, const QCNNVECT* a,
           const QCNNVECT* b, const QCNNIMG* out);
QCNN_LOOPS(qcBatchNormOutplaceVec_c_Sgl, qcBatchNormOutplaceVec_neon_Sgl, const QCNNIMG* in,
           const QCNNVECT* a, const QCNNVECT* b, const QCNNIMG* out);
QCNN_LOOPS(qcBatchNormInplace_c_Sgl, qcBatchNormInplace_neon_Sgl, const QCNNVECT* a, const QCNNVECT* b,
           const QCNNIMG* map);
QCNN_LOOPS(qcBatchNormInplaceVec_c_Sgl, qcBatchNormInplaceVec_neon_Sgl, const QCNNVECT* a, const QCNNVECT* b,
           const QCNNIMG* map);

TOV_C_END
