// Luma at ever smaller sizes, and its gradients: what features are found and tracked on.
#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>

#include "engine/mat/image_mat.h"

namespace tov {

/// Pixel (x, y) is the mean of the 3 x 3 around (2x, 2y), weighted 1 2 1 both ways and rounded down. Edge
/// pixels repeat on the left and above; the source is at least twice as large.
void KME_CalcDownSample(Plane<const uint8_t> src, Plane<uint8_t> dst);

/// Sobel gradients to the right and down, an eighth of their value, rounded down. Edge pixels repeat outside.
void gradients(Plane<const uint8_t> src, Plane<int8_t> dx, Plane<int8_t> dy);

/// About twice the smaller eigenvalue of the matrix xx xy; xy yy, at least 0. High at corners, 0 along edges.
/// The root of the sum of two squares is taken from the larger and the smaller number, to within 2 %.
inline int cornerStrength(int xx, int xy, int yy) {
    const int p = std::abs(xx - yy), q = std::abs(2 * xy), high = std::max(p, q), low = std::min(p, q);
    const int root =
        53 * high < 128 * low ? (217 * high + 145 * low + 255) >> 8 : high + ((51 * low + 255) >> 8);
    return xx + yy - std::min(root, xx + yy);
}

/// The bottom of a pyramid, level 0, has the picture's own size.
struct Pyramid {
    std::array<ImageMat, 4> levels;  ///< kU8
    int count = 0;

    [[nodiscard]] Status build(Plane<const uint8_t> image, int levelCount);
    Plane<const uint8_t> operator[](int level) const { return levels[static_cast<size_t>(level)].plane(); }
};

struct GradientPyramid {
    std::array<ImageMat, 4> dx, dy;  ///< kS8

    [[nodiscard]] Status build(const Pyramid& pyramid);
};

}  // namespace tov
