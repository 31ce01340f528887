/*
 * Averages matching costs over cross-shaped windows, whose arms differ from pixel to pixel, using
 * running sums so that the work per pixel does not grow with the window. There are two routes.
 * columnCostPrefixMT feeds crossMeanRows, which sums columns first and then along the row, while
 * rowWindowSumsMT feeds columnWindowMeanMT, which sums along the row first and then down. The arms
 * must stay within the region's unbroken run of pixels, because the sums at their ends are read
 * without a check.
 */
#include "engine/variants/aggregate_steps.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/postproc/region_sums.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

/// The sums of pixel (x, y), or zeros above the region.
template <class T>
const T* sumsOrNone(const CostVolume<T>& sums, const Region& region, int x, int y, const T* zeros) {
    // The test of y comes first because the row above the top has no span to ask for. `zeros`
    // needs one element for each disparity.
    return y >= 0 && region.span(y).contains(x) ? sums.at(x, y) : zeros;
}

/// Running sums along a row: element x holds those of all pixels before column x.
template <class T>
struct RowSums {
    Buf<T> memory;
    // The extra column holds the total after the last pixel. At a width of 640 and 64 disparities
    // a band takes 641 * 64 = 41024 elements; 64-bit arithmetic keeps large products from
    // overflowing.
    int64_t perBand;
    int count;

    // The allocation may fail, so whoever makes one has to check `memory` before calling at().
    RowSums(int bands, int width, int dispCount)
        : memory(Buf<T>::alloc(bands * (int64_t{width} + 1) * dispCount)),
          perBand((int64_t{width} + 1) * dispCount),
          count(dispCount) {}
    T* at(int band, int x) const { return memory.data() + band * perBand + int64_t{x} * count; }
};

}  // namespace

void columnCostPrefixMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& costs,
                        const CostVolume<uint16_t>& sums, const Region& region) {
    // Each value depends only on the one above it, so the columns can be split among threads while
    // the rows run downwards.
    forBands(pool, region.width, bands(8), [&](int first, int end, int) {
        for (int y = 0; y < region.height; ++y) {
            const Range span = region.span(y);
            for (int x = std::max(span.begin, first); x < std::min(span.end, end); ++x) {
                const uint8_t* const from = costs.at(x, y);
                uint16_t* const to = sums.at(x, y);
                // The sum starts anew wherever the pixel above is outside the region, so nothing
                // carries over a gap in a column.
                const bool begins = y == 0 || !region.span(y - 1).contains(x);
                const uint16_t* const above = begins ? nullptr : sums.at(x, y - 1);
                for (int i = 0; i < costs.dispCount; ++i)
                    to[i] = static_cast<uint16_t>(from[i] + (above ? above[i] : 0));
            }
        }
    });
}

Status crossMeanRows(QcvParallelPool* pool, const CostVolume<const uint16_t>& sums,
                     const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region) {
    const WorkBands rows = splitRowsByWork(region);
    const int count = sums.dispCount;
    // Every band has its own row of sums, so threads do not share any. `pixels` counts what went
    // into `along`, because columns of the cross differ in height.
    const RowSums<uint32_t> along(rows.count, region.width, count), pixels(rows.count, region.width, 1);
    const Buf<uint16_t> zeros = Buf<uint16_t>::zeroed(count);
    if (!along.memory || !pixels.memory || !zeros) return Status::noMemory;
    forBands(pool, region.height, rows, [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            const Range span = region.span(y);
            // The memory is not cleared and is reused for each row of the band, so the sum has to
            // start from 0 at the span's first column.
            std::fill_n(along.at(band, span.begin), count, 0u);
            *pixels.at(band, span.begin) = 0;
            for (int x = span.begin; x < span.end; ++x) {
                const int up = arms.up.at(x, y), down = arms.down.at(x, y);
                const uint16_t* const high = sums.at(x, y + down);
                const uint16_t* const low =
                    sumsOrNone<const uint16_t>(sums, region, x, y - up - 1, zeros.data());
                const uint32_t* const before = along.at(band, x);
                uint32_t* const to = along.at(band, x + 1);
                // Taking the difference as 16 bits makes wrapped sums come out right: 464 - 65000
                // becomes 1000. That holds while a column's true sum fits 16 bits, which is up to
                // 257 pixels of cost 255.
                for (int i = 0; i < count; ++i) to[i] = before[i] + static_cast<uint16_t>(high[i] - low[i]);
                *pixels.at(band, x + 1) = *pixels.at(band, x) + static_cast<uint32_t>(up + down + 1);
            }
            // This needs a second pass, since a right arm reaches sums that the first one has not
            // yet made.
            for (int x = span.begin; x < span.end; ++x) {
                // With x = 10, a left arm of 1 and a right arm of 2, the sums at 13 less those at
                // 9 cover columns 9 to 12.
                const int begin = x - arms.left.at(x, y), stop = x + arms.right.at(x, y) + 1;
                writeMeans({along.at(band, stop), along.at(band, begin),
                            *pixels.at(band, stop) - *pixels.at(band, begin)},
                           count, out.at(x, y));
            }
        }
    });
    return Status::ok;
}

