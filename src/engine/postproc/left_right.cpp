/*
 * Derives the right view's disparities from the left view's matching costs and marks left
 * disparities that the right view contradicts. Right column x and left column x + d share the cost
 * of disparity d, so the right view needs no matching of its own. The search runs along the costs
 * in memory order when working and full columns are the same, and through the column map
 * otherwise. Span-packed costs are first spread over a full row. The check reads right rows at
 * other columns, so these must be finished before it.
 */
#include "engine/postproc/left_right.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <type_traits>

#include "base/buf.h"
#include "base/independent.h"
#include "base/vec.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

/// Does any right pixel point back to the left view's full column `base`?
bool pointedAt(const int16_t* right, int base, int minDisp, int dispCount, const ColumnMap& map) {
    // Each d has one candidate: for base 100 and d 7, the right pixel at full column 93 must hold
    // 7. As this can take dispCount lookups, it runs only after the direct comparison has failed.
    for (int d = minDisp; d < minDisp + dispCount; ++d) {
        if (map.contains(base - d) && right[map.columnMap[base - d]] >> 4 == d) return true;
    }
    return false;
}

/// Whether working and full columns are the same.
bool isIdentity(const ColumnMap& map, int width) {
    if (map.mapLength != width) return false;
    bool same = true;
    for (int x = 0; x < width; ++x) same &= map.columnBase[x] == x && map.columnMap[x] == x;
    return same;
}

constexpr int kChunkColumns = 1024;

/// The winners of right columns [first, end), at most kChunkColumns, when left column c at disparity d meets
/// right column c - d. Then the costs of one left column belong to neighbouring right columns, which is the
/// order of memory; walking to larger c visits a right column's disparities from the smallest on.
template <class T>
void searchShifted(const T* costs, int16_t* right, int first, int end, int width, int minDisp,
                   int dispCount) {
    using Index = std::make_unsigned_t<T>;
    // Marks a column without a winner, so every shift has to stay below it: at most 254 when costs
    // have 8 bits.
    constexpr auto kNone = std::numeric_limits<Index>::max();
    // With room for the columns of other chunks, so that every left column updates as many.
    constexpr int kSize = kChunkColumns + 2 * kMostDisparities;
    T best[kSize];
    Index winner[kSize], shifts[kMostDisparities];
    // Starts one below the largest value, since `<=` would otherwise let a cost of the largest
    // value win, and that value means there is no cost.
    std::fill_n(best, kSize, static_cast<T>(std::numeric_limits<T>::max() - 1));
    std::fill_n(winner, kSize, kNone);
    // A column's costs are stored from the largest disparity to the smallest, so place i belongs
    // to minDisp + dispCount - 1 - i.
    for (int i = 0; i < dispCount; ++i) shifts[i] = static_cast<Index>(dispCount - 1 - i);

    // Right column x meets left columns x + minDisp to x + minDisp + dispCount - 1. This is the
    // range for the whole chunk, cut to the image.
    const int begin = std::max(first + minDisp, 0), stop = std::min(end - 1 + minDisp + dispCount, width);
    for (int c = begin; c < stop; ++c) {
        const T* const cost = costs + int64_t{c} * dispCount;
        // The place in `best` for this left column's largest disparity. With minDisp 0, 64
        // disparities and first 0, left column 100 starts at right column 37. Adding
        // kMostDisparities keeps the index from going negative for columns left of the chunk.
        const int at = c - minDisp - dispCount + 1 - first + kMostDisparities;
        T* const bestAt = best + at;
        Index* const winnerAt = winner + at;
        TOV_INDEPENDENT
        for (int i = 0; i < dispCount; ++i) {
            // Later left columns bring larger disparities, so `<=` gives a tie to the largest, as
            // searchMapped does by going down with `<`.
            const bool wins = cost[i] <= bestAt[i];
            // By value: of two elements, clang would choose one's address before it loads.
            bestAt[i] = select(wins, cost[i], bestAt[i]);
            winnerAt[i] = select(wins, shifts[i], winnerAt[i]);
        }
    }
    for (int x = first; x < end; ++x) {
        const Index d = winner[x - first + kMostDisparities];
        right[x] = d == kNone ? invalidCode(minDisp, Invalid::noMatch)
                              : static_cast<int16_t>((minDisp + static_cast<int>(d)) * 16);
    }
}

/// The same through any map.
template <class T>
void searchMapped(const T* costs, int16_t* right, int first, int end, int minDisp, int dispCount,
                  const ColumnMap& map) {
    for (int x = first; x < end; ++x) {
        const int nearest = map.columnBase[x] + minDisp;  // the full column at the smallest disparity
        // Keeps nearest + d inside the map: with 640 full columns and nearest 630, d is at most 9.
        // If no column remains, the loop doesn't run and winner stays -1.
        const int low = std::max(-nearest, 0), high = std::min(map.mapLength - 1 - nearest, dispCount - 1);
        T best = std::numeric_limits<T>::max();
        int winner = -1;
        for (int d = high; d >= low; --d) {
            const T cost = costs[int64_t{map.columnMap[nearest + d]} * dispCount + dispCount - 1 - d];
            if (cost < best) {
                best = cost;
                winner = d;
            }
        }
        right[x] = static_cast<int16_t>((minDisp + winner) * 16);  // none: -1, which is Invalid::noMatch
    }
}

