// Tells right matches from wrong ones: right ones agree with one geometry of the two cameras.
#pragma once

#include "base/mat3.h"
#include "base/status.h"
#include "engine/postproc/point_match.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// The two matrices F that come nearest to (x2, y2, 1) F (x1, y1, 1)^T = 0 for up to eight matches: exactly
/// with seven, and with eight the last.
void nullVectors(const PointMatch* matches, const int* sample, int count, Mat3& last, Mat3& lastButOne);

/// The matrix F of rank 2 with (x2, y2, 1) F (x1, y1, 1)^T = 0 for the eight matches that `sample`
/// lists. Coordinates should be of the order of 1.
Mat3 eightPointFundamental(const PointMatch* matches, const int (&sample)[8]);

struct FundamentalRule {
    float threshold;    ///< how far a match may be from the line on which F expects its second point
    int samples = 300;  ///< of eight matches each
};

struct FundamentalFit {
    Mat3 fundamental;
    int inlierCount = 0;  ///< 0 when no matrix has any
};

/// Takes the sample's matrix F that most matches agree with; of equals, the first. `inliers` has room for
/// all, and receives the indices of those that agree, in order. The same matches always give the same result.
/// outOfRange for fewer than 9.
Status ransacFundamentalFit(QcvParallelPool* pool, const PointMatch* matches, int count,
                            const FundamentalRule& rule, int* inliers, FundamentalFit& fit);

/// Keeps the matches, in pixels, that moved by no more than `mostMoved` along either side and agree with each
/// other within 1.5 pixels. outOfRange when they are too few to tell.
Status robustInlierFilter(QcvParallelPool* pool, MatSize frame, int mostMoved, PointMatch* matches,
                          int& count);

}  // namespace tov
