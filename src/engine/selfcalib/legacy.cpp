/*
 * Repairs a list of matches in place, adding new ones where the frame is thinly covered and
 * removing doubtful ones. legacyRefineCorrespondences first fits a correction and stops if the
 * matches are already good. Otherwise gridFillSparseCells proposes points, legacyTrackPoints looks
 * for them in the other picture, outlierVoteFilter removes those that move oddly, and
 * robustInlierFilter has the last word. refineMatchesByResidual takes the same way without the
 * search. The array and its count pass from step to step, so each step sees what the one before it
 * left.
 */
#include "engine/selfcalib/legacy.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "engine/selfcalib/follow_twice.h"
#include "engine/selfcalib/fundamental.h"

namespace tov {
namespace {

constexpr int kEnough = 30;
constexpr double kGoodResidual = 1;  ///< pixels
// Pixels kept free at the cell's sides, so that new points of neighbouring cells don't crowd
// together.
constexpr int kCellMargin = 4;
// With 4 matches one way, 7 the other way are just enough.
constexpr float kStrongMajority = 1.75f;

// Judged by the position in the first picture. The right and bottom sides are excluded, so a match
// on a shared border counts in one cell.
bool inside(const MatchCell& cell, const PointMatch& m) {
    return m.x1 >= static_cast<float>(cell.left) && m.x1 < static_cast<float>(cell.right) &&
           m.y1 >= static_cast<float>(cell.top) && m.y1 < static_cast<float>(cell.bottom);
}

/// What is left over at the right and the bottom belongs to the last cells.
template <class Body>
void forCells(MatSize frame, int columns, int rows, Body body) {
    // Multiplying before dividing spreads the remainder: 100 pixels in 6 columns give borders at
    // 0, 16, 33, 50, 66, 83 and 100, without gaps or overlaps.
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column)
            body(MatchCell{frame.width * column / columns, frame.width * (column + 1) / columns,
                           frame.height * row / rows, frame.height * (row + 1) / rows});
}

int validLength(MatSize frame, const RowSpan* spans) {
    int sum = 0;
    for (int y = 0; y < frame.height; ++y) sum += spans[y].length();
    return sum;
}

/// The cell's part of a row that may have new points.
std::pair<int, int> usablePart(const MatchCell& cell, const RowSpan* spans, int y) {
    // In a row with little or nothing valid, left may end up beyond right; callers must take that
    // as empty.
    int left = cell.left, right = cell.right;
    if (spans) left = std::max<int>(left, spans[y].x_begin), right = std::min<int>(right, spans[y].x_end);
    return {left + kCellMargin, right - kCellMargin};
}

/// Puts up to `wanted` points on a lattice.
void fillCellGrid(const MatchCell& cell, const RowSpan* spans, int wanted, int needed, Point* grid,
                  int& count) {
    const int area = (cell.right - cell.left) * (cell.bottom - cell.top);
    int usable = 0;
    for (int y = cell.top; y < cell.bottom; ++y) {
        const auto [left, right] = usablePart(cell, spans, y);
        usable += std::max(right - left, 0);
    }
    // A cell of which less than a quarter is usable gets no points at all.
    if (usable < area / 4) return;
    // The step follows from `needed`, not `wanted`, so the lattice is as dense in cells that
    // already have matches. A cell of 320 x 180 with 8 needed gives a step of 84. At least 1, or
    // the loops would not advance.
    const int step = std::max(static_cast<int>(std::sqrt(area / needed)), 1);
    for (int y = cell.top + kCellMargin; y < cell.bottom - kCellMargin; y += step) {
        const auto [left, right] = usablePart(cell, spans, y);
        for (int x = left; x < right; x += step) {
            // The lattice may have more places than wanted; filling then stops, so the upper rows
            // are served first.
            if (wanted-- <= 0) return;
            grid[count++] = {static_cast<float>(x), static_cast<float>(y)};
        }
    }
}

/// How far matches move along one axis.
struct Moved {
    // Both are taken from absolute displacements, and stay 0 without matches.
    float mean = 0, most = 0;

