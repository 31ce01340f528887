/*
 * Turns a pair of images into point matches. featurePipelineRun makes room for the result and the
 * context, has detect fill the context with points, and hands it to one of two ways:
 * describeAndMatchPair compares descriptors from both images, while pyrLKTrackVector follows the
 * first image's points into the second. Both ways need the points in the context and the room for
 * matches in the result beforehand, since neither makes it. A step that fails ends the run with
 * its status.
 */
#include "engine/variants/features/pipeline.h"

#include <algorithm>

#include "engine/selfcalib/follow_twice.h"
#include "mat/smooth.h"

namespace tov {
namespace {

// Tracking starts from the first image's points alone, so the second image is searched for
// descriptors only, and count2 is left alone otherwise.
Status detect(QcvParallelPool* pool, const FeatureRule& rule, const FeaturePair& pair, FeatureContext& c) {
    const bool both = rule.matcherKind == MatcherKind::descriptors;
    if (rule.detectorKind == DetectorKind::corners) {
        TOV_TRY(detectGridCorners(pool, pair.image1, rule.corners, c.points1.data(), c.count1));
        if (both) TOV_TRY(detectGridCorners(pool, pair.image2, rule.corners, c.points2.data(), c.count2));
        return Status::ok;
    }
    TOV_TRY(detectHessianPoints(pool, pair.image1, rule.hessian1, pair.spans1, pair.level1, c.points1.data(),
                                c.count1));
    if (!both) return Status::ok;
    // The second image's blobs aren't thinned, so a point that stays here can still be compared
    // with close neighbours over there. Corners aren't thinned here at all; featurePipelineRun
    // thins their matches instead.
    TOV_TRY(suppressFeaturePoints(rule.pointSuppress, c.points1.data(), c.count1));
    return detectHessianPoints(pool, pair.image2, rule.hessian2, pair.spans2, pair.level2, c.points2.data(),
                               c.count2);
}

/// One image's points with their descriptors, from a smoothed copy of it.
struct Described {
    // The set is made from this copy and not from the caller's image, so the two are kept
    // together. Declared first, the copy is destroyed after the set.
    Buf<uint8_t> smoothed;
    FeatureSet set;

    Status describe(QcvParallelPool* pool, Plane<const uint8_t> image, const FeaturePoint* points, int count,
                    const DescribeParams& params) {
        smoothed = Buf<uint8_t>::alloc(int64_t{image.width} * image.height);
        if (!smoothed) return Status::noMemory;
        const Plane<uint8_t> smooth = smoothed.plane(image.width, image.height);
        TOV_TRY(blur7Tap(pool, image, smooth));
        TOV_TRY(featureSetCreate(set, smooth, points, count, params.descriptorLength));
        return describeFeatureSet(pool, set, params);
    }
};

}  // namespace

Status describeAndMatchPair(QcvParallelPool* pool, const FeatureContext& c, const FeatureRule& rule,
                            const FeaturePair& pair, FeatureMatches& found) {
    Described first, second;
    TOV_TRY(first.describe(pool, pair.image1, c.points1.data(), c.count1, rule.describe));
    TOV_TRY(second.describe(pool, pair.image2, c.points2.data(), c.count2, rule.describe));
    const GridMatchRule match{rule.describe.matchRadius, pair.level1, rule.grid};
    PointMatch* const matches = found.matches.data();
    // This call sets both counts. Without the rest, the total is simply the number of matches.
    if (rule.keepUnmatched)
        return gridMatchFeaturesWithRest(pool, first.set, second.set, match, matches, found.matchCount,
                                         found.matchTotal);
    TOV_TRY(gridMatchFeatures(pool, first.set, second.set, match, matches, found.matchCount));
    found.matchTotal = found.matchCount;
    return Status::ok;
}

Status pyrLKTrackVector(QcvParallelPool* pool, const FeatureContext& c, const FeaturePair& pair,
                        FeatureMatches& found) {
    // Points of both kinds of detectors lie closer together than those of the self-calibration: more of them
    // have to move alike before that says something.
    constexpr AgreementRule rule{.fewestVotes = 5, .leastShare = 0.04f, .leastTolerance = 5};
    if (c.count1 == 0) return Status::outOfRange;
    Tracks tracks;
    TOV_TRY(tracks.alloc(c.count1));
    for (int i = 0; i < c.count1; ++i) tracks.start[i] = {c.points1[i].x, c.points1[i].y};
    TOV_TRY(followTwice(pool, pair.image1, pair.image2, rule, tracks));
    // Starts from 0 whatever the result held, while describeAndMatchPair goes on from the count
    // that it is given.
    found.matchCount = 0;
    TOV_TRY(filterTrackedMatches(pair.image1, tracks, found.matches.data(), found.matchCount));
    found.matchTotal = found.matchCount;
    return Status::ok;
}

Status featurePipelineRun(QcvParallelPool* pool, const FeatureRule& rule, const FeaturePair& pair,
                          FeatureMatches& found) {
    found = {Buf<PointMatch>::alloc(kMostFeatures)};
    if (!found.matches) return Status::noMemory;
    FeatureContext context;
    TOV_TRY(featureContextAlloc(context, rule.matcherKind == MatcherKind::descriptors));
    TOV_TRY(detect(pool, rule, pair, context));
    if (rule.matcherKind == MatcherKind::tracking) return pyrLKTrackVector(pool, context, pair, found);
    TOV_TRY(describeAndMatchPair(pool, context, rule, pair, found));
    if (rule.detectorKind == DetectorKind::hessian) return Status::ok;
    // Corners crowd together, and so do their matches. Unmatched points follow behind those that are left.
    PointMatch* const matches = found.matches.data();
    // Has to be kept, because suppressPointMatches lowers the count, and only the old one tells
    // where the unmatched points begin. With 100 matches, 150 entries in all and 60 matches left,
    // entries 100 to 149 move to 60 to 109, and the total becomes 110.
    const int before = found.matchCount;
    TOV_TRY(suppressPointMatches(rule.pointSuppress, matches, found.matchCount));
    found.matchTotal = static_cast<int>(
        std::copy(matches + before, matches + found.matchTotal, matches + found.matchCount) - matches);
    return Status::ok;
}

Status featurePipelineDefaults(QcvParallelPool* pool, const FeaturePair& pair, bool keepUnmatched,
                               FeatureMatches& found) {
    FeatureRule rule;
    // Only hessian1 is changed: the second image is searched up to its edges, so that a point
    // which moved outwards can still be found there.
    rule.hessian1.brightScene = true;
    rule.hessian1.marginTop = rule.hessian1.marginBottom = 80;
    rule.hessian1.marginLeft = rule.hessian1.marginRight = 80;
    rule.keepUnmatched = keepUnmatched;
    return featurePipelineRun(pool, rule, pair, found);
}

}  // namespace tov
