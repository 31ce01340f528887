// Bright points of a picture, and the painting of the discs (or other shapes) into which they turn. The
// picture is composed row by row, each from the rows of all kernel images that reach it: so a pixel meets its
// spots in reading order however the picture is cut, and a row in the making stays in the cache.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "base/buf.h"
#include "engine/refocus/kernels.h"
#include "imgproc/parallel/bands.h"

namespace tov {

struct Spot {
    int32_t x;
    uint8_t kernel;  ///< index of its kernel image
    uint8_t gain;
    std::array<uint8_t, 2> colour;
};

/// The spots of a picture in reading order.
class Spots {
  public:
    /// Takes spotAt(x, y) wherever `gains` is at least 2.
    template <class SpotAt>
    Status find(QcvParallelPool* pool, Plane<const uint8_t> gains, SpotAt spotAt) {
        TOV_TRY(count(pool, gains));
        forBands(pool, gains.height, bands(16, 16), [&](int first, int end, int) {
            for (int y = first; y < end; ++y) {
                Spot* next = spots_.data() + firstOf_[y];
                const Spot* const last = spots_.data() + firstOf_[y + 1];
                for (int x = 0; next != last; ++x)
                    if (gains.at(x, y) >= 2) *next++ = spotAt(x, y);
            }
        });
        return Status::ok;
    }
    std::span<const Spot> row(int y) const {
        return {spots_.data() + firstOf_[y], spots_.data() + firstOf_[y + 1]};
    }
    int width() const { return width_; }
    int height() const { return static_cast<int>(firstOf_.size()) - 1; }

  private:
    Status count(QcvParallelPool* pool, Plane<const uint8_t> gains);

    Buf<int32_t> firstOf_;  // row, and one more entry
    Buf<Spot> spots_;
    int width_ = 0;
};

/// The columns at which the shapes in the rows of kernel images begin and end, in turns.
class Outlines {
  public:
    Status trace(const KernelImages& images);
    std::span<const int16_t> row(int image, int y) const {
        const int at = KernelImages::rowsBefore(image) + y;
        return {columns_.data() + firstOf_[at], columns_.data() + firstOf_[at + 1]};
    }

  private:
    Buf<int32_t> firstOf_;
    Buf<int16_t> columns_;
};

/// For every row y of the picture: paint(spot, i, cells) for each spot whose kernel image has its row i
/// there, with `cells` under the first column of the image; then finish(y, cells), with `cells` under the
/// first pixel and `reach` more on each side. Cells begin as zeros.
template <class Cell, class Paint, class Finish>
Status paintSpots(QcvParallelPool* pool, const Spots& spots, int reach, Paint paint, Finish finish) {
    constexpr int kBands = 64;
    const int length = spots.width() + 2 * reach + KernelImages::kRowMultiple;
    const Buf<Cell> memory = Buf<Cell>::alloc(int64_t{kBands} * length);
    if (!memory) return Status::noMemory;
    forBands(pool, spots.height(), bands(kBands, kBands), [&](int first, int end, int band) {
        Cell* const cells = memory.data() + int64_t{band} * length;
        for (int y = first; y < end; ++y) {
            std::fill_n(cells, length, Cell{});
            const int last = std::min(y + reach, spots.height() - 1);
            for (int sy = std::max(y - reach, 0); sy <= last; ++sy)
                for (const Spot& s : spots.row(sy)) {
                    const int radius = KernelImages::radius(s.kernel), i = y - sy + radius;
                    if (i >= 0 && i <= 2 * radius) paint(s, i, cells + reach + s.x - radius);
                }
            finish(y, cells + reach);
        }
    });
    return Status::ok;
}

}  // namespace tov
