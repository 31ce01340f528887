/*
 * Clears levels far nearer than the nearest well filled group of adjoining levels. Level 0 means
 * no depth and stays out of the count.
 */
#include "engine/subject/sparse_levels.h"

namespace tov {

void removeSparseLevels(Plane<uint8_t> map, Plane<uint8_t> second, Plane<uint32_t> weights,
                        int disparityRange) {
    int64_t histogram[256] = {}, total = 0;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) ++histogram[map.row(y)[x]];
    for (int level = 1; level < 256; ++level) total += histogram[level];
    const auto enough = static_cast<int64_t>(static_cast<float>(total) * 0.01f + 0.5f);

    int nearest = 0;  // of the current group
    int64_t size = 0;
    // An empty level ends a group. With 10 pixels needed, 3 at level 5 are dropped at the empty 6;
    // 6 at level 40 and 8 at 41 make 40 the nearest.
    for (int level = 1; level < 256 && (size < enough || size == 0); ++level) {
        if (size == 0) nearest = level;
        size = histogram[level] ? size + histogram[level] : 0;
    }
    if (size < enough || size == 0) return;

    // Nearest 40 and a range of 128 give a cutoff of 38.
    const float limit = static_cast<float>(nearest) - 255.0f / static_cast<float>(disparityRange);
    const int cutoff = limit > 0 ? static_cast<int>(limit) : 0;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x)
            if (map.row(y)[x] != 0 && map.row(y)[x] < cutoff) {
                map.row(y)[x] = second.row(y)[x] = 0;
                weights.row(y)[x] = 1;
            }
}

}  // namespace tov
