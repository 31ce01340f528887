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

/// What the gather weights of a rendering come from, and where they go.
struct GatherMaps {
    explicit GatherMaps(const RefocusObject& r) : scratch(r.blurLevelMap.cols, r.blurLevelMap.rows) {}

    Status build(RefocusObject& r, uint8_t focus) {
        if (!scratch || !matTryCreate(r.gatherWeights, r.blurLevelMap.rows, r.blurLevelMap.cols, kS16))
            return Status::noMemory;
        weights = r.gatherWeights.plane<int16_t>();
        input = {scratch.planes[0], r.shineMap.plane(), scratch.planes[1]};
        return buildBlurLevelMap(r, focus, scratch.planes[0], scratch.planes[1]);
    }

    ScratchMaps<2> scratch;
    GatherInput input;
    Plane<int16_t> weights;
};

/// Whether the picture has enough bright spots for them to take a shape of their own.
Status judgeHighlights(RefocusObject& r, Plane<uint8_t> mask) {
    bool enough;
    TOV_TRY(maskAreaExtent(mask, r.vyrBokehAreaParam, r.vyrBokehCountParam, r.vyrBokehAreaValue,
                           r.vyrBokehCountValue, enough));
    r.vyrBokehState = enough;
    return Status::ok;
}

Status judgeGains(RefocusObject& r, const GatherMaps& maps) {
    const Plane<uint8_t> mask = maps.scratch.planes[0];
    maskAboveThreshold(r.pool, r.lightGains.plane(), mask, 1);
    return judgeHighlights(r, mask);
}

int largestKernelArea(const RefocusObject& r) {
    return r.lumaShapes.count() ? r.lumaShapes.shapes[r.lumaShapes.count() - 1].area : 0;
}

/// Otherwise the blur blends two kernels everywhere and doesn't look at kernelMixMap.
bool blendsOnlyHighlights(const RefocusObject& r) {
    return r.settings.shineMode == 1 || !r.settings.removeBokehStairArtifact;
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
    const ScratchMaps<1> scratch(r.blurLevelMap.cols, r.blurLevelMap.rows);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> highlights = scratch.planes[0];
    TOV_TRY(maps.build(r, focus));
    gatherWeightMapMT(r.pool, maps.input, maps.weights, highlights, largestKernelArea(r));
    TOV_TRY(judgeHighlights(r, highlights));
    return blendsOnlyHighlights(r)
               ? boxFilter(r.pool, highlights, r.kernelMixMap.plane(), r.lumaKernelSize / 2)
               : Status::ok;
}

Status buildBlurMapDS(RefocusObject& r, uint8_t focus) {
    GatherMaps maps(r);
    TOV_TRY(maps.build(r, focus));
    const Plane<uint8_t> blend = r.kernelMixMap.plane(), gains = r.lightGains.plane();
    if (r.settings.removeLargeShineArea) {
        gatherWeightGainMapMT(r.pool, maps.input, maps.weights, gains, largestKernelArea(r));
        if (blendsOnlyHighlights(r)) mapPixels(r.pool, blend, blend, [](uint8_t) { return 0; });
    } else {
        const ScratchMaps<1> scratch(blend.width, blend.height);
        if (!scratch) return Status::noMemory;
        const Plane<uint8_t> highlights = scratch.planes[0];
        gatherWeightCappedMapMT(r.pool, maps.input, r.largeShineMap.plane(), maps.weights, gains, highlights,
                                largestKernelArea(r));
        if (blendsOnlyHighlights(r)) TOV_TRY(boxFilter(r.pool, highlights, blend, r.lumaKernelSize / 2));
    }
    return judgeGains(r, maps);
}

Status buildBlurMapTP(RefocusObject& r, uint8_t focus) {
    GatherMaps maps(r);
    TOV_TRY(maps.build(r, focus));
    const Plane<uint8_t> gains = r.lightGains.plane();
    if (r.settings.removeLargeShineArea) {
        gatherWeightGainMapMT(r.pool, maps.input, maps.weights, gains, largestKernelArea(r));
    } else {
        gatherWeightCappedMapMT(r.pool, maps.input, r.largeShineMap.plane(), maps.weights, gains,
                                r.kernelMixMap.plane(), largestKernelArea(r));
    }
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
