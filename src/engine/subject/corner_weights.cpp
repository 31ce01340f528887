#include "engine/subject/corner_weights.h"

#include <algorithm>
#include <cstdlib>

namespace tov {
namespace {

bool allSmall(Faces faces, int longSide) {
    constexpr double kLargest = 0.18;
    return std::all_of(faces.begin(), faces.end(), [=](const Face& face) {
        const __tag_rect& r = face.rect;
        const int side = std::max(r.right - r.left, r.bottom - r.top);
        return static_cast<float>(side) / static_cast<float>(longSide) <= kLargest;
    });
}

}  // namespace

void cornerDistortionSuppress(Faces faces, bool onlySmallFaces, Plane<uint32_t> weights) {
    const int width = weights.width, height = weights.height, longSide = std::max(width, height);
    if (onlySmallFaces && (faces.size() == 0 || !allSmall(faces, longSide))) return;

    const int64_t circle = int64_t{longSide} * longSide / 4;
    const int64_t corner = (int64_t{width} * width + int64_t{height} * height) / 4;
    const int64_t ramp = (corner - circle) / 4;  // the weights are down a quarter of the way to the corner
    const auto lower = [&](int firstX, int endX, int firstY, int endY) {
        for (int y = firstY; y < endY; ++y)
            for (int x = firstX; x < endX; ++x) {
                const int64_t dx = x - width / 2, dy = y - height / 2;
                const int64_t beyond = dx * dx + dy * dy - circle;
                if (beyond <= 0) continue;
                uint32_t& weight = weights.at(x, y);
                const int64_t left = beyond < ramp ? weight * (ramp - beyond) / ramp : 0;
                weight = static_cast<uint32_t>(std::max<int64_t>(left, 1));
            }
    };
    const int strip = std::abs(width - height) / 2;
    if (width > height) {
        lower(0, strip, 0, height);
        lower(width - strip, width, 0, height);
    } else {
        lower(0, width, 0, strip);
        lower(0, width, height - strip, height);
    }
}

}  // namespace tov
