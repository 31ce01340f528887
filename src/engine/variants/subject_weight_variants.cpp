/*
 * Two forms of subject refinement, each a class on top of SubjectRefinement that is built and run
 * once by a free function after its input checks. Both runs start with begin() and close with
 * finish(), and refine windows of the map in between; a failing step returns at once and skips
 * finish(). One uses a single given window for the faces in focus. The other first lays the
 * segment mask onto the map, then refines the faces and after them further rectangles.
 */
#include "engine/variants/subject_weight_variants.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/refocus/subject_refinement.h"
#include "engine/refocus/subject_weight_checks.h"
#include "engine/refocus/subject_weight_mask.h"
#include "mat/resize.h"

namespace tov {
namespace {

// Right and bottom are exclusive, so they may equal the map's size. Empty and reversed rectangles
// fail.
bool isInside(const __tag_rect& r, Plane<const uint8_t> map) {
    return r.left >= 0 && r.top >= 0 && r.left < r.right && r.top < r.bottom && r.right <= map.width &&
           r.bottom <= map.height;
}

class WithGivenWindow : SubjectRefinement {
  public:
    WithGivenWindow(RefocusObject& refocus, Plane<uint8_t> levels)
        : SubjectRefinement(refocus, levels, {.usesMask = false, .fineRange = false, .smoothsLevels = true}) {
    }

    Status run() {
        // Taken without a test: refineBlurMapGFb has checked that the window exists and lies
        // inside the map, which the views below need.
        const __tag_rect& window = *r_.personRect;
        TOV_TRY(begin());
        for (const Face& face : r_.faces) {
            if (!faceCentreInFocus(levels_, face.rect, r_.blurLevelMin, 0)) continue;
            bool known;
            TOV_TRY(outlineIsKnown(window, known));
            if (!known) continue;
            // Set only after a face has passed both tests, but before the refinement, so it stays
            // set if a later step fails.
            r_.faceRefinedFlag = true;
            TOV_TRY(guidedRefineWindow(window));
            TOV_TRY(keepLevels(window));
        }
        return finish();
    }

  private:
    Status outlineIsKnown(const __tag_rect& window, bool& known) const {
        const Plane<const uint8_t> levels = view(saved(), window);
        const Thresholds at = thresholds(levels, 2.25);
        const ScratchMaps<1> maps(levels.width, levels.height);
        if (!maps) return Status::noMemory;
        // The silhouette is stretched to the window's size, whatever its own, so that both can be
        // compared pixel by pixel.
        TOV_TRY(resizeBilinear(r_.pool, r_.personMask->plane(), maps.planes[0]));
        TOV_TRY(focusMaskMatchesMask(r_.pool, maps.planes[0], levels, at.sharp, known));
        // A silhouette that matches settles it. Otherwise the levels alone decide, and
        // hasClearOutline writes `known` anew.
        return known ? Status::ok : hasClearOutline(levels, at, known);
    }
};

class WithOtherRegions : SubjectRefinement {
  public:
    WithOtherRegions(RefocusObject& refocus, std::span<const __tag_rect> others, Plane<uint8_t> levels)
        : SubjectRefinement(refocus, levels, {.usesMask = true, .fineRange = false, .smoothsLevels = true}),
          others_(others) {
        // Weights begin to fall before the first kernel sets in.
        ramp_ = sharpRamp(LevelRange{r_.blurLevelMin, r_.blurLevelMax, scale_.steps});
    }

    Status run() {
        TOV_TRY(begin());
        // With this flag neither faces nor other regions are refined, and the mask isn't placed.
        if (r_.largeRegionFlag) return finish();
        // Must come before the loops: refineOther reads the softened() and fringe() planes that
        // are drawn here.
        TOV_TRY(placeSubject());
        for (const Face& face : r_.faces) TOV_TRY(refineFace(face));
        for (const __tag_rect& other : others_) TOV_TRY(refineOther(other));
        return finish();
    }

  private:
    // Derives the two softened forms at the mask's own size and only then scales all three into
    // segMaskRect on the map.
    Status placeSubject() {
        const Plane<const uint8_t> mask = r_.segMask->plane();
        const ScratchMaps<2> scratch(mask.width, mask.height);
        if (!scratch) return Status::noMemory;
        const auto [soft, faint] = scratch.planes;
        // The longest side of the other regions, 90 for one of 40 x 90, or 0 if there are none.
        int largestOther = 0;
        for (const __tag_rect& o : others_)
            largestOther = std::max({largestOther, o.right - o.left, o.bottom - o.top});
        TOV_TRY(softenMaskFringe2(r_.pool, mask, largestFace(), largestOther, {levels_.width, levels_.height},
                                  soft, faint));
        TOV_TRY(resizeIntoRect(r_.pool, mask, r_.segMaskRect, subject()));
        TOV_TRY(resizeIntoRect(r_.pool, soft, r_.segMaskRect, softened()));
        return resizeIntoRect(r_.pool, faint, r_.segMaskRect, fringe());
    }

    Status refineOther(const __tag_rect& o) {
        if (!faceRectInFocus(levels_, o, r_.blurLevelMin, r_.dofRangeChange)) return Status::ok;
        // Widens the window by 9.5 % of its size on each side, rounded down: a region 100 wide
        // gets 9 more pixels left and right, unless the map ends first.
        const auto share = [](int size) { return static_cast<int>(0.095f * static_cast<float>(size)); };
        const int across = share(o.right - o.left), down = share(o.bottom - o.top);
        const __tag_rect window{std::max(o.left - across, 0), std::max(o.top - down, 0),
                                std::min(o.right + across, levels_.width),
                                std::min(o.bottom + down, levels_.height)};
        const Plane<const uint8_t> levels = view(saved(), window);
        const ScratchMaps<1> maps(levels.width, levels.height);
        if (!maps) return Status::noMemory;
        const Plane<uint8_t> rough = maps.planes[0];
        // `rough` is built up in place: a ramp from the levels, then the softened mask merged in,
        // then followPicture. The steps after that work on the weight() window instead, so their
        // order matters.
        levelRampMT(r_.pool, levels, rampFor(true), rough);
        TOV_TRY(mergeMaskIntoRamp(r_.pool, view(softened(), window), rough));
        // 2.5 % of the shorter side, rounded down: 300 gives 7. Below 160 it is 3, and from 640 on
        // it is 15.
        const int radius = clampTo(static_cast<int>(std::min(levels.width, levels.height) * 0.025), 3, 15);
        TOV_TRY(followPicture(window, radius, rough));
        TOV_TRY(attenuateRefinedWindow2(r_.pool, levels, {view(softened(), window), view(fringe(), window)},
                                        view(r_.guideLuma.plane(), window), view(weight(), window)));
        TOV_TRY(gateByMaskPresence(window));
        return mergeMaskWindow(window);
    }

    std::span<const __tag_rect> others_;
};

}  // namespace

Status refineBlurMapGFb(RefocusObject& refocus, Plane<uint8_t> levels) {
    // The pointers are tested before they are followed, so a missing window or mask ends here and
    // not in run().
    if (!refocus.personRect || !refocus.personMask || refocus.personMask->empty() ||
        !isInside(*refocus.personRect, levels))
        return Status::invalid;
    return WithGivenWindow(refocus, levels).run();
}

Status refineBlurMapGF3b(RefocusObject& refocus, std::span<const __tag_rect> others, Plane<uint8_t> levels) {
    if (!refocus.segMask || refocus.segMask->empty()) return Status::invalid;
    return WithOtherRegions(refocus, others, levels).run();
}

}  // namespace tov
