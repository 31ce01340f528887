/*
 * Turns planes and matrices by multiples of 90 degrees. Each entry point reduces its pixel type to
 * a size in bytes and passes plain byte planes to rotate, which checks the angle and calls
 * rotatePixels. For matrices, matReshape supplies a target that shares no pixels with the source,
 * so a matrix can be turned into itself.
 */
#include "mat/rotate.h"

#include <utility>

#include "imgproc/geometry/rotate_pixels.h"
#include "mat/reshape.h"

namespace tov {
namespace {

template <int N>
Status rotate(QcvParallelPool* pool, int angle, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    // Has to come before the cast below, which would turn any number into a Turn. 0 is refused
    // here too, so callers that accept it deal with it first.
    if (angle != 90 && angle != 180 && angle != 270) return Status::unsupported;
    rotatePixels<N>(pool, src, dst, static_cast<Turn>(angle));
    return Status::ok;
}

}  // namespace

Status rotatePlane8(QcvParallelPool* pool, int angle, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return rotate<1>(pool, angle, src, dst);
}
Status rotatePlane16(QcvParallelPool* pool, int angle, Plane<const ChromaPair> src, Plane<ChromaPair> dst) {
    return rotate<2>(pool, angle, src.as<const uint8_t>(), dst.as<uint8_t>());
}
Status rotatePlane24(QcvParallelPool* pool, int angle, Plane<const Bgr> src, Plane<Bgr> dst) {
    if (angle == 0) {
        copyPlane(src, dst);
        return Status::ok;
    }
    return rotate<3>(pool, angle, src.as<const uint8_t>(), dst.as<uint8_t>());
}
Status rotatePlane32(QcvParallelPool* pool, int angle, Plane<const uint32_t> src, Plane<uint32_t> dst) {
    return rotate<4>(pool, angle, src.as<const uint8_t>(), dst.as<uint8_t>());
}

Status rotateMat(QcvParallelPool* pool, int angle, const ImageMat& src, ImageMat& dst) {
    if (angle == 0) return matCopyTo(src, dst);
    const bool quarter = angle == 90 || angle == 270;
    // Checked before matReshape, so that a wrong angle doesn't cost an allocation.
    if (!quarter && angle != 180) return Status::unsupported;
    // A quarter turn exchanges the sides: 480 rows of 640 columns become 640 rows of 480.
    return matReshape(src, dst, quarter ? src.cols : src.rows, quarter ? src.rows : src.cols,
                      [=](const ImageMat& from, ImageMat& to) {
                          switch (matElementSize(from.type)) {
                              case 1:
                                  return rotate<1>(pool, angle, from.plane(), to.plane());
                              case 2:
                                  return rotate<2>(pool, angle, from.plane(), to.plane());
                              case 3:
                                  return rotate<3>(pool, angle, from.plane(), to.plane());
                              case 4:
                                  return rotate<4>(pool, angle, from.plane(), to.plane());
                              // Larger elements end here before anything is written, and `dst`
                              // stays as it was. Angle 0 never gets this far and copies them.
                              default:
                                  return Status::unsupported;
                          }
                      });
}

// Turns by what is missing to a full circle: 90 is undone by 270, and 180 by itself. The result is
// built in a separate matrix, so `map` keeps its content on failure and takes over a new block on
// success.
Status zvkRotateMatBack(QcvParallelPool* pool, int angle, ImageMat& map) {
    if (angle == 0) return Status::ok;
    ImageMat back;
    TOV_TRY(rotateMat(pool, (360 - angle) % 360, map, back));
    map = std::move(back);
    return Status::ok;
}

}  // namespace tov
