#include "engine/postproc/region_sums.h"

#include <cstring>

#include "base/independent.h"

namespace tov {

Reach longestArms(const CrossArms& arms, const Region& region) {
    Reach longest;
    for (int y = 0; y < region.height; ++y) {
        const uint8_t *const up = arms.up.row(y), *const down = arms.down.row(y);
        const Range span = region.span(y);
        uint8_t most = 0, mostDown = 0;
        for (int x = span.begin; x < span.end; ++x) {
            most = std::max(most, up[x]);
            mostDown = std::max(mostDown, down[x]);
        }
        longest = {std::max<int>(longest.up, most), std::max<int>(longest.down, mostDown)};
    }
    return longest;
}

void VolumeCosts::prepare(QcvParallelPool* pool, const WorkBands& bands, Reach reach, uint8_t* memory) {
    if (!overwritten_) return;
    bands_ = bands;
    reach_ = reach;
    copies_ = memory;
    const int cuts = bands.count - 1;
    forBands(pool, cuts, {cuts}, [&](int first, int, int) {
        const int cut = first + 1, row = bands.cuts[cut];
        const int end = std::min(row + reach.down, region_.height);
        for (int y = std::max(row - reach.up, 0); y < end; ++y) {
            const Range span = region_.span(y);
            if (span.empty()) continue;
            std::memcpy(copy(y, cut), volume_.at(span.begin, y),
                        static_cast<size_t>(span.length()) * static_cast<size_t>(volume_.dispCount));
        }
    });
}

CostRow VolumeCosts::row(int y, int band, int index, int, uint8_t*) const {
    const bool above = copies_ && y < bands_.cuts[band], below = copies_ && y >= bands_.cuts[band + 1];
    const uint8_t* const costs =
        above || below ? copy(y, above ? band : band + 1) : volume_.at(region_.span(y).begin, y);
    return {costs + index, volume_.dispCount};
}

VerticalFirst::VerticalFirst(const SumBlock& block, Carver scratch)
    : block_(block),
      next_(block.rowBefore() + 1),
      down_(scratch.take<uint16_t>(block.reach.slots() * block.rowSize()), block.reach.slots(),
            block.rowSize()),
      along_(scratch.take<uint32_t>(block.rowSize() + block.count)),
      pixels_(scratch.take<uint32_t>(int64_t{block.region.width} + 1)),
      costs_(scratch.take<uint8_t>(block.costs.rowScratch(block.count))) {
    down_.moveTo(block.rowBefore());
    std::fill_n(down_[block.rowBefore()], block.rowSize(), uint16_t{0});
}

template <class Count>
void VerticalFirst::addRow(int y, Count count) {
    const Range span = block_.region.span(y);
    const uint16_t* above = down_[y - 1];
    uint16_t* sums = down_[y];
    std::copy_n(above, int64_t{span.begin} * count, sums);
    std::copy(above + int64_t{span.end} * count, above + block_.rowSize(), sums + int64_t{span.end} * count);
    if (span.empty()) return;
    auto [costs, stride] = block_.row(y, costs_);
    above += int64_t{span.begin} * count;
    sums += int64_t{span.begin} * count;
    for (int x = span.begin; x < span.end; ++x, costs += stride, above += count, sums += count) {
        TOV_INDEPENDENT
        for (int i = 0, n = count; i < n; ++i) sums[i] = static_cast<uint16_t>(above[i] + costs[i]);
    }
}

void VerticalFirst::moveTo(int y) {
    // The new rows take the slots of those that no arm reaches any more.
    down_.moveTo(std::max(y - block_.reach.up - 1, block_.rowBefore()));
    for (const int end = std::min(y + block_.reach.down + 1, block_.region.height); next_ < end; ++next_) {
        withCount(block_.count, [&](auto count) { addRow(next_, count); });
    }
    withCount(block_.count, [&](auto count) { sumAlong(y, count); });
}

template <class Count>
void VerticalFirst::sumAlong(int y, Count count) {
    const Range span = block_.region.span(y);
    std::fill_n(along_ + int64_t{span.begin} * count, count, 0u);
    pixels_[span.begin] = 0;
    const uint8_t *const up = block_.arms.up.row(y), *const down = block_.arms.down.row(y);
    for (int x = span.begin; x < span.end; ++x) {
        const uint16_t* const high = down_[y + down[x]] + int64_t{x} * count;
        const uint16_t* const low = down_[y - up[x] - 1] + int64_t{x} * count;
        const uint32_t* const before = along_ + int64_t{x} * count;
        uint32_t* const sums = along_ + int64_t{x + 1} * count;
        TOV_INDEPENDENT
        for (int i = 0, n = count; i < n; ++i) sums[i] = before[i] + static_cast<uint16_t>(high[i] - low[i]);
        pixels_[x + 1] = pixels_[x] + up[x] + down[x] + 1u;
    }
}

HorizontalFirst::HorizontalFirst(const SumBlock& block, Carver scratch)
    : block_(block),
      next_(block.rowBefore() + 1),
      down_(scratch.take<uint32_t>(block.reach.slots() * block.rowSize()), block.reach.slots(),
            block.rowSize()),
      pixels_(scratch.take<uint32_t>(int64_t{block.reach.slots()} * block.region.width), block.reach.slots(),
              block.region.width),
      along_(scratch.take<uint16_t>(block.rowSize() + block.count)),
      costs_(scratch.take<uint8_t>(block.costs.rowScratch(block.count))) {
    down_.moveTo(block.rowBefore());
    pixels_.moveTo(block.rowBefore());
    std::fill_n(down_[block.rowBefore()], block.rowSize(), 0u);
    std::fill_n(pixels_[block.rowBefore()], block.region.width, 0u);
}

template <class Count>
void HorizontalFirst::addRow(int y, Count count) {
    const Range span = block_.region.span(y);
    const uint32_t* const above = down_[y - 1];
    uint32_t* const sums = down_[y];
    const auto keep = [&](int begin, int end) {
        std::copy(above + int64_t{begin} * count, above + int64_t{end} * count,
                  sums + int64_t{begin} * count);
        std::copy(pixels_[y - 1] + begin, pixels_[y - 1] + end, pixels_[y] + begin);
    };
    keep(0, span.begin);
    keep(span.end, block_.region.width);
    if (span.empty()) return;

    auto [costs, stride] = block_.row(y, costs_);
    std::fill_n(along_ + int64_t{span.begin} * count, count, uint16_t{0});
    for (int x = span.begin; x < span.end; ++x, costs += stride) {
        const uint16_t* const before = along_ + int64_t{x} * count;
        const uint8_t* const add = costs;
        uint16_t* const to = along_ + int64_t{x + 1} * count;
        TOV_INDEPENDENT
        for (int i = 0, n = count; i < n; ++i) to[i] = static_cast<uint16_t>(before[i] + add[i]);
    }
    const uint8_t *const left = block_.arms.left.row(y), *const right = block_.arms.right.row(y);
    for (int x = span.begin; x < span.end; ++x) {
        const uint16_t* const high = along_ + int64_t{x + right[x] + 1} * count;
        const uint16_t* const low = along_ + int64_t{x - left[x]} * count;
        const uint32_t* const from = above + int64_t{x} * count;
        uint32_t* const to = sums + int64_t{x} * count;
        TOV_INDEPENDENT
        for (int i = 0, n = count; i < n; ++i) to[i] = from[i] + static_cast<uint16_t>(high[i] - low[i]);
        pixels_[y][x] = pixels_[y - 1][x] + left[x] + right[x] + 1u;
    }
}

void HorizontalFirst::moveTo(int y) {
    const int oldest = std::max(y - block_.reach.up - 1, block_.rowBefore());
    down_.moveTo(oldest);
    pixels_.moveTo(oldest);
    for (const int end = std::min(y + block_.reach.down + 1, block_.region.height); next_ < end; ++next_) {
        withCount(block_.count, [&](auto count) { addRow(next_, count); });
    }
}

}  // namespace tov
