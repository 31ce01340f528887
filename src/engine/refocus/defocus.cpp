/*
 * Renders the blurred picture and lays the sharp source over it. Each entry point blurs the
 * working picture into blurLuma and blurChroma, with kernels chosen by a smoothed copy of
 * blurLevelMap, then lets its own steps alter those planes. finishPicture enlarges them into the
 * destination and composes the layers there. RefocusObject carries the planes from step to step,
 * so whatever changes the blur has to run before finishPicture. Kernels, gather weights and the
 * level map must be ready beforehand.
 */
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

// Levels per kernel: with levels 4 to 28 and 12 kernels, each kernel covers 2 levels. The bound of
// 1 avoids a division by zero when there are no kernels.
float stepFor(const RefocusObject& r, int kernels) {
    return static_cast<float>(r.blurLevelMax - r.blurLevelMin) / static_cast<float>(std::max(kernels, 1));
}

LevelRange levelRange(const RefocusObject& r) { return {r.blurLevelMin, r.blurLevelMax, lumaShapeCount(r)}; }

/// Marks where strongly blurred pixels meet sharp ones.
Status markJumps(const RefocusObject& r, Plane<uint8_t> jumpMask) {
    const auto levels = r.blurLevelMap.plane<const uint8_t>();
    const ScratchMaps<2> extremes(levels.width, levels.height);
    if (!extremes) return Status::noMemory;
    const auto [lowest, highest] = extremes.planes;
    const LevelRange range = levelRange(r);
    const bool ds = r.settings.refocusMethod == 1, big = r.settings.bigBokeh;
    // The lowest level around a pixel is set against its own, which shows blurred pixels with
    // sharp ones nearby. Method 1 looks farther, over 5x5, or with big bokeh compares the lowest
    // with the highest level of the 3x3 neighbourhood.
    if (ds && !big)
        erode5x5(r.pool, levels, lowest);
    else
        erode3x3(r.pool, levels, lowest);
    // Otherwise `highest` stays unfilled, so the call below has to choose between it and the
    // levels by the same condition.
    if (ds && big) dilate3x3(r.pool, levels, highest);
    diffThresholdMaskMT(r.pool, lowest, ds && big ? Plane<const uint8_t>(highest) : levels, range,
                        r.maxBlurLevelByte, stepFor(r, range.count), jumpMask);
    return Status::ok;
}

/// The levels by which kernels are chosen.
Status smoothLevels(const RefocusObject& r, Plane<uint8_t> smoothed) {
    const ScratchMaps<1> scratch(smoothed.width, smoothed.height);
    if (!scratch) return Status::noMemory;
    // Dilation comes first: each pixel takes the highest level around it before the averaging, so
    // the softened step lies more on the sharp side of an outline than inside the blurred area.
    dilate3x3(r.pool, r.blurLevelMap.plane(), scratch.planes[0]);
    return boxFilter(r.pool, scratch.planes[0], smoothed, 1);
}

/// One blur with the full kernels.
Status blurOnce(RefocusObject& r, Plane<const uint8_t> levels) {
    const auto luma = r.workLuma.plane<const uint8_t>();
    const auto chroma = r.workChroma.plane<const ChromaPair>();
    GatherBlur blur(r);
    // This has to succeed before the first blur, because it sets up the weights and tables that
    // the blurs read.
    TOV_TRY(blur.setPicture(luma, chroma));
    const int lumaKernels = lumaShapeCount(r), chromaKernels = r.chromaShapes.count();
    const LevelTable table = resampleTableQ14(r.blurLevelMin, lumaKernels, stepFor(r, lumaKernels));
    // Only the second variant is given kernelMixMap. With shineMode 1 it is taken whatever
    // removeBokehStairArtifact says.
    if (r.settings.removeBokehStairArtifact && r.settings.shineMode != 1)
        blur.integralKernelBlurMT2(levels, table, luma, r.blurLuma.plane());
    else
        blur.integralKernelBlurMT(levels, table, r.kernelMixMap.plane(), luma, r.blurLuma.plane());
    // Chroma divides the levels by one more than its number of kernels: levels 4 to 28 with 5
    // kernels give steps of 4, not 4.8.
    blur.integralKernelBlurMT4(levels,
                               resampleTableQ14(r.blurLevelMin, chromaKernels, stepFor(r, chromaKernels + 1)),
                               chroma, r.blurChroma.plane<ChromaPair>());
    return Status::ok;
}

