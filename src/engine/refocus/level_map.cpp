#include "engine/refocus/level_map.h"

#include <algorithm>
#include <cstring>

#include "base/numeric.h"
#include "engine/filters/masked_median.h"
#include "engine/refocus/blur_levels.h"
#include "engine/refocus/scale_map.h"
#include "engine/refocus/subject_weight.h"
#include "mat/box_filter.h"
#include "mat/image_desc.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"
#include "mat/scratch_maps.h"

namespace tov {
namespace {

/// How distances from the focus become blur.
struct FocusRamp {
    BokehCurve curve;
    BlurRadiusParams radius;
    int sharpDepth;  ///< distance up to which pixels are sharp
};

/// Lays the curve over the depth range and notes the levels that it reaches. Distances before the focus are
/// shortened so that the foreground isn't blurred more than the background, as long as 11/32 suffice.
FocusRamp rampAround(RefocusObject& r, Plane<const uint8_t> depth, int focus) {
    const Percentiles range = imagePercentileRange(depth, 20);
    int near = std::max(focus - range.low, 0);
    const int far = std::max(range.high - focus, 0);
    int nearScale = 32;
    if (near > far) {
        const int compressed = near * 11 >> 5;
        nearScale = compressed > far ? 11 : far * 32 / near;
        near = std::max(compressed, far);
    }

    FocusRamp f{};
    f.curve = bokehCurve(std::min(std::max(near, far) + 1, 256),
                         (r.bokehCurve - 0.8f) * (1.0f - r.dofRangeChange) + 0.8f);
    const auto levelAt = [&](int distance) { return int{f.curve[static_cast<size_t>(distance)]}; };
    r.blurLevelNear = levelAt(near);
    r.blurLevelFar = levelAt(far);
    r.blurLevelMax = std::max(r.blurLevelNear, r.blurLevelFar);
    r.maxBlurLevelByte = static_cast<uint8_t>(r.blurLevelMax);

    // A step between two disparities must not show as blur.
    const int halfDisparity = truncSat<int>(double{r.depthToLevelGain} * 0.5 + 0.5);
    f.sharpDepth = clampTo(std::max(truncSat<int>(r.blurLevelMax * 2.5 / 10.0), halfDisparity), 1, 255);
    r.blurLevelMin = levelAt(f.sharpDepth);

    f.radius = {.focus = focus,
                .falloff = std::max(232 - std::max(focus, 120), 1),
                .nearScale = nearScale,
                .nearGain = r.settings.foregroundBlurScale,
                .nearCap = r.settings.maxForegroundBlurScale * r.blurLevelMax / 10};
    return f;
}

/// Brings the edges of the levels to those of the picture. `scaled` is `levels` at working size.
Status finishLevels(RefocusObject& r, Plane<const uint8_t> levels, LevelRange range, Plane<uint8_t> scaled) {
    const Plane<uint8_t> out = r.blurLevelMap.plane();
    const Plane<const uint8_t> edges = r.depthEdgeMap.plane();
    const bool sameSize = levels.width == out.width && levels.height == out.height;
    // The source's chroma is the picture's colour at working size only when that is half the source's.
    if (sameSize || !r.subjectRefined || r.srcImage.width != 2 * out.width ||
        r.srcImage.height / 2 != out.height) {
        copyPlane<uint8_t>(r.pool, scaled, out);
        maskedMedian(r.pool, scaled, out, edges, sameSize ? 3 : 2);
        return Status::ok;
    }
    const ScratchMaps<1> scratch(out.width, out.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> edgeMask = scratch.planes[0];
    const LevelRefineInput guides{edges, r.workLuma.plane(), chromaPlane(r.srcImage).as<const uint8_t>(),
                                  levels, r.subjectWeight.plane()};
    TOV_TRY(refineLevelMapOutputSize(r.pool, guides, range, scaled, out, edgeMask));
    copyPlane<uint8_t>(r.pool, out, scaled);
    maskedMedian(r.pool, scaled, out, edgeMask, 1);
    return Status::ok;
}

/// The gather weights of a rendering, with the maps that they come from. These are as large as the picture,
/// and short-lived: they lie where later stages put the gains and the blurred picture.
struct GatherMaps {
    explicit GatherMaps(RefocusObject& r)
        : input{r.blurLuma.plane(), r.shineMap.plane(), r.lightGains.plane()},
          gains(r.lightGains.plane()),
          highlights(r.blurLuma.plane()) {}

    Status build(RefocusObject& r, uint8_t focus) {
        if (!matTryCreate(r.gatherWeights, r.blurLevelMap.rows, r.blurLevelMap.cols, kS16))
            return Status::noMemory;
        weights = r.gatherWeights.plane<int16_t>();
        return buildBlurLevelMap(r, focus, highlights, gains);
    }

    GatherInput input;
    Plane<uint8_t> gains, highlights;  ///< take the place of the sharpness and of the focus weights
    Plane<int16_t> weights;
};

int largestKernelArea(const RefocusObject& r) {
    return r.lumaShapes.count() ? r.lumaShapes.shapes[r.lumaShapes.count() - 1].area : 0;
}

/// For the methods that paint lights: gives these their gains, and marks the other highlights.
Status weighLights(RefocusObject& r, uint8_t focus, GatherMaps& maps) {
    TOV_TRY(maps.build(r, focus));
    if (r.settings.removeLargeShineArea) {
        gatherWeightGainMapMT(r.pool, maps.input, maps.weights, maps.gains, largestKernelArea(r));
        mapPixels(r.pool, maps.highlights, maps.highlights, [](uint8_t) { return 0; });
    } else {
        gatherWeightCappedMapMT(r.pool, maps.input, r.largeShineMap.plane(), maps.weights, maps.gains,
                                maps.highlights, largestKernelArea(r));
    }
    return Status::ok;
}

/// Lets the blur mix kernels around highlights. Usually it mixes them everywhere and needs no map for that.
Status mixAround(RefocusObject& r, Plane<const uint8_t> highlights) {
    if (r.settings.removeBokehStairArtifact && r.settings.shineMode != 1) return Status::ok;
    return boxFilter(r.pool, highlights, r.kernelMixMap.plane(), r.lumaKernelSize / 2);
}

/// Whether the picture has enough bright spots for them to take a shape of their own.
Status judgeHighlights(RefocusObject& r, Plane<uint8_t> mask) {
    bool enough;
    TOV_TRY(maskAreaExtent(mask, r.vyrBokehAreaParam, r.vyrBokehCountParam, r.vyrBokehAreaValue,
                           r.vyrBokehCountValue, enough));
    r.vyrBokehState = enough;
    return Status::ok;
}

Status judgeGains(RefocusObject& r, const GatherMaps& maps) {
    maskAboveThreshold(r.pool, maps.gains, maps.highlights, 1);
    return judgeHighlights(r, maps.highlights);
}

}  // namespace

Status buildBlurLevelMap(RefocusObject& r, uint8_t focus, Plane<uint8_t> focusWeights,
                         Plane<uint8_t> sharpness) {
    if (r.depthNorm.empty() || r.blurLevelMap.empty() || r.depthEdgeMap.empty()) return Status::invalid;
    const Plane<const uint8_t> depth = r.depthNorm.plane();
    const ScratchMaps<6> scratch(depth.width, depth.height);
    if (!scratch) return Status::noMemory;
    const auto [levels, rawLevels, weights, smoothWeights, sharp, cleaned] = scratch.planes;
    r.hasLevels = false;

    const FocusRamp ramp = rampAround(r, depth, focus);
    const LevelRange range{r.blurLevelMin, r.blurLevelMax, lumaShapeCount(r)};
    blurRadiusMapMT(r.pool, depth, ramp.curve, ramp.radius, rawLevels, weights, sharp);
    TOV_TRY(boxFilter(r.pool, weights, smoothWeights, range.count * depth.width / focusWeights.width));
    blurMapPostStep(r.pool, sharp, cleaned, levels);
    TOV_TRY(smoothLevelTransitions(r.pool, depth, rawLevels, cleaned, ramp.curve,
                                   {range, focus, ramp.sharpDepth, r.settings.shineMode, r.settings.bigBokeh},
                                   levels, sharp));

    // Depth masks have no picture to refine by.
    r.faceRefinedFlag = false;
    r.subjectRefined = r.settings.shineMode != 1 && !r.guideBgr.empty();
    if (r.subjectRefined) {
        TOV_TRY(refineBlurMapGF(r, levels));
        logToneCurve(r.pool, sharp, r.subjectWeight.plane());
    }
    const ScratchMaps<1> scaled(r.blurLevelMap.cols, r.blurLevelMap.rows);
    if (!scaled) return Status::noMemory;
    TOV_TRY(resizeImageTriple(r.pool, {levels, scaled.planes[0]}, {smoothWeights, focusWeights},
                              {sharp, sharpness}));
    TOV_TRY(finishLevels(r, levels, range, scaled.planes[0]));
    r.hasLevels = true;
    return Status::ok;
}

Status buildBlurMapDefault(RefocusObject& r, uint8_t focus) {
    GatherMaps maps(r);
    TOV_TRY(maps.build(r, focus));
    gatherWeightMapMT(r.pool, maps.input, maps.weights, maps.highlights, largestKernelArea(r));
    TOV_TRY(judgeHighlights(r, maps.highlights));
    return mixAround(r, maps.highlights);
}

Status buildBlurMapDS(RefocusObject& r, uint8_t focus) {
    GatherMaps maps(r);
    TOV_TRY(weighLights(r, focus, maps));
    TOV_TRY(mixAround(r, maps.highlights));
    return judgeGains(r, maps);
}

Status buildBlurMapTP(RefocusObject& r, uint8_t focus) {
    GatherMaps maps(r);
    TOV_TRY(weighLights(r, focus, maps));
    return judgeGains(r, maps);
}

Status maskAreaExtent(Plane<uint8_t> mask, int minPixels, int minRegions, int& pixels, int& regions,
                      bool& exceeds) {
    constexpr uint8_t kUnseen = 255, kSeen = 128;
    constexpr uint32_t kSmallest = 10;
    pixels = regions = 0;
    for (int y = 0; y < mask.height; ++y) {
        const uint8_t* const row = mask.row(y);
        pixels += mask.width - static_cast<int>(std::count(row, row + mask.width, 0));
    }
    TOV_TRY(judgeRegions(mask, {kUnseen, kSeen}, 4, [&](const FloodStats& s) {
        regions += s.area >= kSmallest;
        return kSeen;
    }));
    exceeds = pixels > minPixels && regions > minRegions;
    return Status::ok;
}

}  // namespace tov
