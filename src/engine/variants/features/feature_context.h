// The records that the steps of the feature pipeline hand on.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "engine/selfcalib/corners.h"

namespace tov {

/// Points of one image, and matches of a pair, have this much room.
constexpr int kMostFeatures = 10000;

/// The points of both images.
struct FeatureContext {
    int count1 = 0;
    int count2 = 0;
    Buf<FeaturePoint> points1;
    Buf<FeaturePoint> points2;  ///< empty when only the first image's points are looked for
};

/// Empty lists with room for kMostFeatures.
Status featureContextAlloc(FeatureContext& context, bool secondImage = true);

/// One image's points and what the image looks like around each: a row of `dim` numbers for every point.
struct FeatureSet {
    Plane<const uint8_t> image;
    const FeaturePoint* points = nullptr;
    int count = 0;
    int dim = 0;
    Buf<float> descriptors;

    float* descriptor(int i) const { return descriptors.data() + int64_t{i} * dim; }
};

/// With descriptors that are all 0. The image and the points stay the caller's.
Status featureSetCreate(FeatureSet& set, Plane<const uint8_t> image, const FeaturePoint* points, int count,
                        int dim);

/// A match before the best are chosen.
struct MatchCandidate {
    float x1, y1;
    float x2, y2;
    float ratio;     ///< of the squared distances to the best and to the second best descriptor
    float distance;  ///< squared, to the best
};

}  // namespace tov
