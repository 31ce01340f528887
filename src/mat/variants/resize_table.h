// The bilinear resize for images of any number of channels, and for several images of the same two sizes:
// what it needs to know of every row and column is worked out once. For a single image, mat/resize.h is
// faster.
#pragma once

#include "base/buf.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// Any number of resizes may share a table, also at the same time.
struct ResizeTable {
    /// Bits 0 to 15: a source sample; bits 16 to 23: the weight of the next one, in 1/128. First all columns,
    /// then all rows.
    Buf<int32_t> entries;
    MatSize from, to;
};

/// Invalid: a size below 1 or a source beyond 65536.
Status resizeBilinearTables(MatSize from, MatSize to, ResizeTable& table);
inline constexpr auto& resizeBilinearTablesC = resizeBilinearTables;  ///< a table serves any channels

/// The same pixels as resizeBilinear. The planes are `channels` times as wide as the images, which have the
/// sizes of the table.
Status resizeBilinearC(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int channels,
                       const ResizeTable& table);

}  // namespace tov
