// Rows of the picture between the cells of a map that has one for 8 x 8 pixels: first between two rows of the
// map, then between its columns.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/plane.h"
#include "base/vec.h"
#include "hdr/frames/two_frame_run.h"

namespace tov {

inline constexpr int kHalf = kHdrScale / 2;
inline constexpr int kCells = 32;                    ///< steps between cells that are handled at once
inline constexpr int kSegment = kCells * kHdrScale;  ///< the columns they cover

/// A row of a map, between two of its rows, in 1/8. Node i is working pixel i - 1 and lies at output column
/// 8 i - 4; edge pixels repeat outside. `stride` leaves room for another map's nodes.
template <int stride = 1, class T, class Node>
void mixRows(Plane<const T> map, int y, Node* __restrict nodes, int count) {
    const int at = y + kHalf, below = at % kHdrScale;
    const auto row = [&](int r) { return map.row(std::clamp(r, 0, map.height - 1)); };
    const T *const upper = row(at / kHdrScale - 1), *const lower = row(at / kHdrScale);
    const auto put = [&](int i, int x) {
        nodes[i * stride] = static_cast<Node>((kHdrScale - below) * upper[x] + below * lower[x]);
    };
    put(0, 0);
    for (int x = 0; x < map.width; ++x) put(x + 1, x);
    for (int i = map.width + 1; i < count; ++i) put(i, map.width - 1);
}

inline constexpr i16x8 kSteps = {0, 1, 2, 3, 4, 5, 6, 7};
inline constexpr i16x8 kPairSteps = {0, 0, 2, 2, 4, 4, 6, 6};

inline i16x8 spread(const int16_t* node) { return splat<i16x8>(*node); }
inline i16x8 spreadPair(const int16_t* nodes) { return i16x8(splat<i32x4>(load<Vec<int32_t, 1>>(nodes)[0])); }

/// The columns between one node and the next, for a segment of them.
inline void fillBetween(const int16_t* nodes, i16x8 steps, int16_t* out) {
    for (int c = 0; c < kCells; ++c) {
        const i16x8 left = spread(nodes + c), right = spread(nodes + c + 1);
        store(out + 8 * c, i16x8((left * 8 + (right - left) * steps) >> 6));
    }
}
inline void fillBetweenPairs(const int16_t* nodes, i16x8 steps, int16_t* out) {
    for (int c = 0; c < kCells; ++c) {
        const i16x8 left = spreadPair(nodes + 2 * c), right = spreadPair(nodes + 2 * c + 2);
        store(out + 8 * c, i16x8((left * 8 + (right - left) * steps) >> 6));
    }
}
inline void fillBetween(const int32_t* nodes, int16_t* out) {
    constexpr i32x8 steps = {0, 1, 2, 3, 4, 5, 6, 7};
    for (int c = 0; c < kCells; ++c) {
        const i32x8 left = splat<i32x8>(nodes[c]), right = splat<i32x8>(nodes[c + 1]);
        store(out + 8 * c, convert<i16x8>((left * 8 + (right - left) * steps) >> 6));
    }
}

}  // namespace tov
