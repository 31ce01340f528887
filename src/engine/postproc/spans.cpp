#include "engine/postproc/spans.h"

#include <algorithm>

#include "base/numeric.h"

namespace tov {
namespace {

WorkBands cutEvenly(int rows, int count) {
    WorkBands result{count};
    const BandRule rule = bands(count);
    for (int band = 0; band < count; ++band) result.cuts[band] = rule.first(rows, band);
    result.cuts[count] = rows;
    return result;
}

}  // namespace

int32_t spanWorkTotal(int rows, const RowSpan* spans) {
    int32_t total = 0;
    for (int y = 0; y < rows; ++y) total += spans[y].length();
    return total;
}

int64_t packVolumeRows(int rows, const RowSpan* spans, int dispCount, int32_t* offsets) {
    int64_t size = 0;
    for (int y = 0; y < rows; ++y) {
        offsets[y] = static_cast<int32_t>(size);
        size += int64_t{spans[y].length()} * dispCount;
    }
    return size;
}

WorkBands splitRowsByWork(const Region& region, int count) {
    const int rows = region.height;
    if (!region.rowSpans) return cutEvenly(rows, count);
    const auto work = [&](int y) { return std::max(region.span(y).length(), 0); };
    int64_t total = 0;
    for (int y = 0; y < rows; ++y) total += work(y);
    const auto target = truncSat<int64_t>(static_cast<float>(total) / static_cast<float>(count) + 0.5f);

    WorkBands result{count};
    std::fill(result.cuts + 1, result.cuts + count + 1, rows);
    int y = 0;
    for (int band = 1; band < count && y < rows; ++band) {
        // The row that fills a band opens the next one, and counts again there.
        for (int64_t sum = 0; y < rows && (sum += work(y)) < target; ++y) {
        }
        result.cuts[band] = y;
    }
    return result;
}

}  // namespace tov
