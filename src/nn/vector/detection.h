// The ends of single-shot detectors: the boxes that a feature map proposes, and what remains of them.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// Writes `count` values of boxes, and as many of their variances from `plane` on. An image size or step of 0
/// follows from the other sizes. There are no maximum sizes, or as many as minimum ones.
TOV_API tov::nn::NetStatus mf_TovN_PriorBox_C_FL(
    int32_t layerHeight, int32_t layerWidth, int32_t imageHeight, int32_t imageWidth, float* out,
    int32_t count, int32_t plane, int32_t ownHeight, int32_t ownWidth, int32_t clip, int32_t varianceCount,
    const float* variances, int32_t minCount, const float* minSizes, int32_t maxCount, const float* maxSizes,
    int32_t ratioCount, const float* ratios, int32_t boxesPerCell, float stepY, float stepX, float offset);

/// Detections of one image as rows of 7 floats: image, label, score, left, top, right, bottom; best first,
/// the rest 0. Scores and offsets lie a plane apart each. Scratch memory of nets of any version isn't needed.
TOV_API tov::nn::NetStatus mf_TovN_DetectionOutput_C_FL(
    const float* scores, int32_t scorePlane, const float* offsets, int32_t offsetPlane, const float* priors,
    int32_t priorHeight, int32_t priorPlane, float* out, int32_t outHeight, int32_t outWidth, int32_t classes,
    int32_t mostPerClass, int32_t most, int32_t background, int32_t image, uint32_t version, void* scratch,
    float* areas, float scoreThreshold, float overlapThreshold);

/// Of boxes (left, top, right, bottom), best first, those that no better one covers by more than the
/// threshold: their indices go to `kept`. Returns how many.
TOV_API int32_t mfNmsSortedBBoxes(const float* boxes, int32_t count, float threshold, int32_t* kept);

/// Sorts entries `first` to `last` by descending score. Equal ones have an order too, which follows from the
/// way this sorts.
TOV_API void mf_TovN_DetectionSortByScore(float* boxes, int32_t* labels, float* scores, int32_t first,
                                          int32_t last);

TOV_C_END
