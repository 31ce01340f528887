// Joins hands to a body's mask, and drops what belongs to no face.
#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "base/plane.h"
#include "mat/regions.h"
#include "tovalin/toolkit/segmentation_tools.h"

namespace {

using tov::Buf;
using tov::Plane;

/// Rectangles without a hand or a face often have their ends swapped, at the extremes of their type.
bool isEmpty(const __tag_rect& r) { return r.right <= r.left || r.bottom <= r.top; }

/// Where a hand's mask and the body's cover each other.
class Hand {
  public:
    // The mask is borrowed and must outlive this object; the rectangle is copied.
    Hand(const uint8_t* mask, const __tag_rect& rect, int32_t width, int32_t height)
        : mask_(mask), rect_(rect), width_(width), height_(height) {}

    /// Calls visit(hand's value, body's place) for every shared pixel.
    template <class Visit>
    void visit(Visit visit) const {
        // A null mask is skipped like an empty rectangle, so one absent hand doesn't spoil the
        // merge of the others.
        if (!mask_ || isEmpty(rect_)) return;
        // The hand's rows are as long as its whole rectangle, even where that sticks out of the
        // body. From left -2 to right 8 the pitch is 10, and body column 0 reads the third value
        // of the row. The right and lower ends are exclusive, and 64 bits keep extreme ends from
        // overflowing.
        const int64_t pitch = int64_t{rect_.right} - rect_.left;
        for (int32_t y = std::max(rect_.top, 0); y < std::min(rect_.bottom, height_); ++y)
            for (int32_t x = std::max(rect_.left, 0); x < std::min(rect_.right, width_); ++x)
                visit(mask_[(int64_t{y} - rect_.top) * pitch + x - rect_.left], int64_t{y} * width_ + x);
    }

  private:
    const uint8_t* mask_;
    __tag_rect rect_;
    int32_t width_, height_;
};

// `cleaned` spares strong pixels of small loose areas and takes the larger value under a sure
// hand; `vanish` clears such areas whole and puts the hand's value in place of the body's.
enum class Weak { cleaned, vanish };  ///< what becomes of loose parts, and of a body below a sure hand

// Runs a 3 by 3 median over the rectangle and one more pixel on each side, so that the border
// between hand and body lies within the filter's reach.
int32_t smoothSeam(PlatMemHandle memory, const __tag_rect& rect, uint8_t* body, int32_t height,
                   int32_t width) {
    if (isEmpty(rect)) return 0;
    // Clamping before the subtraction avoids an overflow at extreme ends. With left 5 and right 10
    // in a wide mask, the part begins at column 4 and is 7 wide, up to column 10.
    const int32_t left = std::max(rect.left, 1) - 1, top = std::max(rect.top, 1) - 1;
    const int32_t w = std::min(rect.right, width - 1) + 1 - left,
                  h = std::min(rect.bottom, height - 1) + 1 - top;
    // This happens when the rectangle lies beside the body, where there is nothing to smooth.
    if (w < 1 || h < 1) return 0;
    const auto part = Buf<uint8_t>::alloc(int64_t{w} * h, memory),
               smooth = Buf<uint8_t>::alloc(int64_t{w} * h, memory);
    if (!part || !smooth) return 4;
    // A view into the body with the body's pitch. The part is copied out because media_filer()
    // expects rows without gaps and a destination of its own.
    const Plane<uint8_t> window{body + int64_t{top} * width + left, w, h, width};
    copyPlane(window, part.plane(w, h));
    // A rectangle that is too small for the filter stays as it is.
    if (media_filer(part.data(), smooth.data(), h, w, 3) != 0) return 0;
    copyPlane(smooth.plane(w, h), window);
    return 0;
}

// Cleans the body around the hands, puts the hands in, smooths the seams and then the whole mask.
// The body is changed in place, but only after the work buffer has been cleaned, so a failure up
// to then leaves it as it was.
int32_t mergeHands(PlatMemHandle memory, const uint8_t* const* hands, const __tag_rect* rects,
                   int32_t handCount, uint8_t* body, int32_t height, int32_t width, int32_t handThreshold,
                   float minArea, Weak weak) {
    // This comes before the checks on pointers: without hands the call succeeds and changes
    // nothing, whatever else is passed.
    if (handCount < 1) return 0;
    if (!hands || !rects || !body || height < 1 || width < 1) return 2;
    // A negative threshold selects 220. Only values above the threshold count as sure.
    const int32_t sure = handThreshold < 0 ? 220 : handThreshold;
    const int64_t size = int64_t{width} * height;
    const auto work = Buf<uint8_t>::alloc(size, memory);
    if (!work) return 4;
    std::memcpy(work.data(), body, static_cast<size_t>(size));
    const auto eachHand = [&](auto change) {
        for (int32_t i = 0; i < handCount; ++i) Hand(hands[i], rects[i], width, height).visit(change);
    };

    // Blanking the sure hands cuts the body there, so what hung together only through a hand
    // becomes an area of its own and can be cleared as loose.
    eachHand([&](uint8_t hand, int64_t at) {
        if (hand > sure) work[at] = 0;
    });
    // A negative minArea is replaced by a fifth of the first rectangle that isn't empty, 400
    // pixels for 50 by 40; the loop then ends. If all are empty it stays negative, and nothing
    // counts as too small.
    for (int32_t i = 0; i < handCount && minArea < 0; ++i) {
        if (isEmpty(rects[i])) continue;
        const double area =
            0.2 * (double{1} * rects[i].right - rects[i].left) * (double{1} * rects[i].bottom - rects[i].top);
        minArea = std::max(minArea, static_cast<float>(area));
    }
    // Must precede the clearing, which counts every value from 1 up: faint pixels would otherwise
    // link separate areas and add to their size.
    std::for_each(work.begin(), work.end(), [](uint8_t& p) { p = p > 128 ? p : 0; });
    int32_t areas = 0;
    const auto clear = weak == Weak::vanish ? remove_isolated_area_TH : remove_isolated_area_for_handmerge;
    if (const int32_t status = clear(memory, work.data(), height, width, minArea, &areas)) return status;

    eachHand([&](uint8_t hand, int64_t at) {
        if (hand > sure) {
            // With a hand of 230 over a body of 250, `vanish` stores 230 and `cleaned` keeps 250.
            body[at] = weak == Weak::vanish ? hand : std::max(hand, body[at]);
        } else {
            // Elsewhere in the rectangle the cleaned copy is used, so body values of 128 or less
            // become 0 there. Outside all rectangles the body isn't touched by this pass.
            body[at] = work[at];
        }
    });
    for (int32_t i = 0; i < handCount; ++i)
        if (const int32_t status = smoothSeam(memory, rects[i], body, height, width)) return status;
    // The work buffer is no longer needed and takes the filter's result. If the mask is too small
    // for the filter, the body stays unsmoothed.
    if (media_filer(body, work.data(), height, width, 3) == 0)
        std::memcpy(body, work.data(), static_cast<size_t>(size));
    // Brings back what the medians took from the hands, and what one hand's pass overwrote where
    // another's rectangle overlaps it. Values below the threshold count here as well.
    eachHand([&](uint8_t hand, int64_t at) { body[at] = std::max(hand, body[at]); });
    return 0;
}

}  // namespace

