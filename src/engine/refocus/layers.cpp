/*
 * Computes how much of the sharp picture returns at each pixel and hands that weight, with the
 * mask of level jumps, to the final blend. All three renderers begin with a ramp over
 * blurLevelMap, raise it by the refined subject and widen the jumps; they differ in the size at
 * which the weights are then cleaned up. The weights start at the size of jumpMask, which has to
 * be that of blurLevelMap. Scratch maps are reused between steps, so the order of calls matters.
 */
#include "engine/refocus/layers.h"

#include "base/independent.h"
#include "engine/filters/guided_filter.h"
#include "engine/filters/joint_bilateral.h"
#include "engine/filters/masked_median.h"
#include "engine/filters/morphology.h"
#include "engine/refocus/scale_map.h"
#include "mat/image_desc.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/scratch_maps.h"
#include "mat/smooth.h"

namespace tov {
namespace {

/// Lays the edges of a weight map onto those of a mask. Without memory it stays as it is.
void guidedRefineWeight(QcvParallelPool* pool, Plane<uint8_t> guide, Plane<uint8_t> weight) {
    GuidedFilterHandle filter;
    const GuidedFilterParams params{.radius = 6, .eps = 65.025f, .mode = 2, .subsample = 4};
    if (guidedFilterInit(filter, pool, rawAsGrayImage(guide), params) != Status::ok) return;
    (void)guidedFilterProcess(filter, pool, rawAsGrayImage(weight), rawAsGrayImage(weight));
}

void plainSharpWeight(const RefocusObject& r, const LevelRange& range, const TwoPassTables* tables,
                      Plane<uint8_t> weight) {
    if (tables)
        tableWeightRampMT(r.pool, r.blurLevelMap.plane(), *tables, r.maxBlurLevelByte, weight);
    else
        levelWeightRampMT(r.pool, r.blurLevelMap.plane(), range, weight);
}

/// Up to which level a pixel counts as in focus.
int focusThreshold(const LevelRange& range) {
    // Lies about three kernels' worth of levels above the minimum, where sharpRamp ends after one.
    // For levels 6 to 106 and 50 kernels that is 3 + (6 + 3) = 12, against 8 for the ramp.
    const int begin = range.min >= 2 ? range.min / 2 : 1;
    const float kernels =
        static_cast<float>(3 * (range.max - range.min)) / static_cast<float>(std::max(range.count, 7));
    return begin + static_cast<int>(kernels + static_cast<float>(range.min - begin));
}
int focusThreshold(const TwoPassTables& tables, int count) {
    const auto& first = tables.first.kernel;
    // The first level whose entry in the first table is 1. If none below `count` has it, the
    // threshold is 0.
    const auto threshold = std::find(first.begin(), first.begin() + count, 1) - first.begin();
    return threshold == count ? 0 : static_cast<int>(threshold);
}

/// How sharp every pixel stays, at working size. A widened range of sharp depths ends where the focus does.
Status guidedSharpWeight(const RefocusObject& r, const LevelRange& range, const TwoPassTables* tables,
                         Plane<uint8_t> weight) {
    plainSharpWeight(r, range, tables, weight);
    // Without a widened range the plain ramp is the result, and neither the mask nor the filter is
    // needed.
    if (r.dofRangeChange <= 0.0001) return Status::ok;
    const ScratchMaps<1> maps(weight.width, weight.height);
    if (!maps) return Status::noMemory;
    maskBelowThreshold(r.pool, r.blurLevelMap.plane(), maps.planes[0],
                       tables ? focusThreshold(*tables, r.maxBlurLevelByte) : focusThreshold(range));
    // The mask of pixels in focus is the guide here, so the weight takes its outline from the
    // threshold and not from the picture.
    guidedRefineWeight(r.pool, maps.planes[0], weight);
    return Status::ok;
}

/// The refined subject can only add sharpness, and has no jumps inside.
Status addSubject(const RefocusObject& r, Plane<uint8_t> weight, Plane<uint8_t> jumpMask) {
    if (!r.subjectRefined) return Status::ok;
    const ScratchMaps<1> maps(weight.width, weight.height);
    if (!maps) return Status::noMemory;
    // subjectWeight has a size of its own and must be brought to that of the weights before the
    // two can be compared pixel by pixel.
    TOV_TRY(scaleMap(r.pool, r.subjectWeight.plane(), maps.planes[0]));
    maxInPlace8(r.pool, weight, maps.planes[0]);
    maskZeroMT(r.pool, r.refinedArea.plane(), jumpMask);
    return Status::ok;
}

/// `scratch` has the mask's size.
void widenJumps(const RefocusObject& r, Plane<uint8_t> jumpMask, Plane<uint8_t> scratch) {
    // The dilation reads neighbours, so it works from a copy while it writes the mask.
    copyPlane<uint8_t>(r.pool, jumpMask, scratch);
    dilate3x3(r.pool, scratch, jumpMask);
}

}  // namespace

Status renderBlurLayer(const RefocusObject& r, const LevelRange& range, const TwoPassTables* tables,
                       Plane<uint8_t> jumpMask, const LayerImages& images) {
    const ScratchMaps<2> work(jumpMask.width, jumpMask.height);
    if (!work) return Status::noMemory;
    const auto [sharpWeight, scratch] = work.planes;

    TOV_TRY(guidedSharpWeight(r, range, tables, sharpWeight));
    TOV_TRY(addSubject(r, sharpWeight, jumpMask));
    // Comes after addSubject has cleared the refined area, so a jump just outside the subject can
    // still grow one pixel into it.
    widenJumps(r, jumpMask, scratch);
    return blendSharp(r.pool, sharpWeight, jumpMask, images);
}

Status renderBlurLayerAlt(const RefocusObject& r, const LevelRange& range, const TwoPassTables* tables,
                          Plane<const uint8_t> least, Plane<uint8_t> jumpMask, const LayerImages& images) {
    const ScratchMaps<1> work(jumpMask.width, jumpMask.height);
    // Unlike in renderBlurLayer, the weights are blended at the full size of the luma picture,
    // which takes two maps of that size.
    const ScratchMaps<2> full(images.luma.width, images.luma.height);
    if (!work || !full) return Status::noMemory;
    const Plane<uint8_t> sharpWeight = work.planes[0];
    const auto [large, scratch] = full.planes;

    plainSharpWeight(r, range, tables, sharpWeight);
    TOV_TRY(addSubject(r, sharpWeight, jumpMask));
    TOV_TRY(scaleMap(r.pool, sharpWeight, large));
    // sharpWeight has been scaled into `large` by now and is free to serve as scratch. Moving this
    // line above the scaling would destroy the weights.
    widenJumps(r, jumpMask, sharpWeight);
    TOV_TRY(smoothJumps(r.pool, jumpMask, large, 3, scratch));
    // `least` is applied after smoothJumps, so the smoothing can't pull a weight below it.
    // `scratch` is free again at this point.
    TOV_TRY(scaleMap(r.pool, least, scratch));
    maxInPlace8(r.pool, large, scratch);
    return blendSmoothed(r.pool, large, scratch, images);
}

Status renderBlurLayer2(const RefocusObject& r, const LevelRange& range, Plane<uint8_t> jumpMask,
                        const LayerImages& images) {
    const int width = images.luma.width, height = images.luma.height;
    // The steps below double the maps once and expect to land on exactly half the picture, so any
    // other ratio goes to renderBlurLayer. A jumpMask 480 wide needs a luma picture 1920 wide.
    if (width != 4 * jumpMask.width || height != 4 * jumpMask.height)
        return renderBlurLayer(r, range, nullptr, jumpMask, images);
    const ScratchMaps<2> work(jumpMask.width, jumpMask.height);
    const ScratchMaps<4> half(width / 2, height / 2);
    if (!work || !half) return Status::noMemory;
    const auto [sharpWeight, wideJumps] = work.planes;
    const auto [halfWeight, cleaned, halfJumps, halfLuma] = half.planes;

    TOV_TRY(guidedSharpWeight(r, range, nullptr, sharpWeight));
    TOV_TRY(addSubject(r, sharpWeight, jumpMask));
    // The wider mask goes into a map of its own; jumpMask itself only loses the refined subject
    // here.
    dilate5x5(r.pool, jumpMask, wideJumps);
    upscale2xBilinear(r.pool, wideJumps, halfJumps);
    upscale2xBilinear(r.pool, sharpWeight, halfWeight);
    // With shineMode 1 the bilateral step is skipped and the median still reads `cleaned`, so it
    // must hold the weights already.
    copyPlane<uint8_t>(r.pool, halfWeight, cleaned);
    if (r.settings.shineMode != 1) {
        // Only luma has to be halved: in NV12 and NV21 the chroma plane already has half the
        // picture's size.
        downscale2xAverage(r.pool, images.sharpLuma, halfLuma);
        const auto chroma = images.sharpChroma.as<const uint8_t>();
        // The sharpWeight is good without this, too.
        (void)maskedJointBilateral(r.pool, halfWeight, halfLuma, chroma, halfJumps, cleaned, 19, -1,
                                   {24, 16, 8});
        // Both maps hold the same weights again before the median, which reads `cleaned` and
        // writes to halfWeight under the mask of jumps.
        copyPlane<uint8_t>(r.pool, cleaned, halfWeight);
    }
    maskedMedian(r.pool, cleaned, halfWeight, halfJumps, 2);
    return blendSharp(r.pool, halfWeight, halfJumps, images);
}

}  // namespace tov
