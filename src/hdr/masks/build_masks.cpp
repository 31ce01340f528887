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
    TOV_TRY(hdrFindPortrait(run, people));
    TOV_TRY(hdrJudgeRegions(people, masks, blocks));
    TOV_TRY(hdrMaskPixels(run, masks, blocks, trace));
    return hdrSelectFrames(run, alignment, people, masks);
}

}  // namespace tov
