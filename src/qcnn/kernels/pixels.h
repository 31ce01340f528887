// Single conversions between interleaved bytes and the planes of a feature map; its sizes count. They return
// 578 when it has no data. Towards bytes, values are cut to whole numbers and to 0..255.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

#define QCNN_FROM_PIXELS(c, neon) QCNN_KERNELS(c, neon, const uint8_t* pixels, const QCNNIMG* out)
QCNN_FROM_PIXELS(from_rgb_Sgl, from_rgb_neon);
QCNN_FROM_PIXELS(from_rgb2bgr_Sgl, from_rgb2bgr_neon);
QCNN_FROM_PIXELS(from_gray_Sgl, from_gray_neon);
QCNN_FROM_PIXELS(from_gray2rgb_Sgl, from_gray2rgb_neon);
QCNN_FROM_PIXELS(from_rgba_Sgl, from_rgba_neon);
QCNN_FROM_PIXELS(from_rgba2rgb_Sgl, from_rgba2rgb_neon);
QCNN_FROM_PIXELS(from_rgba2bgr_Sgl, from_rgba2bgr_neon);
QCNN_FROM_PIXELS(from_rgb2gray_Sgl, from_rgb2gray_neon);
QCNN_FROM_PIXELS(from_bgr2gray_Sgl, from_bgr2gray_neon);
QCNN_FROM_PIXELS(from_rgba2gray_Sgl, from_rgba2gray_neon);
#undef QCNN_FROM_PIXELS

#define QCNN_TO_PIXELS(c, neon) QCNN_KERNELS(c, neon, const QCNNIMG* in, uint8_t* pixels)
QCNN_TO_PIXELS(to_rgb_Sgl, to_rgb_neon);
QCNN_TO_PIXELS(to_bgr2rgb_Sgl, to_bgr2rgb_neon);
QCNN_TO_PIXELS(to_gray_Sgl, to_gray_neon);
QCNN_TO_PIXELS(to_rgba_Sgl, to_rgba_neon);
#undef QCNN_TO_PIXELS

TOV_C_END
