// The eleven kinds of rectangle features, placed in a window of any scale.
#pragma once

#include <cstdint>

namespace tov {

struct CellRect {
    int x, y, width, height;
};

/// A feature in an upright window. `whole` is what its value is made of, in cells of `a` x `b` pixels; types
/// 6 to 11 have a second rectangle `part` elsewhere.
struct PlacedFeature {
    CellRect whole;
    int a, b;
    CellRect part;
};

/// `type` counts from 1; `words` are the rectangles A, B and D of the table; `scale10` is the scale times
/// 1024, rounded down.
PlacedFeature placeFeature(int type, const uint32_t words[3], int scale10);

/// The value of a feature. `sum(corner, u, v)` adds up the parallelogram at a corner with the sides u and v;
/// p, q are the corners of `whole` and `part`, and u, v the sides of a cell.
template <class Corner, class Step, class Sum>
int32_t featureValue(int type, Corner p, Corner q, Step u, Step v, Step qu, Step qv, Sum sum) {
    switch (type) {
        case 1:
            return sum(p, u, v) - sum(p + u, u, v);
        case 2:
            return sum(p, u, v) - sum(p + v, u, v);
        case 3:
            return 3 * sum(p + u, u, v) - sum(p, 3 * u, v);
        case 4:
            return 3 * sum(p + v, u, v) - sum(p, u, 3 * v);
        case 5:
            return sum(p, u, v) + sum(p + u + v, u, v) - sum(p + u, u, v) - sum(p + v, u, v);
        case 6:
        case 7:
            return sum(q, qu, qv) - sum(p, u, v);
        case 8:
        case 10:
            return 3 * sum(q, u, v) - sum(p, 3 * u, v);
        case 9:
            return 3 * sum(q, u, v) - sum(p, u, 3 * v);
        default:
            return 4 * sum(q, u, v) - sum(p, u, 4 * v);
    }
}

/// Words of a feature in an offset list: p, u, v, for types 6 to 11 also q, for type 7 also its sides.
constexpr int offsetWords(int type) { return type < 6 ? 3 : type == 7 ? 6 : 4; }

}  // namespace tov
