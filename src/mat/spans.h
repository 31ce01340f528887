// Which part of each row and column of an image is valid.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// Valid columns x_begin <= x < x_end of a row; (-1, -1) marks a row without any.
struct RowSpan {
    int16_t x_begin = -1;
    int16_t x_end = -1;

    bool empty() const { return x_begin == -1 && x_end == -1; }
    int length() const { return x_end - x_begin; }
};

/// Valid rows y_begin <= y < y_end of a column; (-1, -1) marks a column without any.
struct ColumnSpan {
    int16_t y_begin = -1;
    int16_t y_end = -1;

    bool empty() const { return y_begin == -1 && y_end == -1; }
    int length() const { return y_end - y_begin; }
};
static_assert(sizeof(RowSpan) == 4 && sizeof(ColumnSpan) == 4);

/// From the first to the last non-zero pixel of every row. `spans` has an entry for each row.
void maskRowSpans(QcvParallelPool* pool, Plane<const uint8_t> mask, RowSpan* spans);
/// The same, and sets `filled`, which may be `mask`, to 255 all over each span.
void fillRegionRows(QcvParallelPool* pool, Plane<const uint8_t> mask, RowSpan* spans, Plane<uint8_t> filled);
/// From the first to the last non-zero pixel of every column. `spans` has an entry for each column.
void columnSpanScan(QcvParallelPool* pool, Plane<const uint8_t> mask, ColumnSpan* spans);

}  // namespace tov
