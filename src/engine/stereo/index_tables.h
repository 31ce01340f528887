// Which pixels of the frame the matcher works on when its size is another.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "mat/image_mat.h"

namespace tov {

/// Nearest positions between the frame and the working size, both ways.
struct IndexTables {
    Buf<int16_t> workRow, workColumn;    ///< of each row and column of the frame
    Buf<int16_t> frameRow, frameColumn;  ///< of each working row and column
};
Status buildResampleIndexTables(MatSize frame, MatSize work, IndexTables& tables);

/// The frame's spans at the working size, so that those of rows and of columns describe the same region.
Status rescaleRowSpans(QcvParallelPool* pool, const RowSpan* frameSpans, const IndexTables& tables,
                       MatSize work, Buf<RowSpan>& rows, Buf<ColumnSpan>& columns);

/// The size of a region, with spans or without.
int64_t spanPixelCount(const Region& region);

/// Picks the working pixels of a frame, in gray and in colour. Chroma has 1 / 2^chromaShift of the luma's
/// sides.
template <int chromaShift>
void yuvToRgb(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
              const IndexTables& tables, Plane<uint8_t> gray, Plane<Bgr> colour);

inline constexpr auto& yuvToRgbMT = yuvToRgb<1>;
inline constexpr auto& yuv899ToRgbMT = yuvToRgb<0>;
/// Of frames with spans: outside of them, pixels are as black as in the frame.
inline constexpr auto& yuvToRgbSpansMT = yuvToRgb<1>;
inline constexpr auto& yuv899ToRgbSpansMT = yuvToRgb<0>;

}  // namespace tov
