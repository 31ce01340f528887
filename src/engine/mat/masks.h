// Masks from maps, masks from masks, and blends by masks. A mask pixel is 0 or 255; where masks are read, any
// other value than 0 counts as set. Every output may be one of the inputs.
#pragma once

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

using MapView = Plane<const uint8_t>;
using MapPlane = Plane<uint8_t>;

// Set where the condition in the name holds.
void binarizeNonZero(QcvParallelPool* pool, MapPlane map);
void maskBelowThreshold(QcvParallelPool* pool, MapView src, MapPlane dst,
                        int threshold);  ///< src < threshold
void maskAboveThreshold(QcvParallelPool* pool, MapView src, MapPlane dst,
                        int threshold);                                                 ///< src > threshold
void maskInRange(QcvParallelPool* pool, MapView src, MapPlane dst, int low, int high);  ///< low < src <= high
void maskNonZeroBelow(QcvParallelPool* pool, MapView src, MapPlane dst,
                      int threshold);  ///< 0 < src < threshold
void absThreshold(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst,
                  int threshold);  ///< |a - b| > threshold

void maskAnd(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst);
void maskOr(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst);
void maskXor(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst);
/// `both` = a and b, `onlyA` = a without b.
void splitMaskByMask(QcvParallelPool* pool, MapView a, MapView b, MapPlane both, MapPlane onlyA);

void maxInPlace8(QcvParallelPool* pool, MapPlane a, MapView b);
void minInPlace8(QcvParallelPool* pool, MapPlane a, MapView b);
void subtractClampU8(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst);  ///< max(a - b, 0)

/// 255 below `low`, falling in a straight line to 0 at `high`, in `steps` steps.
void rampDownMask(QcvParallelPool* pool, MapView src, MapPlane dst, int low, int high, int steps);

/// (a (255 - w) + b w + 128) / 256: full weight of b at 255. Loses a level above 128, whatever the weight.
void alphaBlendByMask(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, MapView weight);
/// (a (128 - w) + b w + 64) / 128 for weights up to 128.
void alphaBlend7Bit(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, MapView weight);
/// Blends chroma by a weight for every luma pixel, of which the upper left one of each block counts.
/// (a (256 - w) + b w + 128) / 256 for both channels: weight 0 keeps a exactly.
void alphaBlendChroma(QcvParallelPool* pool, Plane<const ChromaPair> a, Plane<const ChromaPair> b,
                      Plane<ChromaPair> dst, MapView weight);

}  // namespace tov
