// From a picture and its depth map to the same picture with a shallow depth of field.
#include "engine/refocus.h"

#include <algorithm>
#include <functional>
#include <new>
#include <tuple>
#include <utility>

#include "base/numeric.h"
#include "engine/blur_strength.h"
#include "engine/context/log.h"
#include "engine/disparity_blob.h"
#include "engine/refocus/attach.h"
#include "engine/refocus/defocus.h"
#include "engine/refocus/depth_mask.h"
#include "engine/refocus/fingerprint.h"
#include "engine/refocus/init.h"
#include "engine/refocus/kernel_setup.h"
#include "engine/refocus/level_map.h"
#include "engine/refocus/shine.h"
#include "mat/image_desc.h"
#include "mat/percentiles.h"

namespace tov {
namespace {

struct Request {
    const __tag_PXFR_OFFSCREEN& source;
    const __tag_PXFR_OFFSCREEN& destination;
    __tag_point focus;  ///< in the depth map
    int intensity;
};

/// What the picture's depth allows, and what this rendering makes of it.
struct Plan {
    DepthSpan span;
    int level;  ///< 0: nothing to blur
    float curveFactor = 1;
};

// Besides the returned plan, this leaves results in the context: disparitySpread and
// autoBlurFactor if the depth has an offset or a range, dofValue if dofRangeChange is set.
Plan planBlur(TovZvkContext& c, const Request& request, int low, int high) {
    const int median = medianDepth5x5(c.depth.disparityMap8.plane(), request.focus.x, request.focus.y);
    Plan plan{{low, high, c.focusDepthValue >= 0 ? c.focusDepthValue : median}, 0};

    // A picture blurred at a quarter of its size needs half the strength, and may have all of it.
    const bool big = c.refocus.bigBokeh;
    // Rounded up, so that an intensity of 1 isn't lost: 7 becomes 4, 1 stays 1.
    const int intensity = big ? (request.intensity >> 1) + (request.intensity & 1) : request.intensity;
    const int most = big ? (c.refocus.maxBlurLevel + 1) >> 1 : c.refocus.maxBlurLevel;
    // With neither offset nor range the strength isn't adapted to the depth: the intensity counts
    // as it is, within its limits, and curveFactor stays 1.
    if (c.depth.disparityOffset == 0 && c.depth.disparityRange == 0) {
        plan.level = std::clamp(intensity, 0, most);
    } else {
        c.disparitySpread = effectiveSpread(c.depth, plan.span);
        const BlurStrength strength = autoBlur(c, c.disparitySpread);
        c.autoBlurFactor = strength.factor;
        plan.curveFactor = strength.curveFactor;
        const float wanted = strength.factor * static_cast<float>(intensity);
        // A wanted blur above 0 doesn't round down to none: 0.3 gives 0 and is raised to 1, 2.6
        // gives 3.
        const int rounded = wanted <= 0 ? 0 : std::max(truncSat<int>(wanted + 0.5f), 1);
        plan.level = std::min(big ? intensity : rounded, most);
    }
    // Measured from the median at the focus point, even if a fixed focusDepthValue went into the
    // plan.
    if (c.dofRangeChange) c.dofValue = depthOfFieldValue(c, effectiveSpread(c.depth, {low, high, median}));
    return plan;
}

// The key by which refocus decides whether a kept object still fits. Settings outside it don't
// force a rebuild, since refreshSettings brings them in for each rendering. The depth isn't in it
// either, so whoever replaces the depth must drop the object, as keepDepth does.
RefocusInput inputOf(const TovZvkContext& c, const __tag_PXFR_OFFSCREEN& source) {
    const RefocusSettings& s = c.refocus;
    return {fingerprint(c.bandPool, source),
            source.format,
            source.width,
            source.height,
            s.refocusMethod,
            s.bigBokeh,
            s.refocusNoDownScale,
            s.enhanceColorSpotLevel == 2,
            c.dofRangeChange};
}

/// Takes over the settings.
void refreshSettings(RefocusObject& r, const TovZvkContext& c, float curveFactor) {
    r.settings = c.refocus;
    // Halved in the object's copy, not in the context, so that repeated calls begin with the full
    // value. planBlur limits the level by the same rounding.
    if (r.settings.bigBokeh) r.settings.maxBlurLevel = (r.settings.maxBlurLevel + 1) >> 1;
    // Only the distance from 1 is scaled: 1.5 with a factor of 2 becomes 2, and 1 stays 1 whatever
    // the factor.
    r.bokehCurve = static_cast<float>((static_cast<double>(c.refocus.bokehCurve) - 1) * curveFactor + 1);
    r.dofRangeChange = c.dofRangeChange ? c.dofValue : 0;
    const auto& state = c.refocus.vyrBokehStateParams;
    refocusSetLevels(r, state[0], state[1], state[2]);
    refocusSetCurveParams(r, c.refocus.largeShineArea);
    refocusLoadExternalPlane(r, c.vyrBokehMask);
}

/// Looks for lights unless those found are still right.
Status findLights(RefocusObject& r) {
    // The settings whose change calls for a new search. One that newly influences
    // preprocessShineSpots belongs here too, or its change would leave the old lights in use.
    const auto lightSettings = [](const RefocusSettings& s) {
        return std::tie(s.refocusEffectMode, s.shineLevel, s.shineThreshold, s.removeLargeShineArea,
                        s.enhanceColorSpotLevel, s.largeShineArea, s.largeShineScale, s.largeShineRectangle,
                        s.largeShineShape, s.largeShineCount, s.vyrBokehStateParams);
    };
    if (r.lightsMadeFrom && lightSettings(*r.lightsMadeFrom) == lightSettings(r.settings)) return Status::ok;
    // Cleared first and set again only after success, so that a failed search is repeated next
    // time.
    r.lightsMadeFrom.reset();
    TOV_TRY(preprocessShineSpots(r));
    r.lightsMadeFrom = r.settings;
    return Status::ok;
}

/// What all renderings of the picture share.
void initRefocusObject(RefocusObject& r, TovZvkContext& c, const RefocusInput& input) {
    r.pool = c.bandPool;
    r.madeFrom = input;
    r.faces = c.depth.faces.faces();
    r.largeRegionFlag = c.depth.largeRegionFlag;
    refocusSetDepthInputs(r, c.depth.segMaskRect, c.depth.segNetMask.empty() ? nullptr : &c.depth.segNetMask);
}

/// Makes what can be kept for further renderings of the picture.
Status makeObject(TovZvkContext& c, const Request& request, const Plan& plan, const RefocusInput& input) {
    releaseRefocusObject(c);
    auto* const r = new (std::nothrow) RefocusObject;
    if (!r) return Status::noMemory;
    // The context owns the object from here on, so the one release at the end cleans up whichever
    // later step fails.
    c.refocusObject = r;
    initRefocusObject(*r, c, input);
    refreshSettings(*r, c, plan.curveFactor);
    Status status = setRefocusImages(*r, request.source, request.destination);
    if (status == Status::ok) status = runRefocusInit(*r, c.depth.disparityMap8);
    // Sized by workLuma, so it can't move ahead of the steps that set that up: 4 MiB plus 20 bytes
    // for each unit of total(), which makes 24194304 bytes for 1000000.
    if (status == Status::ok && !r->memory.emplace((4 << 20) + 20 * r->workLuma.total()))
        status = Status::noMemory;
    if (status == Status::ok) status = normalizeDepthRange(*r, c.depth.disparityMap8, c.depth.disparityRange);
    if (status != Status::ok) releaseRefocusObject(c);
    return status;
}

/// The focus as a value of the object's normalised depth.
Status focusValue(TovZvkContext& c, RefocusObject& r, const Request& request, uint8_t& value) {
    int focus = c.focusDepthValue;
    // A negative focusDepthValue means that no focus is fixed. If `focus` is still negative after
    // this step, the median around the chosen point takes over.
    if (focus >= 0 || c.dofRangeChange)
        TOV_TRY(normalizeDepthRangeForFocus(r, c.depth.disparityMap8, c.depth.disparityRange,
                                            c.focusDepthValue, focus));
    if (focus < 0) focus = medianDepth5x5(r.depthNorm.plane(), request.focus.x, request.focus.y);
    value = static_cast<uint8_t>(std::min(focus, 255));
    return Status::ok;
}

// Kernels, blur map and defocus run in this order, and the first failure ends it. Methods other
// than 1 and 2 take the default path and log nothing.
Status renderStages(RefocusObject& r, int levels, uint8_t focus) {
    const int method = r.settings.refocusMethod;
    const auto log = [&](const char* ofMethod1, const char* ofMethod2) {
        if (method == 1) zvkLogPrintf("%s", ofMethod1);
        if (method == 2) zvkLogPrintf("%s", ofMethod2);
    };
    TOV_TRY(setupKernels(r, levels));
    log("SSMS end \n", "SSMS end \n");
    TOV_TRY(method == 1   ? buildBlurMapDS(r, focus)
            : method == 2 ? buildBlurMapTP(r, focus)
                          : buildBlurMapDefault(r, focus));
    log("MNDS end \n", "MNTP end \n");
    TOV_TRY(method == 1 ? renderDefocusDS(r) : method == 2 ? renderDefocusTP(r) : renderDefocusDefault(r));
    log("DFDS end \n", "DFTP end \n");
    return Status::ok;
}

Status refocus(TovZvkContext& c, const Request& request) {
    const Percentiles range = imagePercentileRange(c.depth.disparityMap8.plane(), 20);
    // With percentiles less than 5 apart nothing is rendered; refocusPicture then hands out the
    // unblurred picture.
    if (range.high - range.low < 5) return Status::flatDepth;
    const Plan plan = planBlur(c, request, range.low, range.high);
    // Stands before checkPictures, as a plain copy between equal formats doesn't go through that
    // check. A kept object stays for later calls.
    if (plan.level <= 0) return copyUnblurred(c.bandPool, request.source, request.destination);

    const Status fitting = checkPictures(request.source, request.destination);
    if (fitting == Status::unsupported)
        return because(c, fitting,
                       "formats %#x and %#x, where both must be TOV_NV12, TOV_NV21, TOV_BGR888 or TOV_RGB888",
                       request.source.format, request.destination.format);
    TOV_TRY(fitting);
    const RefocusInput input = inputOf(c, request.source);
    if (!c.refocusObject || c.refocusObject->madeFrom != input) {
        TOV_TRY(makeObject(c, request, plan, input));
        zvkLogPrintf("RFIN end \n");
    } else {
        // The object still fits, but the caller may have passed other buffers, so the pictures are
        // attached anew for each rendering.
        TOV_TRY(refocusSetYuvImages(*c.refocusObject, request.source, request.destination));
    }
    RefocusObject& r = *c.refocusObject;
    const WorkMemory own(r.memory->source());
    // A reused object may hold outdated settings. This has to precede findLights, which compares
    // the new ones with those of the last search.
    refreshSettings(r, c, plan.curveFactor);
    uint8_t focus;
    TOV_TRY(focusValue(c, r, request, focus));
    TOV_TRY(findLights(r));
    // 0.7 times the level, rounded, and at least 3: level 10 gives 375 / 50 = 7, level 1 gives 1
    // and so 3.
    TOV_TRY(renderStages(r, std::max((35 * plan.level + 25) / 50, 3), focus));

    c.vyrBokehState = refocusGetAutoLevels(r, c.vyrBokehStateValues[0], c.vyrBokehStateValues[1]);
    return refocusWriteOutput(r, request.destination);
}

/// Whether any of their planes have bytes in common.
bool overlap(const __tag_PXFR_OFFSCREEN& a, const __tag_PXFR_OFFSCREEN& b) {
    Plane<uint8_t> planesOfA[4], planesOfB[4];
    if (planesOf(a, planesOfA) != Status::ok || planesOf(b, planesOfB) != Status::ok) return false;
    const auto beginsBeforeTheEnd = [](const Plane<uint8_t>& p, const Plane<uint8_t>& q) {
        // std::less also orders pointers into different buffers, which a bare < doesn't promise.
        // The end is that of the last row's pixels, without its padding.
        return std::less()(p.data, q.row(q.height - 1) + q.width);
    };
    for (const Plane<uint8_t>& p : planesOfA)
        for (const Plane<uint8_t>& q : planesOfB)
            if (p && q && beginsBeforeTheEnd(p, q) && beginsBeforeTheEnd(q, p)) return true;
    return false;
}

Status doNotFit(TovZvkContext& c, Status status, const __tag_PXFR_OFFSCREEN& source,
                const __tag_PXFR_OFFSCREEN& destination) {
    return because(c, status, "%d x %d pixels of format %#x don't go into %d x %d of format %#x",
                   source.width, source.height, source.format, destination.width, destination.height,
                   destination.format);
}

Status copyOf(const __tag_PXFR_OFFSCREEN& picture, ConvertedImage& copy) {
    TOV_TRY(imageRecordAlloc(nullptr, picture.width, picture.height, picture.format, copy.image));
    return copyNvImage(picture, copy.image);
}

}  // namespace

void releaseRefocusObject(TovZvkContext& c) { delete std::exchange(c.refocusObject, nullptr); }

void keepDepth(TovZvkContext& c, Depth&& depth) {
    releaseRefocusObject(c);
    c.depth = std::move(depth);
}

Status refocusPicture(TovZvkContext& c, const void* blob, int32_t blobSize, const __tag_PXFR_OFFSCREEN& given,
                      const _tag_REFOCUS_PARAM& param, const __tag_PXFR_OFFSCREEN& destination) {
    if (given.width < 1 || given.height < 1)
        return because(c, Status::invalid, "a picture of %d x %d", given.width, given.height);
    // A depth map already in the context wins: the blob is then neither required nor read.
    const bool needsDepth = c.depth.disparityMap8.empty();
    if (needsDepth && c.mode == 2 && !blob) return because(c, Status::invalid, "no stored depth");
    if (needsDepth && c.mode == 1)
        return because(c, Status::badDisparity, "no depth has been measured; stored depth needs mode 2");

    // The stages write the destination while they still read the source, but for packed colours.
    ConvertedImage copy;
    const bool inPlace = isNv12OrNv21(given) && overlap(given, destination);
    if (inPlace) TOV_TRY(copyOf(given, copy));
    // `copy` has to live to the end of the function: if a stage fails after writing part of the
    // destination, copyUnblurred still finds the original pixels in it.
    const __tag_PXFR_OFFSCREEN& source = inPlace ? copy.image : given;

    Status status = needsDepth ? loadDepth(c, blob, blobSize) : Status::ok;
    if (status == Status::badDisparity)
        (void)because(c, status, "the stored depth of %d bytes is damaged", blobSize);
    if (status == Status::ok) {
        const __tag_point focus = toMap({param.focusX, param.focusY}, {source.width, source.height},
                                        {c.depth.disparityMap8.cols, c.depth.disparityMap8.rows});
        status = refocus(c, {source, destination, focus, param.blurIntensity});
    }
    // After any failure the destination gets the unblurred picture, while the return value still
    // tells what went wrong. If the copy fails as well, its status is returned instead.
    const Status copied = status == Status::ok ? status : copyUnblurred(c.bandPool, source, destination);
    zvkLogPrintf("DF all end \n");
    if (copied == Status::noMemory) return copied;
    if (copied != Status::ok) return doNotFit(c, copied, source, destination);
    if (status == Status::flatDepth || status == Status::noMemory)
        (void)because(c, status, "%s, and the picture stays as it is",
                      status == Status::flatDepth ? "the depth is flat" : kNoMemory);
    return status;
}

}  // namespace tov

// A null blob is let through here; refocusPicture rejects it where mode 2 still needs stored
// depth.
int32_t TOVZVK_DoRefocus(TovZvkContext* context, const void* blob, int32_t blobSize,
                         const __tag_PXFR_OFFSCREEN* source, const _tag_REFOCUS_PARAM* param,
                         const __tag_PXFR_OFFSCREEN* destination) {
    if (!context || !param || !source || !destination) return TOV_INVALID;
    const tov::Status status = tov::refocusPicture(*context, blob, blobSize, *source, *param, *destination);
    tov::logOutcome(*context, "Picture", status);
    return code(status);
}
