/*
 * Draws lines, rectangles and circles into a matrix, cutting off what lies outside it. All of them
 * write through a Pen, which turns the colour into the bytes of one element once and then copies
 * these. Lines are clipped to the image beforehand and rectangles limit their rows, so neither
 * walks over long stretches outside; circles leave the clipping to the pen. Sums of coordinates
 * are taken in 64 bits where they could exceed an int.
 */
#include "engine/mat/draw.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

namespace tov {
namespace {

class Pen {
  public:
    Pen(ImageMat& mat, const MatScalar& colour)
        : mat_(mat), size_(static_cast<size_t>(matElementSize(mat.type))) {
        scalarToRaw(colour, element_, mat.type);
    }

    /// Columns x0 to x1, both ends included, as far as they lie in the matrix.
    void span(int64_t x0, int64_t x1, int64_t y) const {
        if (y < 0 || y >= mat_.rows) return;
        x0 = std::max<int64_t>(x0, 0);
        // A span wholly outside ends up reversed and writes nothing: columns 12 to 15 of a matrix
        // with 10 become 12 to 9.
        x1 = std::min<int64_t>(x1, mat_.cols - 1);
        uint8_t* at = mat_.row(static_cast<int>(y)) + x0 * static_cast<int64_t>(size_);
        for (int64_t x = x0; x <= x1; ++x, at += size_) std::memcpy(at, element_, size_);
    }
    void dot(int64_t x, int64_t y) const { span(x, x, y); }

  private:
    ImageMat& mat_;
    size_t size_;
    // Room for four channels of 8 bytes.
    uint8_t element_[32] = {};
};

/// Bits for the sides of the image that a point lies beyond.
int outside(__tag_point p, MatSize s) {
    return (p.x < 0 ? 1 : 0) | (p.x >= s.width ? 2 : 0) | (p.y < 0 ? 4 : 0) | (p.y >= s.height ? 8 : 0);
}

/// The coordinate at which the line from (along0, across0) to (along1, across1) reaches `at`. In doubles: the
/// differences of two coordinates may not fit an int.
int crossing(int across0, int along0, int across1, int along1, int at) {
    // The divisor isn't zero: clipLine calls only while one end lies beyond the side and the other
    // doesn't. From (-4, 0) to (4, 8), column 0 is reached at 0 + 8 * 4 / 8 = 4.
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

bool clipLine(MatSize s, __tag_point& a, __tag_point& b) {
    // A bit that both ends share means that the whole line lies beyond that side.
    if (s.width < 1 || s.height < 1 || (outside(a, s) & outside(b, s))) return false;
    moveInsideRows(a, b, s);
    moveInsideRows(b, a, s);
    // Moving the ends onto the rows can reveal a miss. In a 10 x 10 image, the line from (-8, 5)
    // to (5, -8) has its second end moved to (-3, 0), and now both lie to the left.
    if (outside(a, s) & outside(b, s)) return false;
    moveInsideColumns(a, b, s);
    moveInsideColumns(b, a, s);
    return true;
}

}  // namespace

void drawLine(ImageMat& mat, __tag_point from, __tag_point to, const MatScalar& colour) {
    if (!clipLine({mat.cols, mat.rows}, from, to)) return;
    // With x never falling, only y needs a direction.
    if (to.x < from.x) std::swap(from, to);
    const Pen pen(mat, colour);
    const int dx = to.x - from.x, dy = std::abs(to.y - from.y), down = to.y >= from.y ? 1 : -1;
    const bool steep = dy > dx;
    const int along = std::max(dx, dy), across = std::min(dx, dy);
    // Below zero, the error calls for a step in the shorter direction too. For dx = 5 and dy = 2
    // it runs 1, -3, 3, -1, 5, 1, so y moves after the second and fourth dots and the line ends
    // exactly on its last point.
    int error = along - 2 * across;
    for (int i = 0; i <= along; ++i) {
        pen.dot(from.x, from.y);
        const bool sideways = error < 0;
        error += (sideways ? 2 * along : 0) - 2 * across;
        if (!steep || sideways) ++from.x;
        if (steep || sideways) from.y += down;
    }
}

void drawRectangle(ImageMat& mat, MatRect r, const MatScalar& colour, bool fill) {
    if (r.width < 1 || r.height < 1) return;
    const Pen pen(mat, colour);
    const int64_t right = int64_t{r.x} + r.width - 1, bottom = int64_t{r.y} + r.height - 1;
    for (int64_t y = std::max(r.y, 0); y <= std::min<int64_t>(bottom, mat.rows - 1); ++y) {
        // Compared with the rectangle's own edges, not the clipped ones, so a rectangle that is
        // cut off gets no line along the image border.
        if (fill || y == r.y || y == bottom) {
            pen.span(r.x, right, y);
        } else {
            pen.dot(r.x, y);
            pen.dot(right, y);
        }
    }
}

void drawCircle(ImageMat& mat, __tag_point c, int radius, const MatScalar& colour, bool fill) {
    if (radius < 1) return;
    const Pen pen(mat, colour);
    const auto pair = [&](int64_t halfWidth, int64_t y) {
        for (const int64_t row : {c.y - y, c.y + y}) {
            if (fill) {
                pen.span(c.x - halfWidth, c.x + halfWidth, row);
            } else {
                pen.dot(c.x - halfWidth, row);
                pen.dot(c.x + halfWidth, row);
            }
        }
    };
    // `error` is dx^2 + dy^2 - radius^2, kept up by odd numbers instead of squares; dx shrinks
    // when the point would leave the circle. Radius 3 gives (3, 0), (2, 1) and (2, 2).
    int64_t error = 0, minus = 2 * int64_t{radius} - 1;
    for (int64_t dx = radius, dy = 0, plus = 1; dx >= dy; plus += 2) {
        pair(dx, dy);
        // The same point with its offsets swapped covers the other half of each quarter, so the
        // loop can stop at the diagonal.
        pair(dy, dx);
        ++dy;
        error += plus;
        if (error > 0) {
            error -= minus;
            minus -= 2;
            --dx;
        }
    }
}

}  // namespace tov
