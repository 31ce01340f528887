// Takes small patches out of a depth map whose level differs from their surroundings: cut the range into
// bands, and erase the regions of one band that are neither specks nor surfaces.
//
//     quantizeMapLevels(pool, map, near, far, 9, bands);
//     TOV_TRY(eraseRegionsByArea(bands, 9, {16, 200}, 8, map));
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// Labels each pixel with its part of the range from `low` to `high`, from 1 to `count`; at most 9 parts.
/// Levels outside belong to the first and the last one.
void quantizeMapLevels(QcvParallelPool* pool, Plane<const uint8_t> map, int low, int high, int count,
                       Plane<uint8_t> labels);

struct AreaRange {
    uint32_t least, most;  ///< both included
};
/// Sets the map to 0 in regions of one label from 1 to `highest` whose size lies in the range, and where the
/// label was 0 before. Uses up the labels; the two above `highest` must be free.
Status eraseRegionsByArea(Plane<uint8_t> labels, int highest, AreaRange area, int connectivity,
                          Plane<uint8_t> map);

/// The same with two sets of labels, each with its own highest one: the map is set to 0 where neither has a
/// label any more.
Status eraseRegionsByAreaPair(Plane<uint8_t> labels1, int highest1, Plane<uint8_t> labels2, int highest2,
                              AreaRange area, int connectivity, Plane<uint8_t> map);

}  // namespace tov
