/*
 * Computes each target pixel by looking up its source position in a pair of maps, and offers the
 * opposite direction, which spreads source pixels over a target. For the lookup, Cell turns a
 * position into a pixel index with fractions and decides whether its neighbours exist; only then
 * may `sample` read them. NV21 runs twice, first for luma and then for chroma at half the size,
 * with the same test for both. Work is split into bands of target rows that write separate rows
 * but read the source freely, so source and target must not share pixels. The spreading direction
 * runs on the calling thread and averages sums and counts.
 */
#include "calib/warp.h"

#include <algorithm>

#include "base/buf.h"
#include "base/numeric.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// The upper left of the four pixels around a position.
struct Cell {
    int x, y;
    float fx, fy;  ///< from there, 0..1
    bool inside;

    /// Inside are the cells before column `right` and row `bottom`. A position less than a pixel outside the
    /// first column or row counts as on it.
    Cell(float u, float v, int right, int bottom) {
        // A NaN fails these comparisons and so counts as outside. Positions such as -0.4 pass and
        // are then moved to 0.
        inside = u > -1 && v > -1;
        u = inside ? std::max(u, 0.0f) : 0;
        v = inside ? std::max(v, 0.0f) : 0;
        // The limits are exclusive: with 640 columns and a margin of 1, `right` is 639, so x is at
        // most 638 and column x + 1 exists.
        inside = inside && u < static_cast<float>(right) && v < static_cast<float>(bottom);
        // Converting a NaN or a huge float to int is undefined, so positions outside are replaced
        // before the casts below.
        if (!inside) u = v = 0;
        x = static_cast<int>(u);
        y = static_cast<int>(v);
        fx = u - static_cast<float>(x);
        fy = v - static_cast<float>(y);
    }
};

template <int channels>
struct Pixel {
    // Holds nothing but its bytes, so an array of these matches interleaved image data and planeOf
    // can cast to it.
    uint8_t c[channels];
};

// Needs a cell that is inside, since it reads the column to the right and the row below without a
// check.
template <int channels>
Pixel<channels> sample(Plane<const Pixel<channels>> src, const Cell& at, Sampling sampling) {
    const Pixel<channels>* const p = src.row(at.y) + at.x;
    const Pixel<channels>* const q = src.row(at.y + 1) + at.x;
    const float w00 = (1 - at.fx) * (1 - at.fy), w01 = at.fx * (1 - at.fy), w10 = (1 - at.fx) * at.fy;
    // Taken as the remainder so that the weights add up to 1; a position halfway in both
    // directions gives four times 0.25.
    const float w11 = 1 - w00 - w01 - w10;
    Pixel<channels> out;
    for (int i = 0; i < channels; ++i) {
        const int a = p[0].c[i], b = p[1].c[i], c = q[0].c[i], d = q[1].c[i];
        // Both ways cut the fraction off: box turns 10, 11, 11 and 11 into 43 >> 2 = 10. Box also
        // ignores fx and fy.
        const int mixed = sampling == Sampling::box ? (a + b + c + d) >> 2
                                                    : static_cast<int>(w00 * a + w01 * b + w10 * c + w11 * d);
        out.c[i] = clampU8(mixed);
    }
    return out;
}

/// `margin` is how many of the last columns and rows no cell may begin in.
template <int channels>
void warpPlane(QcvParallelPool* pool, Plane<const Pixel<channels>> src, const MapPlanes& map,
               Plane<Pixel<channels>> dst, Sampling sampling, int margin, bool clearOutside) {
    // Target pixels beyond the map are left untouched, even with clearOutside.
    const int width = std::min(dst.width, map.x.width);
    forBands(pool, std::min(dst.height, map.x.height), bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < width; ++x) {
                const Cell at(map.x.at(x, y), map.y.at(x, y), src.width - margin, src.height - margin);
                if (at.inside) {
                    dst.at(x, y) = sample(src, at, sampling);
                } else if (clearOutside) {
                    dst.at(x, y) = {};
                }
            }
        }
    });
}

