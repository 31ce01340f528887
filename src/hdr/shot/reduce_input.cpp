#include "hdr/shot/reduce_input.h"

#include <algorithm>

#include "hdr/images/reduce.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

/// Grey in place of the two halves of a mosaic's brightness, which no stage reads: the others take these
/// planes for colours.
Status reduceMosaic(const __tag_PXFR_OFFSCREEN& frame, int black, const OwnedImage& reduced) {
    BayerBlockStats stats = {black, 0, 0};
    TOV_TRY(static_cast<Status>(KME_ScaleCropImage(&frame, reduced.get(), nullptr, kReduction, &stats)));
    for (int p : {1, 2})
        for (int y = 0; y < reduced->height; ++y)
            std::fill_n(reduced.plane(p).row(y), reduced->width, uint8_t{128});
    return Status::ok;
}

}  // namespace

Status reduceInput(const KmeExpContext& c, size_t frame) {
    const __tag_PXFR_OFFSCREEN& input = c.frames.inputFrames[frame];
    const OwnedImage& reduced = c.work.reducedFrames[frame];
    return c.frames.bayerInput ? reduceMosaic(input, c.rawBlackLevel, reduced)
                               : reduceFrame(c.pool, input, *reduced);
}

}  // namespace tov
