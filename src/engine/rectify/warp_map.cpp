/*
 * Folds a homography into a stored map, giving a new map that leads straight to the frame, so the
 * picture itself is resampled only once. For each entry of the region, `back` and then a turn by
 * `degree` lead to a place in the stored map. MapPlaces finds these places a chunk at a time and
 * reads both coordinate maps there, between their entries. Places beyond the stored map take the
 * value at its edge.
 */
#include "engine/rectify/warp_map.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kChunk = 256;

/// Where in a stored map some entries of a new one lie. Finding these places first leaves the divisions to a
/// loop without scattered reads, which runs in vectors.
struct MapPlaces {
    int32_t column[kChunk], row[kChunk];  ///< the upper left of four neighbours
    float across[kChunk], down[kChunk];   ///< from there

    /// `place` makes a position in the stored map of one in the new map.
    template <class Place>
    void find(const Mat3& back, const Vec3& start, int first, int count, int lastColumn, int lastRow,
              Place place) {
        const double x0 = start[0], y0 = start[1], z0 = start[2];
        const double dx = back(0, 0), dy = back(1, 0), dz = back(2, 0);
        // The left and upper neighbours stop one short of the end, so that a right and a lower one
        // exist.
        const int lastLeft = std::max(lastColumn - 1, 0), lastUpper = std::max(lastRow - 1, 0);
        // The comparison also catches what isn't a number.
        const auto inside = [](double p, double last) {
            p = p > 0 ? p : 0;
            return p < last ? p : last;
        };
        for (int i = 0; i < count; ++i) {
            // A depth of 0 makes the products infinite or not a number; `inside` brings both back
            // into the map.
            const double x = first + i, r = 1 / (z0 + dz * x);
            const auto [s, t] = place((x0 + dx * x) * r, (y0 + dy * x) * r);
            const double at = inside(s, lastColumn), below = inside(t, lastRow);
            const int left = static_cast<int>(at), upper = static_cast<int>(below);
            column[i] = left < lastLeft ? left : lastLeft;
            row[i] = upper < lastUpper ? upper : lastUpper;
            // Measured from the limited neighbour, so the fraction can reach 1: with lastColumn
            // 99, a place at 120 becomes 99, column 98 and across 1, which is exactly the last
            // entry. 42.25 gives column 42 and across 0.25.
            across[i] = static_cast<float>(at - column[i]);
            down[i] = static_cast<float>(below - row[i]);
        }
    }

    /// A map between its entries.
    void sample(const Plane<const float>& map, int count, float* __restrict out) const {
        struct Two {
            float left, right;
        } upper[kChunk], lower[kChunk];
        // The pitch counts bytes, the pointer floats. A map of one row uses that row twice.
        const ptrdiff_t under = map.height > 1 ? map.pitch / 4 : 0;
        for (int i = 0; i < count; ++i) {
            const float* const p = &map.at(column[i], row[i]);
            // A single column has no right neighbour to read, so its value stands for both.
            if (map.width > 1) {
                std::memcpy(&upper[i], p, sizeof(Two));
                std::memcpy(&lower[i], p + under, sizeof(Two));
            } else {
                upper[i] = {p[0], p[0]}, lower[i] = {p[under], p[under]};
            }
        }
        for (int i = 0; i < count; ++i) {
            const auto [a, b] = upper[i];
            const auto [c, d] = lower[i];
            // Entries 10, 14 above and 20, 24 below, with across 0.25 and down 0.5, give 11 and
            // 21, then 16.
            const float above = a + across[i] * (b - a), below = c + across[i] * (d - c);
            out[i] = above + down[i] * (below - above);
        }
    }
};

}  // namespace

template <int degree>
void warpMap(QcvParallelPool* pool, const Mat3& back, const FrameMap& map, const Region& region,
             Plane<float> x, Plane<float> y) {
    // Turns a point of the region into the stored map's orientation, where 90 and 270 swap the
    // sides. For a region of 4 x 3 at 90 degrees, the corner (0, 0) lands at (0, 3), in the last
    // row of a map 3 wide and 4 high.
    const auto turned = [right = region.width - 1.0, bottom = region.height - 1.0](double u, double v) {
        return degree == 90    ? std::pair{v, right - u}
               : degree == 180 ? std::pair{right - u, bottom - v}
               : degree == 270 ? std::pair{bottom - v, u}
                               : std::pair{u, v};
    };
    forBands(pool, region.height, fineBands(region.height), [&](int first, int end, int) {
        MapPlaces places;
        for (int row = first; row < end; ++row) {
            const Vec3 start = back * Vec3{0, static_cast<double>(row), 1};
            // Entries outside the spans aren't written, so x and y have to be read with the same
            // spans.
            const Range columns = region.span(row);
            for (int column = columns.begin; column < columns.end; column += kChunk) {
                const int count = std::min(columns.end - column, kChunk);
                // One set of places serves both maps, so map.y must be as large as map.x. The
                // output must not share memory with them, as other bands are still reading.
                places.find(back, start, column, count, map.x.width - 1, map.x.height - 1, turned);
                places.sample(map.x, count, x.row(row) + column);
                places.sample(map.y, count, y.row(row) + column);
            }
        }
    });
}
// The template's body is only here, so callers elsewhere link to these four. A new angle needs a
// line here and a case in `turned`, which treats other values as 0.
template void warpMap<0>(QcvParallelPool*, const Mat3&, const FrameMap&, const Region&, Plane<float>,
                         Plane<float>);
template void warpMap<90>(QcvParallelPool*, const Mat3&, const FrameMap&, const Region&, Plane<float>,
                          Plane<float>);
template void warpMap<180>(QcvParallelPool*, const Mat3&, const FrameMap&, const Region&, Plane<float>,
                           Plane<float>);
template void warpMap<270>(QcvParallelPool*, const Mat3&, const FrameMap&, const Region&, Plane<float>,
                           Plane<float>);

}  // namespace tov
