/*
 * Links the frame's size with the working size. buildResampleIndexTables makes tables of nearest
 * positions in both directions, and the functions that resample read them: rescaleRowSpans carries
 * a region over to the working size, and yuvToRgb picks luma and chroma straight from the frame,
 * with no scaled copy in between. The tables must therefore be built first, for the same two
 * sizes.
 */
#include "engine/stereo/index_tables.h"

#include <algorithm>

#include "imgproc/parallel/bands.h"
#include "mat/colour.h"

namespace tov {
namespace {

/// For each of `from` positions the nearest of `to`.
bool fillTable(Buf<int16_t>& table, int from, int to) {
    table = Buf<int16_t>::alloc(from);
    if (!table) return false;
    // From 8 to 4 positions the ratio is 0.5, and position 7 gives 3.5 + 0.5 = 4, one too many,
    // hence the limit. From 4 to 8 the table is 0, 2, 4, 6.
    const float ratio = static_cast<float>(to) / static_cast<float>(from);
    for (int i = 0; i < from; ++i)
        table[i] =
            static_cast<int16_t>(std::min(static_cast<int>(ratio * static_cast<float>(i) + 0.5f), to - 1));
    return true;
}

}  // namespace

Status buildResampleIndexTables(MatSize frame, MatSize work, IndexTables& t) {
    // Stops at the first table that gets no memory, so after a failure `t` may be filled in part.
    const bool all =
        fillTable(t.workRow, frame.height, work.height) && fillTable(t.workColumn, frame.width, work.width) &&
        fillTable(t.frameRow, work.height, frame.height) && fillTable(t.frameColumn, work.width, frame.width);
    return all ? Status::ok : Status::noMemory;
}

Status rescaleRowSpans(QcvParallelPool* pool, const RowSpan* frameSpans, const IndexTables& t, MatSize work,
                       Buf<RowSpan>& rows, Buf<ColumnSpan>& columns) {
    rows = Buf<RowSpan>::alloc(work.height);
    columns = Buf<ColumnSpan>::alloc(work.width);
    ImageMat mask;
    if (!rows || !columns || !matTryCreate(mask, work.height, work.width, kU8)) return Status::noMemory;
    for (int y = 0; y < work.height; ++y) {
        const RowSpan span = frameSpans[t.frameRow[y]];
        for (int x = 0; x < work.width; ++x) {
            const int column = t.frameColumn[x];
            mask.row(y)[x] = span.x_begin <= column && column < span.x_end ? 255 : 0;
        }
    }
    // Columns are filled between their ends, which closes gaps in them. The row spans are taken
    // afterwards so that they include the filled pixels.
    columnSpanScan(pool, mask.plane(), columns.data());
    for (int x = 0; x < work.width; ++x)
        for (int y = columns[x].y_begin; y < columns[x].y_end; ++y)
            if (y >= 0) mask.row(y)[x] = 255;
    maskRowSpans(pool, mask.plane(), rows.data());
    return Status::ok;
}

int64_t spanPixelCount(const Region& region) {
    int64_t count = 0;
    for (int y = 0; y < region.height; ++y) count += region.span(y).length();
    return count;
}

template <int chromaShift>
void yuvToRgb(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
              const IndexTables& tables, Plane<uint8_t> gray, Plane<Bgr> colour) {
    constexpr int kChunk = 256;  // pixels whose chroma is gathered before they are converted together
    forBands(pool, gray.height, bands(8), [&](int first, int end, int) {
        ChromaPair pairs[kChunk];
        for (int y = first; y < end; ++y) {
            const int row = tables.frameRow[y];
            const uint8_t* const from = luma.row(row);
            // The last luma row can lie past halved chroma: with 5 luma rows and 2 of chroma, row
            // 4 gives 4 >> 1 = 2 and is held at 1. Columns are limited likewise below.
            const ChromaPair* const vu = chroma.row(std::min(row >> chromaShift, chroma.height - 1));
            for (int left = 0; left < gray.width; left += kChunk) {
                const int count = std::min(gray.width - left, kChunk);
                const int16_t* const columns = tables.frameColumn.data() + left;
                uint8_t* const levels = gray.row(y) + left;
                // Gathers one chroma pair for each level, whatever the shift, so the conversion
                // sees both at the same width. A row of 600 pixels goes in runs of 256, 256 and
                // 88.
                for (int x = 0; x < count; ++x) {
                    levels[x] = from[columns[x]];
                    pairs[x] = vu[std::min(columns[x] >> chromaShift, chroma.width - 1)];
                }
                // No pool is handed on, as this already runs inside a band.
                convertYuvToBgr(nullptr, {levels, count, 1, count}, {pairs, count, 1, 0},
                                {colour.row(y) + left, count, 1, 0});
            }
        }
    });
}
// The template is defined here and not in a header, so callers elsewhere can link to just these
// two: chroma at full size, and halved both ways.
template void yuvToRgb<0>(QcvParallelPool*, Plane<const uint8_t>, Plane<const ChromaPair>, const IndexTables&,
                          Plane<uint8_t>, Plane<Bgr>);
template void yuvToRgb<1>(QcvParallelPool*, Plane<const uint8_t>, Plane<const ChromaPair>, const IndexTables&,
                          Plane<uint8_t>, Plane<Bgr>);

}  // namespace tov
