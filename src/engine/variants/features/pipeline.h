// Matches of a pair of images in the other way: points are found in both and compared by what surrounds them,
// which also works where they have moved far. Or the first image's points are followed into the second one.
//
//     FeaturePair pair{image1, image2, ...};
//     FeatureMatches found;
//     TOV_TRY(featurePipelineDefaults(pool, pair, false, found));
#pragma once

#include "engine/variants/features/hessian.h"
#include "engine/variants/features/matching.h"
#include "engine/variants/features/ordinal.h"

namespace tov {

/// Two images of one size.
struct FeaturePair {
    Plane<const uint8_t> image1, image2;
    /// Where blobs may lie in each row; null: everywhere.
    const RowSpan* spans1 = nullptr;
    const RowSpan* spans2 = nullptr;
    /// How many pixels show something; usually all.
    int level1 = 0, level2 = 0;
};

enum class DetectorKind { hessian = 1, corners = 2 };
enum class MatcherKind { descriptors = 1, tracking = 2 };

struct FeatureRule {
    HessianParams hessian1, hessian2;
    CornerParams corners;
    DescribeParams describe;
    SuppressParams pointSuppress;
    GridParams grid;
    DetectorKind detectorKind = DetectorKind::hessian;
    MatcherKind matcherKind = MatcherKind::descriptors;
    bool keepUnmatched = false;  ///< see gridMatchFeaturesWithRest
};

struct FeatureMatches {
    Buf<PointMatch> matches;
    int matchCount = 0;
    int matchTotal = 0;  ///< with the unmatched points behind the matches
};

/// outOfRange when there is no corner, or nothing to follow. Without blobs there are simply no matches.
Status featurePipelineRun(QcvParallelPool* pool, const FeatureRule& rule, const FeaturePair& pair,
                          FeatureMatches& found);
/// Blobs and descriptors, with those of the first image at least 80 pixels from its edges.
Status featurePipelineDefaults(QcvParallelPool* pool, const FeaturePair& pair, bool keepUnmatched,
                               FeatureMatches& found);

/// The two ways from points to matches. The first appends.
Status describeAndMatchPair(QcvParallelPool* pool, const FeatureContext& context, const FeatureRule& rule,
                            const FeaturePair& pair, FeatureMatches& found);
Status pyrLKTrackVector(QcvParallelPool* pool, const FeatureContext& context, const FeaturePair& pair,
                        FeatureMatches& found);

}  // namespace tov
