// The handle of tovalin/toolkit/bokeh_base.h, and how the mask that it keeps tells a dark foreground from the
// rest.
#pragma once

#include "base/buf.h"
#include "base/plane.h"
#include "tovalin/toolkit/bokeh_base.h"

/// The host's handle. The tag tells it from other memory.
struct _tag_KNS_BOKEHBASE_HANDLE {
    static constexpr int64_t kTag = 280;

    int64_t tag = kTag;
    PlatMemHandle memory = nullptr;
    tov::Buf<uint8_t> foreMask;  ///< 255 on the foreground, rows without gaps; empty: none
};

namespace tov {

/// The level that splits the image's values into two groups that lie as far apart as possible; it belongs to
/// the lower one.
int otsuThreshold(Plane<const uint8_t> image);

}  // namespace tov
