// Thins out points and matches that crowd together: each becomes a square, and a square that mostly lies
// under one with a higher score goes.
#pragma once

#include "base/status.h"
#include "engine/postproc/point_match.h"
#include "engine/selfcalib/track.h"
#include "engine/variants/features/feature_context.h"

namespace tov {

struct FeatureBox {
    Point topLeft, bottomRight;  ///< both inside
};

struct ScoredBox {
    FeatureBox box;
    float score;
};

/// A box for each end of a match. Only the first decides.
struct BoxPair {
    FeatureBox first, second;
    float score;
};

struct MatchBox {
    FeatureBox box;
    MatchCandidate match;
};

struct SuppressParams {
    int halfSize = 30;       ///< of the square around a point, in pixels
    float threshold = 0.8f;  ///< part of a square that may be covered
};

/// For match candidates.
struct GridParams {
    int size = 40;         ///< half the square's side, as above
    float overlap = 0.6f;  ///< part of a square that may be covered
    float protect = 0.4f;  ///< candidates up to this ratio stay in any case
};

/// What stays moves to the front, the last one first. noMemory leaves everything as it was.
Status suppressBoxes(ScoredBox* boxes, int& count, float threshold);
Status suppressBoxPairs(BoxPair* pairs, int& count, float threshold);
/// The highest ratio has the highest score here and in suppressMatchCandidates: where matches crowd together,
/// one of the less certain ones stays beside those that are protected.
Status suppressMatchBoxes(MatchBox* boxes, int& count, float overlap, float protect);

Status suppressFeaturePoints(const SuppressParams& params, FeaturePoint* points, int& count);
Status suppressMatchCandidates(const GridParams& params, MatchCandidate* candidates, int& count);
/// By their first points. The lowest score stays: it is the ratio.
Status suppressPointMatches(const SuppressParams& params, PointMatch* matches, int& count);

}  // namespace tov
