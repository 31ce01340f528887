// A disparity is trusted when the other view agrees. The right view's disparities come from the left view's
// costs, and are compared with the left ones pixel by pixel.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// Checks the left disparities of `columns` of a row. Where the right pixel that one points to has a whole
/// disparity within `tolerance`, `out` stays as it is; elsewhere it gets `codeMatched` when some right pixel
/// points back to the column with any disparity from minDisp to minDisp + dispCount - 1, and `codeNoMatch`
/// when none does. `out` may be `left`.
void leftRightCheckRow(const int16_t* left, const int16_t* right, int16_t* out, Range columns, int minDisp,
                       int dispCount, int tolerance, int16_t codeNoMatch, int16_t codeMatched,
                       const ColumnMap& map);

/// The same for every row of `region`, with the codes of Invalid::hidden and Invalid::mismatch.
void invalidMarkMT(QcvParallelPool* pool, Plane<const int16_t> left, Plane<const int16_t> right,
                   Plane<int16_t> out, const Region& region, int minDisp, int dispCount, int tolerance,
                   const ColumnMap& map);

/// The same by other names: a part of a row, and a region with spans.
inline constexpr auto& leftRightCheckRowRange = leftRightCheckRow;
inline constexpr auto& leftRightCheckSpansMT = invalidMarkMT;

/// The right view's winners of one row: right[x] = 16 d for the d with the smallest of the left view's costs
/// at column x + d (through `map`), the largest such d among equals. Invalid::noMatch where no column x + d
/// exists or every cost has the type's largest value. T is uint8_t, int16_t or uint32_t; `costs` holds
/// dispCount costs for each of the `width` left columns.
template <class T>
void rightDisparityWta(const T* costs, int16_t* right, int width, int minDisp, int dispCount,
                       const ColumnMap& map);

/// The same when only the left columns of `span` have costs; the caller fills the others with the type's
/// largest value. Right columns that can't see the span get Invalid::outsideRegion.
template <class T>
void rightDisparityWtaSpan(const T* costs, int16_t* right, int width, RowSpan span, int minDisp,
                           int dispCount, const ColumnMap& map);

/// The right view's winners of all rows, span-packed costs or not, for callers with memory of their own.
template <class T>
struct RightView {
    CostVolume<const T> costs;
    const Region& region;

    int64_t memorySize() const;  ///< in elements
    void search(QcvParallelPool* pool, DisparityMap16 right, int minDisp, const ColumnMap& map,
                T* memory) const;
};

/// The same for all others.
template <class T>
Status rightDisparityMT(QcvParallelPool* pool, const CostVolume<const T>& costs, DisparityMap16 right,
                        const Region& region, int minDisp, const ColumnMap& map);

/// By the type of the costs.
inline constexpr auto& rightDisparityWtaU8 = rightDisparityWta<uint8_t>;
inline constexpr auto& rightDisparityWtaSpanU8 = rightDisparityWtaSpan<uint8_t>;
inline constexpr auto& rightDisparityWtaSpanS16 = rightDisparityWtaSpan<int16_t>;
inline constexpr auto& rightDisparityWtaSpanU32 = rightDisparityWtaSpan<uint32_t>;
inline constexpr auto& rightDisparitySpansU8MT = rightDisparityMT<uint8_t>;
inline constexpr auto& rightDisparitySpansS16MT = rightDisparityMT<int16_t>;
inline constexpr auto& rightDisparitySpansU32MT = rightDisparityMT<uint32_t>;

}  // namespace tov
