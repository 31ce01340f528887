// Parts of the detection layers that the library also exports on their own.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

/// Sort lo..hi by falling score. A box has 4 floats.
TOV_API void qcSortByScore(float* boxes, int32_t* labels, float* scores, int32_t lo, int32_t hi);
TOV_API void qcSortAnchorsByScore(float* boxes, float* scores, int32_t lo, int32_t hi);

/// Boxes of all ratios and scales around the middle of a square of `baseSize`. Returns 0.
QCNN_KERNEL(qcGenerateAnchors, int32_t baseSize, int32_t ratioCount, const float* ratios, int32_t scaleCount,
            const float* scales, float* anchors);

TOV_C_END
