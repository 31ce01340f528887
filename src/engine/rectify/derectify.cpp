#include "engine/rectify/derectify.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/postproc/disparity.h"
#include "imgproc/parallel/bands.h"
#include "mat/rotate.h"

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

/// Where each pixel of the turned result goes. The maps are turned, too, but not the positions in them.
struct Targets {
    Plane<const float> x, y;
    float scale;                 ///< of the results
    Plane<const uint8_t> valid;  ///< of the maps; empty: all
    int degree;
    MatSize to;  ///< turned

    /// In rows of its own kind, so that they run in vectors.
    void findRow(int row, Place* out) const {
        const float right = static_cast<float>(to.width - 1), bottom = static_cast<float>(to.height - 1);
        const float *const u = x.row(row), *const v = y.row(row);
        const auto same = [](float p) { return p; };
        const auto fromRight = [right](float p) { return right - p; };
        const auto fromBottom = [bottom](float p) { return bottom - p; };
        switch (degree) {
            case 90:
                place(v, u, fromRight, same, out);
                break;
            case 180:
                place(u, v, fromRight, fromBottom, out);
                break;
            case 270:
                place(v, u, same, fromBottom, out);
                break;
            default:
                place(u, v, same, same, out);
        }
        if (valid) keepValid(valid.row(row), x.width, out);
    }

  private:
    static void keepValid(const uint8_t* mask, int count, Place* __restrict out) {
        for (int i = 0; i < count; ++i) {
            const Place p = out[i];
            out[i] = {mask[i] ? p.x : kNowhere.x, mask[i] ? p.y : kNowhere.y};
        }
    }

    template <class Across, class Down>
    void place(const float* across, const float* down, Across toX, Down toY, Place* __restrict out) const {
        for (int i = 0, count = x.width; i < count; ++i)
            out[i] = {truncSat<int16_t>(toX(across[i] * scale)), truncSat<int16_t>(toY(down[i] * scale))};
    }
};

/// A map and what it becomes.
template <class T>
struct Carried {
    Plane<const T> from;
    Plane<T> to;

    Carried(const ImageMat& a, ImageMat& b) : from(a.plane<T>()), to(b.plane<T>()) {}

    /// A block that lies inside the result as a whole.
    void carry(int x, int y, Place place) const {
        const Plane<T> block = to.window(place.x, place.y, 2, 2);
        block.at(0, 0) = block.at(1, 0) = block.at(0, 1) = block.at(1, 1) = from.at(x, y);
    }
};

/// Where the block of every pixel lies. Bands write rows of the result rather than read rows of the source:
/// so no two of them meet, and each sees the source in order.
class Blocks {
  public:
    Status find(QcvParallelPool* pool, const Targets& targets) {
        width_ = targets.x.width;
        last_ = targets.to.width - 1;
        places_ = Buf<Place>::alloc(int64_t{width_} * targets.x.height);
        reached_ = Buf<Range>::alloc(targets.x.height);
        if (!places_ || !reached_) return Status::noMemory;
        forBands(pool, targets.x.height, bands(8), [&](int first, int end, int) {
            for (int y = first; y < end; ++y) {
                Place* const row = places_.data() + int64_t{y} * width_;
                targets.findRow(y, row);
                reached_[y] = rowsOf(row, width_);
            }
        });
        return Status::ok;
    }

    /// Fills rows [first, end) of the results, with 0 where no block lies.
    template <class... T>
    void scatter(int first, int end, const Carried<T>... maps) const {
        for (int y = first; y < end; ++y) (std::fill_n(maps.to.row(y), maps.to.width, T{0}), ...);
        const int width = width_, last = last_;  // as far as the compiler knows, the writes change members
        for (int y = 0; y < reached_.size(); ++y) {
            if (reached_[y].end <= first || reached_[y].begin >= end) continue;
            const Place* const row = places_.data() + int64_t{y} * width_;
            for (int x = 0; x < width; ++x) {
                const Place p = row[x];
                if (p.x >= 0 && p.x < last && p.y >= first && p.y + 1 < end) {
                    (maps.carry(x, y, p), ...);
                    continue;
                }
                if (p.x < -1 || p.x > last) continue;
                const int left = std::max<int>(p.x, 0), right = std::min(p.x + 1, last);
                for (int j = std::max<int>(p.y, first); j < std::min(p.y + 2, end); ++j)
                    ((maps.to.at(left, j) = maps.to.at(right, j) = maps.from.at(x, y)), ...);
            }
        }
    }

