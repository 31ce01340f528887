/*
 * Thins records out greedily: the one with the highest score stays and removes those behind it
 * that it covers too much, then the next one left takes its turn. What has been removed no longer
 * removes others. The public functions differ only in what they tell suppress about a record: its
 * box, its score and whether it may go.
 */
#include "engine/variants/features/suppress.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/variants/features/sort_desc.h"

namespace tov {
namespace {

/// A box in whole pixels, with the size that it had before.
struct Covered {
    int left, top, right, bottom;
    float size;

    Covered() = default;
    explicit Covered(const FeatureBox& b)
        : left(truncSat<int>(b.topLeft.x)),
          top(truncSat<int>(b.topLeft.y)),
          right(truncSat<int>(b.bottomRight.x)),
          bottom(truncSat<int>(b.bottomRight.y)),
          size((b.bottomRight.x - b.topLeft.x + 1) * (b.bottomRight.y - b.topLeft.y + 1)) {}

    /// How much of `other` this one covers.
    float partOf(const Covered& other) const {
        // Both corners are inside, hence the 1. Squares of half size 30 are 61 wide: moved
        // sideways by 12 pixels, 49 / 61 = 0.803 is covered, and by 13 only 0.787, which a
        // threshold of 0.8 lets stay.
        const int64_t width = int64_t{std::min(right, other.right)} - std::max(left, other.left) + 1;
        const int64_t height = int64_t{std::min(bottom, other.bottom)} - std::max(top, other.top) + 1;
        // The part is that of the other box, so the order matters: a small box inside a large one
        // is covered wholly, but covers little of it.
        return width > 0 && height > 0 ? static_cast<float>(width * height) / other.size : 0;
    }
};

FeatureBox around(float x, float y, int halfSize) {
    const auto r = static_cast<float>(halfSize);
    return {{x - r, y - r}, {x + r, y + r}};
}

/// The one loop: boxOf, scoreOf and mayGo look at a record.
template <class Record, class BoxOf, class ScoreOf, class MayGo>
Status suppress(Record* records, int& count, float threshold, BoxOf boxOf, ScoreOf scoreOf, MayGo mayGo) {
    if (count <= 0) return Status::ok;
    const Buf<Covered> boxes = Buf<Covered>::alloc(count);
    const Buf<float> scores = Buf<float>::alloc(count);
    const Buf<int> order = Buf<int>::alloc(count);
    // The last loop writes over the records in a new order, so it has to read from copies.
    const Buf<Record> before = Buf<Record>::alloc(count);
    if (!boxes || !scores || !order || !before) return Status::noMemory;
    for (int i = 0; i < count; ++i) {
        before[i] = records[i];
        boxes[i] = Covered(boxOf(records[i]));
        scores[i] = scoreOf(records[i]);
        order[i] = i;
    }
    quickSortIndicesByKeyDesc(order.data(), count, scores.data());
    for (int at = 0; at < count; ++at) {
        const Covered& box = boxes[order[at]];
        int* const rest = order.data() + at + 1;
        // The shrinking count also ends the outer loop. remove_if keeps the others in their order,
        // so the rest stays sorted by score.
        count = static_cast<int>(
            std::remove_if(rest, order.data() + count,
                           [&](int i) { return box.partOf(boxes[i]) > threshold && mayGo(before[i]); }) -
            order.data());
    }
    // From here on the place in the input decides, not the score: if records 0, 3 and 4 are left,
    // they come out as 4, 3, 0.
    quickSortIntsDesc(order.data(), count);
    for (int i = 0; i < count; ++i) records[i] = before[order[i]];
    return Status::ok;
}

constexpr auto any = [](const auto&) { return true; };

}  // namespace

Status suppressBoxes(ScoredBox* boxes, int& count, float threshold) {
    return suppress(
        boxes, count, threshold, [](const ScoredBox& b) { return b.box; },
        [](const ScoredBox& b) { return b.score; }, any);
}

Status suppressBoxPairs(BoxPair* pairs, int& count, float threshold) {
    return suppress(
        pairs, count, threshold, [](const BoxPair& p) { return p.first; },
        [](const BoxPair& p) { return p.score; }, any);
}

// Protected boxes have the lowest ratios and so come last, where they can only meet each other and
// remove nothing. Of the ratios 0.9, 0.7 and 0.3 in one place, with `protect` at 0.4, 0.9 removes
// 0.7, and 0.3 stays.
Status suppressMatchBoxes(MatchBox* boxes, int& count, float overlap, float protect) {
    return suppress(
        boxes, count, overlap, [](const MatchBox& b) { return b.box; },
        [](const MatchBox& b) { return b.match.ratio; },
        [=](const MatchBox& b) { return b.match.ratio > protect; });
}

Status suppressFeaturePoints(const SuppressParams& params, FeaturePoint* points, int& count) {
    return suppress(
        points, count, params.threshold,
        [&](const FeaturePoint& p) { return around(p.x, p.y, params.halfSize); },
        [](const FeaturePoint& p) { return p.response; }, any);
}

// A size of 40 makes squares 81 wide. At an overlap of 0.6, a candidate 32 pixels to the side goes
// (49 / 81 = 0.605), and one at 33 stays.
Status suppressMatchCandidates(const GridParams& params, MatchCandidate* candidates, int& count) {
    return suppress(
        candidates, count, params.overlap,
        [&](const MatchCandidate& c) { return around(c.x1, c.y1, params.size); },
        [](const MatchCandidate& c) { return c.ratio; },
        [&](const MatchCandidate& c) { return c.ratio > params.protect; });
}

// Negated, so that the lowest score comes first in the descending order.
Status suppressPointMatches(const SuppressParams& params, PointMatch* matches, int& count) {
    return suppress(
        matches, count, params.threshold,
        [&](const PointMatch& m) { return around(m.x1, m.y1, params.halfSize); },
        [](const PointMatch& m) { return -m.score; }, any);
}

}  // namespace tov
