// Horizontal derivatives that matching costs are made from. With a, b, c the rows above, at and below a
// pixel, mirrored at the first and last row,
//
//     sobel(x) = a[x+1] - a[x-1] + 2 (b[x+1] - b[x-1]) + c[x+1] - c[x-1]
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// dst = clamp(sobel, -cap, cap) + cap inside `region`, and `cap`, the code of no gradient, outside and in
/// the first and last column. Every row of dst up to region.height is written; cap is at most 127.
void sobelClipPrefilterMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                          const Region& region, int cap = 31);

/// By region: the whole image, a row list, and a row list with spans.
inline constexpr auto& rowFilterMT = sobelClipPrefilterMT;
inline constexpr auto& sobelClipPrefilterRowListMT = sobelClipPrefilterMT;
inline constexpr auto& sobelClipPrefilterSpansMT = sobelClipPrefilterMT;

/// dst = the derivative's strength, at most `cap`, and 0 where it is below `deadZone`. The first and last
/// column hold `cap`, so that an image's borders never look flat.
void sobelAbsClipMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int deadZone,
                    int cap);

/// The derivative itself; 0 in the first and last column.
void sobelXMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst);

/// The mean of the (2 radius + 1)^2 window, edge pixels repeated outside, truncated toward zero.
Status boxMeanS16MT(QcvParallelPool* pool, Plane<const int16_t> src, Plane<int16_t> dst, int radius);

}  // namespace tov
