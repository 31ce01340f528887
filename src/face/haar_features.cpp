/*
 * Turns the rectangles of a trained feature into pixel cells at a given scale. placeFeature()
 * unpacks three words into boxes, rounds one cell size and builds the feature from multiples of
 * it, where scaling the rectangles one by one could leave them unequal. The result is the box of
 * the whole, the cell's sides and, from type 6 up, the box of a part.
 */
#include "face/haar_features.h"

namespace tov {
namespace {

/// Rounds as the tables were trained: each kind of feature keeps its cells equal, whatever the scale.
struct Scaler {
    // 1024 stands for scale 1. At 1228, a length of 12 becomes 14, its half 7, its third 5 and its
    // quarter 3.
    int scale10;

    int operator()(int v) const { return (v * scale10 + 512) >> 10; }
    int half(int v) const { return ((*this)(v) + 1) >> 1; }
    int third(int v) const { return ((*this)(v)*1365 + 2048) >> 12; }
    int quarter(int v) const { return (v * scale10 + 512) >> 12; }
};

CellRect boxOf(uint32_t word) {
    return {static_cast<int>(word & 255), static_cast<int>(word >> 8 & 255),
            static_cast<int>(word >> 16 & 255), static_cast<int>(word >> 24)};
}

/// Two rectangles of one size, which share a side's line or touch at a corner.
PlacedFeature placeEqualPair(const CellRect& A, const CellRect& B, const Scaler& r) {
    const int a = r.half(2 * A.width), b = r.half(2 * A.height);
    const auto pair = [=](int px, int py, int qx, int qy) {
        return PlacedFeature{{px, py, a, b}, a, b, {qx, qy, a, b}};
    };
    if (A.x == B.x) return pair(r(A.x), r(A.y), r(A.x), r(B.y));
    if (A.y == B.y) return pair(r(A.x), r(A.y), r(B.x), r(A.y));
    if (B.y - A.y == A.height >> 1) return pair(r(A.x), r(A.y), r(B.x), r(B.y));
    // Both rectangles are built outwards from the scaled corner where they touch, so rounding
    // can't open a gap between them.
    if (A.x < B.x) return pair(r(B.x) - a, r(B.y) - b, r(B.x), r(B.y));
    const int corner = r(B.x + A.width);
    return pair(corner, r(B.y) - b, corner - a, r(B.y));
}

/// A lying and a standing rectangle that touch at a corner.
PlacedFeature placeCornerPair(const CellRect& A, const CellRect& B, const Scaler& r) {
    const int a = r(A.width), b = r(A.height);
    const int corner = r(B.x + B.width);
    if (A.x < B.x) return {{r(B.x) - a, r(B.y) - b, a, b}, a, b, {r(B.x), r(B.y), b, a}};
    return {{corner, r(B.y) - b, a, b}, a, b, {corner - b, r(B.y), b, a}};
}

}  // namespace

PlacedFeature placeFeature(int type, const uint32_t words[3], int scale10) {
    const Scaler r{scale10};
    const CellRect A = boxOf(words[0]), B = boxOf(words[1]), D = boxOf(words[2]);
    const int height = r(A.height);
    switch (type) {
        case 1: {
            // The line between the halves is scaled and the cells are laid to both sides of it;
            // types 2 and 5 work alike.
            const int a = r.half(A.width);
            return {{r(A.x + B.width) - a, r(A.y), 2 * a, height}, a, height, {}};
        }
        case 2: {
            const int b = r.half(A.height), w = r(B.width);
            return {{r(A.x), r(A.y + B.height) - b, w, 2 * b}, w, b, {}};
        }
        case 3: {
            // The middle cell is the anchor, with one cell before and one after it.
            const int a = r.third(A.width);
            return {{r(B.x) - a, r(B.y), 3 * a, height}, a, height, {}};
        }
        case 4: {
            const int b = r.third(A.height), w = r(B.width);
            return {{r(B.x), r(B.y) - b, w, 3 * b}, w, b, {}};
        }
        case 5: {
            const int a = r.half(A.width), b = r.half(A.height);
            return {{r(D.x) - a, r(D.y) - b, 2 * a, 2 * b}, a, b, {}};
        }
        case 6:
            return placeEqualPair(A, B, r);
        case 7:
            return placeCornerPair(A, B, r);
        case 8: {
            const int a = r.third(A.width);
            return {{r(A.x), r(A.y), 3 * a, height}, a, height, {r(B.x), r(A.y), a, height}};
        }
        case 9: {
            const int b = r.third(A.height), w = r(B.width);
            return {{r(A.x), r(A.y), w, 3 * b}, w, b, {r(A.x), r(B.y), w, b}};
        }
        case 10: {
            // The whole is the three cells beside the part. With A.x = 2, a width of 12 and scale
            // 1, a cell is 3 wide: a part at 2 moves the whole to 5, while a part at the right end
            // leaves it at 2.
            const int a = r.quarter(A.width), rest = B.x == A.x ? a : 0;
            return {{r(A.x) + rest, r(A.y), 3 * a, height}, a, height, {r(B.x), r(A.y), a, height}};
        }
        default: {
            const int b = r.quarter(A.height), w = r(B.width);
            // Unlike in type 10, the whole covers four cells, the part among them.
            return {{r(A.x), r(A.y), w, 4 * b}, w, b, {r(A.x), r(B.y), w, b}};
        }
    }
}

}  // namespace tov
