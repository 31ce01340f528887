// The setters and getters of the engine interface. They only store; the next request reads.
#include <algorithm>
#include <utility>

#include "engine/context/context.h"
#include "engine/refocus.h"
#include "mat/image_mat.h"

namespace {

// Both ends belong to the range. A float that is NaN fails both comparisons, so setters that test
// with this refuse it. The three arguments must have one type, or T has to be named, as
// SetRemoveLargeShineAreaParam does.
template <class T>
bool within(T x, T low, T high) {
    return x >= low && x <= high;
}

/// Runs `write` on the context when there is one and the arguments are accepted.
template <class Write>
int32_t store(TovZvkContext* context, bool accepted, Write write) {
    // The caller has worked out `accepted` before this runs, so it must not read the context to do
    // so. On refusal `write` isn't called at all: the old values stay, and a setter of several
    // values never stores just some of them.
    if (!context || !accepted) return TOV_INVALID;
    write(*context);
    return TOV_OK;
}

// For a single field of the context. The value is cast to the field's own type, so its range has
// to be checked on the value as it came in, before the cast can change it.
template <class T, class V>
int32_t store(TovZvkContext* context, T TovZvkContext::*field, V value, bool accepted = true) {
    return store(context, accepted, [&](TovZvkContext& c) { c.*field = static_cast<T>(value); });
}

// The same for a field of `refocus`. The class in the member pointer decides which of the two
// overloads a setter gets.
template <class T, class V>
int32_t store(TovZvkContext* context, T tov::RefocusSettings::*field, V value, bool accepted = true) {
    return store(context, accepted, [&](TovZvkContext& c) { c.refocus.*field = static_cast<T>(value); });
}

// Gives the answers of `store` without writing anything, for settings that are accepted but not
// kept.
int32_t check(const TovZvkContext* context, bool accepted = true) {
    return context && accepted ? TOV_OK : TOV_INVALID;
}

using Context = TovZvkContext;
using Refocus = tov::RefocusSettings;

/// Copies a plane into a matrix of the engine's own, without the gaps between its rows.
int32_t copyPlane(const __tag_PXFR_OFFSCREEN* image, uint32_t format, uint32_t type, tov::ImageMat& to) {
    // Only the first plane is looked at. The format must be the one that goes with `type`, because
    // `type` decides how the bytes of a row are read.
    if (!image || image->format != format || !image->planes[0] || image->width <= 0 || image->height <= 0) {
        return TOV_INVALID;
    }
    // The view only describes the host's memory and lives until the return; what lasts is the copy
    // in `to`.
    tov::ImageMat view;
    tov::matWrapData(view, image->planes[0], image->width, image->height, image->pitches[0], type);
    if (view.empty()) return TOV_INVALID;
    return code(matCopyTo(view, to));
}

}  // namespace

// ---- depth ----

int32_t TOVZVK_SetAntiCornerDistortionParam(Context* c, int64_t wholeImage, int64_t byFace) {
    // The flags are compared with 0 at their full 64 bits. A cast to 32 bits would turn a value
    // such as 2^32 into off.
    return store(c, true, [&](Context& x) {
        x.antiCornerWhole = wholeImage != 0;
        x.antiCornerByFace = byFace != 0;
    });
}

int32_t TOVZVK_SetbAntiHighAngleShot(Context* c, int64_t on) {
    return store(c, &Context::bAntiHighAngleShot, on != 0);
}

int32_t TOVZVK_SetPerformanceLevel(Context* c, uint32_t level) {
    // A negative level from a host arrives as a huge unsigned number, so the one comparison
    // refuses it too. The other unsigned parameters with an upper limit work the same way.
    return store(c, &Context::performanceLevel, level, level <= 3);
}

