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

}  // namespace tov
