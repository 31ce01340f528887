/*
 * Resizes in two steps with positions worked out beforehand. resizeBilinearTables stores an index
 * and a weight for each destination column, then for each row, and resizeBilinearC uses them for
 * any number of images of those sizes. It stretches source rows to the new width in 16 bits, then
 * blends two of them into each output row. Each band keeps its last two stretched rows, as
 * neighbouring output rows often need the same ones.
 */
#include "mat/variants/resize_table.h"

#include <algorithm>

#include "imgproc/parallel/bands.h"
#include "mat/resize_position.h"

namespace tov {
namespace {

int indexOf(int32_t entry) { return entry & 0xFFFF; }
int weightOf(int32_t entry) { return entry >> 16; }

void fillEntries(int from, int to, int32_t* entries) {
    const float scale = resizeScale(from, to);
    for (int i = 0; i < to; ++i) {
        const ResizePosition p(i, scale, from);
        // The index takes the low 16 bits and the weight those above: index 5 with weight 32 is 32
        // * 65536 + 5. Hence the limit of 65536 on source sides.
        entries[i] = p.weight << 16 | p.index;
    }
}

/// A source row at the width of the destination, in 1/128.
void stretchRow(const uint8_t* src, const int32_t* columns, int width, int channels, int16_t* out) {
    for (int x = 0; x < width; ++x, out += channels) {
        const int weight = weightOf(columns[x]);
        const uint8_t* const here = src + int64_t{channels} * indexOf(columns[x]);
        // With weight 0 the next pixel isn't touched, as it may lie beyond the row's end.
        const uint8_t* const next = weight > 0 ? here + channels : here;
        for (int c = 0; c < channels; ++c) {
            // Pixels 10 and 20 with weight 32 give 1280 + 320 = 1600, which is 12.5 in 1/128. The
            // largest value, 255 * 128 = 32640, still fits 16 bits.
            out[c] = static_cast<int16_t>(here[c] * 128 + (next[c] - here[c]) * weight);
        }
    }
}

}  // namespace

Status resizeBilinearTables(MatSize from, MatSize to, ResizeTable& table) {
    if (std::min({from.width, from.height, to.width, to.height}) < 1) return Status::invalid;
    if (std::max(from.width, from.height) > 65536) return Status::invalid;
    table.entries = Buf<int32_t>::alloc(int64_t{to.width} + to.height);
    // After this failure the table has no entries, and resizeBilinearC turns it down as invalid.
    if (!table.entries) return Status::noMemory;
    fillEntries(from.width, to.width, table.entries.data());
    fillEntries(from.height, to.height, table.entries.data() + to.width);
    table.from = from;
    table.to = to;
    return Status::ok;
}

Status resizeBilinearC(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int channels,
                       const ResizeTable& table) {
    const MatSize from = table.from, to = table.to;
    if (!table.entries || channels < 1 || src.height != from.height || dst.height != to.height ||
        src.width != int64_t{from.width} * channels || dst.width != int64_t{to.width} * channels) {
        return Status::invalid;
    }
    if (from == to) {
        copyPlane(src, dst);
        return Status::ok;
    }
    const BandRule rule = bands(8);
    const Buf<int16_t> buffers = Buf<int16_t>::alloc(int64_t{rule.count} * 2 * dst.width);
    if (!buffers) return Status::noMemory;
    const int32_t* const columns = table.entries.data();
    forBands(pool, dst.height, rule, [&](int first, int end, int band) {
        // Source rows 2 n and 2 n + 1 have a buffer each, so neighbours are never in each other's way.
        int16_t* const buffer = buffers.data() + int64_t{band} * 2 * dst.width;
        // No row is held at first, so each band stretches its own first rows and depends on no
        // other band.
        int held[2] = {-1, -1};
        const auto stretched = [&](int row) {
            int16_t* const out = buffer + int64_t{row % 2} * dst.width;
            if (held[row % 2] != row) stretchRow(src.row(row), columns, to.width, channels, out);
            held[row % 2] = row;
            return out;
        };
        for (int y = first; y < end; ++y) {
            const int32_t entry = columns[to.width + y];
            const int weight = weightOf(entry);
            const int16_t* const upper = stretched(indexOf(entry));
            const int16_t* const lower = weight > 0 ? stretched(indexOf(entry) + 1) : upper;
            uint8_t* __restrict const out = dst.row(y);
            for (int x = 0; x < dst.width; ++x) {
                // Both weights are in 1/128, so the sum is in 1/16384 and 8192 rounds it: rows at
                // 1600 and 3200 with weight 64 give 315392 >> 14 = 19, for 18.75.
                out[x] = static_cast<uint8_t>(((lower[x] - upper[x]) * weight + upper[x] * 128 + 8192) >> 14);
            }
        }
    });
    return Status::ok;
}

}  // namespace tov
