// The list of faces that a detection holds: matches what each pass found with it, adds new faces, closes
// gaps.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/numeric.h"
#include "face/engine.h"
#include "face/memory.h"
#include "face/report.h"

namespace {

using tov::Buf;
using tov::Candidates;
using tov::FaceLists;
using tov::FaceSettings;

struct Centre {
    int x, y;
};
Centre centreOf(const KfdFaceCandidate& c) { return {c.x + c.width / 2, c.y + c.height / 2}; }

bool holds(const __tag_rect& r, const KfdFaceCandidate& c) {
    const Centre at = centreOf(c);
    return at.x >= r.left && at.x <= r.right && at.y >= r.top && at.y <= r.bottom;
}

/// Where groups show a face that is already confirmed: the cascades see less of a chin than there is. Heads
/// that point right get no more room.
__tag_rect withChin(__tag_rect r, int direction) {
    const int more = (r.right - r.left + 1) / 20;
    if (direction == 3) r.left += more;
    if (direction == 2) r.right += more;
    if (direction == 1) r.bottom += more;
    return r;
}

/// The same around a group that has just been found, whose size is less certain.
__tag_rect surroundings(__tag_rect r, int direction) {
    const int more = (r.right - r.left + 1) / 3;
    if (direction == 3) r.left -= more;
    if (direction == 2 || direction == 3) r.right += more;
    if (direction == 1) r.bottom += more;
    return r;
}

/// A copy of a list whose elements can be marked as used.
struct Marked {
    Buf<KfdFaceCandidate> items;
    Buf<uint8_t> used;

    Marked(const KfdSeq& seq, FaceLists& lists, PlatMemHandle memory)
        : items(Buf<KfdFaceCandidate>::alloc(seq.elemCount, memory)),
          used(Buf<uint8_t>::zeroed(seq.elemCount, memory)) {
        if (*this)
            std::copy(Candidates(&seq).begin(), Candidates(&seq).end(), items.begin());
        else
            lists.outOfMemory = true;
    }
    explicit operator bool() const { return items && used; }
    int64_t size() const { return items.size(); }