template <class T>
void searchRight(const T* costs, int16_t* right, int width, int first, int end, int minDisp, int dispCount,
                 const ColumnMap& map) {
    // The shifted search has room for kMostDisparities and takes neighbouring columns to be one
    // disparity apart, so all other cases go through the map.
    if (dispCount > kMostDisparities || !isIdentity(map, width)) {
        searchMapped(costs, right, first, end, minDisp, dispCount, map);
        return;
    }
    for (int x = first; x < end; x += kChunkColumns) {
        searchShifted(costs, right, x, std::min(x + kChunkColumns, end), width, minDisp, dispCount);
    }
}

}  // namespace

void leftRightCheckRow(const int16_t* left, const int16_t* right, int16_t* out, Range columns, int minDisp,
                       int dispCount, int tolerance, int16_t codeNoMatch, int16_t codeMatched,
                       const ColumnMap& map) {
    // Of `left`, only element x is read, before out[x] is written, so both may be one row. `right`
    // is read at other columns and can't be `out`.
    for (int x = columns.begin; x < columns.end; ++x) {
        const int base = map.columnBase[x], disparity = left[x] >> 4;
        const int match = base - disparity;
        if (!map.contains(match)) {
            out[x] = codeNoMatch;
        } else if (std::abs((right[map.columnMap[match]] >> 4) - disparity) > tolerance) {
            // With base 100, left value 165 is disparity 10 and matches column 90. A right value
            // of 180 is 11 there, which passes with tolerance 1 but not with 0.
            out[x] = pointedAt(right, base, minDisp, dispCount, map) ? codeMatched : codeNoMatch;
        }
    }
}

void invalidMarkMT(QcvParallelPool* pool, Plane<const int16_t> left, Plane<const int16_t> right,
                   Plane<int16_t> out, const Region& region, int minDisp, int dispCount, int tolerance,
                   const ColumnMap& map) {
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            leftRightCheckRow(left.row(y), right.row(y), out.row(y), region.span(y), minDisp, dispCount,
                              tolerance, invalidCode(minDisp, Invalid::hidden),
                              invalidCode(minDisp, Invalid::mismatch), map);
        }
    });
}

template <class T>
void rightDisparityWta(const T* costs, int16_t* right, int width, int minDisp, int dispCount,
                       const ColumnMap& map) {
    searchRight(costs, right, width, 0, width, minDisp, dispCount, map);
}

template <class T>
void rightDisparityWtaSpan(const T* costs, int16_t* right, int width, RowSpan span, int minDisp,
                           int dispCount, const ColumnMap& map) {
    // With minDisp 0, 64 disparities and span [100, 200), right columns 37 to 199 are searched. A
    // minDisp of -16 moves the end to 216, while a positive one leaves it at x_end. For an empty
    // span both stay 0, and the whole row gets the code.
    int first = 0, end = 0;
    if (!span.empty()) {
        first = std::clamp(span.x_begin - std::max(minDisp + dispCount - 1, 0), 0, width);
        end = std::clamp(span.x_end - std::min(minDisp, 0), first, width);
    }
    const int16_t outside = invalidCode(minDisp, Invalid::outsideRegion);
    std::fill(right, right + first, outside);
    searchRight(costs, right, width, first, end, minDisp, dispCount, map);
    std::fill(right + end, right + width, outside);
}

template <class T>
int64_t RightView<T>::memorySize() const {
    return region.rowSpans ? int64_t{WorkBands::kMost} * region.width * costs.dispCount : 0;
}

template <class T>
void RightView<T>::search(QcvParallelPool* pool, DisparityMap16 right, int minDisp, const ColumnMap& map,
                          T* memory) const {
    const int width = region.width, dispCount = costs.dispCount;
    const int64_t rowSize = int64_t{width} * dispCount;
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int band) {
        T* const row = memory + band * rowSize;
        for (int y = first; y < end; ++y) {
            if (!region.rowSpans) {
                rightDisparityWta(costs.at(0, y), right.row(y), width, minDisp, dispCount, map);
                continue;
            }
            const RowSpan span = region.rowSpans[y];
            // Done for each row, since costs of the row before would otherwise remain outside this
            // row's span.
            std::fill_n(row, rowSize, std::numeric_limits<T>::max());
            if (span.length() > 0) {
                // The searches index costs by column, so the packed ones move to where a full row
                // has them.
                std::copy_n(costs.at(span.x_begin, y), int64_t{span.length()} * dispCount,
                            row + int64_t{span.x_begin} * dispCount);
            }
            rightDisparityWtaSpan(row, right.row(y), width, span, minDisp, dispCount, map);
        }
    });
}

template <class T>
Status rightDisparityMT(QcvParallelPool* pool, const CostVolume<const T>& costs, DisparityMap16 right,
                        const Region& region, int minDisp, const ColumnMap& map) {
    const RightView<T> view{costs, region};
    const Buf<T> memory = Buf<T>::alloc(view.memorySize());
    if (!memory) return Status::noMemory;
    view.search(pool, right, minDisp, map, memory.data());
    return Status::ok;
}

// The templates are defined in this source file, so a further cost type needs a line of its own
// below.
#define INSTANTIATE(T)                                                                                    \
    template struct RightView<T>;                                                                         \
    template void rightDisparityWta<T>(const T*, int16_t*, int, int, int, const ColumnMap&);              \
    template void rightDisparityWtaSpan<T>(const T*, int16_t*, int, RowSpan, int, int, const ColumnMap&); \
    template Status rightDisparityMT<T>(QcvParallelPool*, const CostVolume<const T>&, Plane<int16_t>,     \
                                        const Region&, int, const ColumnMap&);
INSTANTIATE(uint8_t)
INSTANTIATE(int16_t)
INSTANTIATE(uint32_t)
#undef INSTANTIATE

}  // namespace tov
