#include "engine/refocus/defocus.h"

#include <algorithm>

#include "engine/filters/morphology.h"
#include "engine/refocus/gather_blur.h"
#include "engine/refocus/highlights.h"
#include "engine/refocus/layers.h"
#include "engine/refocus/noise.h"
#include "engine/refocus/scale_map.h"
#include "imgproc/image/layout.h"
#include "mat/box_filter.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/scratch_maps.h"
#include "mat/smooth.h"

namespace tov {
namespace {

float stepFor(const RefocusObject& r, int kernels) {
    return static_cast<float>(r.blurLevelMax - r.blurLevelMin) / static_cast<float>(std::max(kernels, 1));
}

LevelRange levelRange(const RefocusObject& r) { return {r.blurLevelMin, r.blurLevelMax, lumaShapeCount(r)}; }

/// What a rendering derives from the blur levels before anything is blurred.
struct LevelMaps {
    explicit LevelMaps(const RefocusObject& r) : scratch(r.blurLevelMap.cols, r.blurLevelMap.rows) {}
    Status prepare(const RefocusObject& r);

    ScratchMaps<2> scratch;
    Plane<uint8_t> jumpMask = scratch.planes[0];  ///< diffThresholdMaskMT
    Plane<uint8_t> smoothed = scratch.planes[1];  ///< the levels by which kernels are chosen
};

Status LevelMaps::prepare(const RefocusObject& r) {
    if (!r.srcImage.planes[0] || !r.dstImage.planes[0]) return Status::invalid;
    const auto levels = r.blurLevelMap.plane<const uint8_t>();
    const ScratchMaps<2> extremes(levels.width, levels.height);
    if (!scratch || !extremes) return Status::noMemory;
    const auto [lowest, highest] = extremes.planes;
    const LevelRange range = levelRange(r);
    const bool ds = r.settings.refocusMethod == 1, big = r.settings.bigBokeh;
    if (ds && !big)
        erode5x5(r.pool, levels, lowest);
    else
        erode3x3(r.pool, levels, lowest);
    dilate3x3(r.pool, levels, highest);
    diffThresholdMaskMT(r.pool, lowest, ds && big ? Plane<const uint8_t>(highest) : levels, range,
                        r.maxBlurLevelByte, stepFor(r, range.count), jumpMask);
    return boxFilter(r.pool, highest, smoothed, 1);
}

/// One blur with the full kernels.
Status blurOnce(RefocusObject& r, Plane<const uint8_t> levels) {
    const auto luma = r.workLuma.plane<const uint8_t>();
    const auto chroma = r.workChroma.plane<const ChromaPair>();
    GatherBlur blur(r);
    TOV_TRY(blur.setPicture(luma, chroma));
    const int lumaKernels = lumaShapeCount(r), chromaKernels = r.chromaShapes.count();
    const LevelTable table = resampleTableQ14(r.blurLevelMin, lumaKernels, stepFor(r, lumaKernels));
    if (r.settings.removeBokehStairArtifact && r.settings.shineMode != 1)
        blur.integralKernelBlurMT2(levels, table, luma, r.blurLuma.plane());
    else
        blur.integralKernelBlurMT(levels, table, r.kernelMixMap.plane(), luma, r.blurLuma.plane());
    blur.integralKernelBlurMT4(levels,
                               resampleTableQ14(r.blurLevelMin, chromaKernels, stepFor(r, chromaKernels + 1)),
                               chroma, r.blurChroma.plane<ChromaPair>());
    return Status::ok;
}

/// Two blurs with smaller kernels, which add up.
Status blurTwice(RefocusObject& r, Plane<const uint8_t> levels, const TwoPassTables& tables) {
    const auto luma = r.workLuma.plane<const uint8_t>();
    const auto chroma = r.workChroma.plane<const ChromaPair>();
    const auto outLuma = r.blurLuma.plane();
    const auto outChroma = r.blurChroma.plane<ChromaPair>();
    const TwoPassTables chromaTables =
        resampleTableQ14c(r.blurLevelMin, r.chromaShapes.count(), stepFor(r, r.tpChromaKernelSizeA / 2),
                          stepFor(r, r.tpChromaKernelSizeB / 2));
    const ScratchMaps<1> firstLuma(luma.width, luma.height), firstChroma(2 * chroma.width, chroma.height);
    if (!firstLuma || !firstChroma) return Status::noMemory;
    const Plane<uint8_t> blurredLuma = firstLuma.planes[0];
    const Plane<ChromaPair> blurredChroma = firstChroma.planes[0].as<ChromaPair>();
    GatherBlur blur(r);
    TOV_TRY(blur.setPicture(luma, chroma));
    blur.integralKernelBlurMT3(levels, tables.first, luma, blurredLuma);
    blur.integralKernelBlurMT4(levels, chromaTables.first, chroma, blurredChroma);
    TOV_TRY(blur.setPicture(blurredLuma, blurredChroma));
    blur.integralKernelBlurMT2(levels, tables.second, luma, outLuma);
    blur.integralKernelBlurMT4(levels, chromaTables.second, chroma, outChroma);
    return Status::ok;
}

/// Keeps the source's colours on the subject.
Status restoreSubjectChroma(RefocusObject& r) {
    const ScratchMaps<1> maps(r.workLuma.cols, r.workLuma.rows);
    if (!maps) return Status::noMemory;
    TOV_TRY(scaleMap(r.pool, r.subjectWeight.plane(), maps.planes[0]));
    const auto blurred = r.blurChroma.plane<ChromaPair>();
    alphaBlendChroma(r.pool, blurred, r.workChroma.plane<const ChromaPair>(), blurred, maps.planes[0]);
    return Status::ok;
}

LayerImages layerImages(const RefocusObject& r) {
    return {lumaPlane(r.srcImage), chromaPlane(r.srcImage), lumaPlane(r.dstImage), chromaPlane(r.dstImage)};
}

/// To the size of the picture, whatever that is: odd sides and big bokeh make it neither one nor two times
/// the working size.
Status enlarge(const RefocusObject& r, const LayerImages& to) {
    TOV_TRY(scaleMap(r.pool, r.blurLuma.plane(), to.luma));
    const auto chroma = r.blurChroma.plane<const ChromaPair>();
    if (to.chroma.width != 2 * chroma.width || to.chroma.height != 2 * chroma.height)
        return resizeBilinear(r.pool, chroma, to.chroma);
    upscale2xCopy(r.pool, chroma, to.chroma);
    return Status::ok;
}

/// Removes the fringes where strongly blurred pixels meet sharp ones.
Status cleanJumps(const RefocusObject& r, Plane<uint8_t> jumpMask, Plane<uint8_t> luma, int radius) {
    if (r.subjectRefined) {
        alphaBlendByMask(r.pool, jumpMask, r.depthEdgeMap.plane(), jumpMask, r.refinedArea.plane());
        const int method = r.settings.refocusMethod;
        if (method == 1 || method == 2) maskZeroMT(r.pool, r.refinedArea.plane(), jumpMask);
    }
    const ScratchMaps<1> scratch(luma.width, luma.height);
    if (!scratch) return Status::noMemory;
    return smoothJumps(r.pool, jumpMask, luma, radius, scratch.planes[0]);
}

/// Fringes come from enlarging.
bool isEnlarged(const RefocusObject& r, const LayerImages& to) {
    return to.luma.width > r.blurLuma.cols || to.luma.height > r.blurLuma.rows;
}

/// Smooths what the few kernels of a picture at a quarter of its size leave rough.
Status smoothBlur(RefocusObject& r) {
    const ScratchMaps<1> copy(r.blurLuma.cols, r.blurLuma.rows);
    if (!copy) return Status::noMemory;
    const Plane<uint8_t> luma = r.blurLuma.plane();
    copyPlane<uint8_t>(r.pool, luma, copy.planes[0]);
    return r.settings.shineMode == 1 ? blur3Tap(r.pool, copy.planes[0], luma)
                                     : blur5Tap(r.pool, copy.planes[0], luma);
}

}  // namespace

Status renderDefocusDefault(RefocusObject& r) {
    LevelMaps maps(r);
    TOV_TRY(maps.prepare(r));
    TOV_TRY(blurOnce(r, maps.smoothed));
    if (r.subjectRefined) TOV_TRY(restoreSubjectChroma(r));

    const LayerImages images = layerImages(r);
    TOV_TRY(enlarge(r, images));
    TOV_TRY(renderBlurLayer(r, levelRange(r), nullptr, maps.jumpMask, images));
    if (isEnlarged(r, images)) TOV_TRY(cleanJumps(r, maps.jumpMask, images.luma, 2));
    addNoiseMT(r, images.sharpLuma, images.luma);
    return Status::ok;
}

Status renderDefocusDS(RefocusObject& r) {
    LevelMaps maps(r);
    TOV_TRY(maps.prepare(r));
    TOV_TRY(blurOnce(r, maps.smoothed));
    if (r.settings.bigBokeh) TOV_TRY(smoothBlur(r));
    TOV_TRY(renderHighlights(r));

    const LayerImages images = layerImages(r);
    TOV_TRY(enlarge(r, images));
    TOV_TRY(r.settings.bigBokeh ? renderBlurLayer2(r, levelRange(r), maps.jumpMask, images)
                                : renderBlurLayer(r, levelRange(r), nullptr, maps.jumpMask, images));
    TOV_TRY(cleanJumps(r, maps.jumpMask, images.luma, 3));
    addNoiseMT(r, images.sharpLuma, images.luma);
    return Status::ok;
}

Status renderDefocusTP(RefocusObject& r) {
    LevelMaps maps(r);
    TOV_TRY(maps.prepare(r));
    const TwoPassTables tables =
        resampleTableQ14c(r.blurLevelMin, lumaShapeCount(r), stepFor(r, r.tpLumaKernelSizeA / 2),
                          stepFor(r, r.tpLumaKernelSizeB / 2));
    TOV_TRY(blurTwice(r, maps.smoothed, tables));
    TOV_TRY(renderHighlights(r));

    const LayerImages images = layerImages(r);
    TOV_TRY(enlarge(r, images));
    TOV_TRY(renderBlurLayer3(r, levelRange(r), &tables, maps.jumpMask, images));
    if (isEnlarged(r, images)) TOV_TRY(cleanJumps(r, maps.jumpMask, images.luma, 3));
    addNoiseMT(r, images.sharpLuma, images.luma);
    return Status::ok;
}

}  // namespace tov
