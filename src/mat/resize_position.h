// Which source samples a pixel of a resized image is made from, along one side.
#pragma once

#include <cstdint>

namespace tov {

/// `weight` / 128 of sample index + 1, the rest of sample index.
struct ResizePosition {
    int32_t index;
    int32_t weight;

    /// Of pixel `d`, in an image `scale` times smaller than the `size` samples of the source.
    ResizePosition(int d, float scale, int size) {
        const float at = scale * (static_cast<float>(d) + 0.5f) - 0.5f;
        index = static_cast<int32_t>(at);
        const float part = at - static_cast<float>(index);
        weight = part < 0 ? 0 : static_cast<int32_t>(part * 128 + 0.5f);
        if (index >= size - 1) {
            index = size - 1;
            weight = 0;
        }
    }
    int32_t nearest() const { return index + (weight >= 64 ? 1 : 0); }
};

inline float resizeScale(int source, int destination) {
    return static_cast<float>(source) / static_cast<float>(destination);
}

}  // namespace tov
