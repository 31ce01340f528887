// What tests of region passes share: an oval region described by spans, and support arms that stay inside a
// region.
#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "engine/postproc/disparity.h"
#include "support/guarded_plane.h"

namespace tov::test {

/// A leaning oval, so that spans begin and end at a different column in every row; a few rows are empty.
class Oval {
  public:
    Oval(int width, int height)
        : rows(static_cast<size_t>(height)), columns(static_cast<size_t>(width)), region{width, height} {
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const double v = (y + 0.5) / height * 2 - 1, u = (x + 0.5) / width * 2 - 1 - 0.3 * v;
                if (1.7 * u * u + 1.1 * v * v < 1) add(x, y);
            }
        }
        region.rowSpans = rows.data();
        region.colSpans = columns.data();
    }
    Oval(const Oval&) = delete;

    std::vector<RowSpan> rows;
    std::vector<ColumnSpan> columns;
    Region region;

  private:
    void add(int x, int y) {
        RowSpan& row = rows[static_cast<size_t>(y)];
        ColumnSpan& column = columns[static_cast<size_t>(x)];
        if (row.empty()) row.x_begin = static_cast<int16_t>(x);
        row.x_end = static_cast<int16_t>(x + 1);
        if (column.empty()) column.y_begin = static_cast<int16_t>(y);
        column.y_end = static_cast<int16_t>(y + 1);
    }
};

/// Arms of every pixel of a region, as long as there is room up to `most`, or random up to that.
class ArmPlanes {
  public:
    ArmPlanes(const Region& region, int most, bool random = true)
        : left(region.width, region.height, 1),
          right(region.width, region.height, 2),
          up(region.width, region.height, 3),
          down(region.width, region.height, 4) {
        std::mt19937 next(5);
        const auto arm = [&](int room) {
            const int longest = std::min(room, most);
            return static_cast<uint8_t>(random ? static_cast<int>(next() >> 8) % (longest + 1) : longest);
        };
        for (int y = 0; y < region.height; ++y) {
            const Range span = region.span(y);
            for (int x = span.begin; x < span.end; ++x) {
                const Range column = region.column(x);
                left.plane().at(x, y) = arm(x - span.begin);
                right.plane().at(x, y) = arm(span.end - 1 - x);
                up.plane().at(x, y) = arm(y - column.begin);
                down.plane().at(x, y) = arm(column.end - 1 - y);
            }
        }
    }
    operator CrossArms() { return {left, right, up, down}; }

    GuardedPlane<uint8_t> left, right, up, down;
};

/// Calls body(u, v) for the horizontal arms of the pixels on the vertical arms of (x, y).
template <class Body>
void forRegion(const CrossArms& arms, int x, int y, int shorter, Body&& body) {
    const auto arm = [&](Plane<uint8_t> plane, int v) { return std::max(plane.at(x, v) - shorter, 0); };
    for (int v = y - arm(arms.up, y); v <= y + arm(arms.down, y); ++v) {
        for (int u = x - arm(arms.left, v); u <= x + arm(arms.right, v); ++u) body(u, v);
    }
}

}  // namespace tov::test
