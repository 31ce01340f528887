#include "engine/rectify/derectify.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/postproc/disparity.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

MatSize turned(MatSize size, int degree) {
    return degree % 180 != 0 ? MatSize{size.height, size.width} : size;
}

/// The upper left pixel of a block; blocks may begin just outside.
struct Place {
    int16_t x, y;
};
constexpr Place kNowhere = {-2, -2};

/// Where each pixel of the turned result goes. The inverse maps keep the caller's orientation.
struct Targets {
    Plane<const float> x, y;
    Plane<const uint8_t> valid;  ///< of the maps; empty: all
    int degree;
    MatSize from, to;  ///< turned

    Place at(int column, int row) const {
        const int left = from.width - 1 - column, up = from.height - 1 - row;
        const float right = static_cast<float>(to.width - 1), bottom = static_cast<float>(to.height - 1);
        const auto point = [](float u, float v) { return Place{truncSat<int16_t>(u), truncSat<int16_t>(v)}; };
        const auto [i, j] = degree == 90    ? std::pair{row, left}
                            : degree == 180 ? std::pair{left, up}
                            : degree == 270 ? std::pair{up, column}
                                            : std::pair{column, row};
        if (valid && !valid.at(i, j)) return kNowhere;
        const float u = x.at(i, j), v = y.at(i, j);
        switch (degree) {
            case 90:
                return point(right - v, u);
            case 180:
                return point(right - u, bottom - v);
            case 270:
                return point(v, bottom - u);
            default:
                return point(u, v);
        }
    }
};

/// A map and what it becomes.
template <class T>
struct Carried {
    Plane<const T> from;
    Plane<T> to;

    Carried(const ImageMat& a, ImageMat& b) : from(a.plane<T>()), to(b.plane<T>()) {}
};

/// Where the block of every pixel lies. Bands write rows of the result rather than read rows of the source:
/// so no two of them meet, and each sees the source in order.
class Blocks {
  public:
    Status find(QcvParallelPool* pool, const Targets& targets) {
        width_ = targets.from.width;
        last_ = targets.to.width - 1;
        places_ = Buf<Place>::alloc(int64_t{width_} * targets.from.height);
        reached_ = Buf<Range>::alloc(targets.from.height);
        if (!places_ || !reached_) return Status::noMemory;
        forBands(pool, targets.from.height, bands(8), [&](int first, int end, int) {
            for (int y = first; y < end; ++y) {
                Place* const row = places_.data() + int64_t{y} * width_;
                int top = INT16_MAX, bottom = INT16_MIN;
                for (int x = 0; x < width_; ++x) {
                    row[x] = targets.at(x, y);
                    if (row[x].x < -1) continue;
                    top = std::min<int>(top, row[x].y);
                    bottom = std::max<int>(bottom, row[x].y);
                }
                reached_[y] = {top, bottom + 2};
            }
        });
        return Status::ok;
    }

    /// Fills rows [first, end) of the results.
    template <class... T>
    void scatter(int first, int end, const Carried<T>... maps) const {
        const int width = width_, last = last_;  // as far as the compiler knows, the writes change members
        for (int y = 0; y < reached_.size(); ++y) {
            if (reached_[y].end <= first || reached_[y].begin >= end) continue;
            const Place* const row = places_.data() + int64_t{y} * width_;
            for (int x = 0; x < width; ++x) {
                const Place p = row[x];
                if (p.x < -1 || p.x > last) continue;
                const int left = std::max<int>(p.x, 0), right = std::min(p.x + 1, last);
                for (int j = std::max<int>(p.y, first); j < std::min(p.y + 2, end); ++j)
                    ((maps.to.at(left, j) = maps.to.at(right, j) = maps.from.at(x, y)), ...);
            }
        }
    }

  private:
    int width_ = 0;  ///< of the source
    int last_ = 0;   ///< column of the results
    Buf<Place> places_;
    Buf<Range> reached_;  ///< the rows that the blocks of a source row lie in
};

}  // namespace

Status derectifyResult(QcvParallelPool* pool, const RectifyMaps& stored, ImageMat& disparity,
                       ImageMat& confidence, ImageMat& second, ImageMat& texture, int degree) {
    if (degree != 0 && degree != 90 && degree != 180 && degree != 270) return Status::ok;
    const MatSize size = stored.mainMapSize;
    const MatSize from = turned(size, degree), to = turned(stored.resultSize, degree);
    ImageMat* const maps[] = {&disparity, &second, &texture, &confidence};
    ImageMat results[4];
    for (int i = 0; i < 4; ++i) {
        const ImageMat& m = *maps[i];
        const int elementSize = i < 3 ? 1 : 4;
        if (m.rows != from.height || m.cols != from.width || matElementSize(m.type) != elementSize ||
            !stored.inverseMapX || !stored.inverseMapY)
            return Status::invalid;
        if (!matTryCreate(results[i], to.height, to.width, m.type)) return Status::noMemory;
        matSetTo(results[i], {});
    }
    const Targets targets{stored.inverseMapX.plane(size.width, size.height),
                          stored.inverseMapY.plane(size.width, size.height),
                          stored.mainValidMask.plane(size.width, size.height),
                          degree,
                          from,
                          to};
    Blocks blocks;
    TOV_TRY(blocks.find(pool, targets));
    const auto bytes = [&](int i) { return Carried<uint8_t>(*maps[i], results[i]); };
    const Carried<uint32_t> words(*maps[3], results[3]);
    forBands(pool, to.height, bands(8), [&](int first, int end, int) {
        blocks.scatter(first, end, bytes(0), bytes(1), bytes(2), words);
    });
    for (int i = 0; i < 4; ++i) *maps[i] = std::move(results[i]);
    return Status::ok;
}

}  // namespace tov
