#include "hdr/align/corners.h"

#include <algorithm>

#include "base/buf.h"
#include "hdr/align/pyramid.h"

namespace tov {
namespace {

constexpr int kMargin = 10;
constexpr int kLongCells = 5, kShortCells = 4, kPerCell = 5;
static_assert(kLongCells * kShortCells * kPerCell == std::tuple_size_v<decltype(CornerList::at)>);

// Gradients this weak are noise.
constexpr int kLeastGradients = 153;  // sum of squares in either direction
constexpr int kLeastStrength = 306;

/// Sums of products of the gradients in three rows.
struct ColumnSums {
    int32_t *xx, *xy, *yy;

    void add(const int8_t* dx, const int8_t* dy, int width) const {
        for (int x = 0; x < width; ++x) {
            xx[x] += dx[x] * dx[x];
            xy[x] += dx[x] * dy[x];
            yy[x] += dy[x] * dy[x];
        }
    }
    static int across(const int32_t* sums, int x) { return sums[x - 1] + sums[x] + sums[x + 1]; }
};

/// The strength of every pixel that has neighbours on all sides.
Status measureStrength(Plane<const int8_t> dx, Plane<const int8_t> dy, Plane<int32_t> strength) {
    const int width = dx.width;
    const Buf<int32_t> block = Buf<int32_t>::alloc(int64_t{3} * width);
    if (!block) return Status::noMemory;
    const ColumnSums sums{block.data(), block.data() + width, block.data() + 2 * width};
    for (int y = 1; y < dx.height - 1; ++y) {
        std::fill(block.begin(), block.end(), 0);
        for (int i = -1; i <= 1; ++i) sums.add(dx.row(y + i), dy.row(y + i), width);
        int32_t* const out = strength.row(y);
        for (int x = 1; x < width - 1; ++x) {
            const int xx = sums.across(sums.xx, x), yy = sums.across(sums.yy, x);
            const int s = cornerStrength(xx, sums.across(sums.xy, x), yy);
            const bool clear = (xx >= kLeastGradients) & (yy >= kLeastGradients) & (s >= kLeastStrength);
            out[x] = clear ? s >> 1 : 0;
        }
    }
    return Status::ok;
}

/// One cell of the grid: a window of the strengths, which go out where a corner has been decided on.
class Cell {
  public:
    Cell(Plane<int32_t> strength, int x, int y, int distance)
        : strength_(strength), x_(x), y_(y), distance_(distance) {}

    CornerList::Corner strongest() const {
        CornerList::Corner best{0, 0, 0};
        for (int y = 0; y < strength_.height; ++y) {
            const int32_t* const row = strength_.row(y);
            int32_t most = 0;
            for (int x = 0; x < strength_.width; ++x) most = std::max(most, row[x]);
            if (most <= best.strength) continue;
            best = {x_ + static_cast<int>(std::find(row, row + strength_.width, most) - row), y_ + y, most};
        }
        return best;
    }

    bool near(const CornerList::Corner& a, const CornerList::Corner& b) const {
        const int dx = a.x - b.x, dy = a.y - b.y;
        return dx * dx + dy * dy < distance_ * distance_;
    }

    void clearAround(const CornerList::Corner& corner) const {
        for (int y = 0; y < strength_.height; ++y) {
            for (int x = 0; x < strength_.width; ++x) {
                if (near({x_ + x, y_ + y, 0}, corner)) strength_.at(x, y) = 0;
            }
        }
    }

  private:
    Plane<int32_t> strength_;
    int x_, y_, distance_;
};

void pickCorners(const Cell& cell, CornerList& corners) {
    for (int attempt = 0; attempt < kPerCell; ++attempt) {
        const CornerList::Corner candidate = cell.strongest();
        if (candidate.strength == 0) return;
        const auto end = corners.at.begin() + corners.count;
        const auto rival =
            std::find_if(corners.at.begin(), end, [&](const auto& c) { return cell.near(c, candidate); });
        if (rival == end) {
            corners.at[static_cast<size_t>(corners.count++)] = candidate;
        } else if (rival->strength < candidate.strength) {
            *rival = candidate;
        } else {
            cell.clearAround(*rival);
            continue;
        }
        cell.clearAround(candidate);
    }
}

}  // namespace

Status KME_CalcHarrisPoints(Plane<const int8_t> dx, Plane<const int8_t> dy, CornerList& corners) {
    corners.count = 0;
    const int width = dx.width - 2 * kMargin, height = dx.height - 2 * kMargin;
    if (width < 1 || height < 1) return Status::ok;
    const Buf<int32_t> block = Buf<int32_t>::alloc(int64_t{dx.width} * dx.height);
    if (!block) return Status::noMemory;
    const Plane<int32_t> strength = block.plane(dx.width, dx.height);
    TOV_TRY(measureStrength(dx, dy, strength));

    const bool wide = width >= height;
    const int cols = wide ? kLongCells : kShortCells, rows = wide ? kShortCells : kLongCells;
    const int distance = std::max(dx.width, dx.height) / kLongCells / 4;
    // The first cells are a pixel larger where the size doesn't divide.
    const auto edge = [](int cell, int cells, int size) {
        return kMargin + cell * (size / cells) + std::min(cell, size % cells);
    };
    for (int j = 0; j < rows; ++j) {
        const int top = edge(j, rows, height), bottom = edge(j + 1, rows, height);
        for (int i = 0; i < cols; ++i) {
            const int left = edge(i, cols, width), right = edge(i + 1, cols, width);
            pickCorners({strength.window(left, top, right - left, bottom - top), left, top, distance},
                        corners);
        }
    }
    return Status::ok;
}

}  // namespace tov