int32_t TOVZVK_SetDispResolution(Context* c, int32_t sourceWidth, int32_t sourceHeight, int32_t width,
                                 int32_t height) {
    // The sides are tested first, so the divisions never meet a zero. Both ratios must then be
    // exactly equal: 4000 x 3000 to 640 x 480 gives 6.25 twice and passes, while 1000 x 750 to 333
    // x 250 gives about 3.003 and 3 and is refused. The source size serves only this test and
    // isn't stored.
    const bool accepted = width >= 1 && height >= 1 &&
                          static_cast<float>(sourceWidth) / static_cast<float>(width) ==
                              static_cast<float>(sourceHeight) / static_cast<float>(height);
    return store(c, accepted, [&](Context& x) { x.dispResolution = {width, height}; });
}

int32_t TOVZVK_SetStereoMatchingMethod(Context* c, int32_t method) {
    return store(c, within(method, 1, 5), [&](Context& x) {
        x.stereoMethod = method;
        // Method 1 brings its own cost kind along. The other methods leave costKind as it is.
        if (method == 1) x.costKind = 3;
    });
}

int32_t TOVZVK_SetRecPreBlurSize(Context* c, int32_t mainSize, int32_t auxSize) {
    return store(c, within(mainSize, 0, 3) && within(auxSize, 0, 3), [&](Context& x) {
        x.recPreBlurSizeMain = mainSize;
        x.recPreBlurSizeAux = auxSize;
    });
}

int32_t TOVZVK_SetbKeepPorDepthConsistentBySeg(Context* c, int64_t on) {
    return store(c, &Context::bKeepPorDepthConsistentBySeg, on != 0);
}

int32_t TOVZVK_SetPortraitSegmentationParallelMode(Context* c, uint32_t mode) {
    return store(c, &Context::segParallelMode, mode, mode <= 2);
}

int32_t TOVZVK_SetIsHDRInput(Context* c, uint32_t on) { return store(c, &Context::hdrInputFlag, on != 0); }

int32_t TOVZVK_SetNLXMode(Context* c, int64_t lowLight) { return store(c, &Context::nlxMode, lowLight != 0); }

// ---- depth camera ----

int32_t TOVZVK_SetDepthCamDepthUsageState(Context* c, uint32_t state) {
    return store(c, state <= 2, [&](Context& x) { x.depthCam.usageState = static_cast<int32_t>(state); });
}

int32_t TOVZVK_SetDepthFromDepthCam(Context* c, const __tag_PXFR_OFFSCREEN* image) {
    // The context is tested here because the destination lies inside it, and copyPlane takes that
    // as a reference.
    return c ? copyPlane(image, TOV_GRAY16, tov::kU16, c->depthCam.depth) : TOV_INVALID;
}

int32_t TOVZVK_SetIRFromDepthCam(Context* c, const __tag_PXFR_OFFSCREEN* image) {
    return c ? copyPlane(image, TOV_GRAY16, tov::kU16, c->depthCam.infrared) : TOV_INVALID;
}

int32_t TOVZVK_SetDepthCamDepthMaskCorners(Context* c, const int32_t* corners, int32_t count) {
    // The copy takes eight numbers whatever `count` says, so the count must be exactly 8.
    return store(c, corners && count == 8,
                 [&](Context& x) { std::copy_n(corners, 8, x.depthCam.depthMaskRects); });
}

/// What was measured with the last map stays, as hosts edit a map and load it again. Its places move along
/// when the new one has another size.
int32_t TOVZVK_LoadDisparityMap(Context* c, const __tag_PXFR_OFFSCREEN* map) {
    if (!c) return TOV_INVALID;
    tov::ImageMat levels;
    // The copy goes into a local matrix first, so a picture that is refused leaves the current
    // depth untouched. The test relies on success being 0.
    if (const int32_t status = copyPlane(map, TOV_GRAY8, tov::kU8, levels)) return status;
    // From here until keepDepth the context holds a depth that was moved from, so no early return
    // may come in between.
    tov::Depth depth = std::move(c->depth);
    // The old size has to be read before the new map replaces the old one below. Without an old
    // map there is no size to move the places from, and they stay as they are.
    const tov::MatSize before{depth.disparityMap8.cols, depth.disparityMap8.rows};
    if (before.width > 0 && before.height > 0) depth.movePlaces(before, {levels.cols, levels.rows});
    depth.disparityMap8 = std::move(levels);
    keepDepth(*c, std::move(depth));
    return TOV_OK;
}

