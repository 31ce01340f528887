/*
 * Brings depth maps to a common range and turns them into masks of blur levels. Normalising fills
 * depthNorm through a table of 256 entries, and the masks build on that. One way fills
 * blurLevelMap, which is then scaled to the caller's size and comes with a threshold for what is
 * in focus; the other maps depthNorm straight to levels and also sets the level limits in
 * RefocusObject.
 */
#include "engine/refocus/depth_mask.h"

#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "engine/refocus/blur_levels.h"
#include "engine/refocus/level_map.h"
#include "engine/refocus/scale_map.h"
#include "mat/map_pixels.h"
#include "mat/percentiles.h"
#include "mat/scratch_maps.h"
#include "mat/tone.h"

namespace tov {

Status normalizeDepthRange(RefocusObject& r, const ImageMat& depth, int referenceScale) {
    int unused;
    return normalizeDepthRangeForFocus(r, depth, referenceScale, -1, unused);
}

Status normalizeDepthRangeForFocus(RefocusObject& r, const ImageMat& depth, int referenceScale,
                                   int focusDepth, int& focus) {
    if (depth.empty()) return Status::invalid;
    if (!matTryCreate(r.depthNorm, depth.rows, depth.cols, kU8)) return Status::noMemory;

    constexpr int kFarthest = 240;
    Percentiles range = imagePercentileRange(depth.plane(), 50);
    // A small thing in front of a flat wall lies outside that range, which is then empty.
    if (range.high <= range.low) range = imagePercentileRange(depth.plane(), 20);
    // The output spans 128 values, or 192 with a dofRangeChange. If the range is 60 to 124, the
    // gain is 128 / 64 = 2, and depth 92 becomes (92 - 60) * 2 + 112 = 176.
    const int nearest = r.dofRangeChange > 0.001 ? 48 : 112;
    // At least 1, so that a flat map doesn't divide by zero.
    const int width = std::max(range.high - range.low, 1);
    r.depthStretchGain = static_cast<float>(kFarthest - nearest) / static_cast<float>(width);
    if (referenceScale != 0)
        r.depthToLevelGain = static_cast<float>(255.0 / referenceScale * (kFarthest - nearest) / width);

    const auto stretched = [&](int d) {
        return truncSat<int>(r.depthStretchGain * static_cast<float>(d - range.low) +
                             static_cast<float>(nearest));
    };
    ToneTable table;
    for (int i = 0; i < 256; ++i) {
        // The lower end is tested first, which settles an empty range: with both ends at 80, depth
        // 80 becomes the nearest value and 81 the farthest.
        table[static_cast<size_t>(i)] = clampU8(i <= range.low    ? nearest
                                                : i >= range.high ? kFarthest
                                                                  : stretched(i));
    }
    mapPixels(r.pool, r.depthNorm.plane(), depth.plane(), [&table](uint8_t d) { return table[d]; });
    // Unlike pixels, the focus may leave the stretched range and so keeps its distance: with the
    // range from 60 and a gain of 2, depth 50 gives 92, while pixels of that depth get 112.
    focus = focusDepth < 0 ? focusDepth : clampTo(stretched(focusDepth), 0, 255);
    return Status::ok;
}

Status buildDepthMask(RefocusObject& r, uint8_t focus, int kernelSize) {
    r.lumaKernelSize = std::max(kernelSize, 3) | 1;
    // The size is read from blurLevelMap, which must therefore exist already. What
    // buildBlurLevelMap writes to these two maps is dropped.
    const ScratchMaps<2> unused(r.blurLevelMap.cols, r.blurLevelMap.rows);
    if (!unused) return Status::noMemory;
    return buildBlurLevelMap(r, focus, unused.planes[0], unused.planes[1]);
}

Status resampleDepthMask(const RefocusObject& r, QcvParallelPool* pool, Plane<uint8_t> mask, int& threshold) {
    TOV_TRY(scaleMap(pool, r.blurLevelMap.plane(), mask));
    threshold = refocusDepthMaskThreshold(r);
    return Status::ok;
}

void buildDepthMaskForNlx(RefocusObject& r, Plane<uint8_t> mask, uint8_t focus) {
    const Plane<const uint8_t> depth = r.depthNorm.plane();
    const Percentiles range = imagePercentileRange(depth, 0);
    const int before = focus - range.low, behind = range.high - focus;
    // Distances before the focus count 11/32. With depths 112 to 240 and focus 176, 64 on either
    // side give near 22 and far 64. A focus outside the range makes one side negative, which
    // counts as 0.
    const int near = std::max(before * 11 >> 5, 0), far = std::max(behind, 0);
    const int longest = std::max(near, far);
    const BokehCurve curve = bokehCurve(longest + 1, r.bokehCurve);
    const auto levelAt = [&](int distance) { return int{curve[static_cast<size_t>(distance)]}; };

    r.blurLevelNear = levelAt(near);
    r.blurLevelFar = levelAt(far);
    const int highest = levelAt(longest);
    r.maxBlurLevelByte = static_cast<uint8_t>(highest);
    r.blurLevelMax = highest - highest / 10;
    // Here a level serves as a distance: 15 % of the highest one is looked up in the curve. A
    // highest level of 64 leads to distance 9.
    r.blurLevelMin = levelAt(truncSat<int>(highest * 1.5 / 10.0));

    const int nearCap = 6 * std::max(before, behind) / 10;
    ToneTable table;
    for (int i = 0; i < 256; ++i) {
        const int distance = std::min(std::abs(i - focus), 127);
        table[static_cast<size_t>(i)] =
            clampU8(i >= focus ? levelAt(distance)
                               : std::min(nearCap,
                                          r.settings.foregroundBlurScale * levelAt(distance * 11 >> 5) >> 4));
    }
    mapPixels(r.pool, mask, depth, [&table](uint8_t d) { return table[d]; });
}

bool depthMaskIsEmpty(const RefocusObject& r) {
    const Plane<const uint8_t> edges = r.depthEdgeMap.plane();
    for (int y = 0; y < edges.height; y += 2)
        for (int x = 0; x < edges.width; x += 2)
            if (edges.at(x, y)) return false;
    return true;
}

int refocusDepthMaskThreshold(const RefocusObject& r) {
    constexpr int kFewestSteps = 12;
    const float step = static_cast<float>(r.blurLevelMax - r.blurLevelMin) /
                       static_cast<float>(std::max(lumaShapeCount(r), kFewestSteps));
    // Two steps above the lowest level: levels 9 to 57 in 12 steps of 4 give 17. Without the
    // minimum of 12 steps, 4 kernels would raise this to 33.
    return truncSat<int>(step + step + static_cast<float>(r.blurLevelMin));
}

}  // namespace tov
