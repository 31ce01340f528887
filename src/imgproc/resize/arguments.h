// Checks that the exported resizes share.
#pragma once

#include <cstdint>

#include "imgproc/image/layout.h"

namespace tov {

template <class... P>
constexpr bool anyNull(const P*... pointers) {
    return (... || !pointers);
}

/// Scratch that some layouts take: 8 bytes for each column and 2 for each pair of columns.
constexpr int64_t scratchWithPairs(int64_t columns) { return 8 * columns + columns / 2 * 2; }

/// Source columns are held in 16 bits.
constexpr bool sourceFits(int width, int height) { return width > 0 && width <= 65536 && height > 0; }

}  // namespace tov
