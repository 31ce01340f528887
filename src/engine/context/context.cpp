#include "engine/context/context.h"

#include <algorithm>

namespace tov {

void Depth::measureLevels() {
    mapLevelMin = 255;
    mapLevelMax = 0;
    for (int y = 0; y < disparityMap8.rows; ++y) {
        const uint8_t* const row = disparityMap8.row(y);
        const auto [low, high] = std::minmax_element(row, row + disparityMap8.cols);
        mapLevelMin = std::min<int32_t>(mapLevelMin, *low);
        mapLevelMax = std::max<int32_t>(mapLevelMax, *high);
    }
}

void Depth::movePlaces(MatSize from, MatSize to) {
    const auto move = [&](__tag_rect& r) {
        const auto scaled = [](int32_t x, int a, int b) { return static_cast<int32_t>(int64_t{x} * b / a); };
        r = withinReach({scaled(r.left, from.width, to.width), scaled(r.top, from.height, to.height),
                         scaled(r.right, from.width, to.width), scaled(r.bottom, from.height, to.height)});
    };
    move(segMaskRect);
    for (int i = 0; i < faces.faceCount; ++i) move(faces.face[i].rect);
}

}  // namespace tov
