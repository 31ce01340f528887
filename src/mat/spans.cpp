/*
 * Finds where the non-zero pixels of each row or column of a mask begin and end; gaps inside a
 * span leave no trace. Rows are searched from both ends, while columns are gathered on a walk down
 * the rows, split into bands of columns. Each task writes only the entries of its own rows or
 * columns, so none needs a lock.
 */
#include "mat/spans.h"

#include <algorithm>
#include <cstring>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

// The backward search needs no bound, as it stops at `first` at the latest: 0 0 7 0 5 0 gives (2,
// 5).
RowSpan spanOf(const uint8_t* row, int width) {
    const auto set = [](uint8_t p) { return p != 0; };
    const uint8_t* const first = std::find_if(row, row + width, set);
    if (first == row + width) return {};
    const uint8_t* last = row + width;
    while (last[-1] == 0) --last;
    return {static_cast<int16_t>(first - row), static_cast<int16_t>(last - row)};
}

}  // namespace

void maskRowSpans(QcvParallelPool* pool, Plane<const uint8_t> mask, RowSpan* spans) {
    forEachRow(pool, mask.height, [&](int y) { spans[y] = spanOf(mask.row(y), mask.width); });
}

void fillRegionRows(QcvParallelPool* pool, Plane<const uint8_t> mask, RowSpan* spans, Plane<uint8_t> filled) {
    forEachRow(pool, mask.height, [&](int y) {
        // The span is taken before the row is written, which is what lets `filled` be `mask`.
        const RowSpan s = spans[y] = spanOf(mask.row(y), mask.width);
        if (!s.empty()) std::memset(filled.row(y) + s.x_begin, 255, static_cast<size_t>(s.length()));
    });
}

void columnSpanScan(QcvParallelPool* pool, Plane<const uint8_t> mask, ColumnSpan* spans) {
    // Bands of columns; each goes down the rows with all its columns at once.
    forBands(pool, mask.width, bands(8), [&](int first, int end, int) {
        std::fill(spans + first, spans + end, ColumnSpan{});
        for (int y = 0; y < mask.height; ++y) {
            const uint8_t* const row = mask.row(y);
            const auto here = static_cast<int16_t>(y), next = static_cast<int16_t>(y + 1);
            for (int x = first; x < end; ++x) {
                ColumnSpan& s = spans[x];
                const bool set = row[x] != 0;
                // Only the first set row finds y_begin negative, while y_end follows every set
                // row: rows 3 and 6 give (3, 7).
                s.y_begin = set && s.y_begin < 0 ? here : s.y_begin;
                s.y_end = set ? next : s.y_end;
            }
        }
    });
}

}  // namespace tov