// Half a kernel size is its radius, and a pass gets one step per pixel of it: size 9 divides
// levels 4 to 28 into 4 steps of 6. The passes differ in size and so in steps, but choose from the
// same number of kernels.
TwoPassTables twoPassTables(const RefocusObject& r, int kernels, int firstSize, int secondSize) {
    return resampleTableQ14c(r.blurLevelMin, kernels, stepFor(r, firstSize / 2), stepFor(r, secondSize / 2));
}
TwoPassTables lumaTables(const RefocusObject& r) {
    return twoPassTables(r, lumaShapeCount(r), r.tpLumaKernelSizeA, r.tpLumaKernelSizeB);
}

/// Two blurs with smaller kernels, which add up.
Status blurTwice(RefocusObject& r, Plane<const uint8_t> levels) {
    const auto luma = r.workLuma.plane<const uint8_t>();
    const auto chroma = r.workChroma.plane<const ChromaPair>();
    const TwoPassTables tables = lumaTables(r),
                        chromaTables = twoPassTables(r, r.chromaShapes.count(), r.tpChromaKernelSizeA,
                                                     r.tpChromaKernelSizeB);
    // `blur` reads these maps during the second pass, so they must outlive it. A chroma pair takes
    // two bytes, hence the doubled width.
    const ScratchMaps<1> firstLuma(luma.width, luma.height), firstChroma(2 * chroma.width, chroma.height);
    if (!firstLuma || !firstChroma) return Status::noMemory;
    const Plane<uint8_t> blurredLuma = firstLuma.planes[0];
    const Plane<ChromaPair> blurredChroma = firstChroma.planes[0].as<ChromaPair>();
    GatherBlur blur(r);
    TOV_TRY(blur.setPicture(luma, chroma));
    blur.integralKernelBlurMT3(levels, tables.first, luma, blurredLuma);
    blur.integralKernelBlurMT4(levels, chromaTables.first, chroma, blurredChroma);
    // Makes the first pass the picture to be blurred next; weights and table layout stay as
    // setPicture made them. The sharp picture handed to the second pass is still the working one,
    // so chroma pixels without a kernel there are copied from it and not from the first pass.
    blur.buildGatherIntegralsTp(blurredLuma, blurredChroma);
    blur.integralKernelBlurMT2(levels, tables.second, luma, r.blurLuma.plane());
    blur.integralKernelBlurMT4(levels, chromaTables.second, chroma, r.blurChroma.plane<ChromaPair>());
    return Status::ok;
}

/// The whole picture at working size, as blurred as its levels say.
Status blurPicture(RefocusObject& r) {
    // finishPicture needs both images. Checking here ends a request without them before the costly
    // blurs.
    if (!r.srcImage.planes[0] || !r.dstImage.planes[0]) return Status::invalid;
    const ScratchMaps<1> smoothed(r.workLuma.cols, r.workLuma.rows);
    if (!smoothed) return Status::noMemory;
    TOV_TRY(smoothLevels(r, smoothed.planes[0]));
    return (r.settings.refocusMethod == 2 ? blurTwice : blurOnce)(r, smoothed.planes[0]);
}

