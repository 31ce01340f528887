/*
 * Changes the size of planes by interpolation, by nearest pixel or by covered area, and splits the
 * destination rows into bands that run on the pool. The functions at the end pick a pixel type;
 * bilinear, nearest and area do the work. In bilinear and area the tables are filled before the
 * bands start and then only read, and each band writes to its own part of one scratch buffer, so
 * bands need no locks. Pixels are handled as sizeof(T) separate bytes there, while nearest moves
 * whole pixels and needs no memory from the heap.
 */
#include "mat/resize.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/buf.h"
#include "imgproc/parallel/bands.h"
#include "mat/area_tables.h"
#include "mat/resize_position.h"

namespace tov {
namespace {

/// The columns of a stretched row: the byte at which the left one of two samples begins, and the weight of
/// the right one. Both samples lie in the row; at its end the right one has all the weight.
struct Columns {
    Buf<int32_t> offset;
    Buf<int16_t> weight;

    // If an allocation fails the tables stay unfilled, so the object has to be tested before use.
    // At the last sample the pair moves back by one, which keeps both reads inside the row: 2
    // samples stretched to 4 pixels stand at -0.25, 0.25, 0.75 and 1.25 and get the weights 0, 32,
    // 96 and 128, all with offset 0. A source of one sample would give negative offsets, so
    // stretch handles it without the table.
    Columns(int source, int destination, int channels)
        : offset(Buf<int32_t>::alloc(destination)), weight(Buf<int16_t>::alloc(destination)) {
        if (!*this) return;
        const float scale = resizeScale(source, destination);
        for (int x = 0; x < destination; ++x) {
            const ResizePosition p(x, scale, source);
            const bool last = p.index == source - 1;
            offset[x] = channels * (last ? source - 2 : p.index);
            weight[x] = static_cast<int16_t>(last ? 128 : p.weight);
        }
    }
    explicit operator bool() const { return offset && weight; }
};

/// out = blend(left sample, right sample, weight) for every column and channel. Fetching the samples of many
/// pixels first leaves a loop without scattered reads, which runs in vectors.
template <int Channels, class Sample, class Out, class Blend>
void blendColumns(const Sample* src, const Columns& columns, int width, Out* __restrict out, Blend blend) {
    // Bounds the pairs on the stack whatever the width; the last chunk may be shorter, and count
    // keeps it inside the row.
    constexpr int chunk = 256;
    for (int x0 = 0; x0 < width; x0 += chunk, out += Channels * chunk) {
        const int count = std::min(chunk, width - x0);
        const int32_t* const offset = columns.offset.data() + x0;
        const int16_t* const weight = columns.weight.data() + x0;
        Sample pairs[chunk][2][Channels];
        for (int x = 0; x < count; ++x) std::memcpy(pairs[x], src + offset[x], sizeof pairs[x]);
        for (int x = 0; x < count; ++x) {
            for (int c = 0; c < Channels; ++c) {
                const int total = blend(pairs[x][0][c], pairs[x][1][c], weight[x]);
                out[Channels * x + c] = static_cast<Out>(total);
            }
        }
    }
}

/// left (128 - weight) + right weight
constexpr auto mix = [](int left, int right, int weight) { return left * 128 + (right - left) * weight; };

/// out = (near (128 - weight) + far weight + 2^13) >> 14 for weights up to 64. Dividing in two steps gives
/// the same and keeps every number in 16 bits; so does the negative factor, as -2^15 fits and 2^15 doesn't.
void blendRows(const int16_t* __restrict near, const int16_t* __restrict far, int weight, int count,
               uint8_t* __restrict out) {
    // With near 12800, far 25600 and weight 32 the factor is -16384. The difference of -12800
    // times that, shifted by 16, is 3200, and (12800 + 3200 + 64) >> 7 gives 125, which is a
    // quarter of the way from 100 to 200. A weight above 64 would overflow the factor, so callers
    // exchange the rows instead.
    const auto factor = static_cast<int16_t>(-512 * weight);
    for (int x = 0; x < count; ++x) {
        const auto part = static_cast<int16_t>((static_cast<int16_t>(near[x] - far[x]) * factor) >> 16);
        out[x] = static_cast<uint8_t>(static_cast<int16_t>(near[x] + part + 64) >> 7);
    }
}

/// Two source rows made one, in 1/128.
void mixRows(const uint8_t* upper, const uint8_t* lower, int weight, int count, int16_t* __restrict out) {
    // The largest result is 255 * 128 = 32640, which a signed 16-bit number still holds.
    for (int x = 0; x < count; ++x) out[x] = static_cast<int16_t>(mix(upper[x], lower[x], weight));
}

/// The two stretched rows that a band is between; each source row is stretched once.
template <int Channels>
class StretchedRows {
  public:
    // `buffers` belongs to the caller and needs room for 2 * Channels * width numbers. `columns`
    // is kept by reference and has to outlive this object.
    StretchedRows(Plane<const uint8_t> src, const Columns& columns, int width, int16_t* buffers)
        : src_(src), columns_(columns), width_(width), rows_{buffers, buffers + Channels * width} {}

