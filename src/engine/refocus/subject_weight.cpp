#include "engine/refocus/subject_weight.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/filters/guided_filter.h"
#include "engine/filters/morphology.h"
#include "engine/mat/box_filter.h"
#include "engine/mat/image_desc.h"
#include "engine/mat/map_pixels.h"
#include "engine/mat/masks.h"
#include "engine/mat/percentiles.h"
#include "engine/refocus/layer_passes.h"
#include "engine/refocus/level_map.h"
#include "engine/refocus/scale_map.h"
#include "engine/refocus/scratch_maps.h"
#include "engine/refocus/subject_weight_checks.h"
#include "engine/refocus/subject_weight_mask.h"

namespace tov {
namespace {

Plane<uint8_t> view(Plane<uint8_t> plane, const __tag_rect& r) {
    return plane.window(r.left, r.top, r.right - r.left, r.bottom - r.top);
}

/// Around a face: a whole one of room towards the body, three quarters to the other sides. `outer` has 12
/// pixels more on each side. Right and bottom sides lie outside.
void faceWindows(const Face& face, MatSize map, __tag_rect& inner, __tag_rect& outer) {
    const __tag_rect& f = face.rect;
    const auto across = [&](int from, int to, int end, bool before, bool behind, int& first, int& last) {
        const auto size = static_cast<float>(to - from);
        first = truncSat<int>(static_cast<float>(from) - (before ? 1.0f : 0.75f) * size);
        last = first + truncSat<int>((before || behind ? 2.75f : 2.5f) * size);
        first = std::max(first, 0);
        last = std::min(last, end);
    };
    across(f.left, f.right, map.width, face.head == Head::right, face.head == Head::left, inner.left,
           inner.right);
    across(f.top, f.bottom, map.height, face.head == Head::down, face.head == Head::up, inner.top,
           inner.bottom);
    constexpr int kMargin = 12;
    outer = {std::max(inner.left - kMargin, 0), std::max(inner.top - kMargin, 0),
             std::min(inner.right + kMargin, map.width), std::min(inner.bottom + kMargin, map.height)};
}

/// What the levels of this rendering mean for the refinement.
struct Scale {
    int steps;   ///< of blur between the sharpest and the most blurred level
    float step;  ///< levels from one to the next
    float halved;

    explicit Scale(const RefocusObject& r) {
        const bool gentle = r.settings.shineMode == 1;
        steps = clampTo(blurLevelCount(r), gentle ? 3 : 7, gentle ? 12 : 25);
        halved = gentle ? 0.5f : 1.0f;
        step = of(r.blurLevelMax - r.blurLevelMin);
    }
    float of(int range) const { return static_cast<float>(range) / static_cast<float>(steps) * halved; }
};

/// The kernels of method 2, which blurs twice.
TwoPassTables twoPassTables(const RefocusObject& r) {
    const auto step = [&](int diameter) {
        return static_cast<float>(r.blurLevelMax - r.blurLevelMin) / static_cast<float>(diameter / 2);
    };
    return resampleTableQ14c(r.blurLevelMin, blurLevelCount(r), step(r.tpLumaKernelSizeA),
                             step(r.tpLumaKernelSizeB));
}

/// The refinement of one level map, face by face. Later faces win where windows overlap.
class SubjectRefinement {
  public:
    SubjectRefinement(RefocusObject& refocus, Plane<uint8_t> levels)
        : r_(refocus),
          scale_(refocus),
          levels_(levels),
          maps_(levels.width, levels.height),
          subjectMaps_(hasMask() ? levels.width : 0, levels.height) {
        fineRange_ = !twoPass() && r_.dofRangeChange > (hasMask() ? 0.001 : 0.0001);
        const int span = truncSat<int>(fineRange_ ? scale_.step * 0.5f : scale_.step + 0.5f);
        ramp_ = {r_.blurLevelMin, r_.blurLevelMin + std::max(span, 1)};
    }

    Status run() {
        if (!maps_ || !subjectMaps_) return Status::noMemory;
        const auto clear = [&](Plane<uint8_t> map) {
            mapPixels(r_.pool, map, map, [](uint8_t) { return 0; });
        };
        clear(weight());
        clear(handled());
        TOV_TRY(scaleMap(r_.pool, levels_, saved()));
        if (hasMask()) {
            if (r_.largeRegionFlag) return finish();
            TOV_TRY(placeSubject());
        }
        for (const Face& face : r_.faces) TOV_TRY(refineFace(face));
        return finish();
    }

