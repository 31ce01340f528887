#include "engine/variants/features/matching.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "engine/variants/features/distance.h"
#include "engine/variants/features/kd_tree.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr float kMostRatio = 0.86f;     ///< of a candidate
constexpr float kCertainRatio = 0.65f;  ///< of a match
constexpr int kColumns = 5, kRows = 4;
constexpr int kMostUnmatched = 1000;

NearestPair nearest(const FeatureSet& set1, int i, const FeatureSet& set2, float radius) {
    NearestPair found;
    float second = FLT_MAX;
    const FeaturePoint p = set1.points[i];
    for (int j = 0; j < set2.count; ++j) {
        if (!(std::fabs(p.x - set2.points[j].x) < radius && std::fabs(p.y - set2.points[j].y) < radius))
            continue;
        const float distance = squaredDistance(set1.descriptor(i), set2.descriptor(j), set1.dim);
        if (distance < found.distance) {
            second = found.distance, found.second = found.best;
            found.distance = distance, found.best = j;
        } else if (distance < second) {
            second = distance, found.second = j;
        }
    }
    found.ratio = found.distance / second;
    return found;
}

MatchCandidate candidate(const FeatureSet& set1, int i, const FeatureSet& set2, const NearestPair& pair) {
    const FeaturePoint p = set1.points[i], q = pair.best >= 0 ? set2.points[pair.best] : FeaturePoint{};
    return {p.x, p.y, q.x, q.y, pair.ratio, pair.distance};
}

/// Sorts out the points that are the best choice of the point that they chose.
Status findMutual(const FeatureSet& set1, const FeatureSet& set2, const NearestPair* pairs,
                  CandidateList& mutual, CandidateList& rest) {
    const Buf<int> chosenBy = Buf<int>::alloc(set2.count);
    if (!chosenBy) return Status::noMemory;
    std::fill(chosenBy.begin(), chosenBy.end(), -1);
    for (int i = 0; i < set1.count; ++i) {
        if (!(pairs[i].ratio < kMostRatio)) continue;
        int& by = chosenBy[pairs[i].best];
        if (by < 0 || pairs[i].ratio < pairs[by].ratio) by = i;
    }
    for (int i = 0; i < set1.count; ++i) {
        const bool chosen = pairs[i].ratio < kMostRatio && chosenBy[pairs[i].best] == i;
        (chosen ? mutual : rest).add(candidate(set1, i, set2, pairs[i]));
    }
    return Status::ok;
}

void append(const MatchCandidate& c, float score, PointMatch* matches, int& count) {
    if (count < kMostFeatures) matches[count++] = {c.x1, c.y1, c.x2, c.y2, score};
}
void appendUnmatched(const MatchCandidate* first, const MatchCandidate* end, PointMatch* matches,
                     int& count) {
    for (; first < end; ++first) append({first->x1, first->y1, 0, 0, 0, 0}, first->distance, matches, count);
}

/// `total` is null when the points without a match aren't wanted.
Status gridMatch(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                 const GridMatchRule& rule, PointMatch* matches, int& count, int* total) {
    const Buf<NearestPair> pairs = Buf<NearestPair>::alloc(set1.count);
    const Buf<MatchCandidate> room = Buf<MatchCandidate>::alloc(4 * int64_t{set1.count});
    if (!pairs || !room) return Status::noMemory;
    matchDescriptorsWindowed(pool, set1, set2, rule.radius, pairs.data());
    CandidateList lists[4];
    for (int i = 0; i < 4; ++i) lists[i].data = room.data() + int64_t{i} * set1.count;
    auto& [mutual, unmatched, selected, rejected] = lists;
    TOV_TRY(findMutual(set1, set2, pairs.data(), mutual, unmatched));

    const int minPerCell = mutual.count > 250 ? mutual.count / 5 : 12;
    const MatSize frame{set1.image.width, set1.image.height};
    selectGridMatchesSplit(mutual.data, mutual.count, minPerCell, frame, kColumns, kRows, selected, rejected);
    GridParams suppression = rule.suppression;
    suppression.size = static_cast<int>(int64_t{suppression.size} * rule.level / 800000);
    TOV_TRY(suppressMatchCandidates(suppression, selected.data, selected.count));
    for (int i = 0; i < selected.count; ++i) append(selected.data[i], selected.data[i].ratio, matches, count);

    if (!total) return Status::ok;
    *total = count;
    appendUnmatched(rejected.data, rejected.data + rejected.count, matches, *total);
    // Of many points, the first ones without a match are left out.
    appendUnmatched(unmatched.data + std::max(set1.count - kMostUnmatched, 0),
                    unmatched.data + unmatched.count, matches, *total);
    return Status::ok;
}

/// Whether a match is certain, or its two best points are practically one.
bool convinces(const FeatureSet& set2, int best, int second, float ratio) {
    if (best < 0 || best >= set2.count) return false;
    if (ratio < kCertainRatio) return true;
    if (second < 0 || second >= set2.count) return false;
    const FeaturePoint p = set2.points[best], q = set2.points[second];
    return std::fabs(p.x - q.x) < 4 && std::fabs(p.y - q.y) < 4;
}

