/*
 * Measures support arms one pixel at a time by walking outwards until a candidate fails. Each
 * candidate has to lie in the region, resemble the neighbour before it and resemble the pixel the
 * arm started from. The templates are defined here, so only the directions instantiated at the end
 * can be linked.
 */
#include "engine/postproc/arm_length.h"

#include <algorithm>
#include <cstdlib>

namespace tov {
namespace {

/// The largest difference of a channel.
int difference(Plane<const uint8_t> bgr, int x, int y, int u, int v) {
    const uint8_t *const a = bgr.row(y) + 3 * x, *const b = bgr.row(v) + 3 * u;
    return std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
}

}  // namespace

template <int dx, int dy>
uint8_t armLength(Plane<const uint8_t> bgr, const Region& region, int x, int y, const ArmRule& rule) {
    int length = 0;
    // An arm has at most len2 - 1 pixels. With len1 = 2 and len2 = 5, candidates 1 and 2 are held
    // to tau1, 3 and 4 to tau2, and the longest arm is 4.
    for (int k = 1; k < rule.len2; ++k) {
        const int u = x + k * dx, v = y + k * dy;
        const bool inside = dx != 0 ? region.span(y).contains(u) : region.column(x).contains(v);
        // The region is tested first, so that no colour is read outside it. A difference equal to
        // the threshold already ends the arm.
        if (!inside || difference(bgr, u, v, u - dx, v - dy) >= rule.tau1) break;
        if (difference(bgr, u, v, x, y) >= (k <= rule.len1 ? rule.tau1 : rule.tau2)) break;
        ++length;
    }
    return static_cast<uint8_t>(length);
}

template <int dx>
std::array<uint8_t, 8> armLength8(Plane<const uint8_t> bgr, const Region& region, int x, int y,
                                  const ArmRule& rule) {
    std::array<uint8_t, 8> lengths;
    for (int i = 0; i < 8; ++i)
        lengths[static_cast<size_t>(i)] = armLength<dx, 0>(bgr, region, x + i, y, rule);
    return lengths;
}

template uint8_t armLength<-1, 0>(Plane<const uint8_t>, const Region&, int, int, const ArmRule&);
template uint8_t armLength<1, 0>(Plane<const uint8_t>, const Region&, int, int, const ArmRule&);
template uint8_t armLength<0, -1>(Plane<const uint8_t>, const Region&, int, int, const ArmRule&);
template uint8_t armLength<0, 1>(Plane<const uint8_t>, const Region&, int, int, const ArmRule&);
template std::array<uint8_t, 8> armLength8<-1>(Plane<const uint8_t>, const Region&, int, int, const ArmRule&);
template std::array<uint8_t, 8> armLength8<1>(Plane<const uint8_t>, const Region&, int, int, const ArmRule&);

}  // namespace tov