    template <class Displacement>
    Moved(const PointMatch* matches, int count, Displacement by) {
        for (int i = 0; i < count; ++i) {
            mean += std::fabs(by(matches[i])) / static_cast<float>(count);
            most = std::max(most, std::fabs(by(matches[i])));
        }
    }
    /// All may be right, unless a few move much further than the rest.
    float limit() const {
        // With a mean up to 10 pixels, or nothing beyond twice the mean, the limit is the largest
        // displacement itself and removes nothing.
        if (mean <= 10 || most <= 2 * mean) return most;
        // The result lies between 2 and 2.5 times the mean. Mean 20 and most 100 give 20 + min(30,
        // 40) = 50; mean 20 and most 50 give 20 + max(20, 15) = 40.
        return mean + std::max(mean, std::min(1.5f * mean, (most - mean) / 2));
    }
};

float movedX(const PointMatch& m) { return m.x1 - m.x2; }
float movedY(const PointMatch& m) { return m.y1 - m.y2; }

/// How many matches move one way along an axis, and how many the other way.
struct Majority {
    // A match that doesn't move along the axis counts as `other`.
    int positive = 0, other = 0;

    void add(float moved) { ++(moved > 0 ? positive : other); }
    bool strong(float ratio) const {
        const int less = std::min(positive, other), more = std::max(positive, other);
        // A unanimous axis isn't strong: there is nobody to vote against.
        return less > 0 && static_cast<float>(more) >= ratio * static_cast<float>(less);
    }
    bool against(float moved) const { return (moved > 0) != (positive > other); }
};

}  // namespace

Status fitCorrection(const PointMatch* matches, int count, MatSize frame, const RefineRule& rule,
                     RectifyingFit& fit) {
    return rule.calibrated ? fitRectificationFull(matches, count, frame, rule.focal, fit)
                           : fitRectificationScaled(matches, count, frame, rule.focal, fit);
}

Status legacyRefineCorrespondences(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                                   const RefineRule& rule, const RowSpan* spans, PointMatch* matches,
                                   int& count) {
    const MatSize frame{main.width, main.height};
    RectifyingFit fit;
    const Status fitted = fitCorrection(matches, count, frame, rule, fit);
    // Other failures of the fit don't end the work: they mean that the matches need repair.
    if (fitted == Status::noMemory) return fitted;
    if (count >= kEnough && fitted == Status::ok && !rule.skipFill && fit.rmsAfter < kGoodResidual &&
        !matchCoverageSparse(frame, matches, count, spans))
        return Status::ok;
    const Buf<Point> grid = Buf<Point>::alloc(kMostGridPoints);
    if (!grid) return Status::noMemory;
    int gridCount = 0;
    // The default rule asks for 300 / 36 = 8 matches in each cell.
    gridFillSparseCells(frame, {}, matches, count, spans, grid.data(), gridCount);
    if (gridCount > 0) TOV_TRY(legacyTrackPoints(pool, main, aux, grid.data(), gridCount, matches, count));
    // The vote comes before the fit of a geometry, so that its samples are drawn from fewer wrong
    // matches.
    TOV_TRY(outlierVoteFilter(frame, matches, count));
    return robustInlierFilter(pool, frame, rule.maxDisplacement, matches, count);
}

Status refineMatchesByResidual(QcvParallelPool* pool, MatSize frame, const RefineRule& rule,
                               PointMatch* matches, int& count) {
    RectifyingFit fit;
    const Status fitted = fitCorrection(matches, count, frame, rule, fit);
    if (fitted == Status::noMemory) return fitted;
    // Unlike above, neither the number of matches nor their coverage matters here.
    if (fitted == Status::ok && fit.rmsAfter < kGoodResidual) return Status::ok;
    TOV_TRY(outlierVoteFilter(frame, matches, count));
    return robustInlierFilter(pool, frame, rule.maxDisplacement, matches, count);
}

bool matchCoverageSparse(MatSize frame, const PointMatch* matches, int count, const RowSpan* spans) {
    const auto valid = [&](const PointMatch& m) {
        if (!spans) return true;
        // A match may lie above or below the frame, so the row is clamped before it serves as an
        // index.
        const RowSpan span = spans[clampTo(truncSat<int>(m.y1), 0, frame.height - 1)];
        return m.x1 >= static_cast<float>(span.x_begin) && m.x1 < static_cast<float>(span.x_end);
    };
    // Counts the cells, out of 16, with fewer than 2 valid matches.
    int sparse = 0;
    forCells(frame, 4, 4, [&](const MatchCell& cell) {
        sparse += std::count_if(matches, matches + count,
                                [&](const PointMatch& m) { return inside(cell, m) && valid(m); }) < 2;
    });
    const bool mostlyValid =
        !spans || validLength(frame, spans) > 0.64 * static_cast<double>(frame.width) * frame.height;
    // Up to two sparse cells are tolerated where more than 64 percent of the frame is valid,
    // otherwise none.
    return sparse >= (mostlyValid ? 3 : 1);
}

