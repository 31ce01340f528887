// Rows and columns beyond the edge of an image.
#pragma once

namespace tov {

/// Mirrors an index just outside [0, count) about the edge: -1 is 1, count is count - 2. An image of one row
/// or column repeats it.
constexpr int mirrored(int i, int count) {
    if (count == 1) return 0;
    return i < 0 ? -i : i >= count ? 2 * count - 2 - i : i;
}

}  // namespace tov
