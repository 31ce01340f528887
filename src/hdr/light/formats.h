#pragma once

#include <algorithm>
#include <iterator>

#include "tovalin/types.h"

namespace tov {

/// Formats whose frames are merged into light.
inline bool hasMergeInLight(uint32_t format) {
    constexpr uint32_t formats[] = {TOV_NV21, TOV_NV12, TOV_I420, TOV_YV12, TOV_LPI422H, TOV_I422H, TOV_YUYV};
    return std::find(std::begin(formats), std::end(formats), format) != std::end(formats);
}

}  // namespace tov
