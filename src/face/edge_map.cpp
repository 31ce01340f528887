// Where an image has lines: the excess of the outer thirds of a small block over its middle one.
#include <algorithm>

#include "face/memory.h"

void fpkf_GetHaarEdgeSumMap(const KfdEdgeMaps* record, int32_t mode) {
    const bool upright = mode >= 2;
    const KfdImage &map = *record->maps[upright ? 0 : 1], &integral = *record->integral;
    const tov::Plane<const int32_t> sums = tov::planeOf<const int32_t>(integral);
    const tov::Plane<uint8_t> out = tov::planeOf(map);
    for (int y = 0; y < out.height; ++y) std::fill_n(out.row(y), out.width, uint8_t{0});

    const auto sum = [&](int x, int y, int width, int height) {
        return sums.at(x + width, y + height) - sums.at(x, y + height) - sums.at(x + width, y) +
               sums.at(x, y);
    };
    // Upright lines are two columns wide and four rows high, lying ones the other way round.
    const int width = upright ? 6 : 4, height = upright ? 4 : 6;
    for (int row = 0; row < out.height; ++row) {
        const int y = row * height / 2;
        if (y + height >= sums.height) break;
        for (int column = 0; column < out.width; ++column) {
            const int x = column * width / 2;
            if (x + width >= sums.width) break;
            const int32_t middle = upright ? sum(x + 2, y, 2, 4) : sum(x, y + 2, 4, 2);
            out.at(column, row) =
                static_cast<uint8_t>(std::clamp((sum(x, y, width, height) - 3 * middle) / 16, 0, 255));
        }
    }
    fpkf_kfIntegral(&map, record->sums[upright ? 0 : 1], nullptr);
}
