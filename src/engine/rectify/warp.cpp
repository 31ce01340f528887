/*
 * Fills each output plane by looking up, through a homography, where every output pixel lies in
 * the source. All warps first ask wholeShift whether a plain shift will do, and then only copy
 * rows. Otherwise the nearest-pixel path walks bands of rows in chunks, finding the source pixels
 * once per chunk and reading every plane with them. Bilinear disparity goes to drawBilinear
 * instead.
 */
#include "engine/rectify/warp.h"

#include <algorithm>
#include <cstring>

#include "engine/rectify/warp_walk.h"

namespace tov {
namespace {

template <class T>
void clear(Plane<T> plane) {
    for (int y = 0; y < plane.height; ++y) std::fill_n(plane.row(y), plane.width, T{});
}

/// dst(x, y) = src(x + by.x, y + by.y) where there is one, else 0.
template <class T>
void copyShifted(Plane<const T> src, Plane<T> dst, __tag_point by) {
    // A shift leaves a strip without source pixels, which has to be 0. Without one, planes of
    // equal size are overwritten completely.
    if (by.x != 0 || by.y != 0) clear(dst);
    // At width 100, by.x = 30 fills columns 0 to 69 from 30 to 99, and by.x = -30 fills 30 to 99
    // from 0 to 69.
    const int64_t first = std::max(0, -by.x), end = std::min<int64_t>(dst.width, int64_t{src.width} - by.x);
    if (first >= end) return;
    for (int y = 0; y < dst.height; ++y) {
        const int64_t from = int64_t{y} + by.y;
        if (from < 0 || from >= src.height) continue;
        std::memcpy(dst.row(y) + first, src.row(static_cast<int>(from)) + first + by.x,
                    sizeof(T) * static_cast<size_t>(end - first));
    }
}

constexpr int kChunk = 256;

/// Which source pixels some pixels of a row show. Finding them first leaves the divisions to a loop without
/// scattered reads, which runs in vectors.
struct SourcePixels {
    int32_t column[kChunk], row[kChunk];  ///< outside, -1 or the last one

    void find(const Mat3& m, const Vec3& start, int first, int count, int lastColumn, int lastRow) {
        const double x0 = start[0], y0 = start[1], z0 = start[2], dx = m(0, 0), dy = m(1, 0), dz = m(2, 0);
        const auto pixelAt = [](double at, double last) {
            // Anything negative becomes -1 before the cast, which would otherwise cut -0.5 to
            // column 0. What isn't a number fails the comparison and ends here too.
            at = at >= 0 ? at : -1;
            return static_cast<int32_t>(at < last ? at : last);
        };
        for (int i = 0; i < count; ++i) {
            const double x = first + i, depth = z0 + dz * x;
            // Dividing by 0 gives an infinity or no number, which pixelAt turns into the last
            // index or -1, both outside.
            const double z = depth > 0 ? depth : 0;  // what lies behind the camera isn't shown
            column[i] = pixelAt((x0 + dx * x) / z, lastColumn);
            row[i] = pixelAt((y0 + dy * x) / z, lastRow);
        }
    }

    template <class T>
    void show(Plane<const T> src, int count, T* out) const {
        const auto lastColumn = static_cast<uint32_t>(src.width - 1),
                   lastRow = static_cast<uint32_t>(src.height - 1);
        for (int i = 0; i < count; ++i) {
            // As unsigned, -1 is larger than any index, so one comparison checks both ends. At
            // width 100, columns 0 to 98 are shown.
            const bool inside =
                static_cast<uint32_t>(column[i]) < lastColumn && static_cast<uint32_t>(row[i]) < lastRow;
            out[i] = inside ? src.at(column[i], row[i]) : T{};
        }
    }
};

/// Planes of one size.
template <class... T>
void warpNearest(QcvParallelPool* pool, const Mat3& m, int width, int height, const Warped<T>&... planes) {
    // This path copies the last row and column as well, which the one below leaves 0.
    if (const auto shift = wholeShift(m, width, height))
        return (copyShifted(planes.src, planes.dst, *shift), ...);
    forBands(pool, height, fineBands(height), [&](int first, int end, int) {
        SourcePixels source;
        for (int y = first; y < end; ++y) {
            // Positions are computed from the row's start and x, not summed up, so they don't
            // depend on how rows are split into bands.
            const Vec3 start = m * Vec3{0, static_cast<double>(y), 1};
            for (int x = 0; x < width; x += kChunk) {
                const int count = std::min(width - x, kChunk);
                source.find(m, start, x, count, width - 1, height - 1);
                (source.show(planes.src, count, planes.dst.row(y) + x), ...);
            }
        }
    });
}

}  // namespace

void warpDisparityToView(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, const Mat3& m,
                         Filter filter) {
    if (filter == Filter::nearest)
        return warpNearest(pool, m, dst.width, dst.height, Warped<uint8_t>{src, dst});
    if (const auto shift = wholeShift(m, src.width, src.height)) return copyShifted(src, dst, *shift);
    clear(dst);
    drawBilinear(pool, {src}, dst, m, {0, 0, 16 * (src.width - 1) - 1, 16 * (src.height - 1) - 1});
}

void warpConfidenceToView(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst,
                          const Mat3& m) {
    warpNearest(pool, m, dst.width, dst.height, Warped<uint32_t>{src, dst});
}

void warpResultsToView(QcvParallelPool* pool, const Mat3& m, const Warped<uint8_t> (&bytes)[3],
                       const Warped<uint32_t>& words) {
    // The size comes from this plane alone, so the byte planes have to match it. One call for all
    // four keeps the results aligned pixel by pixel.
    const Plane<uint32_t>& all = words.dst;
    warpNearest(pool, m, all.width, all.height, bytes[0], bytes[1], bytes[2], words);
}

// Goes to the old size, through h, and back: at scale 2, a shift by 5 pixels becomes one by 10.
// Neither scale may be 0.
Mat3 scaleHomographyPair(const Mat3& h, double scaleX, double scaleY) {
    return Mat3::scale(scaleX, scaleY) * h * Mat3::scale(1 / scaleX, 1 / scaleY);
}

}  // namespace tov
