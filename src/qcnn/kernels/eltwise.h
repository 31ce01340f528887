// The operations of element-wise layers, one by one: `n` maps at `in` become one. Refusals: 258 for missing
// data, 260 for sizes and counts that don't fit.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

/// Smaller maps grow to the output's size: their edges are repeated.
QCNN_KERNELS(qcEltProd_c_Sgl, qcEltProd_neon_Sgl, int32_t n, const QCNNIMG* in, const QCNNIMG* out);
QCNN_KERNELS(qcEltMax_c_Sgl, qcEltMax_neon_Sgl, int32_t n, const QCNNIMG* in, const QCNNIMG* out);
/// A coefficient for each map, or none at all.
QCNN_KERNELS(qcEltSum_c_Sgl, qcEltSum_neon_Sgl, int32_t n, const QCNNIMG* in, const QCNNVECT* coefficients,
             const QCNNIMG* out);
/// A coefficient for each channel: times it, plus it. The last map counts.
QCNN_KERNELS(qcEltMul_c_Sgl, qcEltMul_neon_Sgl, int32_t n, const QCNNIMG* in, const QCNNVECT* coefficients,
             const QCNNIMG* out);
QCNN_KERNELS(qcEltSum_tf_c_Sgl, qcEltSum_tf_neon_Sgl, int32_t n, const QCNNIMG* in,
             const QCNNVECT* coefficients, const QCNNIMG* out);

TOV_C_END
