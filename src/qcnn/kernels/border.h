// Borders around feature maps, and their removal.
#pragma once

#include "qcnn/kernels/kernels.h"
#include "tensor/maps.h"

TOV_C_BEGIN

/// Copies planes with the border of `pad` around them. Returns 0, 290 without data, 292 for an unknown kind
/// of border or a negative one.
QCNN_KERNELS(qcMakeBorder3D_c_Sgl, qcMakeBorder3D_neon_Sgl, const float* src, int32_t channels,
             int32_t height, int32_t width, int32_t srcPitch, const QCNNPAD* pad, int32_t dstPitch,
             float* dst);

/// Copies the window of `height` rows of `width` floats from (left, top) on; `dst` has no gaps.
QCNN_KERNELS(qcCopyCutBorder_2D_Sgl, qcCopyCutBorder_2D_Neon_Sgl, const float* src, int32_t srcPitch,
             int32_t srcHeight, int32_t left, int32_t top, int32_t height, int32_t width, float* dst);
/// Takes the border of `pad` away. Returns 532 when `out` isn't what remains.
QCNN_KERNELS(qcCopyCutBorder_3D_Sgl, qcCopyCutBorder_3D_Neon_Sgl, const QCNNIMG* in, const QCNNPAD* pad,
             const QCNNIMG* out);

TOV_C_END

namespace tov {

/// 0 or 292.
uint32_t checkPad(const QCNNPAD& pad);

/// A window of one pixel with this border around the input, or without one when the border is off.
Window windowWithin(const QCNNPAD& pad);

}  // namespace tov
