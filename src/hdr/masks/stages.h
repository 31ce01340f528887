// The steps of hdr2FrameBuildMasks and what they hand on. Masks are kU8, 0 or 255.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// What is decided for whole cells (block_grid.h).
struct BlockMasks {
    ImageMat bright, dark;  ///< kS16: the frames' blocks, with a frame that repeats the outer ones

    ImageMat saturated;   ///< the bright frame is white or shows clearly less than the dark one
    ImageMat clipped;     ///< white in the bright frame, but not in the dark one
    ImageMat underlit;    ///< too dark in the dark frame, over larger areas
    ImageMat moved;       ///< the frames disagree
    ImageMat highlights;  ///< regions of `moved` that differ because they are blown out
    ImageMat ghosts;      ///< all others
};

/// How far two working frames differ in luma, per pixel.
struct FrameDifference {
    ImageMat plain;
    ImageMat robust;  ///< the least over the pixel and its four neighbours
};

/// Fills `bright`, `dark`, `saturated`, `clipped` and `underlit`.
Status hdrClassifyBlocks(const HdrFrames& run, BlockMasks& blocks);

/// Compares the bright frame with the dark one as bright as it, both pixel by pixel and with its local mean.
/// Differences count less where either frame is unreliable. Keeps a copy of `plain` in masks.difference; what
/// points that moved by themselves mark comes after that.
Status hdrMeasureDifference(const HdrFrames& run, const HdrAlignment& alignment, HdrMasks& masks,
                            FrameDifference& difference);

/// Fills `moved` and takes it out of `saturated`. `trace` gets the pixels that differ in the least.
Status hdrFindMotion(const HdrFrames& run, const FrameDifference& difference, BlockMasks& blocks,
                     ImageMat& trace);

/// Tells ghosts from highlights among the regions of `moved`. Sets masks.ghostWithHighlights.
Status hdrJudgeRegions(const HdrPeople& people, HdrMasks& masks, BlockMasks& blocks);

/// Brings the verdicts down to pixels: both masks, their weights and flags.
Status hdrMaskPixels(const HdrFrames& run, HdrMasks& masks, const BlockMasks& blocks, ImageMat& trace);

/// Decides which frame the output comes from: both selection weights. Uses both masks.
Status hdrSelectFrames(HdrFrames& run, const HdrAlignment& alignment, const HdrPeople& people,
                       const HdrMasks& masks);

/// Outlines people in the bright frame, if there is a face: people.portraitMask.
Status hdrFindPortrait(const HdrFrames& run, HdrPeople& people);

/// A cleared mask of the size of `like`.
[[nodiscard]] inline bool clearedMask(ImageMat& mask, const ImageMat& like) {
    if (!matTryCreate(mask, like.rows, like.cols, kU8)) return false;
    matSetTo(mask, {});
    return true;
}

}  // namespace tov