  private:
    enum class Outcome { skip, keep, blend };
    struct Verdict {
        Outcome outcome;
        bool useMask;
    };

    bool twoPass() const { return r_.settings.refocusMethod == 2; }
    bool hasMask() const { return r_.segMask && !r_.segMask->empty(); }
    Plane<uint8_t> weight() const { return r_.depthBlurMap.plane(); }
    Plane<uint8_t> saved() const { return maps_.planes[0]; }    // the levels as they came
    Plane<uint8_t> handled() const { return maps_.planes[1]; }  // 255 around accepted faces
    Plane<uint8_t> subject() const { return subjectMaps_.planes[0]; }
    Plane<uint8_t> softened() const { return subjectMaps_.planes[1]; }
    Plane<uint8_t> fringe() const { return subjectMaps_.planes[2]; }

    /// Brings the silhouette, its softened form and its fringe onto the level map.
    Status placeSubject() {
        const Plane<const uint8_t> mask = r_.segMask->plane();
        const ScratchMaps<2> scratch(mask.width, mask.height);
        if (!scratch) return Status::noMemory;
        const auto [soft, faint] = scratch.planes;
        int largestFace = 0;
        for (const Face& face : r_.faces) {
            const __tag_rect& f = face.rect;
            largestFace = std::max({largestFace, f.right - f.left, f.bottom - f.top});
        }
        TOV_TRY(softenMaskFringe(r_.pool, mask, largestFace, {levels_.width, levels_.height}, soft, faint));
        TOV_TRY(resizeIntoRect(r_.pool, mask, r_.segMaskRect, subject()));
        TOV_TRY(resizeIntoRect(r_.pool, soft, r_.segMaskRect, softened()));
        return resizeIntoRect(r_.pool, faint, r_.segMaskRect, fringe());
    }

    Status refineFace(const Face& face) {
        if (!faceCentreInFocus(levels_, face.rect, r_.blurLevelMin, hasMask() ? 0 : r_.dofRangeChange))
            return Status::ok;
        __tag_rect inner, outer;
        faceWindows(face, {levels_.width, levels_.height}, inner, outer);
        Verdict verdict;
        TOV_TRY(judge(outer, verdict));
        if (verdict.outcome == Outcome::skip) return Status::ok;
        r_.faceRefinedFlag = hasMask();
        TOV_TRY(weigh(outer, verdict.useMask));
        return verdict.outcome == Outcome::keep ? keepLevels(inner) : blendLevels(inner, outer);
    }

    /// Whether to refine a window, and whether the silhouette can be trusted there.
    Status judge(const __tag_rect& window, Verdict& verdict) const {
        const Plane<const uint8_t> levels = view(saved(), window);
        const auto above = [&](float x) { return truncSat<int>(x + static_cast<float>(r_.blurLevelMin)); };
        const int highest = imagePercentileRange(levels, 0).high;
        const float step = scale_.of(highest - highest / 10 - static_cast<int>(highest * 1.5 / 10.0));
        const int sharp = std::min(std::max(above(3 * step), above(2 * scale_.step)), above(3 * scale_.step));
        const int deep =
            truncSat<int>(double{scale_.step * static_cast<float>(scale_.steps)} / (hasMask() ? 2.25 : 2.5) +
                          r_.blurLevelMin);
        FocusConflicts conflicts;
        if (hasMask()) {
            TOV_TRY(findFocusMaskConflicts(r_.pool, view(subject(), window), levels, sharp, conflicts));
            verdict = {Outcome::keep, true};
            if (!conflicts.any()) return Status::ok;
        }
        bool clearOutline;
        TOV_TRY(focusBlobsAreFew(r_.pool, levels, deep, clearOutline));
        if (clearOutline) TOV_TRY(focusMaskHasFewSpurs(r_.pool, levels, sharp, clearOutline));
        if (clearOutline)
            verdict = {Outcome::keep, hasMask() && !conflicts.maskAwayFromFocus};
        else
            verdict = {!hasMask() || conflicts.maskAwayFromFocus ? Outcome::skip : Outcome::blend, hasMask()};
        return Status::ok;
    }

