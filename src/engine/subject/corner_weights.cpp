/*
 * Lowers weights by their squared distance from the middle of the picture, so that outer pixels
 * count less. Both entry points derive a circle and a ramp from the picture's size and leave the
 * work to Falloff, which changes the weights in place; one confines it to two strips at the ends
 * of the long side, the other covers the whole picture. A second call would lower the weights
 * again.
 */
#include "engine/subject/corner_weights.h"

#include <algorithm>
#include <cstdlib>

namespace tov {
namespace {

bool allSmall(Faces faces, int longSide) {
    constexpr double kLargest = 0.18;
    // True for no faces at all, so both callers ask for that case themselves.
    return std::all_of(faces.begin(), faces.end(), [=](const Face& face) {
        const __tag_rect& r = face.rect;
        const int side = std::max(r.right - r.left, r.bottom - r.top);
        return static_cast<float>(side) / static_cast<float>(longSide) <= kLargest;
    });
}

/// Weights fall with the squared distance from the middle: all of them at `circle`, 1 from `ramp` more on.
struct Falloff {
    int64_t circle, ramp;

    void lower(Plane<uint32_t> weights, int firstX, int endX, int firstY, int endY) const {
        for (int y = firstY; y < endY; ++y)
            for (int x = firstX; x < endX; ++x) {
                const int64_t dx = x - weights.width / 2, dy = y - weights.height / 2;
                const int64_t beyond = dx * dx + dy * dy - circle;
                if (beyond <= 0) continue;
                uint32_t& weight = weights.at(x, y);
                // A ramp of 0 isn't divided by, as `beyond` is positive here. With ramp 1000 and
                // beyond 250, three quarters of the weight are left.
                const int64_t left = beyond < ramp ? weight * (ramp - beyond) / ramp : 0;
                // At least 1 remains, and a weight of 0 beyond the circle is raised to 1 too.
                weight = static_cast<uint32_t>(std::max<int64_t>(left, 1));
            }
    }
};

int64_t squaredCorner(Plane<const uint32_t> weights) {
    return (int64_t{weights.width} * weights.width + int64_t{weights.height} * weights.height) / 4;
}

}  // namespace

void cornerDistortionSuppress(Faces faces, bool onlySmallFaces, Plane<uint32_t> weights) {
    const int width = weights.width, height = weights.height, longSide = std::max(width, height);
    if (onlySmallFaces && (faces.size() == 0 || !allSmall(faces, longSide))) return;

    // For 640 x 480 the circle is 320 squared, 102400, the corner 160000 and the ramp 14400:
    // weights are down to 1 about 342 pixels from the middle.
    const int64_t circle = int64_t{longSide} * longSide / 4;
    // The weights are down a quarter of the way to the corner.
    const Falloff falloff{circle, (squaredCorner(weights) - circle) / 4};
    // 80 columns on each side for 640 x 480; a square picture has no strips and keeps its weights.
    const int strip = std::abs(width - height) / 2;
    if (width > height) {
        falloff.lower(weights, 0, strip, 0, height);
        falloff.lower(weights, width - strip, width, 0, height);
    } else {
        falloff.lower(weights, 0, width, 0, strip);
        falloff.lower(weights, 0, width, height - strip, height);
    }
}

void cornerDistortionSuppressWide(Faces faces, Plane<uint32_t> weights) {
    const int longSide = std::max(weights.width, weights.height);
    if (faces.empty() || !allSmall(faces, longSide)) return;
    const auto circle = static_cast<int64_t>(static_cast<float>(int64_t{longSide} * longSide) / 6);
    const auto ramp = static_cast<int64_t>(static_cast<float>(squaredCorner(weights) - circle) * 0.333f);
    Falloff{circle, ramp}.lower(weights, 0, weights.width, 0, weights.height);
}

}  // namespace tov