/// For the points from `first` up to `end`.
void kdQueryRange(const FeatureSet& set, const KdTree& tree, int first, int end, BranchHeap& heap,
                  NearestTwo* results) {
    for (int i = first; i < end; ++i) results[i] = kdSearchNearestTwo(tree, set.descriptor(i), 3, heap);
}

void kdQueryAll(QcvParallelPool* pool, const FeatureSet& set, const KdTree& tree, BranchHeap* heaps,
                NearestTwo* results) {
    forBands(pool, set.count, bands(4), [&](int first, int end, int band) {
        kdQueryRange(set, tree, first, end, heaps[band], results);
    });
}

}  // namespace

void matchDescriptorsWindowed(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                              int radius, NearestPair* results) {
    forBands(pool, set1.count, bands(4), [&](int first, int end, int) {
        for (int i = first; i < end; ++i) results[i] = nearest(set1, i, set2, static_cast<float>(radius));
    });
}

void selectCellMatches(const MatchCandidate* candidates, int count, int minPerCell, const Cell& cell,
                       CandidateList& selected, CandidateList* rejected) {
    const auto inside = [&](const MatchCandidate& c) {
        return c.x1 >= static_cast<float>(cell.left) && c.x1 < static_cast<float>(cell.right) &&
               c.y1 >= static_cast<float>(cell.top) && c.y1 < static_cast<float>(cell.bottom);
    };
    int below[86] = {};  // by hundredths of the ratio
    for (int i = 0; i < count; ++i)
        if (inside(candidates[i])) ++below[clampTo(truncSat<int>(candidates[i].ratio * 100), 0, 85)];
    int last = 0;
    for (int b = 1; b < 86; ++b) {
        below[b] += below[b - 1];
        if (below[b] < minPerCell) last = b;
    }
    const float threshold = below[64] >= minPerCell ? kCertainRatio : static_cast<float>(last) / 100;
    for (int i = 0; i < count; ++i) {
        if (!inside(candidates[i])) continue;
        if (candidates[i].ratio < threshold)
            selected.add(candidates[i]);
        else if (rejected)
            rejected->add(candidates[i]);
    }
}

void selectGridMatches(const MatchCandidate* candidates, int count, int minPerCell, MatSize frame,
                       int columns, int rows, CandidateList& selected, CandidateList* rejected) {
    const int width = div0(frame.width, columns), height = div0(frame.height, rows);
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column)
            selectCellMatches(candidates, count, minPerCell,
                              {column * width, (column + 1) * width, row * height, (row + 1) * height},
                              selected, rejected);
}

float adaptRatioThreshold(const MatchCandidate* candidates, int count, float threshold) {
    int below[101] = {};
    for (int i = 0; i < count; ++i) ++below[clampTo(truncSat<int>(candidates[i].ratio * 100), 0, 100)];
    for (int b = 1; b <= 100; ++b) below[b] += below[b - 1];
    const int now = clampTo(truncSat<int>(threshold * 100), 0, 99);
    const float enough = (count < 100 ? 0.95f : 0.9f) * static_cast<float>(below[now]);
    for (int b = now - 1; b >= std::max(now - 23, 0); --b)
        if (static_cast<float>(below[b]) < enough) return static_cast<float>(b) / 100;
    return 0.4f;
}

Status gridMatchFeatures(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                         const GridMatchRule& rule, PointMatch* matches, int& matchCount) {
    return gridMatch(pool, set1, set2, rule, matches, matchCount, nullptr);
}

Status gridMatchFeaturesWithRest(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                                 const GridMatchRule& rule, PointMatch* matches, int& matchCount,
                                 int& matchTotal) {
    return gridMatch(pool, set1, set2, rule, matches, matchCount, &matchTotal);
}

Status kdTreeMatch(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2, PointMatch* matches,
                   int& matchCount) {
    const Buf<NearestTwo> results = Buf<NearestTwo>::alloc(set1.count);
    if (!results) return Status::noMemory;
    KdTree tree;
    TOV_TRY(kdTreeCreate(tree, set2.descriptors.data(), set2.count, set2.dim));
    BranchHeap heaps[4];
    for (BranchHeap& heap : heaps) TOV_TRY(heap.alloc(tree));
    kdQueryAll(pool, set1, tree, heaps, results.data());
    for (int i = 0; i < set1.count; ++i) {
        const auto best = static_cast<int>(results[i].best), second = static_cast<int>(results[i].second);
        if (convinces(set2, best, second, results[i].ratio))
            append(candidate(set1, i, set2, {best, second, results[i].ratio}), results[i].ratio, matches,
                   matchCount);
    }
    return Status::ok;
}

Status sparseBruteForceMatch(QcvParallelPool* pool, const FeatureSet& set1, const FeatureSet& set2,
                             PointMatch* matches, int& matchCount) {
    const Buf<NearestPair> pairs = Buf<NearestPair>::alloc(set1.count);
    if (!pairs) return Status::noMemory;
    matchDescriptorsWindowed(pool, set1, set2, INT32_MAX, pairs.data());
    for (int i = 0; i < set1.count; ++i)
        if (convinces(set2, pairs[i].best, pairs[i].second, pairs[i].ratio))
            append(candidate(set1, i, set2, pairs[i]), pairs[i].ratio, matches, matchCount);
    return Status::ok;
}

}  // namespace tov
