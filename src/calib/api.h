// What the exported functions of tovalin/toolkit/rectification.h share: they check the arguments, bring
// workers for the one call and return a number.
#pragma once

#include "calib/rectify.h"
#include "calib/warp.h"
#include "tovalin/toolkit/rectification.h"

namespace tov {

/// Maps as large as options.map; masks may be null.
int32_t buildMaps(const RectifyOptions& options, float* map1x, float* map1y, float* map2x, float* map2y,
                  const float* record, _tagRecParameters* found, uint8_t* mask1 = nullptr,
                  uint8_t* mask2 = nullptr);

struct ImagePair {
    const __tag_PXFR_OFFSCREEN* src[2];
    __tag_PXFR_OFFSCREEN* dst[2];
};

/// Draws both images. Their sizes become those of the options.
int32_t drawPair(const ImagePair& images, const float* record, RectifyOptions options, Sampling sampling,
                 _tagRecParameters* found, uint8_t* mask1 = nullptr, uint8_t* mask2 = nullptr);

}  // namespace tov