// ---- refocused picture ----

int32_t TOVZVK_SetShineParma(Context* c, int32_t level, int32_t threshold) {
    // Values out of range aren't refused here. A negative one leaves its setting alone, and one
    // too large is cut: level 9 and threshold -1 store 5 and keep the old threshold.
    return store(c, true, [&](Context& x) {
        if (level >= 0) x.refocus.shineLevel = std::min(level, 5);
        if (threshold >= 0) x.refocus.shineThreshold = std::min(threshold, 255);
    });
}

int32_t TOVZVK_SetShineMode(Context* c, uint32_t mode) { return store(c, &Refocus::shineMode, mode); }

int32_t TOVZVK_SetRemoveLargeShineArea(Context* c, uint32_t on) {
    return store(c, &Refocus::removeLargeShineArea, on);
}

int32_t TOVZVK_SetRemoveLargeShineAreaParam(Context* c, uint32_t level, int32_t area, float scale,
                                            float rectangle, float shape, int32_t count) {
    // The limits of `shape` are doubles, so the type is named and the float is widened. Both ends
    // still pass: 0.1f is slightly above 0.1, and 0.7f slightly below 0.7.
    const bool accepted = level <= 30 && within(area, 5, 50) && within(count, 1, 30) &&
                          within(scale, 1.0f, 10.0f) && within(rectangle, 1.0f, 5.0f) &&
                          within<double>(shape, 0.1, 0.7);
    return store(c, accepted, [&](Context& x) {
        // This is the same slot that SetVyrBokehStateParam fills with its level, so the later of
        // the two calls wins.
        x.refocus.vyrBokehStateParams[0] = static_cast<int32_t>(level);
        x.refocus.largeShineArea = area;
        x.refocus.largeShineScale = scale;
        x.refocus.largeShineRectangle = rectangle;
        x.refocus.largeShineShape = shape;
        x.refocus.largeShineCount = count;
    });
}

int32_t TOVZVK_SetEnhanceColorSpotLevel(Context* c, uint32_t level) {
    return store(c, &Refocus::enhanceColorSpotLevel, level);
}

int32_t TOVZVK_SetImproveSpotSatParam(Context* c, uint32_t level, int32_t bias) {
    return store(c, level <= 100 && bias <= 64, [&](Context& x) {
        x.refocus.improveSpotSat = static_cast<int32_t>(level);
        // The bias is stored 32 higher than it was sent: -32 becomes 0, and the largest, 64,
        // becomes 96.
        x.refocus.improveSpotSatBias = static_cast<int32_t>(int64_t{bias} + 32);
    });
}

int32_t TOVZVK_SetRefocusEffectMode(Context* c, uint32_t mode) {
    return store(c, &Refocus::refocusEffectMode, mode);
}

int32_t TOVZVK_SetRefocusMethod(Context* c, uint32_t method) {
    return store(c, &Refocus::refocusMethod, method, method <= 2);
}

int32_t TOVZVK_SetBokehCurveParam(Context* c, float curve) {
    return store(c, &Refocus::bokehCurve, curve, within(curve, 1.0f, 2.5f));
}

int32_t TOVZVK_SetFocusDepthVal(Context* c, int32_t value) {
    return store(c, &Context::focusDepthValue, value, within(value, -255, 255));
}

int32_t TOVZVK_SetForegroundBlurScale(Context* c, int32_t sixteenths) {
    // Stored as the whole number that was sent. Whoever reads it has to do the division, and the
    // same holds for the tenths below.
    return store(c, &Refocus::foregroundBlurScale, sixteenths, within(sixteenths, 1, 16));
}

int32_t TOVZVK_SetMaxForegroundBlurScale(Context* c, int32_t tenths) {
    return store(c, &Refocus::maxForegroundBlurScale, tenths, within(tenths, 1, 10));
}

