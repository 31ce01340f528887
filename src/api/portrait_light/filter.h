// What stands behind the exported portrait filter, for the rest of api/.
#pragma once

#include "base/status.h"
#include "tovalin/portrait_light.h"

namespace tov {

/// `filter` is set on success only; PortraitFilter_Uninit frees it.
Status makePortraitFilter(PlatMemHandle memory, int32_t look, bool video, PortraitFilter*& filter);

/// Grades an NV12 or NV21 image in place. An image that the filter can't grade stays as it is.
Status gradePortrait(const PortraitFilter& filter, const __tag_PXFR_OFFSCREEN& image);

}  // namespace tov
