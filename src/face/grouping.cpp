// Windows that show the same face become one candidate.
#include <algorithm>
#include <cstdlib>

#include "face/engine.h"
#include "face/memory.h"

namespace {

using tov::Candidates;

/// Hits of the current direction, before or after they were grouped.
bool belongsTo(const KfdFaceCandidate& hit, int direction) {
    return hit.view >= tov::frontalView(direction) && hit.view < 16 * direction + tov::kModels;
}

// Positions and widths add up until mean() divides them. A frontal view, once reached, stays;
// otherwise the latest hit decides. The height is left out, since mean() takes it from the width.
void add(KfdFaceCandidate& sum, const KfdFaceCandidate& hit, int direction) {
    ++sum.neighbours;
    if (sum.view != tov::frontalView(direction)) sum.view = tov::groupedView(hit.view, direction);
    sum.x += hit.x;
    sum.y += hit.y;
    sum.width += hit.width;
    sum.score = std::max(sum.score, hit.score);
}

KfdFaceCandidate mean(KfdFaceCandidate sum) {
    // Rounds to the nearest for totals from 0 up: 7 over 2 hits gives 16 / 4 = 4, and 10 over 3
    // gives 23 / 6 = 3.
    const auto rounded = [n = sum.neighbours](int32_t total) { return (2 * total + n) / (2 * n); };
    sum.x = rounded(sum.x);
    sum.y = rounded(sum.y);
    sum.width = sum.height = rounded(sum.width);
    return sum;
}

/// Classes of several hits go to `groups`; single ones stay, and so do those of other directions.
void replaceByClasses(PlatMemHandle memory, KfdSeq& hits, const KfdSeq& labels,
                      const tov::Buf<KfdFaceCandidate>& sums, KfdSeq* groups, int direction,
                      tov::FaceLists& lists) {
    KfdSeq* const others = fpkf_kfClearSeq(lists.scratch);
    int32_t i = 0;
    for (const KfdFaceCandidate& hit : Candidates(&hits)) {
        // Labels run parallel to the hits, so the index also advances for hits of other
        // directions.
        const int32_t label = *static_cast<int32_t*>(fpkf_kfGetSeqElem(&labels, i++, nullptr));
        if (belongsTo(hit, direction))
            add(sums[label], hit, direction);
        else
            tov::push(lists, others, hit, memory);
    }
    fpkf_kfClearSeq(&hits);
    for (const KfdFaceCandidate& sum : sums) {
        // A class made up of hits from other directions has nothing to average, and mean() would
        // divide by zero.
        if (sum.neighbours == 0) continue;
        tov::push(lists, sum.neighbours > 1 ? groups : &hits, mean(sum), memory);
    }
    for (const KfdFaceCandidate& other : Candidates(others)) tov::push(lists, &hits, other, memory);
}

/// The hit before the newest one that shows the same face; null for none.
KfdFaceCandidate* partnerOf(const KfdFaceCandidate& newest, const KfdSeq& hits) {
    // The last element is the newest hit itself; going backwards, the most recent match wins.
    for (int i = hits.elemCount - 2; i >= 0; --i) {
        auto* const hit = static_cast<KfdFaceCandidate*>(fpkf_kfGetSeqElem(&hits, i, nullptr));
        if (FDIsSimilarRect(&newest, hit, nullptr)) return hit;
    }
    return nullptr;
}

// During the scan the height of a hit holds this or a running number instead of a size.
// FDPurifyFaceSeqEle drops the paired hits and puts the width back into the others.
constexpr int32_t kPaired = -1;  // a label

/// The square and a third more on each side: the scan needn't look there again. The mask has half the size.
void hideSkinAround(const KfdFaceCandidate& face, const tov::Plane<uint8_t>& mask) {
    // A width of 40 at x = 100 gives a reach of 5 and a side of 25, so the mask is cleared from
    // column 45 up to, but not including, 75.
    const int reach = face.width * 307 >> 11, side = face.width / 2 + reach;
    const int left = std::max(face.x / 2 - reach, 0), right = std::min(face.x / 2 + side, mask.width),
              bottom = std::min(face.y / 2 + side, mask.height);
    for (int y = std::max(face.y / 2 - reach, 0); y < bottom; ++y)
        if (left < right) std::fill(mask.row(y) + left, mask.row(y) + right, uint8_t{0});
}

}  // namespace

// The centres may differ by a quarter of the larger width on either axis, and the smaller width
// must exceed about two thirds of the larger: beside 40, a width of 28 passes (42 > 40) and 27
// fails (40 > 40). Heights are ignored, as they may hold labels.
int32_t FDIsSimilarRect(const void* first, const void* second, void*) {
    const auto &a = *static_cast<const KfdFaceCandidate*>(first),
               &b = *static_cast<const KfdFaceCandidate*>(second);
    const int large = std::max(a.width, b.width), small = std::min(a.width, b.width), tolerance = large >> 2;
    return std::abs(a.y + a.width / 2 - b.y - b.width / 2) <= tolerance &&
           std::abs(a.x + a.width / 2 - b.x - b.width / 2) <= tolerance && 3 * small >> 1 > large;
}

