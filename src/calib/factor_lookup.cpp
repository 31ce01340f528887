#include "calib/factor_lookup.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "calib/build_map.h"

namespace tov {

FactorLookup::FactorLookup(const float* table) : factors(table) {
    while (table[count] != 0) ++count;
}

float FactorLookup::operator()(float r2) const {
    if (count == 0) return 1;
    return factors[std::min(truncSat<int>(r2 + 0.5f) >> 10, count - 1)];
}

float factorAt(const float curve[11], float radius) {
    const int tenth = truncSat<int>(radius * 10);
    if (tenth < 0 || tenth >= 12) return 1;
    const int i = std::min(tenth, 9);
    const float part = radius * 10 - static_cast<float>(i);
    return 1 + (curve[i] + (curve[i + 1] - curve[i]) * part) * 0.01f;
}

void mapByLookup(QcvParallelPool* pool, const MapView& view, const FactorLookup& lookup,
                 const MapPlanes& map) {
    buildMap(pool, view, map, [=, c = Pinhole(view.camera)](float u, float v) {
        const float x = c.fx * u, y = c.fy * v, g = lookup(x * x + y * y);
        return ImagePlace{c.cx + x * g, c.cy + y * g};
    });
}

void mapByBoth(QcvParallelPool* pool, const MapView& view, const FactorLookup& lookup, const MapPlanes& map) {
    buildMap(pool, view, map, [=, c = Pinhole(view.camera), lens = view.camera](float u, float v) {
        const float r2 = u * u + v * v, g = static_cast<float>(lens.radial(r2));
        const float x = c.fx * u * g, y = c.fy * v * g, again = lookup(x * x + y * y);
        const auto p1 = static_cast<float>(lens.p1), p2 = static_cast<float>(lens.p2);
        return ImagePlace{c.cx + c.fx * (p1 * 2 * u * v + p2 * (r2 + 2 * u * u)) + x * again,
                          c.cy + c.fy * (p2 * 2 * u * v + p1 * (r2 + 2 * v * v)) + y * again};
    });
}

}  // namespace tov
