#include "engine/rectify/warp_map.h"

#include <algorithm>
#include <utility>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// A map between its entries, and beyond its edges.
void sample(const FrameMap& map, double u, double v, float& x, float& y) {
    const int right = map.x.width - 1, bottom = map.x.height - 1;
    // The comparison also catches what isn't a number.
    const auto inside = [](double p, int last) {
        return p > 0 ? std::min(p, static_cast<double>(last)) : 0.0;
    };
    const double at = inside(u, right), down = inside(v, bottom);
    const int i = std::min(static_cast<int>(at), std::max(right - 1, 0));
    const int j = std::min(static_cast<int>(down), std::max(bottom - 1, 0));
    const int i1 = std::min(i + 1, right), j1 = std::min(j + 1, bottom);
    const auto wu = static_cast<float>(at - i), wv = static_cast<float>(down - j);
    const auto blend = [&](const Plane<const float>& m) {
        const float upper = m.at(i, j) + wu * (m.at(i1, j) - m.at(i, j));
        const float lower = m.at(i, j1) + wu * (m.at(i1, j1) - m.at(i, j1));
        return upper + wv * (lower - upper);
    };
    x = blend(map.x);
    y = blend(map.y);
}

}  // namespace

template <int degree>
void warpMap(QcvParallelPool* pool, const Mat3& back, const FrameMap& map, const Region& region,
             Plane<float> x, Plane<float> y) {
    const double right = region.width - 1, bottom = region.height - 1;
    forBands(pool, region.height, bands(8), [&](int first, int end, int) {
        for (int row = first; row < end; ++row) {
            const Vec3 start = back * Vec3{0, static_cast<double>(row), 1};
            const Range columns = region.span(row);
            for (int column = columns.begin; column < columns.end; ++column) {
                const double r = 1 / (start[2] + back(2, 0) * column);
                const double u = (start[0] + back(0, 0) * column) * r,
                             v = (start[1] + back(1, 0) * column) * r;
                const auto [s, t] = degree == 90    ? std::pair{v, right - u}
                                    : degree == 180 ? std::pair{right - u, bottom - v}
                                    : degree == 270 ? std::pair{bottom - v, u}
                                                    : std::pair{u, v};
                sample(map, s, t, x.at(column, row), y.at(column, row));
            }
        }
    });
}
template void warpMap<0>(QcvParallelPool*, const Mat3&, const FrameMap&, const Region&, Plane<float>,
                         Plane<float>);
template void warpMap<90>(QcvParallelPool*, const Mat3&, const FrameMap&, const Region&, Plane<float>,
                          Plane<float>);
template void warpMap<180>(QcvParallelPool*, const Mat3&, const FrameMap&, const Region&, Plane<float>,
                           Plane<float>);
template void warpMap<270>(QcvParallelPool*, const Mat3&, const FrameMap&, const Region&, Plane<float>,
                           Plane<float>);

}  // namespace tov