void gridFillSparseCells(MatSize frame, const GridRule& rule, const PointMatch* matches, int count,
                         const RowSpan* spans, Point* grid, int& gridCount) {
    const int needed = std::max(rule.total / (rule.columns * rule.rows), 4);
    forCells(frame, rule.columns, rule.rows, [&](const MatchCell& cell) {
        const auto present = static_cast<int>(
            std::count_if(matches, matches + count, [&](const PointMatch& m) { return inside(cell, m); }));
        // The second bound protects the room in `grid`. It matters when the minimum of 4 applies:
        // a total of 100 in 36 cells would otherwise allow 144 points.
        const int wanted = std::min(needed - present, rule.total - gridCount);
        if (wanted > 0) fillCellGrid(cell, spans, wanted, needed, grid, gridCount);
    });
}

Status legacyTrackPoints(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                         const Point* grid, int gridCount, PointMatch* matches, int& count) {
    Tracks known, fresh;
    TOV_TRY(known.alloc(count));
    TOV_TRY(fresh.alloc(gridCount));
    for (int i = 0; i < count; ++i) {
        known.start[i] = {matches[i].x1, matches[i].y1};
        known.end[i] = {matches[i].x2, matches[i].y2};
        known.found[i] = 1;
    }
    // The present matches, passed off as tracks, tell where the search for new ones should begin.
    const DominantShift shift = estimateDominantShift(known, {});
    for (int i = 0; i < gridCount; ++i) {
        fresh.start[i] = grid[i];
        // The shift is first minus second position, so it is subtracted to predict the end. The
        // search starts from these ends and replaces them.
        fresh.end[i] = {grid[i].x - static_cast<float>(shift.x), grid[i].y - static_cast<float>(shift.y)};
    }
    TrackingPyramid from, to;
    TOV_TRY(from.buildPaddedPyramid(pool, main, true));
    TOV_TRY(to.buildPaddedPyramid(pool, aux, false));
    pyrLKTrack(pool, from, to, {.window = shift.window(), .leastStructure = 0.01f}, fresh.start.data(),
               gridCount, fresh.end.data(), fresh.found.data());
    if (std::none_of(fresh.found.begin(), fresh.found.end(), [](uint8_t found) { return found != 0; }))
        return Status::outOfRange;

    // New matches move about as far as the others do; the shift is only known to the pixel.
    const auto usual = [](const Moved& moved, int most, int spread) {
        // For a shift of 20, a spread of 26 and a mean of 18, displacements between 13 and 27
        // pass. A spread no larger than the shift gives a lower bound of -1, which even a
        // displacement of 0 passes. Signs aren't looked at here; the vote does that later.
        const auto high = std::min(static_cast<float>(spread), 1.5f * moved.mean) + 1;
        const auto low = static_cast<float>(spread > std::abs(most) ? 2 * std::abs(most) - spread : 0) - 1;
        return [=](float by) { return std::fabs(by) > low && std::fabs(by) < high; };
    };
    // Both ranges are fixed before the loop appends anything, so new matches don't widen them.
    const auto usualX = usual(Moved(matches, count, movedX), shift.x, shift.spreadX);
    const auto usualY = usual(Moved(matches, count, movedY), shift.y, shift.spreadY);
    for (int i = 0; i < gridCount; ++i) {
        const Point p = fresh.start[i], q = fresh.end[i];
        // Both points are looked up in the main picture, the start with the 2 pixels around it,
        // the end by itself.
        if (fresh.found[i] && usualX(p.x - q.x) && usualY(p.y - q.y) && showsSomething(main, p, 2) &&
            showsSomething(main, q, 0))
            matches[count++] = {p.x, p.y, q.x, q.y};
    }
    return Status::ok;
}

