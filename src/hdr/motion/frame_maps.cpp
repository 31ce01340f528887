/*
 * Makes the maps of up to three frames for one level of a search: bitmaps of samples above a
 * threshold, or gradient maps. Thresholds come from histograms, either registered with the
 * exposures or counted here from the level's own samples, and are chosen so that about equally
 * many samples lie up to each. They stay in the context, and the caller's `state` tells later
 * levels to reuse them, so the first call of a search decides for the rest. Frames without a plane
 * are skipped.
 */
#include "hdr/motion/frame_maps.h"

#include <algorithm>
#include <numeric>

#include "hdr/motion/pyramid_search.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kLargeSide = 1024;  ///< levels larger both ways are counted in every fourth column and row

// `level` can be -1 with `upTo` 0, when the cut lies below all levels.
struct Cut {
    int level;
    int64_t upTo;  ///< samples of this level and all darker ones
};

/// Of the first level up to which there are `count` samples and the one before it, that which comes nearer to
/// `wanted`. Without the first, level 0.
Cut cutNear(const uint32_t* histogram, int64_t count, int64_t wanted) {
    // `before` counts the samples darker than `level`, `sum` those up to and including it. With
    // 10, 30 and 60 samples in levels 0 to 2, and 50 as both `count` and `wanted`, the loop stops
    // at level 2 with 40 and 100.
    int64_t before = 0, sum = 0;
    int level = 0;
    while (level < 256 && (sum = before + histogram[level]) < count) {
        before = sum;
        ++level;
    }
    // The whole histogram holds too few samples, so the choice below is made around level 0.
    if (level == 256) {
        level = 0;
        before = 0;
        sum = histogram[0];
    }
    // A tie goes to the darker cut. In the example 100 is 50 too many and 40 only 10 too few, so
    // level 1 wins. At level 0 the darker cut is -1, taken when that level holds at least twice
    // what is wanted.
    return sum - wanted >= wanted - before ? Cut{level - 1, before} : Cut{level, sum};
}

int64_t countOf(const uint32_t* histogram) { return std::accumulate(histogram, histogram + 256, int64_t{0}); }

// Adds to the histogram without clearing it, so a fresh count needs zeros to start from.
void countSamples(const uint8_t* plane, const LevelShape& level, uint32_t* histogram) {
    const LevelSamples from(plane, level);
    // Both sides must exceed 1024: 2048 by 1536 is counted in 512 by 384 samples, but 2048 by 1024
    // in full.
    const int every = level.width > kLargeSide && level.height > kLargeSide ? 4 : 1;
    for (int y = 0; y < level.height; y += every) {
        const uint8_t* const row = from.row(y);
        for (int x = 0; x < level.width; x += every) ++histogram[row[ptrdiff_t{x} * from.step]];
    }
}

/// Thresholds of this level, from its own samples.
void findThresholds(const FrameMaps& frames, const LevelShape& level, FrameThresholds& thresholds) {
    // Zeroed because countSamples only adds. A frame without a plane keeps its null in `given`;
    // the reference must have one, since balanceThresholds reads its histogram in any case.
    std::array<HdrHistogram, 3> histograms{};
    FrameLumas given{};
    for (size_t k = 0; k < 3; ++k) {
        if (!frames.planes[k]) continue;
        countSamples(frames.planes[k], level, histograms[k].data());
        given[k] = histograms[k].data();
    }
    balanceThresholds(given, thresholds);
}

}  // namespace

// The pointers lead into `exposures` and hold only as long as its histograms stay in place.
FrameLumas lumasOf(const ShotExposures& exposures) {
    FrameLumas lumas{};
    for (HdrRole role : {kReference, kDarkest, kBrightest})
        lumas[role] = exposures.frameHistograms[0][static_cast<size_t>(exposures.frameOf(role))].data();
    return lumas;
}

void balanceThresholds(const FrameLumas& histograms, FrameThresholds& thresholds) {
    // Half of the reference's samples is the measure for all three, so the histograms should count
    // equally many samples.
    const int64_t half = countOf(histograms[0]) / 2;
    Cut reference = cutNear(histograms[0], half, half);
    // Level 0 is so full that the cut fell below it. It is then taken whole, and `upTo` with it,
    // as the other frames aim at that number: 100 samples all at level 0 give {-1, 0}, which
    // becomes {0, 100}.
    if (reference.level < 0) reference = {0, histograms[0][0]};
    thresholds[0] = std::min(reference.level, 254);  // nothing is above 255
    // The search stops at half again, but the nearer cut is judged by the reference's real count:
    // if that is 40, sums of 35 and 55 lead to 35.
    for (size_t k : {1, 2})
        if (histograms[k]) thresholds[k] = std::min(cutNear(histograms[k], half, reference.upTo).level, 254);
}

