/*
 * Sets up the records of the feature pipeline and reports noMemory if a buffer that was asked for
 * is missing.
 */
#include "engine/variants/features/feature_context.h"

namespace tov {

Status featureContextAlloc(FeatureContext& context, bool secondImage) {
    context = {};
    context.points1 = Buf<FeaturePoint>::alloc(kMostFeatures);
    if (secondImage) context.points2 = Buf<FeaturePoint>::alloc(kMostFeatures);
    return context.points1 && (context.points2 || !secondImage) ? Status::ok : Status::noMemory;
}

Status featureSetCreate(FeatureSet& set, Plane<const uint8_t> image, const FeaturePoint* points, int count,
                        int dim) {
    // The size is multiplied in 64 bits, so many points with long descriptors can't overflow an
    // int.
    set = {image, points, count, dim, Buf<float>::zeroed(int64_t{count} * dim)};
    return set.descriptors ? Status::ok : Status::noMemory;
}

}  // namespace tov
