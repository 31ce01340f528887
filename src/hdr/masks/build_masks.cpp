#include "hdr/masks/masks.h"
#include "hdr/masks/stages.h"

namespace tov {

Status hdr2FrameBuildMasks(TwoFrameRun& run) {
    BlockMasks blocks;
    FrameDifference difference;
    ImageMat trace;
    TOV_TRY(hdrClassifyBlocks(run, blocks));
    TOV_TRY(hdrMeasureDifference(run, difference));
    TOV_TRY(hdrFindMotion(run, difference, blocks, trace));
    TOV_TRY(hdrFindPortrait(run));
    TOV_TRY(hdrJudgeRegions(run, blocks));
    TOV_TRY(hdrMaskPixels(run, blocks, trace));
    return hdrSelectFrames(run);
}

}  // namespace tov
