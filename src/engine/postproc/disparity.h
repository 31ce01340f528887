// The language that the matcher and the disparity passes share: disparity values and their invalid codes,
// the valid region of a frame, the cost volume, support arms, and the mapping between the views' columns.
//
// A DisparityMap16 counts in 1/16 pixel. Disparity d at pixel x of the main (left) view means that the
// auxiliary (right) view shows the same point at x - d. Whole disparities from minDisp to minDisp + dispCount
// - 1 are searched; every value below 16 minDisp is a code that tells why there is no disparity.
//
// Everything here is a view: it owns nothing, and whoever makes it keeps the memory alive.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "base/plane.h"
#include "mat/spans.h"

namespace tov {

using DisparityMap16 = Plane<int16_t>;

/// The largest number of whole disparities that is searched.
inline constexpr int kMostDisparities = 128;

/// Why a pixel has no disparity. Passes keep each other's codes.
enum class Invalid : int {
    noMatch = 1,         ///< no candidate passed the matcher's tests, or lies inside the other view
    hidden = 2,          ///< left-right check: no right pixel points here, so the right camera can't see it
    mismatch = 3,        ///< left-right check: a right pixel points here, with another disparity
    speckle = 4,         ///< part of a small island
    nearOutlier = 5,     ///< near, while most of its support region is far
    outOfRange = 6,      ///< outside the accepted interval
    smallCluster = 7,    ///< in a thin, isolated part of the histogram
    priorConflict = 8,   ///< contradicts the depth camera
    depthShadow = 9,     ///< in the shadow of the depth camera
    outsideRegion = 16,  ///< outside the valid region
};

/// The map value (minDisp - reason) 16, kept to 16 bits.
constexpr int16_t invalidCode(int minDisp, Invalid reason) {
    return static_cast<int16_t>((minDisp - static_cast<int>(reason)) * 16);
}

struct Range {
    int begin = 0;
    int end = 0;

    bool empty() const { return begin >= end; }
    int length() const { return end - begin; }
    bool contains(int i) const { return begin <= i && i < end; }
};

/// The pixels that a pass works on: the whole rectangle, or what the spans leave of it.
///
///     for (int y = first; y < end; ++y) {
///         const Range span = region.span(y);
///         for (int x = span.begin; x < span.end; ++x) out.at(x, y) = f(in, x, region.sourceRow(y));
///     }
struct Region {
    int width = 0;
    int height = 0;  ///< output rows; with a row list, the number of its entries

    /// One per source row, and one per column of the same region. Null: everything is valid. Only support
    /// arms need colSpans.
    const RowSpan* rowSpans = nullptr;
    const ColumnSpan* colSpans = nullptr;

    /// Output row y is made from source row rowList[y]. Null: from row y.
    const int16_t* rowList = nullptr;

    int sourceRow(int y) const { return rowList ? rowList[y] : y; }

    /// Columns of output row y; (0, 0) in an empty row, so that what lies outside is the whole row.
    Range span(int y) const {
        if (!rowSpans) return {0, width};
        const RowSpan s = rowSpans[sourceRow(y)];
        return s.empty() ? Range{} : Range{s.x_begin, s.x_end};
    }

    /// Rows of column x; (0, 0) in an empty column.
    Range column(int x) const {
        if (!colSpans) return {0, height};
        const ColumnSpan s = colSpans[x];
        return s.empty() ? Range{} : Range{s.y_begin, s.y_end};
    }
};

/// Matching costs, dispCount per pixel one after the other. Index i stands for disparity minDisp + dispCount
/// - 1 - i: the largest comes first. Neighbouring pixels of a row follow each other without a gap.
template <class T>
struct CostVolume {
    T* data = nullptr;
    int dispCount = 0;

    /// A full rectangle: elements from one row to the next.
    ptrdiff_t pitch = 0;

    /// Or span-packed, when rowCostOffsets is set: only the pixels inside the spans are stored, those of row
    /// y from element rowCostOffsets[y] on.
    const int32_t* rowCostOffsets = nullptr;
    const RowSpan* rowSpans = nullptr;

    /// A rectangle may hold a part of the image only, from this row on.
    int firstRow = 0;

    /// The costs of pixel (x, y), which the volume must contain.
    T* at(int x, int y) const {
        if (!rowCostOffsets) return data + (y - firstRow) * pitch + static_cast<ptrdiff_t>(x) * dispCount;
        return data + rowCostOffsets[y] + static_cast<ptrdiff_t>(x - rowSpans[y].x_begin) * dispCount;
    }

    operator CostVolume<const T>() const requires(!std::is_const_v<T>) {
        return {data, dispCount, pitch, rowCostOffsets, rowSpans, firstRow};
    }
};

/// The cross-shaped support region of every pixel: how many pixels beyond itself it takes in each direction.
/// Arms stay inside the region that they were grown in.
struct CrossArms {
    Plane<uint8_t> left, right, up, down;
};

/// Which columns of the two views meet when the matcher works on fewer columns than the frame has: working
/// column x stands for full column columnBase[x], and full column f for working column columnMap[f]. Left
/// column x with whole disparity d meets right column columnMap[columnBase[x] - d].
struct ColumnMap {
    const int16_t* columnBase = nullptr;  ///< one entry per working column
    const int16_t* columnMap = nullptr;   ///< `mapLength` entries
    int mapLength = 0;

    bool contains(int fullColumn) const { return 0 <= fullColumn && fullColumn < mapLength; }
};

}  // namespace tov