int32_t TOVZVK_SetMaxBlurLevel(Context* c, int32_t level) {
    return store(c, &Refocus::maxBlurLevel, level, within(level, 100, 600));
}

int32_t TOVZVK_SetbBigBokeh(Context* c, int64_t on) { return store(c, &Refocus::bigBokeh, on != 0); }

int32_t TOVZVK_SetbRefocusNoDownScale(Context* c, int64_t on) {
    return store(c, &Refocus::refocusNoDownScale, on != 0);
}

int32_t TOVZVK_SetbRemoveBokehStairArtifact(Context* c, int64_t on) {
    return store(c, &Refocus::removeBokehStairArtifact, on != 0);
}

int32_t TOVZVK_SetAutoBlurParam(Context* c, int32_t upper, int32_t lower, float weight) {
    // The weight must lie strictly between 0 and 1, unlike the two limits, whose ends are allowed.
    return store(c, within(upper, 5, 25) && within(lower, 1, 20) && weight > 0 && weight < 1,
                 [&](Context& x) {
                     x.autoBlurUpper = upper;
                     x.autoBlurLower = lower;
                     x.autoBlurWeight = weight;
                 });
}

int32_t TOVZVK_SetDepthLowTh(Context* c, float first, float second) {
    return store(c, within(first, 0.0f, 5.0f) && within(second, 1.0f, 6.0f), [&](Context& x) {
        x.depthLowTh = {first, second};
    });
}

int32_t TOVZVK_SetDOFRangeChangePara(Context* c, int64_t on, uint32_t scale, int32_t upper, int32_t lower) {
    // The numbers must be in range even when `on` is 0; otherwise the call is refused and the
    // range change stays as it was.
    return store(c, scale <= 100 && within(upper, 20, 30) && within(lower, 5, 15), [&](Context& x) {
        x.dofRangeChange = on != 0;
        // A percentage becomes a fraction: 35 is stored as 0.35. Dividing by a double keeps the
        // whole numbers from cutting it to 0.
        x.dofRangeScale = static_cast<float>(scale / 100.0);
        x.dofRangeUpper = upper;
        x.dofRangeLower = lower;
    });
}

int32_t TOVZVK_SetAddNoiseMode(Context* c, uint32_t mode) { return store(c, &Refocus::addNoiseMode, mode); }

int32_t TOVZVK_SetAddNoiseParam(Context* c, uint32_t threshold, uint32_t radius) {
    return store(c, threshold <= 5 && radius <= 5, [&](Context& x) {
        x.refocus.addNoiseThreshold = static_cast<int32_t>(threshold);
        x.refocus.addNoiseRadius = static_cast<int32_t>(radius);
    });
}

int32_t TOVZVK_SetAddRandomNoiseParam(Context* c, int64_t fullImage, uint32_t grain, float intensity,
                                      float threshold) {
    // The threshold may be 0 but not 1, while both ends of the intensity are allowed.
    return store(c, grain <= 3 && within(intensity, 0.0f, 20.0f) && threshold >= 0 && threshold < 1,
                 [&](Context& x) {
                     x.refocus.noiseFullImageFlag = fullImage != 0;
                     x.refocus.randomNoiseSelector = static_cast<int32_t>(grain);
                     x.refocus.randomNoiseIntensity = intensity;
                     x.refocus.randomNoiseThreshold = threshold;
                 });
}

// ---- what no stage reads; hosts may still send it ----

