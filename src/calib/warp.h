// Draws images through rectification maps, and carries a rectified image back without an inverse map.
#pragma once

#include "base/status.h"
#include "calib/maps.h"
#include "tovalin/types.h"

namespace tov {

enum class Sampling {
    box,       ///< the mean of the 2 x 2 pixels right below the position
    bilinear,  ///< luma and colour channels; chroma takes the nearest pair above and left
};

/// dst(x, y) = src(map(x, y)) for the pixels that both `dst` and `map` have. BGR888, RGB888, GRAY8 and NV21;
/// both images have one format. Positions whose 2 x 2 pixels aren't all inside `src` become black; bilinear
/// NV21 leaves them as they were. An NV21 image without a second plane has its chroma right behind its luma,
/// and `dst` says so afterwards.
Status findRectifyIMGMultiThread(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src, const MapPlanes& map,
                                 __tag_PXFR_OFFSCREEN& dst, Sampling sampling);

/// Adds every pixel of `src` to the 2 x 2 pixels of `dst` around (columns(x, y), rows(x, y)), positions
/// outside moved to the edge. A pixel becomes the mean of what it got, or 0.
Status scatterPlane(Plane<const uint8_t> src, Plane<const float> columns, Plane<const float> rows,
                    Plane<uint8_t> dst);

}  // namespace tov
