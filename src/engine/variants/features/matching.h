// Matches the described points of two images.
#pragma once

#include <cfloat>

#include "engine/postproc/point_match.h"
#include "engine/variants/features/feature_context.h"
#include "engine/variants/features/suppress.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// What the other image has for one point. Without a second there is no doubt, and the ratio is about 0.
struct NearestPair {
    int best = -1, second = -1;
    float ratio = 1;  ///< of the squared distances
    float distance = FLT_MAX;
};

/// For each point of `set1`, among those of `set2` whose place differs by less than `radius` along both
/// sides.
void matchDescriptorsWindowed(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                              int radius, NearestPair* results);

/// Candidates that grow into room that the caller gave.
struct CandidateList {
    MatchCandidate* data = nullptr;
    int count = 0;

    void add(const MatchCandidate& c) { data[count++] = c; }
};

struct Cell {
    int left, right, top, bottom;  ///< right and bottom are outside
};

/// Appends the candidates of one cell that are certain enough: those with a ratio below 0.65, or below up to
/// 0.85 as long as the cell would have fewer than `minPerCell`. The others go to `rejected`, if given.
/// Ratios are below 0.86.
void selectCellMatches(const MatchCandidate* candidates, int count, int minPerCell, const Cell& cell,
                       CandidateList& selected, CandidateList* rejected = nullptr);
/// The same for all of columns x rows cells. What their whole pixels leave over at the right and the bottom
/// belongs to none.
void selectGridMatches(const MatchCandidate* candidates, int count, int minPerCell, MatSize frame,
                       int columns, int rows, CandidateList& selected, CandidateList* rejected = nullptr);

/// A stricter threshold for ratios: the highest one that loses a twentieth of the candidates below the
/// present one (a tenth of 100 or more), at most 0.23 lower; else 0.4.
float adaptRatioThreshold(const MatchCandidate* candidates, int count, float threshold);

/// With a place for the rejected ones.
inline void selectCellMatchesSplit(const MatchCandidate* candidates, int count, int minPerCell,
                                   const Cell& cell, CandidateList& selected, CandidateList& rejected) {
    selectCellMatches(candidates, count, minPerCell, cell, selected, &rejected);
}
inline void selectGridMatchesSplit(const MatchCandidate* candidates, int count, int minPerCell, MatSize frame,
                                   int columns, int rows, CandidateList& selected, CandidateList& rejected) {
    selectGridMatches(candidates, count, minPerCell, frame, columns, rows, selected, &rejected);
}

struct GridMatchRule {
    int radius = 160;  ///< of the search, in pixels
    int level = 0;     ///< suppression squares grow with it: 800000 gives the size in `suppression`
    GridParams suppression;
};

/// Appends matches that are mutual, certain and spread over the image, with their ratio as score. The list
/// has room for kMostFeatures.
Status gridMatchFeatures(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                         const GridMatchRule& rule, PointMatch* matches, int& matchCount);
/// Behind the matches, points of the first image follow that have none, without a second place and with the
/// squared distance to the best descriptor as score. `matchTotal` counts them, too.
Status gridMatchFeaturesWithRest(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                                 const GridMatchRule& rule, PointMatch* matches, int& matchCount,
                                 int& matchTotal);

/// All over the image, with a k-d tree that looks into three leaves: quick, and misses some. A match is
/// certain with a ratio below 0.65, or when the two best points are within 4 pixels.
Status kdTreeMatch(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2, PointMatch* matches,
                   int& matchCount);
/// The same by comparing all with all.
Status sparseBruteForceMatch(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                             PointMatch* matches, int& matchCount);

}  // namespace tov
