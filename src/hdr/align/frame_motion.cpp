/*
 * Turns tracked corners into matches for a motion fit, and warps a frame by the fitted model.
 */
#include "hdr/align/frame_motion.h"

#include "hdr/align/warp.h"
#include "hdr/frames/plane_tools.h"

namespace tov {

CornerMatches matchedCorners(const FeatureTrack& track) {
    CornerMatches found;
    // Keeps the track's order and stops when the array is full; later corners are dropped.
    for (int i = 0; i < track.count() && found.count < kMostMatches; ++i) {
        const Feature f = track[i];
        if (f.foundWithin(kSameLook)) found.at[found.count++] = {f.x, f.y, f.foundX, f.foundY};
    }
    return found;
}

__tag_rect moveFrame(QcvParallelPool* pool, const Yuv444& frame, const Perspective& model, Yuv444& moved) {
    const __tag_rect shown = KME_AlignImage_Perspective(pool, frame, moved, model);
    for (ImageMat* plane : {&moved.y, &moved.u, &moved.v}) hdrFillOutsideRect(plane->plane(), shown);
    return shown;
}

}  // namespace tov
