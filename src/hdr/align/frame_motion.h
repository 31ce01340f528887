// How both HDR engines bring a frame onto their reference as a whole. They differ in where their frames lie
// and in which motions they believe.
#pragma once

#include "hdr/align/features.h"
#include "hdr/align/fit_motion.h"
#include "hdr/frames/two_frame_run.h"

namespace tov {

inline constexpr int kSameLook = 44;  ///< the largest distance between descriptors of one place

struct CornerMatches {
    std::array<FrameMatch, kMostMatches> at;
    size_t count = 0;

    std::span<const FrameMatch> all() const { return {at.data(), count}; }
};

/// Those that look like the reference's.
CornerMatches matchedCorners(const FeatureTrack& track);

/// Returns what the frame shows of `moved`, which has its size. The rest repeats the nearest pixel, in all
/// planes: blurs and pyramids carry the colour from there far into the picture.
__tag_rect moveFrame(QcvParallelPool* pool, const Yuv444& frame, const Perspective& model, Yuv444& moved);

/// Whether a moved frame shows at least 95 % of the picture's width and 90 % of its height. One that doesn't
/// was hardly meant for it.
inline bool coversEnough(const __tag_rect& shown, int width, int height) {
    return 20 * (shown.right - shown.left) >= 19 * width && 20 * (shown.bottom - shown.top) >= 18 * height;
}

}  // namespace tov