    // Returns source row `y` stretched, from its slot if it is still there. Otherwise it
    // overwrites the slot that doesn't hold `keep`, the other row the caller needs now. A returned
    // pointer is therefore good until a later call reuses its slot: after rows 0 and 1, asking for
    // 1 and 2 finds 1 and replaces 0.
    const int16_t* get(int y, int keep) {
        for (int i = 0; i < 2; ++i) {
            if (held_[i] == y) return rows_[i];
        }
        const int i = held_[0] == keep ? 1 : 0;
        stretch(src_.row(y), rows_[i]);
        held_[i] = y;
        return rows_[i];
    }

  private:
    void stretch(const uint8_t* src, int16_t* out) const {
        // The width is in bytes here, so this asks for at least two pixels. A single pixel has no
        // neighbour to blend with and is repeated, in the same 1/128 units that mix gives.
        if (src_.width > Channels) return blendColumns<Channels>(src, columns_, width_, out, mix);
        for (int x = 0; x < Channels * width_; ++x) out[x] = static_cast<int16_t>(src[x % Channels] * 128);
    }

    Plane<const uint8_t> src_;
    const Columns& columns_;
    int width_;
    int16_t* rows_[2];
    // No source row has the number -1, so both slots begin empty.
    int held_[2] = {-1, -1};
};

/// Rows of a band that grows: source rows are stretched, then blended.
template <int Channels>
void growRows(Plane<const uint8_t> src, Plane<uint8_t> dst, const Columns& columns, int first, int end,
              int16_t* buffers) {
    const float scale = resizeScale(src.height, dst.height);
    StretchedRows<Channels> rows(src, columns, dst.width / Channels, buffers);
    for (int y = first; y < end; ++y) {
        const ResizePosition at(y, scale, src.height);
        // At the last source row the weight is 0 and row index + 1 doesn't exist. Asking for the
        // same row twice avoids that read and costs no second stretch.
        const int next = at.weight > 0 ? at.index + 1 : at.index;
        const int16_t* const upper = rows.get(at.index, next);
        const int16_t* const lower = rows.get(next, at.index);
        // Keeps the weight that blendRows gets within 64: for 96 the rows change places and 32 is
        // passed, which means the same mix.
        if (at.weight <= 64) {
            blendRows(upper, lower, at.weight, dst.width, dst.row(y));
        } else {
            blendRows(lower, upper, 128 - at.weight, dst.width, dst.row(y));
        }
    }
}

/// Rows of a band that shrinks: the other way round, columns are picked from one row instead of two. The sums
/// are exact, so the result is the same.
template <int Channels>
void shrinkRows(Plane<const uint8_t> src, Plane<uint8_t> dst, const Columns& columns, int first, int end,
                int16_t* buffer) {
    const float scale = resizeScale(src.height, dst.height);
    for (int y = first; y < end; ++y) {
        const ResizePosition at(y, scale, src.height);
        // Only the mixed row is kept, at full source width, so the buffer needs src.width numbers
        // instead of two destination rows.
        mixRows(src.row(at.index), src.row(at.weight > 0 ? at.index + 1 : at.index), at.weight, src.width,
                buffer);
        // Both steps scale by 128, so the sum is in 1/16384; 8192 is half of that and rounds.
        blendColumns<Channels>(
            buffer, columns, dst.width / Channels, dst.row(y),
            [](int left, int right, int weight) { return (mix(left, right, weight) + 8192) >> 14; });
    }
}

// Blends between the two nearest columns and rows. The width alone chooses the order: a row that
// gets narrower is mixed with its neighbour first and then sampled, otherwise rows are stretched
// first and reused. The height may shrink or grow in both cases.
template <class T>
Status bilinear(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst) {
    constexpr int channels = sizeof(T);
    if (src.width < 1 || src.height < 1) return Status::invalid;
    // Copying is more than a short cut for speed: it also spares the tables and buffers, so equal
    // sizes can't fail for lack of memory.
    if (src.width == dst.width && src.height == dst.height) {
        copyPlane(src, dst);
        return Status::ok;
    }
    const BandRule rule = bands(8);
    const bool shrinks = dst.width < src.width;
    // What one band needs: one mixed source row, or two stretched destination rows. The 64-bit
    // product can't overflow for wide planes.
    const int64_t perBand = int64_t{channels} * (shrinks ? src.width : 2 * int64_t{dst.width});
    const Columns columns(src.width, dst.width, channels);
    const Buf<int16_t> buffers = Buf<int16_t>::alloc(rule.count * perBand);
    if (!columns || !buffers) return Status::noMemory;

    // The lambda refers to the tables and buffers of this call, so they have to live until the
    // last band is done. The number of the band selects its part of the buffers.
    forBands(pool, dst.height, rule, [&](int first, int end, int band) {
        (shrinks ? shrinkRows<channels> : growRows<channels>)(src.template as<const uint8_t>(),
                                                              dst.template as<uint8_t>(), columns, first, end,
                                                              buffers.data() + band * perBand);
    });
    return Status::ok;
}

// Works through a band in strips of 512 columns, so that the table of source columns fits on the
// stack. Each strip goes down all rows of the band before the next one begins.
template <class T>
void nearest(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst) {
    if (src.width == dst.width && src.height == dst.height) return copyPlane(src, dst);
    const float scaleX = resizeScale(src.width, dst.width), scaleY = resizeScale(src.height, dst.height);
    forBands(pool, dst.height, bands(8), [=](int first, int end, int) {
        constexpr int chunk = 512;
        int32_t from[chunk];
        for (int x0 = 0; x0 < dst.width; x0 += chunk) {
            const int count = std::min(chunk, dst.width - x0);
            for (int x = 0; x < count; ++x) from[x] = ResizePosition(x0 + x, scaleX, src.width).nearest();
            int shown = -1;  // the source row that the last destination row shows
            for (int y = first; y < end; ++y) {
                const int row = ResizePosition(y, scaleY, src.height).nearest();
                T* const out = dst.row(y) + x0;
                // When the image grows in height, neighbouring rows often show the same source
                // row, and copying the finished one saves the lookups. `shown` starts at -1 for
                // each strip, so row y - 1 is always in this band and already written in these
                // columns.
                if (row == shown) {
                    std::memcpy(out, dst.row(y - 1) + x0, sizeof(T) * static_cast<size_t>(count));
                } else {
                    const T* const in = src.row(row);
                    for (int x = 0; x < count; ++x) out[x] = in[from[x]];
                }
                shown = row;
            }
        }
    });
}

// Averages with weights from two tables, one for columns and one for rows. Each destination row
// first adds up its source rows into `sum`, then adds up ranges of that along the row. Equal sizes
// also go this way; a side that grows is left to bilinear, with its own checks and results.
template <class T>
Status area(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst) {
    if (src.width < dst.width || src.height < dst.height) return bilinear(pool, src, dst);
    constexpr int channels = sizeof(T);
    const BandRule rule = bands(8);
    const int64_t samples = int64_t{channels} * src.width;
    const Buf<AreaCover> covers = Buf<AreaCover>::alloc(int64_t{dst.width} + dst.height);
    const Buf<uint32_t> sums = Buf<uint32_t>::alloc(rule.count * samples);
    if (!covers || !sums) return Status::noMemory;
    AreaCover* const columns = covers.data();
    // One block holds both tables: dst.width entries for columns, then dst.height for rows.
    AreaCover* const rows = columns + dst.width;
    areaColumnTable(src.width, dst.width, columns);
    areaRowTable(src.height, dst.height, rows);

    // Rows are summed first: that runs over whole source rows, and 19 + 12 bits still fit the second sum.
    forBands(pool, dst.height, rule, [&](int first, int end, int band) {
        uint32_t* const sum = sums.data() + band * samples;
        for (int y = first; y < end; ++y) {
            // The sums of the row before are still in the buffer and would be added to this one.
            std::fill_n(sum, samples, 0u);
            for (int r = rows[y].first; r <= rows[y].last; ++r) {
                const uint32_t weight = rows[y].weightOf(r);
                const uint8_t* const s = reinterpret_cast<const uint8_t*>(src.row(r));
                for (int64_t x = 0; x < samples; ++x) sum[x] += s[x] * weight;
            }
            uint8_t* const out = reinterpret_cast<uint8_t*>(dst.row(y));
            for (int x = 0; x < dst.width; ++x) {
                const AreaCover& c = columns[x];
                for (int k = 0; k < channels; ++k) {
                    // The first and last columns have weights of their own, and those between
                    // share one, so they are added up before a single multiplication. If first
                    // equals last, that column counts with both weights.
                    uint32_t total = sum[channels * c.first + k] * c.firstWeight;
                    uint32_t middle = 0;
                    for (int i = c.first + 1; i < c.last; ++i) middle += sum[channels * i + k];
                    total += middle * c.middleWeight + sum[channels * c.last + k] * c.lastWeight;
                    // The shift removes the scale of both tables at once, 2^22 is half a unit for
                    // rounding, and the limit of 255 keeps a total that comes out slightly high
                    // from wrapping to a dark value.
                    out[channels * x + k] = static_cast<uint8_t>(std::min((total + (1u << 22)) >> 23, 255u));
                }
            }
        }
    });
    return Status::ok;
}

}  // namespace

Status resizeBilinear(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return bilinear(pool, src, dst);
}
Status resizeBilinear(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst) {
    return bilinear(pool, src, dst);
}
Status resizeBilinear(QcvParallelPool* pool, Plane<const Bgr> src, Plane<Bgr> dst) {
    return bilinear(pool, src, dst);
}

void resizeNearest8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    nearest(pool, src, dst);
}

void resizeNearest32(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst) {
    nearest(pool, src, dst);
}

Status resizeArea8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return area(pool, src, dst);
}
Status resizeAreaC2(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst) {
    return area(pool, src, dst);
}

}  // namespace tov
