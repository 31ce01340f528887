/*
 * Finds the row spans of a mask after cutting a strip off both ends of each column, and counts the
 * pixels in the row spans of the image. The same span buffer serves both scans, so the count must
 * be taken before the second scan overwrites it. The caller's mask is only read; the cutting
 * happens in a copy.
 */
#include "engine/variants/view_spans.h"

#include <algorithm>

namespace tov {
namespace {

constexpr int kUnsafeRows = 30;

int64_t totalLength(const Buf<RowSpan>& spans) {
    int64_t sum = 0;
    for (const RowSpan& span : spans) sum += span.length();
    return sum;
}

/// Clears the rows next to the mask's ends in every column.
void shrinkColumns(const Buf<ColumnSpan>& columns, Plane<uint8_t> mask) {
    for (int x = 0; x < mask.width; ++x) {
        const ColumnSpan span = columns[x];
        if (span.empty()) continue;
        // Both loops stay inside the span, so a short column is cleared entirely: rows 100 to 149
        // lose 100 to 129 here and 120 to 149 below.
        for (int y = span.y_begin; y < std::min(span.y_begin + kUnsafeRows, int{span.y_end}); ++y)
            mask.at(x, y) = 0;
        for (int y = std::max(span.y_end - kUnsafeRows, int{span.y_begin}); y < span.y_end; ++y)
            mask.at(x, y) = 0;
    }
}

}  // namespace

Status maskRowSpans(QcvParallelPool* pool, Plane<const uint8_t> image, Plane<const uint8_t> mask,
                    ViewSpans& result) {
    result = {};
    if (!mask) return Status::ok;
    const Buf<uint8_t> copy = Buf<uint8_t>::alloc(int64_t{mask.width} * mask.height);
    const Buf<ColumnSpan> columns = Buf<ColumnSpan>::alloc(mask.width);
    result.spans = Buf<RowSpan>::alloc(mask.height);
    if (!copy || !columns || !result.spans) return Status::noMemory;
    maskRowSpans(pool, image, result.spans.data());
    result.validCount = totalLength(result.spans);
    const Plane<uint8_t> shrunk = copy.plane(mask.width, mask.height);
    copyPlane(mask, shrunk);
    columnSpanScan(pool, mask, columns.data());
    shrinkColumns(columns, shrunk);
    maskRowSpans(pool, shrunk, result.spans.data());
    return Status::ok;
}

}  // namespace tov
