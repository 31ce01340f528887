// Refines matches in the older way: more are looked for where there are few, and those that move against
// their neighbours go.
#pragma once

#include "base/status.h"
#include "engine/postproc/point_match.h"
#include "engine/selfcalib/rectify_fit.h"
#include "engine/selfcalib/track.h"
#include "mat/spans.h"

namespace tov {

/// What legacyRefineCorrespondences adds at most.
constexpr int kMostGridPoints = 300;

struct RefineRule {
    double focal;
    bool calibrated;        ///< decides between fitRectificationFull and fitRectificationScaled
    int maxDisplacement;    ///< see robustInlierFilter
    bool skipFill = false;  ///< never leave matches as they are
};

Status fitCorrection(const PointMatch* matches, int count, MatSize frame, const RefineRule& rule,
                     RectifyingFit& fit);

/// Leaves 30 or more matches alone that cover the frame and agree within a pixel. `matches` has room for
/// kMostGridPoints more. `spans` are the valid parts of the main picture's rows, or null.
Status legacyRefineCorrespondences(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                                   const RefineRule& rule, const RowSpan* spans, PointMatch* matches,
                                   int& count);
/// The same without looking for more.
Status refineMatchesByResidual(QcvParallelPool* pool, MatSize frame, const RefineRule& rule,
                               PointMatch* matches, int& count);

/// Whether parts of the frame have hardly any match.
bool matchCoverageSparse(MatSize frame, const PointMatch* matches, int count, const RowSpan* spans);

struct GridRule {
    int total = kMostGridPoints;  ///< matches and new points together, evenly spread
    int columns = 6, rows = 6;
};
/// Appends new points in the cells that have too few matches. `grid` has room for `total`.
void gridFillSparseCells(MatSize frame, const GridRule& rule, const PointMatch* matches, int count,
                         const RowSpan* spans, Point* grid, int& gridCount);

/// Appends matches for the grid points that are found near where the present matches lead. outOfRange when
/// none is found.
Status legacyTrackPoints(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                         const Point* grid, int gridCount, PointMatch* matches, int& count);

/// Removes matches that move much further than most, or against their neighbours. They follow behind the
/// others, which keep their order.
Status outlierVoteFilter(MatSize frame, PointMatch* matches, int& count);

struct MatchCell {
    int left, right, top, bottom;  ///< right and bottom are outside
};
/// Takes a vote from each match that moves otherwise than most in its cell, one for each axis. A direction
/// counts when `ratio` times as many have it as the opposite one.
void cellDirectionVote(const PointMatch* matches, int* votes, int count, const MatchCell& cell, float ratio);
void gridDirectionVote(const PointMatch* matches, int* votes, int count, MatSize frame, int columns,
                       int rows);

/// The smallest first.
void sortPointMatchesByFifth(PointMatch* matches, int count);

}  // namespace tov