int32_t TOVZVK_SetDynamicTolerance(Context* c, float) { return check(c); }
// The values are never read; only the pointer and the count decide the answer.
int32_t TOVZVK_SetDepthCamDynamicCalibData(Context* c, const void* values, int32_t count) {
    return check(c, values && count == 2);
}
int32_t TOVZVK_SetbAntiHDRShineZigZag(Context* c, uint32_t) { return check(c); }
int32_t TOVZVK_SetImproveShineSat(Context* c, uint32_t) { return check(c); }
// The ranges are still checked, so a host is told of a bad value even though nothing is stored.
int32_t TOVZVK_SetSpotSharpenParam(Context* c, uint32_t strength, uint32_t mode) {
    return check(c, strength <= 400 && mode <= 3);
}
int32_t TOVZVK_SetFocusRect(Context* c, const __tag_rect* rect) { return check(c, rect); }
int32_t TOVZVK_SetDepthLowBlurIntensity(Context* c, uint32_t intensity) { return check(c, intensity <= 100); }
int32_t TOVZVK_SetDepthLowFaceParma(Context* c, int32_t percent, int32_t count) {
    return check(c, within(percent, 5, 15) && within(count, 5, 30));
}

// ---- shaped highlights ----

int32_t TOVZVK_SetVyrBokehMask(Context* c, const __tag_PXFR_OFFSCREEN* mask) {
    constexpr int kSide = 71;
    if (!c || !mask || !mask->planes[0] || mask->width != mask->height) return TOV_INVALID;
    // Only 71 and 142 pixels are accepted, so the mask is either copied as it is or halved
    // exactly.
    if (mask->width != kSide && mask->width != 2 * kSide) return TOV_INVALID;
    tov::ImageMat source;
    tov::matWrapData(source, mask->planes[0], mask->width, mask->height, mask->pitches[0], tov::kU8);
    if (source.empty()) return TOV_INVALID;
    tov::ImageMat& stored = c->vyrBokehMask;
    if (mask->width == kSide) return code(matCopyTo(source, stored));
    // Made before the loop, which writes straight into the stored mask.
    if (!tov::matTryCreate(stored, kSide, kSide, tov::kU8)) return TOV_NO_MEMORY;
    // Each stored pixel is the mean of 2 x 2 source pixels. The last row, 70, reads rows 140 and
    // 141, the last ones of the source.
    for (int y = 0; y < kSide; ++y) {
        const uint8_t* const a = source.row(2 * y);
        const uint8_t* const b = source.row(2 * y + 1);
        // Adding 2 before the division rounds to nearest, halves up: 0, 0, 1, 1 gives 4 / 4 = 1.
        // The largest sum, 1020 + 2, gives 255, so the cast loses nothing.
        for (int x = 0; x < kSide; ++x) {
            stored.row(y)[x] =
                static_cast<uint8_t>((a[2 * x] + a[2 * x + 1] + b[2 * x] + b[2 * x + 1] + 2) / 4);
        }
    }
    return TOV_OK;
}

int32_t TOVZVK_SetVyrBokehDegree(Context* c, uint32_t degree) {
    return store(c, &Refocus::vyrBokehDegree, degree, degree <= 3);
}

int32_t TOVZVK_SetVyrBokehStateParam(Context* c, uint32_t level, uint32_t area, uint32_t count) {
    return store(c, level <= 30 && area <= 100 && count <= 5, [&](Context& x) {
        // Replaces all three slots, including the level that SetRemoveLargeShineAreaParam may have
        // put into the first.
        x.refocus.vyrBokehStateParams = {static_cast<int32_t>(level), static_cast<int32_t>(area),
                                         static_cast<int32_t>(count)};
    });
}

// State and error share the return value: without a context the host gets TOV_INVALID in place of
// a state.
int64_t TOVZVK_GetVyrBokehState(Context* c) { return c ? c->vyrBokehState : TOV_INVALID; }

int32_t TOVZVK_GetVyrBokehStateValues(Context* c, int32_t* area, int32_t* count) {
    // All pointers are tested before the first write, so a refused call leaves both outputs
    // unchanged.
    if (!c || !area || !count) return TOV_INVALID;
    *area = c->vyrBokehStateValues[0];
    *count = c->vyrBokehStateValues[1];
    return TOV_OK;
}

// There is no status here: without a context the answer is 2, which a host can't tell from a
// measured spread of 2.
float TOVZVK_GetAbsDispDiffOfDepthMap(Context* c) { return c ? c->disparitySpread : 2.0f; }