Status outlierVoteFilter(MatSize frame, PointMatch* matches, int& count) {
    const Buf<int> votes = Buf<int>::zeroed(count);
    const Buf<PointMatch> sorted = Buf<PointMatch>::alloc(count);
    if (!votes || !sorted) return Status::noMemory;
    // The limits come from the whole list, before anything is removed.
    const float mostX = Moved(matches, count, movedX).limit(), mostY = Moved(matches, count, movedY).limit();
    // Writes those that stay first, and the others behind them.
    const auto part = [&](int all, auto stays) {
        // `sorted` takes both groups one behind the other, so it needs room for all. `matches` may
        // change only after the second pass has read it.
        PointMatch* end = std::copy_if(matches, matches + all, sorted.data(), stays);
        const int kept = static_cast<int>(end - sorted.data());
        std::remove_copy_if(matches, matches + all, end, stays);
        std::copy_n(sorted.data(), all, matches);
        return kept;
    };
    // This must come before the vote, since votes[i] belongs to the match at i in the new order.
    const int near = part(count, [&](const PointMatch& m) {
        return std::fabs(movedX(m)) <= mostX && std::fabs(movedY(m)) <= mostY;
    });
    const bool wide = frame.width > frame.height;
    // Two grids of different cell size vote into the same array, so that a match isn't judged by
    // one chance division of the frame.
    gridDirectionVote(matches, votes.data(), near, frame, wide ? 4 : 3, wide ? 3 : 4);
    gridDirectionVote(matches, votes.data(), near, frame, wide ? 3 : 2, wide ? 2 : 3);
    // The next step moves the matches but not the votes, so each match carries its own in the
    // score.
    for (int i = 0; i < near; ++i) matches[i].score = static_cast<float>(votes[i]);
    // One vote against is forgiven, two are not, be they from both grids or from both axes of one.
    // Just the first `near` are sorted again, so those that moved too far stay at the end.
    count = part(near, [](const PointMatch& m) { return m.score >= -1; });
    return Status::ok;
}

void cellDirectionVote(const PointMatch* matches, int* votes, int count, const MatchCell& cell, float ratio) {
    Majority x, y;
    int level = 0, upright = 0, all = 0;
    const PointMatch* pair[2] = {};
    for (int i = 0; i < count; ++i) {
        const PointMatch& m = matches[i];
        if (!inside(cell, m)) continue;
        if (all < 2) pair[all] = &m;
        ++all;
        x.add(movedX(m));
        y.add(movedY(m));
        // A displacement of (20, 1) is level and (1, 20) upright. One of (0, 0) is neither, and so
        // counts as diagonal below.
        level += std::fabs(movedY(m)) < 0.1f * std::fabs(movedX(m));
        upright += std::fabs(movedY(m)) > 10 * std::fabs(movedX(m));
    }
    if (all == 0) return;
    const int diagonal = all - level - upright;
    const bool mostlyLevel = level > upright && level > diagonal;
    const bool mostlyUpright = upright > level && upright > diagonal;
    const bool judged = x.strong(ratio) || y.strong(ratio);
    // In a mostly level cell the small vertical parts have signs that mean little, so x alone is
    // judged, and in a mostly upright one y alone. Otherwise one strong axis has both judged: with
    // 5 against 2 along x and 4 against 3 along y, the 2 and the 3 lose a vote each.
    const bool byX = mostlyLevel ? x.strong(ratio) : !mostlyUpright && judged;
    const bool byY = mostlyUpright ? y.strong(ratio) : !mostlyLevel && judged;
    // Two that move alike confirm each other; one alone is confirmed by nothing.
    const bool doubtful = all == 1 || (all == 2 && ((movedX(*pair[0]) > 0) != (movedX(*pair[1]) > 0) ||
                                                    (movedY(*pair[0]) > 0) != (movedY(*pair[1]) > 0)));
    // A second pass is needed, as the majority is known only once the whole cell has been counted.
    for (int i = 0; i < count; ++i) {
        if (!inside(cell, matches[i])) continue;
        if (all < 3)
            votes[i] -= doubtful;
        else
            votes[i] -= (byX && x.against(movedX(matches[i]))) + (byY && y.against(movedY(matches[i])));
    }
}

void gridDirectionVote(const PointMatch* matches, int* votes, int count, MatSize frame, int columns,
                       int rows) {
    // Votes are added to what the array holds, so the caller must clear it before the first grid.
    forCells(frame, columns, rows,
             [&](const MatchCell& cell) { cellDirectionVote(matches, votes, count, cell, kStrongMajority); });
}

void sortPointMatchesByFifth(PointMatch* matches, int count) {
    // After outlierVoteFilter the scores are 0 or less, so the matches with most votes against
    // them come first. Equal scores may end up in any order.
    std::sort(matches, matches + count,
              [](const PointMatch& a, const PointMatch& b) { return a.score < b.score; });
}

}  // namespace tov
