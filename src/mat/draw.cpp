/*
 * Draws lines, rectangles and circles into a matrix of any element type that fits 32 bytes. The
 * colour is turned into raw element bytes once per shape; Pen then copies them and clips
 * rectangles and circles to the matrix, while lines go to drawLineRaw. Coordinates widen to 64
 * bits so that sums near the int limits don't overflow.
 */
#include "mat/draw.h"

#include <algorithm>
#include <cstring>

#include "mat/line_walk.h"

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
        x1 = std::min<int64_t>(x1, mat_.cols - 1);
        uint8_t* at = mat_.row(static_cast<int>(y)) + x0 * static_cast<int64_t>(size_);
        // A span wholly beside the matrix has x0 above x1 after clipping, so nothing is written.
        for (int64_t x = x0; x <= x1; ++x, at += size_) std::memcpy(at, element_, size_);
    }
    void dot(int64_t x, int64_t y) const { span(x, x, y); }

  private:
    ImageMat& mat_;
    size_t size_;
    uint8_t element_[32] = {};
};

}  // namespace

void drawLine(ImageMat& mat, __tag_point from, __tag_point to, const MatScalar& colour) {
    uint8_t element[32];
    scalarToRaw(colour, element, mat.type);
    drawLineRaw(mat, from, to, element);
}

void drawRectangle(ImageMat& mat, MatRect r, const MatScalar& colour, bool fill) {
    if (r.width < 1 || r.height < 1) return;
    const Pen pen(mat, colour);
    const int64_t right = int64_t{r.x} + r.width - 1, bottom = int64_t{r.y} + r.height - 1;
    for (int64_t y = std::max(r.y, 0); y <= std::min<int64_t>(bottom, mat.rows - 1); ++y) {
        // The comparison uses the true edges, not the clipped ones, so a rectangle cut off by the
        // matrix gets no false edge along the border.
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
    // error stays dx^2 + dy^2 - radius^2. When a step in dy makes it positive, dx moves in by one.
    // Radius 3 visits (3, 0), (2, 1) and (2, 2), and pair mirrors them into the other octants.
    int64_t error = 0, minus = 2 * int64_t{radius} - 1;
    for (int64_t dx = radius, dy = 0, plus = 1; dx >= dy; plus += 2) {
        pair(dx, dy);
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
