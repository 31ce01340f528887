// How the functions of tovalin/toolkit/hdr_regions.h read their records.
#pragma once

#include "base/plane.h"
#include "tovalin/toolkit/hdr_regions.h"

namespace tov {

inline Plane<int16_t> labelsOf(const KME_TRegionLabel& rec) {
    return {rec.labels, rec.width, rec.height, ptrdiff_t{rec.width} * 2};
}

}  // namespace tov
