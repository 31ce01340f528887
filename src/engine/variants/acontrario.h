// Fits that find out by themselves how near to the geometry a match has to be: they take as many matches as
// would least likely agree by chance.
#pragma once

#include "base/mat3.h"
#include "base/status.h"
#include "engine/postproc/point_match.h"

namespace tov {

struct ContrarioRule {
    int samples = 300;        ///< at most
    float logAlpha0 = 0;      ///< log10 of the chance that a match lies within 1 of a line at random
    float mostDistance = 1;   ///< of a match that may still be right
    float leastDistance = 0;  ///< of one that may be wrong; acRansacFit only
};

struct ContrarioFit {
    Mat3 fundamental;     ///< (x2, y2, 1) F (x1, y1, 1)^T = 0
    float threshold = 0;  ///< how far the right matches are from it
    int inlierCount = 0;  ///< 0 when none of the samples says more than chance
};

/// From samples of eight matches. `inliers` has room for all, and receives the nearest first. The same
/// matches always give the same result. outOfRange for fewer than 9.
Status acRansacFit(const PointMatch* matches, int count, const ContrarioRule& rule, int* inliers,
                   ContrarioFit& fit);
/// From samples of seven, each with one to three geometries. outOfRange for fewer than 8.
Status acRansacFitSevenPoint(const PointMatch* matches, int count, const ContrarioRule& rule, int* inliers,
                             ContrarioFit& fit);

/// The geometries that seven matches leave possible. Returns how many, 1 to 3.
int sevenPointFundamental(const PointMatch* matches, const int (&sample)[7], Mat3 (&models)[3]);

}  // namespace tov
