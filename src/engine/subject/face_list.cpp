/*
 * Fills the lists of faces, extra regions and bodies in `context.faces`, pairs faces with bodies,
 * and turns the lists with the images. prepareFaceList empties the lists, copies and scales the
 * caller's, sorts the faces, matches bodies and then filters the extra regions. The sort has to
 * come before the matching, because pairs are stored as positions in the lists. rotateFaceList
 * later turns all three lists in place, and zvkRotateFaceListBack undoes that for the faces alone.
 */
#include "engine/subject/face_list.h"

#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"

namespace tov {
namespace {

// Where the two don't meet, the intersection comes out inside out and areaOf makes it 0.
int64_t sharedArea(const __tag_rect& a, const __tag_rect& b) {
    return areaOf({std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                   std::min(a.bottom, b.bottom)});
}

__tag_rect scaled(const __tag_rect& r, float scale) {
    // The added half turns the cut to an integer into rounding: 101 at a scale of 0.5 gives 51.
    const auto at = [scale](int32_t c) { return truncSat<int32_t>(static_cast<float>(c) * scale + 0.5f); };
    return withinReach({at(r.left), at(r.top), at(r.right), at(r.bottom)});
}

int32_t countOf(const DisparityInputList& list, int32_t most) {
    // A negative count is taken as 0. Entries past `most` are left out in the caller's order,
    // before the faces are sorted by size.
    return list.rects && list.values ? std::clamp(list.count, 0, most) : 0;
}

void copyFaceListScaled(const DisparityInputList& list, float scale, WorkFaceList& f) {
    f.faceCount = countOf(list, WorkFaceList::kMaxFaces);
    for (int i = 0; i < f.faceCount; ++i)
        f.face[i] = {scaled(list.rects[i], scale), headFrom(list.values[i], Head::unknown)};
}

void copyExtraListScaled(const DisparityInputList& list, float scale, WorkFaceList& f) {
    f.extraCount = countOf(list, WorkFaceList::kMaxExtras);
    for (int i = 0; i < f.extraCount; ++i) {
        f.extraRect[i] = scaled(list.rects[i], scale);
        f.extraValue[i] = list.values[i];
    }
}

/// Detectors may draw bodies over the edge of an image of size `image`.
void copyBodyListClamped(const DisparityInputList& list, MatSize image, float scale, WorkFaceList& f) {
    f.bodyCount = countOf(list, WorkFaceList::kMaxBodies);
    for (int i = 0; i < f.bodyCount; ++i) {
        const __tag_rect r = list.rects[i];
        // The cut is in the caller's pixels, so it must come before scaling: in an image 4000
        // wide, a right side of 4200 becomes 4000 and, at 0.25, 1000.
        f.bodyRect[i] = scaled({std::max(r.left, 0), std::max(r.top, 0), std::min(r.right, image.width),
                                std::min(r.bottom, image.height)},
                               scale);
        f.bodyValue[i] = list.values[i];
    }
}

void sortFacesByArea(WorkFaceList& f) {
    std::stable_sort(f.face, f.face + f.faceCount,
                     [](const Face& a, const Face& b) { return areaOf(a.rect) > areaOf(b.rect); });
}

/// Gives every face the free body that covers it best. Where several cover it wholly, smaller faces choose
/// first, by the body whose middle is nearest across the direction of the head.
class BodyMatcher {
  public:
    explicit BodyMatcher(WorkFaceList& f) : f_(f) {
        // -2 marks slots beyond the counts, -1 entries that are still free. Tests for a partner
        // ask for 0 or more, so both mean none.
        std::fill_n(f.faceBodyIndex, WorkFaceList::kMaxFaces, -2);
        std::fill_n(f.bodyFaceIndex, WorkFaceList::kMaxBodies, -2);
        std::fill_n(f.faceBodyIndex, f.faceCount, -1);
        std::fill_n(f.bodyFaceIndex, f.bodyCount, -1);
    }

    // The first round goes from the largest face down and settles those that at most one free body
    // covers wholly. The second goes from the smallest up and counts again: a face that had two
    // such bodies may have one left, and takes it whatever its head's direction. Where nothing
    // fits, the face stays at -1.
    void run() {
        for (int i = 0; i < f_.faceCount; ++i) {
            const Candidates c = candidates(i);
            if (c.whole < 2) takeBest(i, c);
        }
        for (int i = f_.faceCount - 1; i >= 0; --i) {
            if (f_.faceBodyIndex[i] >= 0) continue;
            const Candidates c = candidates(i);
            if (c.whole < 2) {
                takeBest(i, c);
            } else if (const int body = nearestWhole(i); body >= 0) {
                take(i, body);
            }
        }
    }

