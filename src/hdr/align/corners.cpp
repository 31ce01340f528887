/*
 * Turns the gradients of a picture into a limited list of corners. Products of the gradients are
 * summed up to a strength for each pixel, then the cells of a grid offer their strongest pixels
 * one after the other to a common list, which settles conflicts over distance and room. The
 * strengths also serve as memory: a pixel that is out of the running is set to 0, so the search
 * uses them up. The exported function wraps the same search for callers with plain arrays, and
 * looks at the first level alone.
 */
#include "hdr/align/corners.h"

#include <algorithm>

#include "base/buf.h"
#include "hdr/align/small_images.h"

namespace tov {
namespace {

// Gradients this weak are noise.
constexpr int kLeastGradients = 153;  // sum of squares in either direction
// Twice kLeastGradients, in keeping with a strength that is about twice the smaller eigenvalue.
constexpr int kLeastStrength = 306;

/// Sums of products of the gradients in three rows.
struct ColumnSums {
    // Each points one past the start of its row of sums, so that indexes -1 and `width` are valid.
    int32_t *xx, *xy, *yy;

    // Adds to what is there, so the sums must be zeroed before the first of three rows. A product
    // is at most 128 * 128, and nine of them, 147456, fit easily.
    void add(const int8_t* dx, const int8_t* dy, int width) const {
        for (int x = 0; x < width; ++x) {
            xx[x] += dx[x] * dx[x];
            xy[x] += dx[x] * dy[x];
            yy[x] += dy[x] * dy[x];
        }
    }
    static int across(const int32_t* sums, int x) { return sums[x - 1] + sums[x] + sums[x + 1]; }
};

/// Of every pixel; edge pixels repeat outside.
Status measureStrength(Plane<const int8_t> dx, Plane<const int8_t> dy, Plane<int32_t> strength) {
    // One more column on either side, so that edge pixels have neighbours.
    const int width = dx.width, last = width + 1;
    // Three rows of sums, each with a spare place at both ends.
    const Buf<int32_t> block = Buf<int32_t>::alloc(int64_t{3} * (width + 2));
    if (!block) return Status::noMemory;
    int32_t* const all[] = {block.data(), block.data() + width + 2, block.data() + 2 * (width + 2)};
    const ColumnSums sums{all[0] + 1, all[1] + 1, all[2] + 1};
    for (int y = 0; y < dx.height; ++y) {
        std::fill(block.begin(), block.end(), 0);
        for (int i = -1; i <= 1; ++i) {
            // The first and the last row stand in for their missing neighbours: for y = 0, row 0
            // counts twice.
            const int row = std::clamp(y + i, 0, dx.height - 1);
            sums.add(dx.row(row), dy.row(row), width);
        }
        // Index 0 here is column -1 of the sums. With a width of 5, places 1 to 5 hold the pixels,
        // and 0 and 6 repeat their neighbours.
        for (int32_t* columns : all) {
            columns[0] = columns[1];
            columns[last] = columns[last - 1];
        }
        int32_t* const out = strength.row(y);
        for (int x = 0; x < width; ++x) {
            const int xx = sums.across(sums.xx, x), yy = sums.across(sums.yy, x);
            const int s = cornerStrength(xx, sums.across(sums.xy, x), yy);
            // All three limits must hold. A straight vertical edge has no gradient from row to
            // row, so its yy is 0 and it drops out.
            const bool clear = (xx >= kLeastGradients) & (yy >= kLeastGradients) & (s >= kLeastStrength);
            // Halved, the strength is still at least 153 for whatever passes, so that 0 can stand
            // for no corner.
            out[x] = clear ? s >> 1 : 0;
        }
    }
    return Status::ok;
}

/// One cell of the grid: a window of the strengths, which go out where a corner has been decided on.
class Cell {
  public:
    // `x` and `y` say where the window lies in the picture; corners are given in the picture's
    // coordinates, so that those of different cells can be compared.
    Cell(Plane<int32_t> strength, int x, int y, int distance)
        : strength_(strength), x_(x), y_(y), distance_(distance) {}

    // Looks up the column only in rows that beat the best so far. Of equal strengths the first in
    // reading order wins; a strength of 0 means that nothing is left.
    Corner strongest() const {
        Corner best{0, 0, 0};
        for (int y = 0; y < strength_.height; ++y) {
            const int32_t* const row = strength_.row(y);
            int32_t most = 0;
            for (int x = 0; x < strength_.width; ++x) most = std::max(most, row[x]);
            if (most <= best.strength) continue;
            best = {x_ + static_cast<int>(std::find(row, row + strength_.width, most) - row), y_ + y, most};
        }
        return best;
    }

    // Corners exactly `distance` apart may both stay: for a distance of 10, an offset of (6, 8)
    // gives 100, which isn't below 100.
    bool near(const Corner& a, const Corner& b) const {
        const int64_t dx = a.x - b.x, dy = a.y - b.y;
        return dx * dx + dy * dy < int64_t{distance_} * distance_;
    }

    // Reaches only to the edge of this cell. Pixels beyond it keep their strength and are caught
    // by the search for a rival when their own cell offers them.
    void clearAround(const Corner& corner) const {
        for (int y = 0; y < strength_.height; ++y) {
            for (int x = 0; x < strength_.width; ++x) {
                if (near({x_ + x, y_ + y, 0}, corner)) strength_.at(x, y) = 0;
            }
        }
    }
    void clear() const {
        for (int y = 0; y < strength_.height; ++y) std::fill_n(strength_.row(y), strength_.width, 0);
    }