/// Keeps the source's colours on the subject.
Status restoreSubjectChroma(RefocusObject& r) {
    const ScratchMaps<1> maps(r.workLuma.cols, r.workLuma.rows);
    if (!maps) return Status::noMemory;
    TOV_TRY(scaleMap(r.pool, r.subjectWeight.plane(), maps.planes[0]));
    const auto blurred = r.blurChroma.plane<ChromaPair>();
    // Blends in place: blurChroma is input and output, so a second run would mix in the source
    // once more.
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
    // Only exact doubling takes the 2x path: 500 x 375 pairs to 1000 x 750. A width of 1001 goes
    // through the bilinear resize.
    if (to.chroma.width != 2 * chroma.width || to.chroma.height != 2 * chroma.height)
        return resizeBilinear(r.pool, chroma, to.chroma);
    upscale2xCopy(r.pool, chroma, to.chroma);
    return Status::ok;
}

/// Removes the fringes where strongly blurred pixels meet sharp ones.
Status cleanJumps(const RefocusObject& r, Plane<uint8_t> jumpMask, Plane<uint8_t> luma, int radius) {
    if (r.subjectRefined) {
        // This changes the caller's jumpMask, so the layers must have been rendered with it
        // already.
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
    // The filters read neighbours of the pixel they write, so they work from a copy and put the
    // result back into blurLuma.
    copyPlane<uint8_t>(r.pool, luma, copy.planes[0]);
    return r.settings.shineMode == 1 ? blur3Tap(r.pool, copy.planes[0], luma)
                                     : blur5Tap(r.pool, copy.planes[0], luma);
}

/// Enlarges the blurred picture and lays the sharp one over it.
Status finishPicture(RefocusObject& r) {
    const LayerImages images = layerImages(r);
    // Comes first because the layers are composed on top of the enlarged blur. If a later step
    // fails, the destination has already been overwritten.
    TOV_TRY(enlarge(r, images));
    const ScratchMaps<1> scratch(r.blurLevelMap.cols, r.blurLevelMap.rows);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> jumpMask = scratch.planes[0];
    TOV_TRY(markJumps(r, jumpMask));

    const int method = r.settings.refocusMethod;
    const LevelRange range = levelRange(r);
    if (method == 2) {
        // The same tables as blurTwice used for luma, so that the layer sees the same relation of
        // levels to kernels as the blur.
        const TwoPassTables tables = lumaTables(r);
        TOV_TRY(renderBlurLayer3(r, range, &tables, jumpMask, images));
    } else if (method == 1 && r.settings.bigBokeh) {
        TOV_TRY(renderBlurLayer2(r, range, jumpMask, images));
    } else {
        TOV_TRY(renderBlurLayer(r, range, nullptr, jumpMask, images));
    }
    // Method 1 is cleaned at any size, the others only when enlarged. The radius is 3 for methods
    // 1 and 2, otherwise 2.
    if (method == 1 || isEnlarged(r, images))
        TOV_TRY(cleanJumps(r, jumpMask, images.luma, method == 1 || method == 2 ? 3 : 2));
    // Noise goes on last, since smoothing the jumps afterwards would average it away again.
    addNoiseMT(r, images.sharpLuma, images.luma);
    return Status::ok;
}

}  // namespace

Status renderDefocusDefault(RefocusObject& r) {
    TOV_TRY(blurPicture(r));
    // Has to precede finishPicture, which enlarges blurChroma into the destination.
    if (r.subjectRefined) TOV_TRY(restoreSubjectChroma(r));
    return finishPicture(r);
}

Status renderDefocusDS(RefocusObject& r) {
    TOV_TRY(blurPicture(r));
    // Runs before the highlights so that these are not smoothed along with the blur.
    if (r.settings.bigBokeh) TOV_TRY(smoothBlur(r));
    TOV_TRY(renderHighlights(r));
    return finishPicture(r);
}

Status renderDefocusTP(RefocusObject& r) {
    TOV_TRY(blurPicture(r));
    TOV_TRY(renderHighlights(r));
    return finishPicture(r);
}

}  // namespace tov