Status makeBitmaps(const FrameMaps& frames, const LevelShape& level, const MapShape& shape,
                   const FrameThresholds& thresholds, Scratch& scratch) {
    for (size_t k = 0; k < 3; ++k)
        if (frames.planes[k])
            TOV_TRY(markAbove(frames.planes[k], level, thresholds[k], frames.maps[k], shape, scratch));
    return Status::ok;
}

Status makeGradientMaps(const FrameMaps& frames, const LevelShape& level, const MapShape& shape) {
    for (size_t k = 0; k < 3; ++k)
        if (frames.planes[k]) TOV_TRY(markGradients(frames.planes[k], level, frames.maps[k], shape));
    return Status::ok;
}

void setThresholds(const FrameLumas& registered, const FrameMaps& frames, const LevelShape& level,
                   int32_t& state, FrameThresholds& thresholds) {
    if (state == kFromFrames) {
        // Histograms of frames that take no part in this call are left out, so their thresholds
        // stay.
        FrameLumas given{};
        for (size_t k = 0; k < 3; ++k)
            if (frames.planes[k]) given[k] = registered[k];
        balanceThresholds(given, thresholds);
    } else if (state != kKept) {
        findThresholds(frames, level, thresholds);
    }
    // Whatever the source was, later levels now reuse the thresholds. On entry, a value other than
    // the named ones acts like kFromLevel.
    state = kKept;
}

void setBlockThresholds(const FrameMaps& frames, const LevelShape& level, int32_t& state,
                        FrameThresholds& thresholds) {
    // Here only 0 and not 0 differ. The 1 left behind means done, while setThresholds would read
    // it as kFromFrames, so the two can't share a state.
    if (state == 0) findThresholds(frames, level, thresholds);
    state = 1;
}

}  // namespace tov

using namespace tov;

namespace {

/// Of two frames the other one has the role that the scene needs.
FrameMaps pairOf(int exposureNeed, const uint8_t* image1, const uint8_t* image2, uint8_t* map1,
                 uint8_t* map2) {
    // If both exposures are needed, the second image counts as the brightest. The role picks the
    // threshold and the registered histogram that go with it.
    const size_t role = exposureNeed == kNeedsDark ? kDarkest : kBrightest;
    FrameMaps frames;
    frames.planes[0] = image1;
    frames.maps[0] = map1;
    frames.planes[role] = image2;
    frames.maps[role] = map2;
    return frames;
}

int32_t makeBalancedBitmaps(KmeExpContext& c, const FrameMaps& frames, const LevelShape& level,
                            const MapShape& shape, int32_t& state) {
    // This set outlives the call, which is what lets kKept work at the next level.
    FrameThresholds& thresholds = c.align.thresholds[0];
    setThresholds(lumasOf(c.exposures), frames, level, state, thresholds);
    Scratch scratch;
    return code(makeBitmaps(frames, level, shape, thresholds, scratch));
}

}  // namespace

int32_t KME_CalHistogramChannel(uint32_t* histogram, const uint8_t* data, int32_t shift, int32_t, int32_t,
                                int32_t pitch, int32_t width, int32_t height, int32_t pitch3,
                                int32_t pixelBytes) {
    countSamples(data, {shift, pitch, width, height, pitch3, pixelBytes}, histogram);
    return TOV_OK;
}

int32_t KME_ComputeBitmaps2Interleave(PlatMemHandle memory, KmeExpContext* context, const uint8_t* image1,
                                      const uint8_t* image2, int32_t shift, int32_t, int32_t, int32_t pitch,
                                      int32_t width, int32_t height, int32_t pitch3, uint8_t* bitmap1,
                                      uint8_t* bitmap2, int32_t bitmapWidth, int32_t bitmapHeight,
                                      int32_t stride, int32_t kind, int32_t pixelBytes, int32_t* state) {
    if (!context || !image1 || !state) return TOV_INVALID;
    const WorkMemory callers(memory);
    const FrameMaps pair = pairOf(context->align.exposureNeed, image1, image2, bitmap1, bitmap2);
    return makeBalancedBitmaps(*context, pair, {shift, pitch, width, height, pitch3, pixelBytes},
                               {bitmapWidth, bitmapHeight, stride, kind}, *state);
}

