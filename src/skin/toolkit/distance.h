// Distances in steps across and down.
#pragma once

#include <algorithm>

#include "base/plane.h"

namespace tov::skin {

inline constexpr int32_t kFarAway = 1 << 30;

/// Steps to the edge of a region: 0 on its outermost pixels, positive outside, negative inside. Region pixels
/// at the image's edge are outermost ones only when `edgesCount`.
template <class Inside>
void signedDistance(Plane<int32_t> d, bool edgesCount, Inside inside) {
    const auto isRim = [&](int x, int y) {
        if (x == 0 || y == 0 || x == d.width - 1 || y == d.height - 1) return edgesCount;
        for (int i = -1; i <= 1; ++i)
            for (int j = -1; j <= 1; ++j)
                if (!inside(x + j, y + i)) return true;
        return false;
    };
    for (int y = 0; y < d.height; ++y)
        for (int x = 0; x < d.width; ++x) d.at(x, y) = inside(x, y) && isRim(x, y) ? 0 : kFarAway;

    const auto relax = [&](int x, int y, int dx, int dy) {
        const int px = x + dx, py = y + dy;
        int32_t nearest = kFarAway;
        if (py >= 0 && py < d.height) nearest = d.at(x, py);
        if (px >= 0 && px < d.width) nearest = std::min(nearest, d.at(px, y));
        d.at(x, y) = std::min(d.at(x, y), nearest + 1);
    };
    for (int y = 0; y < d.height; ++y)
        for (int x = 0; x < d.width; ++x) relax(x, y, -1, -1);
    for (int y = d.height - 1; y >= 0; --y)
        for (int x = d.width - 1; x >= 0; --x) relax(x, y, 1, 1);

    for (int y = 0; y < d.height; ++y)
        for (int x = 0; x < d.width; ++x)
            if (inside(x, y)) d.at(x, y) = -d.at(x, y);
}

}  // namespace tov::skin
