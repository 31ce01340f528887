// Exposures are compared by their deciles: the levels at which each tenth of the pixels ends.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tov {

/// The level at which each of `parts` equal parts of the pixels ends, after `first`, the darkest level that
/// counts. No two parts share a level until both end at 255.
template <size_t parts>
std::array<int32_t, parts + 1> quantiles(const uint32_t* histogram, int64_t pixels, int first = 0) {
    std::array<int32_t, parts + 1> levels{first};
    int64_t sum = 0;
    int next = first;
    for (size_t k = 1; k <= parts; ++k) {
        const int64_t wanted = static_cast<int64_t>(k) * pixels / static_cast<int64_t>(parts);
        int level = 255;
        while (next < 256) {
            sum += histogram[next++];
            if (sum >= wanted) {
                level = next - 1;
                break;
            }
        }
        levels[k] = level;
    }
    return levels;
}

using Deciles = std::array<int32_t, 11>;

/// The table of 256 levels that brings one exposure to the other: straight from decile to decile. Below the
/// darkest one it goes on as steeply as above it.
void matchDeciles(const Deciles& from, const Deciles& to, uint8_t* table);

}  // namespace tov