    /// Works out the in-focus weight of a window and lets its edges follow the picture's.
    Status weigh(const __tag_rect& window, bool useMask) const {
        const Plane<const uint8_t> levels = view(saved(), window);
        const Plane<uint8_t> refined = view(weight(), window);
        const ScratchMaps<2> scratch(levels.width, levels.height);
        if (!scratch) return Status::noMemory;
        const auto [rough, near] = scratch.planes;
        LevelRamp ramp = ramp_;
        if (twoPass() && useMask == hasMask()) {
            const int count = hasMask() ? r_.maxBlurLevelByte : r_.blurLevelMax - r_.blurLevelMin;
            ramp = sharpRamp(twoPassTables(r_), std::max(count, 1));
        }
        levelRampMT(r_.pool, levels, ramp, rough);
        if (useMask) {
            const Plane<const uint8_t> soft = view(softened(), window);
            if (fineRange_) {
                dilate7x7(r_.pool, rough, near);
                mapPixels(r_.pool, near, near, soft, [](uint8_t n, uint8_t s) { return n == 255 ? s : 0; });
                maxInPlace8(r_.pool, rough, near);
            } else {
                maxInPlace8(r_.pool, rough, soft);
            }
        }

        ImageMat guide;
        matWrapRoi(guide, r_.guideBgr, {window.left, window.top, levels.width, levels.height});
        const int radius = clampTo(static_cast<int>(std::min(levels.width, levels.height) * 0.011), 3, 7);
        GuidedFilterHandle filter;
        TOV_TRY(guidedFilterInit(filter, r_.pool, matAsColorImage(guide),
                                 {.radius = radius, .eps = 6.5025f, .mode = 2, .subsample = 2}));
        TOV_TRY(guidedFilterProcess(filter, r_.pool, rawAsGrayImage(rough), rawAsGrayImage(refined)));
        if (!useMask || fineRange_) return attenuateByFocusRamp(r_.pool, levels, refined);
        return attenuateRefinedWindow(r_.pool, levels, {view(softened(), window), view(fringe(), window)},
                                      view(r_.guideLuma.plane(), window), refined);
    }

    /// Widens the blurred parts, so that the refined weight alone decides on the outline.
    Status keepLevels(const __tag_rect& window) const {
        if (!fineRange_) dilate5x5(r_.pool, view(saved(), window), view(levels_, window));
        const Plane<uint8_t> mark = view(handled(), window);
        mapPixels(r_.pool, mark, mark, [](uint8_t) { return 255; });
        return Status::ok;
    }

    /// The same only where the silhouette is: the levels elsewhere contradict it.
    Status blendLevels(const __tag_rect& inner, const __tag_rect& outer) const {
        if (!fineRange_) {
            const Plane<uint8_t> refined = view(weight(), outer);
            const ScratchMaps<1> scratch(refined.width, refined.height);
            if (!scratch) return Status::noMemory;
            const Plane<uint8_t> presence = scratch.planes[0];
            TOV_TRY(maskPresence(r_.pool, view(softened(), outer), presence));
            mapPixels(r_.pool, refined, refined, presence, [](int w, int p) { return (w * p + 128) >> 8; });
        }
        const Plane<uint8_t> levels = view(levels_, inner), mark = view(handled(), inner);
        const ScratchMaps<2> scratch(levels.width, levels.height);
        if (!scratch) return Status::noMemory;
        const auto [eroded, widened] = scratch.planes;
        TOV_TRY(maskPresence(r_.pool, view(softened(), inner), mark));
        erode3x3(r_.pool, view(saved(), inner), eroded);
        dilate5x5(r_.pool, eroded, widened);
        alphaBlendByMask(r_.pool, levels, widened, levels, mark);
        return Status::ok;
    }

    /// Smooths the levels around the faces and passes on where these are.
    Status finish() const {
        if (twoPass() || r_.dofRangeChange <= 0.0001) {
            TOV_TRY(boxFilter(r_.pool, levels_, saved(), 2));
            alphaBlendByMask(r_.pool, levels_, saved(), levels_, handled());
        }
        return scaleMap(r_.pool, handled(), r_.edgeBlendMap.plane());
    }

    RefocusObject& r_;
    Scale scale_;
    Plane<uint8_t> levels_;
    ScratchMaps<2> maps_;
    ScratchMaps<3> subjectMaps_;
    bool fineRange_;  // a widened range of sharp depths keeps the levels as they are
    LevelRamp ramp_;
};

}  // namespace

Status refineBlurMapGF(RefocusObject& refocus, Plane<uint8_t> levels) {
    return SubjectRefinement(refocus, levels).run();
}

}  // namespace tov