Status rowWindowSumsMT(QcvParallelPool* pool, const CostVolume<const uint8_t>& costs,
                       const CostVolume<uint32_t>& sums, const CrossArms& arms, const Region& region) {
    const WorkBands rows = splitRowsByWork(region);
    const int count = costs.dispCount;
    const RowSums<uint32_t> along(rows.count, region.width, count);
    if (!along.memory) return Status::noMemory;
    forBands(pool, region.height, rows, [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            const Range span = region.span(y);
            std::fill_n(along.at(band, span.begin), count, 0u);
            for (int x = span.begin; x < span.end; ++x) {
                const uint8_t* const from = costs.at(x, y);
                const uint32_t* const before = along.at(band, x);
                uint32_t* const to = along.at(band, x + 1);
                for (int i = 0; i < count; ++i) to[i] = before[i] + from[i];
            }
            for (int x = span.begin; x < span.end; ++x) {
                // The sum at x + right + 1 includes the last pixel of the right arm, and the one
                // at x - left stops just before the first of the left arm.
                const uint32_t* const high = along.at(band, x + arms.right.at(x, y) + 1);
                const uint32_t* const low = along.at(band, x - arms.left.at(x, y));
                uint32_t* const to = sums.at(x, y);
                // What is stored are sums and not means, as the number of pixels is worked out in
                // columnWindowMeanMT from the same arms. Both calls therefore need the same `arms`
                // and `region`.
                for (int i = 0; i < count; ++i) to[i] = high[i] - low[i];
            }
        }
    });
    return Status::ok;
}

Status columnWindowMeanMT(QcvParallelPool* pool, const CostVolume<uint32_t>& sums,
                          const CostVolume<uint8_t>& out, const CrossArms& arms, const Region& region) {
    const int count = sums.dispCount;
    // Of each column, the pixels on the horizontal arms down to a row.
    const Buf<uint32_t> memory = Buf<uint32_t>::alloc(int64_t{region.width} * region.height);
    const Buf<uint32_t> zeros = Buf<uint32_t>::zeroed(count);
    if (!memory || !zeros) return Status::noMemory;
    const Plane<uint32_t> pixels = memory.plane(region.width, region.height);
    const auto inside = [&](int x, int y) { return y >= 0 && region.span(y).contains(x); };
    forBands(pool, region.width, bands(8), [&](int first, int end, int) {
        const auto forPixels = [&](auto&& body) {
            for (int y = 0; y < region.height; ++y) {
                const Range span = region.span(y);
                for (int x = std::max(span.begin, first); x < std::min(span.end, end); ++x) body(x, y);
            }
        };
        // Turns the row sums into running sums down each column in place, so `sums` no longer
        // holds single rows afterwards and cannot be passed in a second time.
        forPixels([&](int x, int y) {
            pixels.at(x, y) = arms.left.at(x, y) + arms.right.at(x, y) + 1u;
            // The first pixel of a run keeps its own values, as there is nothing above to add.
            if (!inside(x, y - 1)) return;
            pixels.at(x, y) += pixels.at(x, y - 1);
            const uint32_t* const above = sums.at(x, y - 1);
            uint32_t* const to = sums.at(x, y);
            for (int i = 0; i < count; ++i) to[i] += above[i];
        });
        // Starts only when the band's columns are complete, because down arms read rows further
        // below. No other band touches these columns.
        forPixels([&](int x, int y) {
            const int high = y + arms.down.at(x, y), low = y - arms.up.at(x, y) - 1;
            writeMeans({sums.at(x, high), sumsOrNone<uint32_t>(sums, region, x, low, zeros.data()),
                        pixels.at(x, high) - (inside(x, low) ? pixels.at(x, low) : 0)},
                       count, out.at(x, y));
        });
    });
    return Status::ok;
}

}  // namespace tov
