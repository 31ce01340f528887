// What the disparity passes contribute to the working memory that a host sets aside, in bytes. Hosts were
// told these sizes, so they stay whatever the passes use today.
#pragma once

#include <algorithm>
#include <cstdint>

namespace tov {

constexpr int64_t workSizeTerm11(int64_t rows, int64_t cols) { return (11 * rows + 22) * cols + 16; }
constexpr int64_t workSizeTerm6(int64_t rows, int64_t cols) { return (6 * rows + 12) * cols + 8; }
constexpr int64_t workSizeTerm9(int64_t rows, int64_t cols) { return 9 * rows * cols; }
constexpr int64_t gridEdgeCount(int64_t rows, int64_t cols) { return (rows - 1) * cols + (cols - 1) * rows; }

/// For the feature points: sizes of the disparity map and of the guide image.
constexpr int64_t workSizePostTerm(int64_t width, int64_t height, int64_t guideWidth, int64_t guideHeight,
                                   bool enabled) {
    if (!enabled) return 0;
    const int64_t guide = 5 * guideWidth * guideHeight + (guideHeight + 4) * (guideWidth + 4);
    return std::max(guide, 9 * width * height) + 2 * width * height + 4096;
}

}  // namespace tov
