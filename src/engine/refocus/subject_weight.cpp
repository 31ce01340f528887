/*
 * Refines a level map around faces in place and works out a weight of what is in focus there.
 * After begin() has cleared the results and saved the levels, refineFace takes the faces in turn:
 * it cuts windows, judges them, computes the weight and then changes the levels. Windows are
 * judged and weighed from the saved levels, so what an earlier face changed doesn't add up in an
 * overlap. finish() comes last, since it reuses the saved plane and passes on the marks left by
 * the faces.
 */
#include "engine/refocus/subject_weight.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/filters/guided_filter.h"
#include "engine/filters/morphology.h"
#include "engine/refocus/scale_map.h"
#include "engine/refocus/subject_refinement.h"
#include "engine/refocus/subject_weight_checks.h"
#include "engine/refocus/subject_weight_mask.h"
#include "mat/box_filter.h"
#include "mat/image_desc.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/percentiles.h"

namespace tov {
namespace {

/// Around a face: a whole one of room towards the body, three quarters to the other sides; half a face to all
/// of them when nobody knows where the body is. The margin adds 12 pixels on each side. Right and bottom
/// sides lie outside.
void computeFaceWindows(const Face& face, MatSize map, __tag_rect& faceWindow, __tag_rect& faceMarginWindow) {
    const __tag_rect& f = face.rect;
    const bool known = face.head != Head::unknown;
    // A face from 100 to 200 with its head to the right gives 0 to 275, with its head to the left
    // 25 to 300, with its head up or down 25 to 275, and 50 to 250 when the head is unknown.
    const auto across = [&](int from, int to, int end, bool before, bool behind, int& first, int& last) {
        const auto size = static_cast<float>(to - from);
        first = known ? truncSat<int>(static_cast<float>(from) - (before ? 1.0f : 0.75f) * size)
                      : from - (to - from) / 2;
        last = first + (known ? truncSat<int>((before || behind ? 2.75f : 2.5f) * size) : 2 * (to - from));
        // Clipped after `last` was derived from it, so a border on one side doesn't move the
        // other: a face from 40 to 140 starts at -35, becomes 0 and still ends at 215.
        first = std::max(first, 0);
        last = std::min(last, end);
    };
    across(f.left, f.right, map.width, face.head == Head::right, face.head == Head::left, faceWindow.left,
           faceWindow.right);
    across(f.top, f.bottom, map.height, face.head == Head::down, face.head == Head::up, faceWindow.top,
           faceWindow.bottom);
    // Weights are worked out with the margin, while levels change just in the inner window. The
    // filters' border effects thus stay away from the levels.
    constexpr int kMargin = 12;
    const __tag_rect& w = faceWindow;
    faceMarginWindow = {std::max(w.left - kMargin, 0), std::max(w.top - kMargin, 0),
                        std::min(w.right + kMargin, map.width), std::min(w.bottom + kMargin, map.height)};
}

/// The kernels of method 2, which blurs twice.
TwoPassTables twoPassTables(const RefocusObject& r) {
    // Spreads the range of levels over the radius of a kernel: 40 levels and a diameter of 9 give
    // 10 levels per pixel.
    const auto step = [&](int diameter) {
        return static_cast<float>(r.blurLevelMax - r.blurLevelMin) / static_cast<float>(diameter / 2);
    };
    return resampleTableQ14c(r.blurLevelMin, lumaShapeCount(r), step(r.tpLumaKernelSizeA),
                             step(r.tpLumaKernelSizeB));
}

/// How far the weights of a window look at the picture.
int guideRadius(Plane<const uint8_t> window) {
    // About a hundredth of the shorter side: 500 pixels give 5. Below 364 it stays at 3, and from
    // 637 on at 7.
    return clampTo(static_cast<int>(std::min(window.width, window.height) * 0.011), 3, 7);
}

void dilateWindowInto(QcvParallelPool* pool, Plane<uint8_t> dst, Plane<uint8_t> src, const __tag_rect& r) {
    const int width = r.right - r.left, height = r.bottom - r.top;
    dilate5x5(pool, src.window(r.left, r.top, width, height), dst.window(r.left, r.top, width, height));
}

}  // namespace

SubjectRefinement::Scale::Scale(const RefocusObject& r) {
    const bool gentle = r.settings.shineMode == 1;
    steps = clampTo(lumaShapeCount(r), gentle ? 3 : 7, gentle ? 12 : 25);
    halved = gentle ? 0.5f : 1.0f;
    // Needs `steps` and `halved`, so it comes after them. A range of 100 with 20 shapes gives 5
    // levels per step; the gentle mode caps the steps at 12, halves the result and gets about 4.2.
    step = of(r.blurLevelMax - r.blurLevelMin);
}

SubjectRefinement::Options SubjectRefinement::usualOptions(const RefocusObject& r) {
    // With a mask and a single pass, a change between 0.0001 and 0.001 sets neither of the last
    // two options: levels are then widened at the faces but not smoothed at the end.
    const bool mask = r.segMask && !r.segMask->empty(), twoPass = r.settings.refocusMethod == 2;
    return {mask, !twoPass && r.dofRangeChange > (mask ? 0.001 : 0.0001),
            twoPass || r.dofRangeChange <= 0.0001};
}

// The silhouette's maps get no width without a mask. Failed allocations show up in begin(), which
// therefore has to run before the maps are used.
SubjectRefinement::SubjectRefinement(RefocusObject& refocus, Plane<uint8_t> levels, const Options& options)
    : r_(refocus),
      options_(options),
      scale_(refocus),
      levels_(levels),
      maps_(levels.width, levels.height),
      subjectMaps_(options.usesMask ? levels.width : 0, levels.height) {
    // Width of the ramp from sharp to blurred. A step of 5 gives 5 levels, or 2 in the fine range;
    // at least 1, so that both ends differ.
    const int span = truncSat<int>(options_.fineRange ? scale_.step * 0.5f : scale_.step + 0.5f);
    ramp_ = {r_.blurLevelMin, r_.blurLevelMin + std::max(span, 1)};
}

Status SubjectRefinement::run() {
    TOV_TRY(begin());
    if (options_.usesMask) {
        // No face is refined then, and weight and marks stay 0 as begin() left them.
        if (r_.largeRegionFlag) return finish();
        TOV_TRY(placeSubject());
    }
    for (const Face& face : r_.faces) TOV_TRY(refineFace(face));
    return finish();
}

Status SubjectRefinement::begin() {
    if (!maps_ || !subjectMaps_) return Status::noMemory;
    const auto clear = [&](Plane<uint8_t> map) { mapPixels(r_.pool, map, map, [](uint8_t) { return 0; }); };
    clear(weight());
    clear(handled());
    copyPlane<uint8_t>(r_.pool, levels_, saved());
    return Status::ok;
}

// The longest side of all faces, 0 without faces.
int SubjectRefinement::largestFace() const {
    int largest = 0;
    for (const Face& face : r_.faces) {
        const __tag_rect& f = face.rect;
        largest = std::max({largest, f.right - f.left, f.bottom - f.top});
    }
    return largest;
}

/// Brings the silhouette, its softened form and its fringe onto the level map.
Status SubjectRefinement::placeSubject() {
    const Plane<const uint8_t> mask = r_.segMask->plane();
    const ScratchMaps<2> scratch(mask.width, mask.height);
    if (!scratch) return Status::noMemory;
    const auto [soft, faint] = scratch.planes;
    // Softened at the silhouette's own size, before scaling. The resized maps then share the level
    // map's coordinates, and one window fits them all.
    TOV_TRY(softenMaskFringe(r_.pool, mask, largestFace(), {levels_.width, levels_.height}, soft, faint));
    TOV_TRY(resizeIntoRect(r_.pool, mask, r_.segMaskRect, subject()));
    TOV_TRY(resizeIntoRect(r_.pool, soft, r_.segMaskRect, softened()));
    return resizeIntoRect(r_.pool, faint, r_.segMaskRect, fringe());
}

Status SubjectRefinement::refineFace(const Face& face) {
    const bool mask = options_.usesMask;
    // Tested on the current levels, which an earlier face may have changed already. A face out of
    // focus leaves weight, levels and marks alone.
    if (!faceCentreInFocus(levels_, face.rect, r_.blurLevelMin, mask ? 0 : r_.dofRangeChange))
        return Status::ok;
    __tag_rect faceWindow, faceMarginWindow;
    computeFaceWindows(face, {levels_.width, levels_.height}, faceWindow, faceMarginWindow);
    Verdict verdict;
    TOV_TRY(judge(faceMarginWindow, verdict));
    if (verdict.outcome == Outcome::skip) return Status::ok;
    // Tells whether a silhouette was available, even if the verdict is to do without it in this
    // window.
    r_.faceRefinedFlag = mask;
    TOV_TRY(verdict.useMask ? refineFaceWindowTables(faceMarginWindow)
                            : guidedRefineWindow(faceMarginWindow));
    if (verdict.outcome == Outcome::keep) return keepLevels(faceWindow);
    // Reached only with Outcome::blend, which judge() gives only with a mask, so softened() is
    // filled here. Gating multiplies the weight and must follow its computation.
    if (!options_.fineRange) TOV_TRY(gateByMaskPresence(faceMarginWindow));
    return mergeMaskWindow(faceWindow);
}

SubjectRefinement::Thresholds SubjectRefinement::thresholds(Plane<const uint8_t> levels, double depth) const {
    const auto above = [&](float x) { return truncSat<int>(x + static_cast<float>(r_.blurLevelMin)); };
    const int highest = imagePercentileRange(levels, 0).high;
    // Takes about three quarters of the highest level: 200 - 20 - 30 = 150, which at 20 steps
    // makes 7.5 per step.
    const float step = scale_.of(highest - highest / 10 - static_cast<int>(highest * 1.5 / 10.0));
    // Three steps of the window, held between two and three steps of the whole range. With a
    // window step of 7.5, a general step of 10 and a lowest level of 0 this gives 22, between 20
    // and 30.
    return {std::min(std::max(above(3 * step), above(2 * scale_.step)), above(3 * scale_.step)),
            truncSat<int>(double{scale_.step * static_cast<float>(scale_.steps)} / depth + r_.blurLevelMin)};
}

Status SubjectRefinement::hasClearOutline(Plane<const uint8_t> levels, const Thresholds& at,
                                          bool& clear) const {
    TOV_TRY(focusBlobsAreFew(r_.pool, levels, at.deep, clear));
    // The spurs are looked at only if the blobs passed; otherwise `clear` is false already.
    return clear ? focusMaskHasFewSpurs(r_.pool, levels, at.sharp, clear) : Status::ok;
}

Status SubjectRefinement::judge(const __tag_rect& window, Verdict& verdict) const {
    const bool mask = options_.usesMask;
    const Plane<const uint8_t> levels = view(saved(), window);
    const Thresholds at = thresholds(levels, mask ? 2.25 : 2.5);
    FocusConflicts conflicts;
    if (mask) {
        TOV_TRY(findFocusMaskConflicts(r_.pool, view(subject(), window), levels, at.sharp, conflicts));
        // A silhouette that agrees with the levels settles it, and the outline isn't examined.
        verdict = {Outcome::keep, true};
        if (!conflicts.any()) return Status::ok;
    }
    bool clearOutline;
    TOV_TRY(hasClearOutline(levels, at, clearOutline));
    // With a clear outline the window is refined in any case, without the silhouette if that lies
    // away from the focus. Without one, the silhouette has to carry the decision, so the face is
    // skipped when there is none or it lies elsewhere.
    if (clearOutline)
        verdict = {Outcome::keep, mask && !conflicts.maskAwayFromFocus};
    else
        verdict = {!mask || conflicts.maskAwayFromFocus ? Outcome::skip : Outcome::blend, mask};
    return Status::ok;
}

LevelRamp SubjectRefinement::rampFor(bool useMask) const {
    // The ramp of the two-pass kernels counts only when the window is refined the way the options
    // intend. A window whose silhouette was rejected falls back on the plain ramp.
    if (!twoPass() || useMask != options_.usesMask) return ramp_;
    const int count = options_.usesMask ? r_.maxBlurLevelByte : r_.blurLevelMax - r_.blurLevelMin;
    return sharpRamp(twoPassTables(r_), std::max(count, 1));
}

Status SubjectRefinement::guidedRefineWindow(const __tag_rect& window) const {
    const Plane<const uint8_t> levels = view(saved(), window);
    const ScratchMaps<1> scratch(levels.width, levels.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> rough = scratch.planes[0];
    levelRampMT(r_.pool, levels, rampFor(false), rough);
    TOV_TRY(followPicture(window, guideRadius(levels), rough));
    // The guided filter can carry weight across weak edges into blurred parts, so the levels get
    // the last word.
    return attenuateByFocusRamp(r_.pool, levels, view(weight(), window));
}

Status SubjectRefinement::refineFaceWindowTables(const __tag_rect& window) const {
    const Plane<const uint8_t> levels = view(saved(), window), soft = view(softened(), window);
    const Plane<uint8_t> refined = view(weight(), window);
    const ScratchMaps<2> scratch(levels.width, levels.height);
    if (!scratch) return Status::noMemory;
    const auto [rough, near] = scratch.planes;
    levelRampMT(r_.pool, levels, rampFor(true), rough);
    if (options_.fineRange) {
        dilate7x7(r_.pool, rough, near);
        // In the fine range the silhouette adds weight only within 3 pixels of a fully sharp one:
        // a neighbourhood of 255 lets it through, 254 already gives 0.
        mapPixels(r_.pool, near, near, soft, [](uint8_t n, uint8_t s) { return n == 255 ? s : 0; });
        maxInPlace8(r_.pool, rough, near);
    } else {
        // Outside the fine range the softened silhouette counts everywhere in the window, and the
        // larger of the two weights wins.
        maxInPlace8(r_.pool, rough, soft);
    }
    TOV_TRY(followPicture(window, guideRadius(levels), rough));
    if (options_.fineRange) return attenuateByFocusRamp(r_.pool, levels, refined);
    return attenuateRefinedWindow(r_.pool, levels, {soft, view(fringe(), window)},
                                  view(r_.guideLuma.plane(), window), refined);
}

Status SubjectRefinement::followPicture(const __tag_rect& window, int radius, Plane<uint8_t> rough) const {
    ImageMat guide;
    // The window is applied unscaled, so the guide must be as large as the level map.
    matWrapRoi(guide, r_.guideBgr, {window.left, window.top, rough.width, rough.height});
    GuidedFilterHandle filter;
    TOV_TRY(guidedFilterInit(filter, r_.pool, matAsColorImage(guide),
                             {.radius = radius, .eps = 6.5025f, .mode = 2, .subsample = 2}));
    return guidedFilterProcess(filter, r_.pool, rawAsGrayImage(rough),
                               rawAsGrayImage(view(weight(), window)));
}

Status SubjectRefinement::keepLevels(const __tag_rect& window) const {
    // Reads the saved levels and writes the current ones. Where windows overlap, the later face
    // replaces the earlier result instead of widening it twice.
    if (!options_.fineRange) dilateWindowInto(r_.pool, levels_, saved(), window);
    const Plane<uint8_t> mark = view(handled(), window);
    mapPixels(r_.pool, mark, mark, [](uint8_t) { return 255; });
    return Status::ok;
}

Status SubjectRefinement::gateByMaskPresence(const __tag_rect& window) const {
    const Plane<uint8_t> refined = view(weight(), window);
    const ScratchMaps<1> scratch(refined.width, refined.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> presence = scratch.planes[0];
    TOV_TRY(maskPresence(r_.pool, view(softened(), window), presence));
    // Dividing by 256 is slightly low: 255 * 255 gives 254. Presence 0 gives exactly 0.
    mapPixels(r_.pool, refined, refined, presence, [](int w, int p) { return (w * p + 128) >> 8; });
    return Status::ok;
}

Status SubjectRefinement::mergeMaskWindow(const __tag_rect& window) const {
    const Plane<uint8_t> levels = view(levels_, window), mark = view(handled(), window);
    const ScratchMaps<2> scratch(levels.width, levels.height);
    if (!scratch) return Status::noMemory;
    const auto [eroded, widened] = scratch.planes;
    // The presence goes straight into the marks, where it serves as the blending mask below and
    // again in finish(). It replaces what an earlier face left in this window.
    TOV_TRY(maskPresence(r_.pool, view(softened(), window), mark));
    // Eroding first drops blurred specks narrower than 3 pixels; the larger dilation then widens
    // the rest by one pixel, against two in keepLevels.
    erode3x3(r_.pool, view(saved(), window), eroded);
    dilate5x5(r_.pool, eroded, widened);
    alphaBlendByMask(r_.pool, levels, widened, levels, mark);
    return Status::ok;
}

Status SubjectRefinement::finish() const {
    if (options_.smoothsLevels) {
        // The saved levels are overwritten by the smoothed ones, so no face may be refined after
        // this. The marks confine the smoothing to the faces.
        TOV_TRY(boxFilter(r_.pool, levels_, saved(), 2));
        alphaBlendByMask(r_.pool, levels_, saved(), levels_, handled());
    }
    return scaleMap(r_.pool, handled(), r_.refinedArea.plane());
}

Status refineBlurMapGF(RefocusObject& refocus, Plane<uint8_t> levels) {
    return SubjectRefinement(refocus, levels, SubjectRefinement::usualOptions(refocus)).run();
}

}  // namespace tov