/// Every second pixel of every second row decides for its chroma pair.
void warpChroma(QcvParallelPool* pool, Plane<const Pixel<2>> src, ImageSize luma, const MapPlanes& map,
                Plane<Pixel<2>> dst, Sampling sampling, int margin) {
    const int width = std::min(dst.width, map.x.width / 2);
    forBands(pool, std::min(dst.height, map.x.height / 2), bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < width; ++x) {
                const float u = map.x.at(2 * x, 2 * y), v = map.y.at(2 * x, 2 * y);
                // The full-size position is tested with the same limits as in warpPlane, so luma
                // and chroma agree on what is outside.
                const Cell decides(u, v, luma.width - margin, luma.height - margin);
                const Cell at(u / 2, v / 2, src.width - 1, src.height - 1);
                if (decides.inside) {
                    dst.at(x, y) = sampling == Sampling::box ? sample(src, at, sampling) : src.at(at.x, at.y);
                } else if (sampling == Sampling::box) {
                    // 128 is neutral chroma; together with a luma of 0 it makes black.
                    dst.at(x, y) = {{128, 128}};
                }
            }
        }
    });
}

template <int channels>
Plane<Pixel<channels>> planeOf(const Image& i) {
    return {reinterpret_cast<Pixel<channels>*>(i.planes[0]), i.width, i.height, i.pitches[0]};
}

/// An NV21 image without a second plane has its chroma right behind its luma.
void findChroma(Image& i) {
    // Needs the luma pitch filled in already, so withPitches has to run first.
    if (i.planes[1]) return;
    i.planes[1] = i.planes[0] + int64_t{i.pitches[0]} * i.height;
    i.pitches[1] = i.pitches[0];
}
Plane<Pixel<2>> chromaOf(const Image& i) {
    return {reinterpret_cast<Pixel<2>*>(i.planes[1]), i.width / 2, i.height / 2, i.pitches[1]};
}

}  // namespace

Status findRectifyIMGMultiThread(QcvParallelPool* pool, const Image& source, const MapPlanes& map,
                                 Image& result, Sampling sampling) {
    if (source.format != result.format) return Status::invalid;
    const Layout* const layout = layoutOf(source.format);
    if (!layout) return Status::unsupported;
    Image src = withPitches(source, *layout), dst = withPitches(result, *layout);
    switch (src.format) {
        case TOV_BGR888:
        case TOV_RGB888:
            warpPlane<3>(pool, planeOf<3>(src), map, planeOf<3>(dst), sampling, 1, true);
            return Status::ok;
        case TOV_GRAY8:
            warpPlane<1>(pool, planeOf<1>(src), map, planeOf<1>(dst), sampling, 1, true);
            return Status::ok;
        case TOV_NV21: {
            findChroma(src);
            findChroma(dst);
            // Hands the completed pitches and the chroma plane back to the caller.
            result = dst;
            // For a width of 641, luma positions stay below 638 and halved ones below 319, so the
            // chroma pair at 319, the last of 320, is still there as a right neighbour.
            constexpr int margin = 3;  // a chroma pair's right and lower neighbours are in the image as well
            warpPlane<1>(pool, planeOf<1>(src), map, planeOf<1>(dst), sampling, margin,
                         sampling == Sampling::box);
            warpChroma(pool, chromaOf(src), {src.width, src.height}, map, chromaOf(dst), sampling, margin);
            return Status::ok;
        }
        default:
            return Status::unsupported;
    }
}

Status scatterPlane(Plane<const uint8_t> src, Plane<const float> columns, Plane<const float> rows,
                    Plane<uint8_t> dst) {
    struct Sum {
        uint32_t sum, count;
    };
    const Buf<Sum> sums = Buf<Sum>::zeroed(int64_t{dst.width} * dst.height);
    if (!sums) return Status::noMemory;
    const Plane<Sum> got = sums.plane(dst.width, dst.height);
    // Stops two short of the side so that the 2 x 2 pixels fit: for 640, a position of 700 becomes
    // 638. A side of 1 gives 0, and the loops below cut the missing neighbour off.
    const auto place = [](float at, int side) {
        return std::clamp(truncSat<int>(at), 0, std::max(side - 2, 0));
    };
    for (int y = 0; y < src.height; ++y) {
        for (int x = 0; x < src.width; ++x) {
            const int left = place(columns.at(x, y), dst.width), top = place(rows.at(x, y), dst.height);
            for (int j = top; j < std::min(top + 2, dst.height); ++j) {
                for (int i = left; i < std::min(left + 2, dst.width); ++i) {
                    got.at(i, j).sum += src.at(x, y);
                    ++got.at(i, j).count;
                }
            }
        }
    }
    for (int y = 0; y < dst.height; ++y) {
        for (int x = 0; x < dst.width; ++x)
            dst.at(x, y) = static_cast<uint8_t>(div0(got.at(x, y).sum, got.at(x, y).count));
    }
    return Status::ok;
}

}  // namespace tov