    void useIn(const __tag_rect& r) const {
        for (int64_t i = 0; i < size(); ++i) used[i] |= holds(r, items[i]);
    }
    void pushUnused(KfdSeq* seq, FaceLists& lists, PlatMemHandle memory) const {
        for (int64_t i = 0; i < size(); ++i) {
            if (!used[i]) tov::push(lists, seq, items[i], memory);
        }
    }
};

/// How well a group continues a face of width W: its score, less when its size differs.
int32_t weight(const KfdFaceCandidate& group, int W) {
    const float w = static_cast<float>(group.width), wide = static_cast<float>(W);
    const float change = w * w / (wide * wide) - 1;
    return tov::truncSat<int32_t>((1 - change * change / 5) * static_cast<float>(group.score));
}

/// A group of another size than the face that it continues keeps its centre and takes the face's size.
void keepSize(KfdFaceCandidate& group, int W, KfdSize work) {
    const int64_t was = int64_t{W} * W, is = int64_t{group.width} * group.width;
    if (2 * was >= is && was <= 2 * is) return;
    const int move = (group.width >> 1) - (W >> 1);
    group.x = std::max(group.x + move, 0);
    group.y = std::max(group.y + move, 0);
    if (group.x + W > work.width) group.x = work.width - W;
    if (group.y + W > work.height) group.y = work.height - W;
    group.width = group.height = W;
}

__tag_rect rectOf(const KfdFaceCandidate& c) { return {c.x, c.y, c.x + c.width - 1, c.y + c.height - 1}; }

/// Gives the best group inside a held face to that face, and uses up the others that show it. False without
/// one.
bool continueFace(__tag_rect& held, const Marked& groups, KfdSize work, int direction) {
    const int W = held.right - held.left + 1;
    int best = -1, most = 0;
    for (int g = 0; g < groups.size(); ++g) {
        if (groups.used[g] || !holds(held, groups.items[g])) continue;
        groups.used[g] = 1;
        if (const int32_t w = weight(groups.items[g], W); w > most) {
            most = w;
            best = g;
        }
    }
    if (best < 0) return false;
    KfdFaceCandidate winner = groups.items[best];
    keepSize(winner, W, work);
    held = rectOf(winner);
    groups.useIn(surroundings(held, direction));
    return true;
}

int64_t area(const KfdFaceCandidate& c) { return int64_t{c.width} * c.height; }

int64_t overlap(const KfdFaceCandidate& a, const KfdFaceCandidate& b) {
    const int64_t w = std::min(a.x + a.width, b.x + b.width) - std::max(a.x, b.x),
                  h = std::min(a.y + a.height, b.y + b.height) - std::max(a.y, b.y);
    return w > 0 && h > 0 ? w * h : 0;
}

/// They show one face when they share more than 3 / `parts` of either, and their sizes are alike.
bool sameFace(const KfdFaceCandidate& a, const KfdFaceCandidate& b, int parts) {
    const int64_t areaA = area(a), areaB = area(b), small = std::min(areaA, areaB);
    return small > 0 && std::max(areaA, areaB) / small <= 4 && parts * overlap(a, b) > 3 * small;
}

bool better(const KfdFaceCandidate& a, const KfdFaceCandidate& than, int direction) {
    if (a.neighbours != than.neighbours) return a.neighbours > than.neighbours;
    return (a.width <= 24 && direction == 1) || a.score > than.score;
}

/// Replaces the list by the best of each set of candidates that overlap, directly or through others.
bool mergeOverlapping(KfdSeq* seq, int parts, int direction, FaceLists& lists, PlatMemHandle memory) {
    const Marked all(*seq, lists, memory);
    const auto queue = Buf<int32_t>::alloc(all.size(), memory);
    if (!all || !queue) {
        lists.outOfMemory = true;
        return false;
    }
    fpkf_kfClearSeq(seq);
    for (int32_t first = 0; first < all.size(); ++first) {
        if (all.used[first]) continue;
        all.used[first] = 1;
        int32_t end = 0;
        queue[end++] = first;
        for (int32_t next = 0; next < end; ++next) {
            for (int32_t i = first + 1; i < all.size(); ++i) {
                if (all.used[i] || !sameFace(all.items[queue[next]], all.items[i], parts)) continue;
                all.used[i] = 1;
                queue[end++] = i;
            }
        }
        std::sort(queue.begin(), queue.begin() + end);
        const KfdFaceCandidate* pick = &all.items[first];
        for (int32_t i = 1; i < end; ++i) {
            const KfdFaceCandidate& other = all.items[queue[i]];
            if (better(other, *pick, direction)) pick = &other;
        }
        tov::push(lists, seq, *pick, memory);
    }
    return true;
}

/// Marks what lies inside a candidate of more than four times its area: part of a face, taken for one.
void dropInner(const Marked& list) {
    for (int64_t i = 0; i < list.size(); ++i) {
        const KfdFaceCandidate& a = list.items[i];
        list.used[i] = std::any_of(list.items.begin(), list.items.end(), [&](const KfdFaceCandidate& b) {
            return 4 * area(a) < area(b) && a.x > b.x && a.y > b.y && a.x + a.width < b.x + b.width &&
                   a.y + a.height < b.y + b.height;
        });
    }
}

/// The greater, the earlier a face is added. `middle` is the point to which faces should be near.
int64_t priority(const KfdFaceCandidate& c, int32_t order, KfdPoint middle) {
    switch (order) {
        case KFD_LARGEST_FIRST:
            return c.width;
        case KFD_CENTRE_FIRST:
            return -std::abs(int64_t{c.x} + (c.width >> 1) - middle.x) -
                   std::abs(int64_t{c.y} + (c.width >> 1) - middle.y);
        default:
            return c.score;
    }
}

/// Moves candidates that are `eligible` to the list of faces while there is room; `added(entry, candidate)`
/// hears of each. Returns how many.
template <class Eligible, class Added>
int addFaces(const Marked& list, KfdTrackList& tracks, const FaceSettings& settings, KfdPoint middle,
             Eligible eligible, Added added) {
    int count = 0;
    for (; tracks.count < settings.maxFaceNum; ++count) {
        int64_t best = -1, most = 0;
        for (int64_t i = 0; i < list.size(); ++i) {
            if (list.used[i] || !eligible(list.items[i])) continue;
            const int64_t p = priority(list.items[i], settings.outputPriority, middle);
            if (best >= 0 && p <= most) continue;
            best = i;
            most = p;
        }
        if (best < 0) break;
        const KfdFaceCandidate& c = list.items[best];
        const int entry = tracks.count++;
        list.used[best] = 1;
        tracks.present[entry] = 1;
        tracks.rects[entry] = rectOf(c);
        tracks.views[entry] = c.view;
        added(entry, c);
    }
    return count;
}

/// Adds what is left in `groups` as new faces and keeps the rest there.
int addGroups(KfdTrackList& tracks, KfdFaceEngine& engine, KfdSeq* groups, PlatMemHandle memory) {
    if (groups->elemCount == 0 || !mergeOverlapping(groups, 5, engine.direction, engine, memory)) return 0;
    const Marked list(*groups, engine, memory);
    if (!list) return 0;
    dropInner(list);
    const int count = addFaces(
        list, tracks, engine, {engine.workWidth >> 1, engine.workHeight >> 1},
        [&](const KfdFaceCandidate& c) { return engine.direction == 1 || c.neighbours >= 2; },
        [&](int entry, const KfdFaceCandidate& c) {
            if (c.neighbours < 4) return;  // to be confirmed
            tov::blankSkin(engine, c.x, c.y, c.width);
            tracks.verified[entry] = 1;
        });
    fpkf_kfClearSeq(groups);
    list.pushUnused(groups, engine, memory);
    return count;
}

}  // namespace

