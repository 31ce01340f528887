#include "engine/postproc/region_totals.h"

#include <algorithm>

#include "engine/postproc/spans.h"

namespace tov {

static void addRow(const Total* __restrict from, Total* __restrict to, int width) {
    for (int x = 0; x < width; ++x) {
        to[x].sum += from[x].sum;
        to[x].pixels += from[x].pixels;
    }
}

/// `along` takes the sums of the values left of each column.
void RegionTotals::sumRow(const uint8_t* values, int y, Range span, uint32_t* along) const {
    Total* const out = row(y);
    std::fill(out, out + span.begin, Total{});
    std::fill(out + span.end, out + width_, Total{});
    along[span.begin] = 0;
    for (int x = span.begin; x < span.end; ++x) along[x + 1] = along[x] + values[x];
    for (int x = span.begin; x < span.end; ++x) {
        const int begin = x - arms_.left.at(x, y), end = x + arms_.right.at(x, y) + 1;
        out[x] = {along[end] - along[begin], static_cast<uint32_t>(end - begin)};
    }
}

Status RegionTotals::prepare(QcvParallelPool* pool, Plane<const uint8_t> values, const CrossArms& arms,
                             const Region& region) {
    arms_ = arms;
    width_ = region.width;
    const WorkBands rows = splitRowsByWork(region);
    const int64_t perBand = int64_t{width_} + 1;
    totals_ = Buf<Total>::alloc((int64_t{region.height} + 1) * width_);
    const Buf<uint32_t> along = Buf<uint32_t>::alloc(rows.count * perBand);
    if (!totals_ || !along) return Status::noMemory;

    std::fill_n(row(-1), width_, Total{});
    forBands(pool, region.height, rows, [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            sumRow(values.row(y), y, region.span(y), along.data() + band * perBand);
            if (y > first) addRow(row(y - 1), row(y), width_);
        }
    });
    // Each band began at 0. Its last row goes first: that is all the next band waits for.
    for (int band = 1; band < rows.count; ++band) {
        const int first = rows.cuts[band], end = rows.cuts[band + 1];
        if (0 < first && first < end) addRow(row(first - 1), row(end - 1), width_);
    }
    forBands(pool, region.height, rows, [&](int first, int end, int) {
        if (first == 0) return;
        for (int y = first; y < end - 1; ++y) addRow(row(first - 1), row(y), width_);
    });
    return Status::ok;
}

}  // namespace tov
