// A row of the picture between the nodes of a grid, and the stretches of it that are zero.
//
// Grids with a border have a node for the centre of each cell and repeat those at the edges once: node j
// stands at column S j - S / 2 for cells of S columns, and rows likewise.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/vec.h"

namespace tov {

/// A grid's row with a border, and one without, read as if it had one.
template <class T>
struct BorderedNodes {
    const T* row;
    int operator()(int j) const { return row[j]; }
};
template <class T>
struct InnerNodes {
    const T* row;
    int last;
    int operator()(int j) const { return row[std::clamp(j - 1, 0, last)]; }
};

/// Where a line is zero: `at` begins and ends with the line's ends, and between them has each column where
/// zero turns into something or back. So stretch i, from at[i] to at[i + 1], is zero for every even i.
struct Runs {
    uint32_t* at = nullptr;
    int32_t count = 0;
    bool allZero = true;

    void open(int x0) {
        at[0] = static_cast<uint32_t>(x0);
        count = 1;
        allZero = true;
    }
    void segment(int x, bool zero) {
        // An odd number of entries: the stretch that is open is a zero one.
        if (zero == (count % 2 == 1)) return;
        at[count++] = static_cast<uint32_t>(x);
        if (!zero) allZero = false;
    }
    void close(int x1) { at[count++] = static_cast<uint32_t>(x1); }
};
struct NoRuns {
    void segment(int, bool) {}
};

/// What a row lies between: `phase` of the way from the upper to the lower row of nodes, in parts of a cell.
template <class Nodes>
struct NodeRows {
    Nodes upper, lower;
    int phase;
};

/// Columns x0 to x1 - 1 of a line. Cells are 2^shift columns wide, node j stands `lead` columns before cell
/// j. It writes in fours, so up to three elements beyond x1. Begin at a multiple of four, or one after it:
/// others go on with the slope of the cell before for a few columns. Of every `every` values it writes the
/// first.
template <int every = 1, class T, class Nodes, class Notes>
[[gnu::always_inline]] inline void gridLine(T* __restrict line, int x0, int x1, const NodeRows<Nodes>& rows,
                                            int shift, int lead, Notes& notes, int offset = 0) {
    const int size = 1 << shift, q = rows.phase;
    for (int x = x0; x < x1;) {
        const int end = std::min(x + size - ((x + lead) & (size - 1)), x1);
        const int j = (x - offset + lead) >> shift, p = (x - offset + lead) & (size - 1);
        const int a = rows.upper(j), c = rows.lower(j), right = rows.upper(j + 1) - a,
                  rightBelow = rows.lower(j + 1) - c;
        const int value = (size - q) * (size * a + p * right) + q * (size * c + p * rightBelow);
        const int step = size * right + q * (rightBelow - right);
        notes.segment(x, value == 0 && step == 0);
        const int count = (end - x + 3) & ~3;
        for (int i = 0; i < count; i += every)
            line[x + i] = static_cast<T>((value + i * step) >> (2 * shift));
        x += count;
    }
}

/// The same for cells of 8 columns and values within 511 of 0, in vectors. It begins at a multiple of four
/// and writes up to eleven elements beyond x1.
template <class Nodes, class Notes>
void fineGridLine(int16_t* __restrict line, int x0, int x1, const NodeRows<Nodes>& rows, Notes& notes) {
    const auto node = [&](int j) {
        return static_cast<int16_t>((8 - rows.phase) * rows.upper(j) + rows.phase * rows.lower(j));
    };
    constexpr i16x8 kSteps = {0, 1, 2, 3, 4, 5, 6, 7};
    int16_t left = node((x0 + 4) >> 3);
    for (int x = x0; x < x1;) {
        const int phase = (x + 4) & 7;
        const int16_t right = node(((x + 4) >> 3) + 1);
        const i16x8 steps = kSteps + static_cast<int16_t>(phase), from = splat<i16x8>(left);
        notes.segment(x, left == 0 && right == 0);
        store(line + x, i16x8((from * 8 + (splat<i16x8>(right) - from) * steps) >> 6));
        left = right;
        x += 8 - phase;
    }
}

}  // namespace tov