int32_t Merge_Hands2bodyv2(PlatMemHandle memory, const uint8_t* const* hands, const __tag_rect* rects,
                           int32_t handCount, uint8_t* body, int32_t height, int32_t width,
                           int32_t handThreshold, float minArea) {
    return mergeHands(memory, hands, rects, handCount, body, height, width, handThreshold, minArea,
                      Weak::cleaned);
}
int32_t Merge_Hands2body_Tovnet(PlatMemHandle memory, const uint8_t* const* hands, const __tag_rect* rects,
                                int32_t handCount, uint8_t* body, int32_t height, int32_t width,
                                int32_t handThreshold, float minArea) {
    return mergeHands(memory, hands, rects, handCount, body, height, width, handThreshold, minArea,
                      Weak::vanish);
}

// Keeps the regions of the mask that contain the middle of a face and sets all else to 0, in
// place. Without faces the whole mask is cleared.
int32_t Remove_Noportrait_Area(PlatMemHandle memory, __tag_PXFR_OFFSCREEN* mask,
                               const _tag_SEG_FACE_PARAM* faces, int32_t threshold) {
    if (!mask || !faces || mask->format != TOV_GRAY8 || !mask->planes[0] || mask->width < 1 ||
        mask->height < 1 || (faces->count > 0 && !faces->rects)) {
        return 2;
    }
    const int32_t w = mask->width, h = mask->height;
    // A pitch of 0 means that the rows follow each other without gaps.
    const Plane<uint8_t> values{mask->planes[0], w, h, mask->pitches[0] ? mask->pitches[0] : w};
    const tov::WorkMemory callers(memory);
    const auto block = Buf<uint8_t>::alloc(int64_t{w} * h);
    if (!block) return 4;
    // The two marks must differ: a region once kept no longer equals kPeople, so a second face in
    // it starts no further fill.
    constexpr uint8_t kPeople = 255, kKept = 1;
    const Plane<uint8_t> regions = block.plane(w, h);
    for (int y = 0; y < h; ++y)
        for (int x = 0; x < w; ++x) regions.at(x, y) = values.at(x, y) >= threshold ? kPeople : 0;

    tov::FloodFill fill(regions);
    for (int32_t i = 0; i < faces->count; ++i) {
        const __tag_rect& f = faces->rects[i];
        // Equal ends are allowed here, unlike in isEmpty(); only swapped ones mean that there is
        // no face.
        if (f.right < f.left || f.bottom < f.top) continue;
        const __tag_point middle{(std::max(f.left, 0) + std::min(f.right, w - 1)) / 2,
                                 (std::max(f.top, 0) + std::min(f.bottom, h - 1)) / 2};
        // Each end is clamped on one side only, so the middle can still lie outside. At a width of
        // 100, a face from 120 to 140 gives (120 + 99) / 2 = 109.
        const bool inside = middle.x >= 0 && middle.x < w && middle.y >= 0 && middle.y < h;
        if (inside && regions.at(middle.x, middle.y) == kPeople) fill(middle, kKept, 8);
    }
    // Checked before the mask is written, so a fill that failed leaves the caller's mask
    // unchanged.
    if (!fill) return 4;
    for (int y = 0; y < h; ++y)
        for (int x = 0; x < w; ++x)
            if (regions.at(x, y) != kKept) values.at(x, y) = 0;
    return 0;
}
