// Masks from maps, masks from masks, and blends by masks. A mask pixel is 0 or 255; where masks are read, any
// other value than 0 counts as set. Planes have one size, and every output may be one of the inputs.
#pragma once

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

using MapView = Plane<const uint8_t>;
using MapPlane = Plane<uint8_t>;

// Masks from maps. Thresholds are whole numbers, not bytes: no pixel is above 255, and every one is below
// 256.

/// map != 0, in place.
void binarizeNonZero(QcvParallelPool* pool, MapPlane map);
/// src < threshold.
void maskBelowThreshold(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold);
/// src > threshold.
void maskAboveThreshold(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold);
/// low < src <= high.
void maskInRange(QcvParallelPool* pool, MapView src, MapPlane dst, int low, int high);
/// 0 < src < threshold.
void maskNonZeroBelow(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold);
/// |a - b| > threshold.
void absThreshold(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, int threshold);
/// 255 up to `low`, from there down to 0 at `high` in a straight line, (255 / steps) steps / (high - low) per
/// level with the bracket rounded down.
void rampDownMask(QcvParallelPool* pool, MapView src, MapPlane dst, int low, int high, int steps);

// Masks from masks, and maps from maps.

void maskAnd(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst);
void maskOr(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst);
/// Bit by bit.
void maskXor(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst);
/// `both` = a and b, `onlyA` = a without b.
void splitMaskByMask(QcvParallelPool* pool, MapView a, MapView b, MapPlane both, MapPlane onlyA);
/// a = max(a, b).
void maxInPlace8(QcvParallelPool* pool, MapPlane a, MapView b);
/// a = min(a, b).
void minInPlace8(QcvParallelPool* pool, MapPlane a, MapView b);
/// max(a - b, 0).
void subtractClampU8(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst);

// Blends of a and b by a weight map.

/// (a (255 - w) + b w + 128) / 256: all of b at 255. Loses a level above 128, whatever the weight.
void alphaBlendByMask(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, MapView weight);
/// (a (128 - w) + b w + 64) / 128 for weights up to 128.
void alphaBlend7Bit(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, MapView weight);
/// (a (256 - w) + b w + 128) / 256 for both channels: weight 0 keeps a exactly. The weight map has the size
/// of the luma; a pair takes the weight of the upper left of its four pixels.
void alphaBlendChroma(QcvParallelPool* pool, Plane<const ChromaPair> a, Plane<const ChromaPair> b,
                      Plane<ChromaPair> dst, MapView weight);
/// The same with the scale of alphaBlendByMask.
void alphaBlendChroma255(QcvParallelPool* pool, Plane<const ChromaPair> a, Plane<const ChromaPair> b,
                         Plane<ChromaPair> dst, MapView weight);

}  // namespace tov