  private:
    Plane<int32_t> strength_;
    int x_, y_, distance_;
};

/// The corners found so far, in a list of limited length.
class Picked {
  public:
    Picked(std::span<Corner> corners, int& count) : corners_(corners), count_(count) { count_ = 0; }

    void pickFrom(const Cell& cell, int attempts) {
        for (int i = 0; i < attempts; ++i) {
            const Corner candidate = cell.strongest();
            if (candidate.strength == 0) return;
            const auto listed = corners_.first(static_cast<size_t>(count_));
            const auto rival = std::find_if(listed.begin(), listed.end(),
                                            [&](const Corner& c) { return cell.near(c, candidate); });
            // On a tie the listed corner stays. Clearing around it removes at least the candidate,
            // so the next attempt finds another pixel, but this attempt is used up.
            if (rival != listed.end() && rival->strength >= candidate.strength) {
                cell.clearAround(*rival);
                continue;
            }
            // A stronger candidate takes over its rival's place, and the count stays the same.
            Corner* const place = rival != listed.end() ? &*rival : placeFor(candidate);
            // The list is full of corners at least as strong. What is left in the cell is no
            // stronger than the candidate, so further attempts would be in vain.
            if (!place) return cell.clear();
            *place = candidate;
            cell.clearAround(candidate);
        }
    }

  private:
    /// A new one, or that of the weakest corner.
    Corner* placeFor(const Corner& candidate) {
        // Counts the place as taken at once, so the caller has to fill it.
        if (count_ < static_cast<int>(corners_.size())) return &corners_[static_cast<size_t>(count_++)];
        const auto weakest =
            std::min_element(corners_.begin(), corners_.end(),
                             [](const Corner& a, const Corner& b) { return a.strength < b.strength; });
        // An empty span has no weakest corner, and a tie replaces nothing; both give null.
        return weakest != corners_.end() && weakest->strength < candidate.strength ? &*weakest : nullptr;
    }

    std::span<Corner> corners_;
    int& count_;
};

}  // namespace

Status KME_CalcHarrisPoints(Plane<const int8_t> dx, Plane<const int8_t> dy, const CornerGrid& grid,
                            std::span<Corner> corners, int& count) {
    // Sets `count` to 0, which thus holds for the early returns below as well.
    Picked picked(corners, count);
    const int width = grid.part.right - grid.part.left, height = grid.part.bottom - grid.part.top;
    if (width < 1 || height < 1 || grid.cols < 1 || grid.rows < 1) return Status::ok;
    const Buf<int32_t> block = Buf<int32_t>::alloc(int64_t{dx.width} * dx.height);
    if (!block) return Status::noMemory;
    const Plane<int32_t> strength = block.plane(dx.width, dx.height);
    TOV_TRY(measureStrength(dx, dy, strength));

    const int distance = std::max(grid.distance, 1);  // no pixel is a corner twice
    // The first cells are a pixel larger where the size doesn't divide; later ones may be empty.
    const auto edge = [](int cell, int cells, int size) {
        // 103 pixels in 5 cells have edges at 0, 21, 42, 63, 83 and 103: the remainder of 3 goes
        // to the first three cells.
        return cell * (size / cells) + std::min(cell, size % cells);
    };
    // With more cells than pixels, those past the last pixel would be empty: 3 pixels in 5 cells
    // have edges at 0, 1, 2, 3, 3 and 3.
    for (int j = 0; j < std::min(grid.rows, height); ++j) {
        const int top = grid.part.top + edge(j, grid.rows, height),
                  bottom = grid.part.top + edge(j + 1, grid.rows, height);
        for (int i = 0; i < std::min(grid.cols, width); ++i) {
            const int left = grid.part.left + edge(i, grid.cols, width),
                      right = grid.part.left + edge(i + 1, grid.cols, width);
            picked.pickFrom({strength.window(left, top, right - left, bottom - top), left, top, distance},
                            grid.perCell);
        }
    }
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_CalcHarrisPoints(PlatMemHandle memory, KmeImageU8* const* levels, KmeImageS8* const* dxLevels,
                             KmeImageS8* const* dyLevels, int32_t minDist, int32_t gridCols, int32_t gridRows,
                             int32_t perCell, int32_t maxPoints, int32_t* xs, int32_t* ys,
                             const __tag_rect* part) {
    if (!levels || !dxLevels || !dyLevels || !xs || !ys || maxPoints < 1) return 0;
    const WorkMemory callers(memory);
    const int width = levels[0]->width, height = levels[0]->height;
    __tag_rect all{0, 0, width, height};
    // The part is cut to the picture. If nothing of it is left, the search ends with no corners.
    if (part) {
        all = {std::max(part->left, 0), std::max(part->top, 0), std::min(part->right, width),
               std::min(part->bottom, height)};
    }
    const Buf<Corner> corners = Buf<Corner>::alloc(maxPoints);
    if (!corners) return 0;
    int count = 0;
    const Status status = tov::KME_CalcHarrisPoints(planeOf(*dxLevels[0]), planeOf(*dyLevels[0]),
                                                    {minDist, gridCols, gridRows, perCell, all},
                                                    {corners.begin(), corners.end()}, count);
    if (status != Status::ok) return 0;
    // Both arrays need room for `maxPoints` numbers; those past the returned count aren't written.
    for (int i = 0; i < count; ++i) {
        xs[i] = corners[i].x;
        ys[i] = corners[i].y;
    }
    return count;
}
