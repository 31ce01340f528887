// Finds the places where the responses of neighbouring filter sizes peak.
#pragma once

#include "base/mat3.h"
#include "engine/variants/features/feature_context.h"
#include "engine/variants/features/response_layers.h"
#include "mat/spans.h"

namespace tov {

struct MaximaRule {
    float threshold;
    const RowSpan* spans = nullptr;  ///< where points may lie in each row of the image; null: everywhere
};

/// Appends the samples of the middle layer that reach the threshold and exceed all 26 neighbours, in image
/// pixels. The layers have one size. `points` has room for kMostFeatures.
void findMaxThreeLayers(QcvParallelPool* pool, const ResponseLayer (&layers)[3], const MaximaRule& rule,
                        FeaturePoint* points, int& count);
/// The same for the second layer of two, with 17 neighbours, and for one layer, with 8.
void findMaxTwoLayers(QcvParallelPool* pool, const ResponseLayer (&layers)[2], const MaximaRule& rule,
                      FeaturePoint* points, int& count);
void findMaxOneLayer(QcvParallelPool* pool, const ResponseLayer (&layers)[1], const MaximaRule& rule,
                     FeaturePoint* points, int& count);

/// By x, y and filter size, around sample (x, y) of the middle layer.
Vec3 layerGradient3D(const ResponseLayer (&layers)[3], int x, int y);
Mat3 layerHessian3D(const ResponseLayer (&layers)[3], int x, int y);
/// How far from a maximum the responses between the samples peak.
Vec3 interpolateExtremum(const ResponseLayer (&layers)[3], int x, int y);
/// Appends a maximum at the place between the samples where it peaks. Not when that is nearer to another
/// sample, nor for filters that don't grow evenly.
void appendInterpolatedPoint(const ResponseLayer (&layers)[3], int x, int y, FeaturePoint* points,
                             int& count);

}  // namespace tov
