// Single conversions between interleaved bytes and the planes of a feature map; its sizes count. They return
// 578 when it has no data. Towards bytes, values are cut to whole numbers and to 0..255.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

#define QCNN_FROM_PIXELS(name) \
    QCNN_KERNELS(from_##name##_Sgl, from_##name##_neon, const uint8_t* pixels, const QCNNIMG* out)
QCNN_FROM_PIXELS(rgb);
QCNN_FROM_PIXELS(rgb2bgr);
QCNN_FROM_PIXELS(gray);
QCNN_FROM_PIXELS(gray2rgb);
QCNN_FROM_PIXELS(rgba);
QCNN_FROM_PIXELS(rgba2rgb);
QCNN_FROM_PIXELS(rgba2bgr);
QCNN_FROM_PIXELS(rgb2gray);
QCNN_FROM_PIXELS(bgr2gray);
QCNN_FROM_PIXELS(rgba2gray);
#undef QCNN_FROM_PIXELS

#define QCNN_TO_PIXELS(name) \
    QCNN_KERNELS(to_##name##_Sgl, to_##name##_neon, const QCNNIMG* in, uint8_t* pixels)
QCNN_TO_PIXELS(rgb);
QCNN_TO_PIXELS(bgr2rgb);
QCNN_TO_PIXELS(gray);
QCNN_TO_PIXELS(rgba);
#undef QCNN_TO_PIXELS

TOV_C_END