void FDGroupFaceCandidates(PlatMemHandle memory, KfdSeq* hits, KfdSeq* groups, KfdFaceEngine* engine) {
    if (hits->elemCount == 0) return;
    KfdMemStorage* shortLived = fpkf_kfCreateChildMemStorage(engine->storage, memory);
    KfdSeq* labels = nullptr;
    const int32_t classes =
        fpkf_kfPartitionSeq(memory, hits, shortLived, &labels, FDIsSimilarRect, nullptr, 0);
    const auto sums = tov::Buf<KfdFaceCandidate>::zeroed(classes, memory);
    // Without memory the hits aren't replaced; the flag carries the failure, as there is no return
    // value.
    if (shortLived && classes > 0 && sums)
        replaceByClasses(memory, *hits, *labels, sums, groups, engine->direction, *engine);
    else
        engine->outOfMemory = true;
    fpkf_kfReleaseMemStorage(&shortLived, memory);
}

// Returns 1 just when the newest hit and a so far unpaired one form a new pair, whose mean goes to
// `out`. The sequence must not be empty.
int32_t FDGroupSeqElement(PlatMemHandle, KfdSeq* hits, KfdFaceEngine* engine, KfdFaceCandidate* out) {
    auto& newest = *static_cast<KfdFaceCandidate*>(fpkf_kfGetSeqElem(hits, -1, nullptr));
    KfdFaceCandidate* const partner = partnerOf(newest, *hits);
    if (!partner || partner->height == 0) {
        newest.height = engine->labelCounter++;
        return 0;
    }
    // Read before the label is overwritten. A third hit on the same face is marked as paired but
    // doesn't report the pair again.
    const bool taken = partner->height == kPaired;
    newest.height = partner->height = kPaired;
    if (taken) return 0;
    // Halves round up: 10 and 13 give 48 >> 2 = 12.
    const auto mid = [](int32_t a, int32_t b) { return ((a + b) * 2 + 2) >> 2; };
    const int32_t size = mid(newest.width, partner->width);
    *out = {std::max(newest.score, partner->score),
            partner->view,
            mid(newest.x, partner->x),
            mid(newest.y, partner->y),
            size,
            size,
            2};
    return 1;
}

int32_t FDGroupSeqEleandDataAssociation(PlatMemHandle memory, KfdSeq* hits, KfdSeq* groups, KfdSeq* scratch,
                                        KfdFaceEngine* engine, KfdTrackList* tracks,
                                        KfdFaceResult* resultView, KfdFaceCallback callback, void* user) {
    KfdFaceCandidate pair;
    if (hits->elemCount == 0 || !FDGroupSeqElement(memory, hits, engine, &pair)) return 0;
    pair.view = tov::groupedView(pair.view, engine->direction);
    hideSkinAround(pair, tov::planeOf(*engine->skinMask));
    tov::push(*engine, groups, pair, memory);
    return FDTrackFaceSeq(tracks, engine, groups, scratch, memory, resultView, callback, user);
}

void FDPurifyFaceSeqEle(PlatMemHandle memory, KfdSeq* seq, KfdSeq* scratch) {
    fpkf_kfClearSeq(scratch);
    for (KfdFaceCandidate hit : Candidates(seq)) {
        if (hit.height == kPaired) continue;
        hit.height = hit.width;
        fpkf_kfSeqPush(scratch, &hit, memory);
    }
    fpkf_kfClearSeq(seq);
    for (const KfdFaceCandidate& hit : Candidates(scratch)) fpkf_kfSeqPush(seq, &hit, memory);
}

void CollectRemainRect(PlatMemHandle memory, KfdFaceEngine* engine) {
    for (KfdSeq* const seq : engine->auxiliary) {
        for (const KfdFaceCandidate& hit : Candidates(seq)) {
            if (!tov::push(*engine, engine->candidates, hit, memory)) return;
        }
    }
}

// Bit 0 tells that one area is at least five times the other, bit 1 that the overlap exceeds a
// quarter of the smaller one. A box of 10 by 10 in the corner of one of 20 by 25 gives 500 / 100 =
// 5 and a full overlap, hence 3.
int32_t isOverlappedRect(KfdPoint aTopLeft, KfdPoint aBottomRight, KfdPoint bTopLeft, KfdPoint bBottomRight) {
    const auto area = [](KfdPoint topLeft, KfdPoint bottomRight) {
        // Corners are inclusive, so a box from 0 to 9 is 10 wide.
        return (int64_t{bottomRight.x} - topLeft.x + 1) * (int64_t{bottomRight.y} - topLeft.y + 1);
    };
    const int64_t a = area(aTopLeft, aBottomRight), b = area(bTopLeft, bBottomRight), small = std::min(a, b);
    const KfdPoint topLeft{std::max(aTopLeft.x, bTopLeft.x), std::max(aTopLeft.y, bTopLeft.y)},
        bottomRight{std::min(aBottomRight.x, bBottomRight.x), std::min(aBottomRight.y, bBottomRight.y)};
    // Boxes that share just one row or column don't meet.
    const bool meet = bottomRight.x > topLeft.x && bottomRight.y > topLeft.y;
    const int32_t unequal = small > 0 && std::max(a, b) / small > 4;
    const int32_t overlap = meet && 4 * area(topLeft, bottomRight) > small;
    return unequal | overlap << 1;
}
