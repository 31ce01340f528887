// Straight lines through pixels, of which some lie elsewhere.
#pragma once

#include "base/buf.h"

namespace tov {

struct LinePoint {
    float x, y;
};

/// The points with alongX x + alongY y + offset = 0. One of the factors is -1.
struct Line {
    float alongX = 0, alongY = 0, offset = 0;

    /// 0 on the line, with one sign on each side of it.
    float side(float x, float y) const { return alongX * x + alongY * y + offset; }
};

/// Fits a line to the points that lie within 0.8 pixels of the best of 100 lines through two of them. Always
/// draws the same pairs. False with fewer than two of the `count` points.
bool ransacLineFit(const LinePoint* points, int count, Line& line);

}  // namespace tov