// Position gives the role here: image2 is the darkest and image3 the brightest, whatever
// exposureNeed says. Either may be null, but not image1, whose histogram sets the measure.
int32_t KME_ComputeBitmaps3Interleave(PlatMemHandle memory, KmeExpContext* context, const uint8_t* image1,
                                      const uint8_t* image2, const uint8_t* image3, int32_t shift, int32_t,
                                      int32_t, int32_t pitch, int32_t width, int32_t height, int32_t pitch3,
                                      uint8_t* bitmap1, uint8_t* bitmap2, uint8_t* bitmap3,
                                      int32_t bitmapWidth, int32_t bitmapHeight, int32_t stride, int32_t kind,
                                      int32_t pixelBytes, int32_t* state) {
    if (!context || !image1 || !state) return TOV_INVALID;
    const WorkMemory callers(memory);
    return makeBalancedBitmaps(*context, {{image1, image2, image3}, {bitmap1, bitmap2, bitmap3}},
                               {shift, pitch, width, height, pitch3, pixelBytes},
                               {bitmapWidth, bitmapHeight, stride, kind}, *state);
}

int32_t KME_ComputeBitmaps3InterleaveLocal(PlatMemHandle memory, KmeExpContext* context,
                                           const uint8_t* image1, const uint8_t* image2,
                                           const uint8_t* image3, int32_t shift, int32_t, int32_t,
                                           int32_t pitch, int32_t width, int32_t height, int32_t pitch3,
                                           uint8_t* bitmap1, uint8_t* bitmap2, uint8_t* bitmap3,
                                           int32_t bitmapWidth, int32_t bitmapHeight, int32_t stride,
                                           int32_t kind, int32_t pixelBytes, int32_t* state, uint8_t* scratch,
                                           int32_t* scratchOffset, int32_t thresholdSet) {
    if (!context || !image1 || !state) return TOV_INVALID;
    const WorkMemory callers(memory);
    Scratch room(scratch, scratchOffset);
    const FrameMaps frames{{image1, image2, image3}, {bitmap1, bitmap2, bitmap3}};
    const LevelShape level{shift, pitch, width, height, pitch3, pixelBytes};
    // A nonzero thresholdSet takes the second set. Set 0 is also the one that the bitmap functions
    // for whole frames write.
    FrameThresholds& thresholds = context->align.thresholds[thresholdSet ? 1 : 0];
    setBlockThresholds(frames, level, *state, thresholds);
    return code(makeBitmaps(frames, level, {bitmapWidth, bitmapHeight, stride, kind}, thresholds, room));
}

int32_t KME_ComputeBitmaps2Interleave_Grad(PlatMemHandle, KmeExpContext*, const uint8_t* image1,
                                           const uint8_t* image2, int32_t shift, int32_t, int32_t,
                                           int32_t pitch, int32_t width, int32_t height, int32_t,
                                           uint8_t* map1, uint8_t* map2, int32_t bitmapWidth,
                                           int32_t bitmapHeight, int32_t stride, int32_t kind,
                                           int32_t pixelBytes) {
    // Gradients need no thresholds, so image2 takes the second place whatever its role, and
    // neither the context nor a state is used.
    return code(makeGradientMaps({{image1, image2}, {map1, map2}},
                                 {shift, pitch, width, height, 0, pixelBytes},
                                 {bitmapWidth, bitmapHeight, stride, kind}));
}

int32_t KME_ComputeBitmaps3Interleave_Grad(PlatMemHandle, KmeExpContext*, const uint8_t* image1,
                                           const uint8_t* image2, const uint8_t* image3, int32_t shift,
                                           int32_t, int32_t, int32_t pitch, int32_t width, int32_t height,
                                           int32_t, uint8_t* map1, uint8_t* map2, uint8_t* map3,
                                           int32_t bitmapWidth, int32_t bitmapHeight, int32_t stride,
                                           int32_t kind, int32_t pixelBytes) {
    return code(makeGradientMaps({{image1, image2, image3}, {map1, map2, map3}},
                                 {shift, pitch, width, height, 0, pixelBytes},
                                 {bitmapWidth, bitmapHeight, stride, kind}));
}
