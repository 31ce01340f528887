// Bilinear resizing of planes of floats, which no layer uses: the library only exports it.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

/// Planes without gaps. Returns 0, or 611 without memory.
QCNN_KERNELS(qcResize3D_c_Sgl, qcResize3D_neon_Sgl, const float* src, int32_t channels, int32_t srcHeight,
             int32_t srcWidth, float* dst, int32_t dstHeight, int32_t dstWidth);

TOV_C_END
