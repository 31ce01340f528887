/*
 * Builds running sums of matching costs, from which the sum over any support region is a
 * difference of two entries. The longest arms decide how many strips of columns a pass gets and
 * how many rows of sums stay in memory. Where results overwrite the volume, the costs around the
 * cuts are copied before any strip writes. Each strip then goes down the rows in order, adding the
 * rows its arms newly reach. The two classes differ in which direction they sum first.
 */
#include "engine/postproc/region_sums.h"

#include <cstring>

namespace tov {

// These lengths size the rows of sums and the copies around cuts, so an arm longer than reported
// would reach sums that are no longer kept.
Reach longestArms(const CrossArms& arms, const Region& region) {
    const auto longest = [&region](Plane<const uint8_t> lengths) {
        uint8_t most = 0;
        for (int y = 0; y < region.height; ++y) {
            const uint8_t* const row = lengths.row(y);
            const Range span = region.span(y);
            for (int x = span.begin; x < span.end; ++x) most = std::max(most, row[x]);
        }
        return int{most};
    };
    return {longest(arms.left), longest(arms.right), longest(arms.up), longest(arms.down)};
}

Strips::Strips(QcvParallelPool* pool, int all, const Reach& longest) : width(all), reach(longest) {
    const int threads = pool ? static_cast<int>(qcvParallelEngineCores(pool)) + 1 : 1;
    // For a width of 640 and arms of 17 + 17, at most 640 / 34 = 18 strips are worthwhile, fewer
    // if there are fewer threads. The inner max avoids dividing by zero when all horizontal arms
    // are 0.
    count = std::clamp(width / std::max(reach.left + reach.right, 1), 1, threads);
}

void VolumeCosts::prepare(QcvParallelPool* pool, const Strips& strips, uint8_t* memory) {
    // copies_ then stays null, and row() hands out the volume's own memory.
    if (!overwritten_ || strips.count == 1) return;
    strips_ = &strips;
    copies_ = memory;
    forEachRow(pool, region_.height, [&](int y) {
        const Range span = region_.span(y);
        for (int cut = 1; cut < strips.count; ++cut) {
            // Around a cut at 320 with reaches of 17 and 12, columns 303 to 331 are copied: those
            // before the cut for the strip on its right, the others for the strip on its left.
            const int begin = std::max(strips.cut(cut) - strips.reach.left, span.begin);
            const int end = std::min(strips.cut(cut) + strips.reach.right, span.end);
            if (begin >= end) continue;
            std::memcpy(copy(cut, begin, y), volume_.at(begin, y),
                        static_cast<size_t>(end - begin) * static_cast<size_t>(volume_.dispCount));
        }
    });
}

// Puts the row together from the copy at the left cut, the volume, and the copy at the right cut,
// without gaps. Own columns can come from the volume because a strip adds a row to its sums before
// it writes that row's results. The outermost strips have nothing beyond the picture's edge, so no
// copy is asked for there.
const uint8_t* VolumeCosts::row(int y, int strip, Range columns, uint8_t* room) const {
    if (!copies_) return volume_.at(columns.begin, y);
    const Range own = strips_->columns(strip);
    uint8_t* to = room;
    const auto take = [&](int begin, int end, auto from) {
        begin = std::max(begin, columns.begin);
        end = std::min(end, columns.end);
        if (begin >= end) return;
        const int64_t size = int64_t{end - begin} * volume_.dispCount;
        std::memcpy(to, from(begin), static_cast<size_t>(size));
        to += size;
    };
    take(columns.begin, own.begin, [&](int x) { return copy(strip, x, y); });
    take(own.begin, own.end, [&](int x) { return volume_.at(x, y); });
    take(own.end, columns.end, [&](int x) { return copy(strip + 1, x, y); });
    return room;
}

VerticalFirst::VerticalFirst(const SumStrip& strip, Carver scratch)
    : strip_(strip),
      down_(scratch.take<uint16_t>(strip.slots() * strip.rowSize()), strip.slots(), strip.rowSize()),
      along_(scratch.take<uint32_t>(strip.rowSize() + strip.dispCount)),
      pixels_(scratch.take<uint32_t>(int64_t{strip.reached.length()} + 1)),
      costs_(scratch.take<uint8_t>(strip.roomSize())) {
    down_.moveTo(-1);
    // Row -1 stands for nothing summed yet; arms that reach row 0 subtract it.
    std::fill_n(down_[-1], strip.rowSize(), uint16_t{0});
}

void VerticalFirst::addRow(int y) {
    const Range span = strip_.reachedSpan(y);
    const uint16_t* const above = down_[y - 1];
    uint16_t* const sums = down_[y];
    const int64_t first = strip_.at(span.begin), end = strip_.at(span.end);
    // Columns outside the span add nothing but still need the sums from above, as the slot holds
    // an older row.
    std::copy(above, above + first, sums);
    std::copy(above + end, above + strip_.rowSize(), sums + end);
    if (span.empty()) return;
    // Taking off first lets costs and sums share the index i.
    const uint8_t* const costs = strip_.costs.row(y, strip_.index, span, costs_) - first;
    // The sums may wrap: 65500 + 100 is stored as 64, and 64 - 65500 in 16 bits is 100 again.
    TOV_INDEPENDENT
    for (int64_t i = first; i < end; ++i) sums[i] = static_cast<uint16_t>(above[i] + costs[i]);
}

// Needed are rows y - up - 1 to y + down; with reaches of 17 and 17 that makes 36 slots. Each row
// is added once, so going back to an earlier y would find its sums replaced.
void VerticalFirst::moveTo(int y) {
    // The new rows take the slots of those that no arm reaches any more.
    down_.moveTo(std::max(y - strip_.strips.reach.up, 0) - 1);
    const int end = std::min(y + strip_.strips.reach.down + 1, strip_.region.height);
    for (; next_ < end; ++next_) addRow(next_);
    sumAlong(y);
}

void VerticalFirst::sumAlong(int y) {
    const Range span = strip_.reachedSpan(y);
    const int count = strip_.dispCount;
    // The running sum starts at the span, not at the strip's first column. Entries further left
    // are stale, so horizontal arms must not leave the span.
    std::fill_n(along_ + strip_.at(span.begin), count, 0u);
    uint32_t* pixels = pixels_ + strip_.column(span.begin);
    *pixels = 0;
    const uint8_t *const up = strip_.arms.up.row(y), *const down = strip_.arms.down.row(y);
    for (int x = span.begin; x < span.end; ++x) {
        // For y = 10 with arms 3 up and 2 down, row 12 minus row 6 covers rows 7 to 12, which are
        // the 6 pixels counted below.
        const uint16_t* const high = down_[y + down[x]] + strip_.at(x);
        const uint16_t* const low = down_[y - up[x] - 1] + strip_.at(x);
        const uint32_t* const before = along_ + strip_.at(x);
        uint32_t* const sums = along_ + strip_.at(x + 1);
        TOV_INDEPENDENT
        for (int i = 0; i < count; ++i) sums[i] = before[i] + static_cast<uint16_t>(high[i] - low[i]);
        pixels[1] = pixels[0] + up[x] + down[x] + 1u;
        ++pixels;
    }
}

HorizontalFirst::HorizontalFirst(const SumStrip& strip, Carver scratch)
    : strip_(strip),
      down_(scratch.take<uint32_t>(strip.slots() * strip.rowSize()), strip.slots(), strip.rowSize()),
      pixels_(scratch.take<uint32_t>(int64_t{strip.slots()} * strip.reached.length()), strip.slots(),
              strip.reached.length()),
      along_(scratch.take<uint16_t>(strip.rowSize() + strip.dispCount)),
      costs_(scratch.take<uint8_t>(strip.roomSize())) {
    down_.moveTo(-1);
    pixels_.moveTo(-1);
    std::fill_n(down_[-1], strip.rowSize(), 0u);
    std::fill_n(pixels_[-1], strip.reached.length(), 0u);
}

void HorizontalFirst::addRow(int y) {
    // Only the strip's own columns are asked for; the others are there for their horizontal arms.
    const Range span = strip_.span(y), reached = strip_.reachedSpan(y);
    const int count = strip_.dispCount;
    // Starting from the row above leaves a row without valid pixels with correct sums, since it
    // contributes nothing.
    std::copy_n(down_[y - 1], strip_.rowSize(), down_[y]);
    std::copy_n(pixels_[y - 1], strip_.reached.length(), pixels_[y]);
    if (span.empty()) return;

    const uint8_t* costs = strip_.costs.row(y, strip_.index, reached, costs_);
    std::fill_n(along_ + strip_.at(reached.begin), count, uint16_t{0});
    for (int x = reached.begin; x < reached.end; ++x, costs += count) {
        const uint16_t* const before = along_ + strip_.at(x);
        uint16_t* const to = along_ + strip_.at(x + 1);
        TOV_INDEPENDENT
        for (int i = 0; i < count; ++i) to[i] = static_cast<uint16_t>(before[i] + costs[i]);
    }
    const uint8_t *const left = strip_.arms.left.row(y), *const right = strip_.arms.right.row(y);
    for (int x = span.begin; x < span.end; ++x) {
        // Entry x holds the sum before column x. Arms of 2 left and 3 right give entry x + 4 minus
        // entry x - 2, so 6 pixels; the entry after the last column is why along_ has room for one
        // more.
        const uint16_t* const high = along_ + strip_.at(x + right[x] + 1);
        const uint16_t* const low = along_ + strip_.at(x - left[x]);
        uint32_t* const sums = down_[y] + strip_.at(x);
        TOV_INDEPENDENT
        for (int i = 0; i < count; ++i) sums[i] += static_cast<uint16_t>(high[i] - low[i]);
        pixels_[y][strip_.column(x)] += left[x] + right[x] + 1u;
    }
}

// Both sets of rows must move together, as at() reads sums and pixel counts at the same two rows.
// Horizontal sums are finished when a row is added, so nothing is left to do for y itself.
void HorizontalFirst::moveTo(int y) {
    const int oldest = std::max(y - strip_.strips.reach.up, 0) - 1;
    down_.moveTo(oldest);
    pixels_.moveTo(oldest);
    const int end = std::min(y + strip_.strips.reach.down + 1, strip_.region.height);
    for (; next_ < end; ++next_) addRow(next_);
}

}  // namespace tov
