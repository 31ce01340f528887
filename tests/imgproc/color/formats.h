// Where the samples of each format lie, written down once more for tests of what reads layout.h.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>
#include <string_view>

#include "tovalin/types.h"

namespace tov::test {

/// The bytes of each plane's smallest group, and how many pixels share one chroma sample.
struct Layout {
    uint32_t format;
    std::array<std::string_view, 3> planes;
    int sharedX = 1, sharedY = 1;

    /// Packed rows repeat after two pixels.
    int pixelsInGroup() const {
        return std::max<int>(1, static_cast<int>(std::count(planes[0].begin(), planes[0].end(), 'Y')));
    }
};
inline const Layout kLayouts[] = {
    {TOV_BGR565, {"56"}},
    {TOV_RGB565, {"56"}},
    {TOV_BGR888, {"BGR"}},
    {TOV_RGB888, {"RGB"}},
    {TOV_BGRA8888, {"BGRA"}},
    {TOV_ARGB8888, {"ARGB"}},
    {TOV_RGBA8888, {"RGBA"}},
    {TOV_YUV, {"YUV"}},
    {TOV_YUYV, {"YUYV"}, 2},
    {TOV_YVYU, {"YVYU"}, 2},
    {TOV_UYVY, {"UYVY"}, 2},
    {TOV_VYUY, {"VYUY"}, 2},
    {TOV_I420, {"Y", "U", "V"}, 2, 2},
    {TOV_I422V, {"Y", "U", "V"}, 1, 2},
    {TOV_I422H, {"Y", "U", "V"}, 2, 1},
    {TOV_I444, {"Y", "U", "V"}},
    {TOV_YV12, {"Y", "V", "U"}, 2, 2},
    {TOV_YV24, {"Y", "V", "U"}},
    {TOV_NV12, {"Y", "UV"}, 2, 2},
    {TOV_NV21, {"Y", "VU"}, 2, 2},
    {TOV_LPI422H, {"Y", "UV"}, 2, 1},
    {TOV_NV41, {"Y", "VU"}, 2, 2},  // whose plane is as large as that of NV21
};

inline const Layout& layoutOf(uint32_t format) {
    return *std::find_if(std::begin(kLayouts), std::end(kLayouts),
                         [&](const Layout& l) { return l.format == format; });
}

inline bool isColor(uint32_t format) { return format < TOV_YUV; }

/// Where a pixel's sample of a channel is, such as 'R' or 'U'.
struct Place {
    size_t plane;
    int row;
    size_t byte;  ///< in the row
};
inline Place placeOf(uint32_t format, char channel, int x, int y) {
    const Layout& l = layoutOf(format);
    size_t p = 0;
    while (l.planes[p].find(channel) == std::string_view::npos) ++p;
    const std::string_view group = l.planes[p];
    const int sharedX = p ? l.sharedX : l.pixelsInGroup();
    const size_t byte = channel == 'Y' && x % sharedX ? group.rfind(channel) : group.find(channel);
    return {p, y / (p ? l.sharedY : 1), static_cast<size_t>(x / sharedX) * group.size() + byte};
}

}  // namespace tov::test
