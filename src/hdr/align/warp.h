// Moves working frames onto each other.
#pragma once

#include "hdr/align/perspective.h"

namespace tov {

/// Destination pixel (x, y) shows what the source shows at model(x, y), between its four nearest pixels. The
/// model is exact every few pixels and interpolated in between; one that comes down to a whole number of
/// pixels moves the frame by just that.
///
/// Returns the rectangle inside which every pixel has its counterpart. Pixels without one keep their value.
__tag_rect KME_AlignImage_Perspective(QcvParallelPool* pool, const Yuv444& src, Yuv444& dst,
                                      const Perspective& model);

}  // namespace tov
