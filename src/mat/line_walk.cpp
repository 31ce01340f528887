#include "mat/line_walk.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace tov {
namespace {

/// Bits for the sides of the image that a point lies beyond.
int outside(__tag_point p, MatSize s) {
    return (p.x < 0 ? 1 : 0) | (p.x >= s.width ? 2 : 0) | (p.y < 0 ? 4 : 0) | (p.y >= s.height ? 8 : 0);
}

/// The coordinate at which the line from (along0, across0) to (along1, across1) reaches `at`. In doubles: the
/// differences of two coordinates may not fit an int.
int crossing(int across0, int along0, int across1, int along1, int at) {
    const double part = (double{1} * across1 - across0) * (double{1} * at - along0);
    return static_cast<int>(across0 + std::trunc(part / (double{1} * along1 - along0)));
}

/// Moves `p` along the line to `other` onto the side that it lies beyond.
void moveInsideRows(__tag_point& p, __tag_point other, MatSize s) {
    if (const int c = outside(p, s) & 12) {
        const int y = c & 4 ? 0 : s.height - 1;
        p = {crossing(p.x, p.y, other.x, other.y, y), y};
    }
}
void moveInsideColumns(__tag_point& p, __tag_point other, MatSize s) {
    if (const int c = outside(p, s) & 3) {
        const int x = c & 1 ? 0 : s.width - 1;
        p = {x, crossing(p.y, p.x, other.y, other.x, x)};
    }
}

}  // namespace

bool clipLine(MatSize s, __tag_point& a, __tag_point& b) {
    if (s.width < 1 || s.height < 1 || (outside(a, s) & outside(b, s))) return false;
    moveInsideRows(a, b, s);
    moveInsideRows(b, a, s);
    if (outside(a, s) & outside(b, s)) return false;
    moveInsideColumns(a, b, s);
    moveInsideColumns(b, a, s);
    return true;
}

void lineIteratorInit(LineIterator& it, ImageMat& mat, __tag_point& from, __tag_point& to) {
    it = {};
    if (!clipLine({mat.cols, mat.rows}, from, to)) return;
    if (to.x < from.x) std::swap(from, to);
    it.elemSize = matElementSize(mat.type);
    it.step = mat.step;
    it.ptr0 = mat.data;
    it.ptr = mat.row(from.y) + int64_t{from.x} * it.elemSize;
    int along = to.x - from.x, across = std::abs(to.y - from.y);
    it.minusStep = it.elemSize;
    it.plusStep = to.y >= from.y ? it.step : -it.step;
    if (across > along) {
        std::swap(along, across);
        std::swap(it.minusStep, it.plusStep);
    }
    it.err = along - 2 * across;
    it.plusDelta = 2 * along;
    it.minusDelta = -2 * across;
    it.count = along + 1;
}

void drawLineRaw(ImageMat& mat, __tag_point from, __tag_point to, const void* element) {
    LineIterator it;
    lineIteratorInit(it, mat, from, to);
    for (int i = 0; i < it.count; ++i, it.next()) {
        std::memcpy(it.ptr, element, static_cast<size_t>(it.elemSize));
    }
}

}  // namespace tov