  private:
    struct Candidates {
        int best = -1;
        int64_t percent = 0;
        int whole = 0;  // bodies that cover the face wholly
    };

    // Percents are rounded down, so 100 means full cover: 9999 of 10000 shared pixels give 99. A
    // face without area gets 0 and so no body.
    int64_t percentInside(int face, int body) const {
        const int64_t size = areaOf(f_.face[face].rect);
        return size > 0 ? sharedArea(f_.face[face].rect, f_.bodyRect[body]) * 100 / size : 0;
    }

    Candidates candidates(int face) const {
        Candidates c;
        for (int body = 0; body < f_.bodyCount; ++body) {
            if (f_.bodyFaceIndex[body] >= 0) continue;
            const int64_t percent = percentInside(face, body);
            if (percent == 100) ++c.whole;
            // On a tie the earlier body stays. `best` is still -1 where no free body touches the
            // face; the limit in takeBest keeps that from becoming an index.
            if (percent > c.percent) {
                c.percent = percent;
                c.best = body;
            }
        }
        return c;
    }

    // Upright heads compare the middles from left to right, sideways ones from top to bottom. An
    // unknown head gives no direction to compare, so the face goes without a body.
    int nearestWhole(int face) const {
        const Head head = f_.face[face].head;
        if (head == Head::unknown) return -1;
        const bool upright = head == Head::up || head == Head::down;
        const auto middle = [upright](const __tag_rect& r) {
            return upright ? (r.left + r.right) / 2 : (r.top + r.bottom) / 2;
        };
        int nearest = -1, distance = 1000000;
        for (int body = 0; body < f_.bodyCount; ++body) {
            if (f_.bodyFaceIndex[body] >= 0 || percentInside(face, body) != 100) continue;
            const int d = std::abs(middle(f_.bodyRect[body]) - middle(f_.face[face].rect));
            if (d < distance) {
                distance = d;
                nearest = body;
            }
        }
        return nearest;
    }

    void takeBest(int face, const Candidates& c) {
        if (c.percent >= 81) take(face, c.best);
    }

    // Both entries are needed: the body's takes it out of later counts, the face's keeps the
    // second round from choosing again.
    void take(int face, int body) {
        f_.faceBodyIndex[face] = body;
        f_.bodyFaceIndex[body] = face;
    }