  private:
    /// The rows that blocks lie in.
    static Range rowsOf(const Place* places, int count) {
        int16_t top = INT16_MAX, bottom = INT16_MIN;
        for (int x = 0; x < count; ++x) {
            const Place p = places[x];
            const int16_t low = p.x < -1 ? INT16_MAX : p.y, high = p.x < -1 ? INT16_MIN : p.y;
            top = low < top ? low : top;
            bottom = high > bottom ? high : bottom;
        }
        return {top, bottom + 2};
    }

    int width_ = 0;  ///< of the source
    int last_ = 0;   ///< column of the results
    Buf<Place> places_;
    Buf<Range> reached_;  ///< the rows that the blocks of a source row lie in
};

bool isDegree(int degree) { return degree == 0 || degree == 90 || degree == 180 || degree == 270; }

Status findBlocks(QcvParallelPool* pool, const RectifyMaps& stored, int degree, Blocks& blocks) {
    const MatSize size = stored.mainMapSize, from = turned(size, degree);
    Targets targets{stored.mainMapX.plane(size.width, size.height),
                    stored.mainMapY.plane(size.width, size.height),
                    stored.resultScale,
                    stored.mainValidMask.plane(size.width, size.height),
                    degree,
                    turned(stored.resultSize, degree)};
    if (degree == 0) return blocks.find(pool, targets);

    const int64_t pixels = int64_t{size.width} * size.height;
    const Buf<float> x = Buf<float>::alloc(pixels), y = Buf<float>::alloc(pixels);
    const Buf<uint8_t> valid = Buf<uint8_t>::alloc(targets.valid ? pixels : 0);
    if (!x || !y || !valid) return Status::noMemory;
    const auto turnedX = x.plane(from.width, from.height), turnedY = y.plane(from.width, from.height);
    TOV_TRY(transposeMapPair(pool, degree, targets.x, targets.y, turnedX, turnedY));
    targets.x = turnedX;
    targets.y = turnedY;
    if (targets.valid) {
        const auto mask = valid.plane(from.width, from.height);
        TOV_TRY(rotatePlane8(pool, degree, targets.valid, mask));
        targets.valid = mask;
    }
    return blocks.find(pool, targets);
}

/// A map for what `from` becomes. Invalid when that isn't as the maps expect it.
Status makeResult(const RectifyMaps& stored, int degree, const ImageMat& from, int elementSize,
                  ImageMat& to) {
    const MatSize size = turned(stored.mainMapSize, degree), result = turned(stored.resultSize, degree);
    if (from.rows != size.height || from.cols != size.width || matElementSize(from.type) != elementSize ||
        !stored.mainMapX || !stored.mainMapY)
        return Status::invalid;
    return matTryCreate(to, result.height, result.width, from.type) ? Status::ok : Status::noMemory;
}

}  // namespace

Status transposeMapPair(QcvParallelPool* pool, int degree, Plane<const float> x, Plane<const float> y,
                        Plane<float> turnedX, Plane<float> turnedY) {
    TOV_TRY(rotatePlane32(pool, degree, x.as<const uint32_t>(), turnedX.as<uint32_t>()));
    return rotatePlane32(pool, degree, y.as<const uint32_t>(), turnedY.as<uint32_t>());
}

Status derectifyResult(QcvParallelPool* pool, const RectifyMaps& stored, ImageMat& disparity,
                       ImageMat& confidence, ImageMat& second, ImageMat& texture, int degree) {
    if (!isDegree(degree)) return Status::ok;
    ImageMat* const maps[] = {&disparity, &second, &texture, &confidence};
    ImageMat results[4];
    for (int i = 0; i < 4; ++i) TOV_TRY(makeResult(stored, degree, *maps[i], i < 3 ? 1 : 4, results[i]));
    Blocks blocks;
    TOV_TRY(findBlocks(pool, stored, degree, blocks));
    const auto bytes = [&](int i) { return Carried<uint8_t>(*maps[i], results[i]); };
    const Carried<uint32_t> words(*maps[3], results[3]);
    forBands(pool, results[0].rows, bands(8), [&](int first, int end, int) {
        blocks.scatter(first, end, bytes(0), bytes(1), bytes(2), words);
    });
    for (int i = 0; i < 4; ++i) *maps[i] = std::move(results[i]);
    return Status::ok;
}

Status derectifyPlaneU8(QcvParallelPool* pool, const RectifyMaps& stored, ImageMat& map, int degree) {
    if (!isDegree(degree)) return Status::ok;
    ImageMat result;
    TOV_TRY(makeResult(stored, degree, map, 1, result));
    Blocks blocks;
    TOV_TRY(findBlocks(pool, stored, degree, blocks));
    const Carried<uint8_t> bytes(map, result);
    forBands(pool, result.rows, bands(8),
             [&](int first, int end, int) { blocks.scatter(first, end, bytes); });
    map = std::move(result);
    return Status::ok;
}

}  // namespace tov
