#include "hdr/masks/masks.h"
#include "hdr/masks/stages.h"

namespace tov {

Status hdr2FrameBuildMasks(HdrFrames& run, const HdrAlignment& alignment, HdrPeople& people,
                           HdrMasks& masks) {
    BlockMasks blocks;
    FrameDifference difference;
    ImageMat trace;
    TOV_TRY(hdrClassifyBlocks(run, blocks));
    TOV_TRY(hdrMeasureDifference(run, alignment, masks, difference));
    TOV_TRY(hdrFindMotion(run, difference, blocks, trace));
    // Whatever else keeps people from being outlined, a picture without the outline is better than none.
    if (hdrFindPortrait(run, people) == Status::noMemory) return Status::noMemory;
    TOV_TRY(hdrJudgeRegions(people, masks, blocks));
    TOV_TRY(hdrMaskPixels(run, masks, blocks, trace));
    return hdrSelectFrames(run, alignment, people, masks);
}

}  // namespace tov