    WorkFaceList& f_;
};

/// An extra region that lies mostly on a face, or under one, is that face again.
void dropExtrasOnFaces(WorkFaceList& f) {
    int kept = 0;
    for (int k = 0; k < f.extraCount; ++k) {
        const __tag_rect extra = f.extraRect[k];
        const bool isFace = std::any_of(f.face, f.face + f.faceCount,
                                        [&](const Face& face) { return coverEachOther(extra, face.rect); });
        if (isFace) continue;
        // `kept` never passes `k`, so closing the gaps in place overwrites no entry still to be
        // read.
        f.extraRect[kept] = extra;
        f.extraValue[kept++] = f.extraValue[k];
    }
    // Without a face the extra regions are dropped too.
    f.extraCount = f.faceCount > 0 ? kept : 0;
}

Head turned(Head head, int degree) {
    if (head == Head::unknown) return head;
    constexpr Head kQuarter[] = {Head::right, Head::up, Head::down, Head::left};
    // One step per quarter turn, so 270 takes three. The table is indexed by the enum's value less
    // one and must follow its numbering.
    for (int turn = 0; turn < degree; turn += 90) head = kQuarter[static_cast<int>(head) - 1];
    return head;
}

void rotateRectList(__tag_rect* rects, int count, MatSize image, int degree) {
    for (int i = 0; i < count; ++i) rects[i] = turnedRect(rects[i], image, degree);
}

void rotateFaceRects(WorkFaceList& f, MatSize image, int degree) {
    for (Face& face : std::span(f.face, static_cast<size_t>(f.faceCount)))
        face = {turnedRect(face.rect, image, degree), turned(face.head, degree)};
}

RectListView view(__tag_rect* rects, int32_t* values, int32_t count) {
    return count > 0 ? RectListView{rects, values, count} : RectListView{};
}

}  // namespace

// `image` is the size before the turn. In an image of 100 by 50, 90 degrees take {10, 5, 30, 20}
// to {30, 10, 45, 30}.
__tag_rect turnedRect(const __tag_rect& r, MatSize image, int degree) {
    const int32_t w = image.width, h = image.height;
    switch (degree) {
        case 90:
            return {h - r.bottom, r.left, h - r.top, r.right};
        case 180:
            return {w - r.right, h - r.bottom, w - r.left, h - r.top};
        case 270:
            return {r.top, w - r.right, r.bottom, w - r.left};
        default:
            return r;
    }
}

Status prepareFaceList(TovZvkContext& context, const __tag_PXFR_OFFSCREEN* mainImage,
                       const DisparityInputInfo& info, float scale) {
    WorkFaceList& f = context.faces;
    // Emptied before the test, so that a failed call leaves no lists of an earlier request behind.
    f = {};
    if (!mainImage) return Status::invalid;

    copyFaceListScaled(info.faces, scale, f);
    copyExtraListScaled(info.extras, scale, f);
    copyBodyListClamped(info.bodies, {mainImage->width, mainImage->height}, scale, f);
    sortFacesByArea(f);
    BodyMatcher(f).run();
    dropExtrasOnFaces(f);
    return Status::ok;
}

// A second call would turn the lists again. Their order doesn't change, so the pairs of faces and
// bodies still hold.
SubjectLists rotateFaceList(TovZvkContext& context, int degree) {
    WorkFaceList& f = context.faces;
    const MatSize image{context.workWidth, context.workHeight};
    rotateRectList(f.extraRect, f.extraCount, image, degree);
    rotateFaceRects(f, image, degree);
    rotateRectList(f.bodyRect, f.bodyCount, image, degree);
    return {f.faces(), view(f.extraRect, f.extraValue, f.extraCount),
            view(f.bodyRect, f.bodyValue, f.bodyCount)};
}

void zvkRotateFaceListBack(WorkFaceList& f, MatSize map, int degree) {
    // The rest of the full circle brings a face back: after 90 degrees, {30, 10, 45, 30} in a map
    // of 50 by 100 is turned by 270 to {10, 5, 30, 20}.
    if (degree == 90 || degree == 180 || degree == 270) rotateFaceRects(f, map, 360 - degree);
}

void expandFaceRect(const Face& whole, FaceGrowth g, int margin, MatSize image, __tag_rect& inner,
                    __tag_rect& outer) {
    const auto& [face, head] = whole;
    // By how much the image's left, right, top and bottom sides move out.
    float left = g.left, right = g.right, top = g.head, bottom = g.chin;
    // The growth is given as seen from the face, so it is reassigned to the image's sides: with
    // the head to the left, `g.head` moves the left side and `g.right` the top. An unknown head is
    // treated as upright.
    if (head == Head::left) {
        left = g.head, right = g.chin, top = g.right, bottom = g.left;
    } else if (head == Head::right) {
        left = g.chin, right = g.head, top = g.left, bottom = g.right;
    } else if (head == Head::down) {
        left = g.right, right = g.left, top = g.chin, bottom = g.head;
    }
    const float width = static_cast<float>(face.right - face.left),
                height = static_cast<float>(face.bottom - face.top);
    const auto moved = [](int32_t side, float by) {
        return truncSat<int32_t>(static_cast<float>(side) + by);
    };
    const __tag_rect grown{moved(face.left, -left * width), moved(face.top, -top * height),
                           moved(face.right, right * width), moved(face.bottom, bottom * height)};
    // Both results start from the uncut rectangle: a left side at -10 gives 0 for both, one at 50
    // with a margin of 31 gives 50 and 19.
    const auto inside = [&](int by) {
        return __tag_rect{std::max(grown.left - by, 0), std::max(grown.top - by, 0),
                          std::min(grown.right + by, image.width - 1),
                          std::min(grown.bottom + by, image.height - 1)};
    };
    inner = inside(0);
    outer = inside(margin);
}

// Each side is held at 0 by itself, since two negative sides would multiply to a positive area.
int64_t areaOf(const __tag_rect& r) {
    return std::max<int64_t>(int64_t{r.right} - r.left, 0) * std::max<int64_t>(int64_t{r.bottom} - r.top, 0);
}

// Exactly half isn't enough, and a rectangle without area covers nothing, which also avoids
// dividing by 0.
bool coverEachOther(const __tag_rect& a, const __tag_rect& b) {
    const int64_t smaller = std::min(areaOf(a), areaOf(b));
    return smaller > 0 && static_cast<float>(sharedArea(a, b)) / static_cast<float>(smaller) > 0.5f;
}

__tag_rect expandRectByFactor(const __tag_rect& r, MatSize image, float factor) {
    const float dx = static_cast<float>(r.right - r.left) * factor,
                dy = static_cast<float>(r.bottom - r.top) * factor;
    return {std::max(truncSat<int32_t>(static_cast<float>(r.left) - dx), 0),
            std::max(truncSat<int32_t>(static_cast<float>(r.top) - dy), 0),
            std::min(truncSat<int32_t>(static_cast<float>(r.right) + dx), image.width - 1),
            std::min(truncSat<int32_t>(static_cast<float>(r.bottom) + dy), image.height - 1)};
}

}  // namespace tov