int32_t FDTrackFaceSeq(KfdTrackList* tracks, KfdFaceEngine* engine, KfdSeq* groups, KfdSeq* scratch,
                       PlatMemHandle memory, KfdFaceResult* resultView, KfdFaceCallback callback,
                       void* user) {
    if (groups->elemCount == 0) return 0;
    const Marked found(*groups, *engine, memory);
    if (!found) return 0;
    bool allMatched = true;
    int changes = 0;
    for (int i = 0; i < tracks->count; ++i) {
        __tag_rect& r = tracks->rects[i];
        if (tracks->verified[i]) {
            found.useIn(withChin(r, engine->direction));
        } else if (continueFace(r, found, engine->workSize(), engine->direction)) {
            tracks->present[i] = 1;
            ++changes;
        } else {
            allMatched = false;
        }
    }
    fpkf_kfClearSeq(scratch);
    fpkf_kfClearSeq(groups);
    found.pushUnused(groups, *engine, memory);
    if (tracks->count < engine->maxFaceNum) changes += addGroups(*tracks, *engine, groups, memory);
    if (callback && changes > 0) tov::reportProgress(*resultView, *tracks, *engine, {callback, user});
    return allMatched && tracks->count >= engine->maxFaceNum;
}

KfdTrackList* MoveTrackHist(KfdTrackList* tracks, KfdFaceEngine* engine) {
    KfdTrackList& t = *tracks;
    int last = std::max(t.count, engine->maxFaceNum) - 1, count = 0;
    for (; count <= last; ++count) {
        if (t.present[count]) continue;
        while (last > count && !t.present[last]) --last;
        if (last == count) break;
        t.rects[count] = t.rects[last];
        t.views[count] = t.views[last];
        t.verified[count] = t.verified[last];
        t.present[count] = std::exchange(t.present[last], 0);
    }
    t.count = count;
    return tracks;
}

void tov::blankSkin(const FacePicture& picture, int x, int y, int width) {
    const KfdImage& mask = *picture.skinMask;
    const int x0 = std::max(x, 0) >> 1, y0 = std::max(y, 0) >> 1;
    const int side = std::min({width >> 1, mask.width - 1 - x0, mask.height - 1 - y0});
    for (int row = y0; row < y0 + side - 1; ++row) std::fill_n(planeOf(mask).row(row) + x0, side, uint8_t{0});
}

void tov::selectRemaining(KfdTrackList& tracks, KfdFaceEngine& engine, PlatMemHandle memory) {
    const Marked all(*engine.candidates, engine, memory);
    if (!all) return;
    for (int i = 0; i < tracks.count; ++i) {
        const __tag_rect& r = tracks.rects[i];
        all.useIn(tracks.present[i] ? withChin(r, engine.direction) : r);
    }
    MoveTrackHist(&tracks, &engine);
    if (tracks.count >= engine.maxFaceNum) return;
    fpkf_kfClearSeq(engine.candidates);
    all.pushUnused(engine.candidates, engine, memory);
    if (!mergeOverlapping(engine.candidates, 4, engine.direction, engine, memory)) return;
    const Marked rest(*engine.candidates, engine, memory);
    if (!rest) return;
    dropInner(rest);
    constexpr int32_t kStrong = 100;
    const int middle = engine.workGray->width / 2;
    addFaces(
        rest, tracks, engine, {middle, middle}, [](const KfdFaceCandidate& c) { return c.score > kStrong; },
        [](int, const KfdFaceCandidate&) {});
}
