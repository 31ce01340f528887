// Turns planes clockwise by 90, 180 or 270 degrees. The destination has the source's size, sides exchanged
// for 90 and 270; the planes don't overlap. Unsupported, with nothing written, for any other angle.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

Status rotatePlane8(QcvParallelPool* pool, int angle, Plane<const uint8_t> src, Plane<uint8_t> dst);
Status rotatePlane16(QcvParallelPool* pool, int angle, Plane<const ChromaPair> src, Plane<ChromaPair> dst);
/// Also takes 0 degrees, and copies.
Status rotatePlane24(QcvParallelPool* pool, int angle, Plane<const Bgr> src, Plane<Bgr> dst);
Status rotatePlane32(QcvParallelPool* pool, int angle, Plane<const uint32_t> src, Plane<uint32_t> dst);

/// Turns a matrix with elements of 1 to 4 bytes into another that takes the size it needs;
/// a block that has it is kept. Angle 0 copies.
Status rotateMat(QcvParallelPool* pool, int angle, const ImageMat& src, ImageMat& dst);

/// Undoes a turn by `angle`.
Status zvkRotateMatBack(QcvParallelPool* pool, int angle, ImageMat& map);

}  // namespace tov
