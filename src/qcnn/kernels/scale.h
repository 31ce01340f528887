// The loops of scale layers, alone and behind a batch normalisation, without checks.
#pragma once

#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/maps.h"

// In each pair the second argument names the neon variant with the same parameters as the first.
TOV_C_BEGIN

QCNN_LOOPS(qcScaleOutplace_c_Sgl, qcScaleOutplace_neon_Sgl, const QCNNIMG* in, int32_t biasTerm,
           const QCNNVECT* bias, const QCNNVECT* scale, const QCNNIMG* out);
// `map` is both source and destination, so the unscaled values are gone afterwards.
QCNN_LOOPS(qcScaleInplace_c_Sgl, qcScaleInplace_neon_Sgl, int32_t biasTerm, const QCNNVECT* bias,
           const QCNNVECT* scale, const QCNNIMG* map);

// `offset` and `mult` come on top of the scale layer's own `bias` and `scale`, so one pass over
// the map covers both layers.
QCNN_LOOPS(qcBatchNormScaleOutplace_c_Sgl, qcBatchNormScaleOutplace_neon_Sgl, const QCNNIMG* in,
           int32_t biasTerm, const QCNNVECT* bias, const QCNNVECT* scale, const QCNNVECT* offset,
           const QCNNVECT* mult, const QCNNIMG* out);
QCNN_LOOPS(qcBatchNormScaleInplace_c_Sgl, qcBatchNormScaleInplace_neon_Sgl, int32_t biasTerm,
           const QCNNVECT* bias, const QCNNVECT* scale, const QCNNVECT* offset, const QCNNVECT* mult,
           const QCNNIMG* map);

TOV_C_END
