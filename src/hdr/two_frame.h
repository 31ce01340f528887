// Two frames of one scene, taken with different exposures, become one with the shadows of the bright frame
// and the highlights of the dark one.
#pragma once

#include "base/status.h"
#include "tovalin/hdr.h"

namespace tov {

/// `frames` has two pictures of one size, both TOV_NV21 or both TOV_NV12; `output` has their format and any
/// size. `crop` receives the part of the frames that both cover. Frames that can't be aligned leave the
/// bright one in the output, which isn't a failure.
Status KHDR2Frame_Run(const __tag_PXFR_OFFSCREEN* frames, const __tag_KHDR_Param& param,
                      const _tag_TOV_HDR_FACEINFO& faces, const __tag_PXFR_OFFSCREEN& output,
                      __tag_rect& crop);

}  // namespace tov
