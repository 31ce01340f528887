// Depth maps without holes and specks, as the searches for thin things need them. 0 is no level.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// What a hole is filled with: the farthest level along its rim, or the nearest measured level to the left in
/// each row, and to the right where a row begins with a hole.
enum class HoleFill { farthest, alongRows };

/// Fills all holes, after islands of at most 64 pixels within two of `disparityRange` matching levels have
/// become holes. Other peaks narrower than 13 pixels are lowered too, and level 255 counts as a hole. A map
/// without any level stays as it is.
Status fillMapHoles(QcvParallelPool* pool, Plane<uint8_t> map, int disparityRange, HoleFill how);

/// The second way alone.
void fillAlongRows(Plane<uint8_t> map);

/// Makes holes of islands of at most 64 pixels: sets connected by their sides whose neighbours differ by at
/// most maxDiff levels.
Status removeMapSpeckles(QcvParallelPool* pool, Plane<uint8_t> map, int maxDiff);

}  // namespace tov
