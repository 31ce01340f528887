// The loops that fill a rectification map: every output pixel becomes a ray, and the ray a place in the
// camera's image.
#pragma once

#include "base/plane.h"
#include "calib/camera_model.h"
#include "tovalin/parallel.h"

namespace tov {

/// Workers for one call, for builders that nobody gives a pool. When none can be started, work runs on the
/// calling thread.
class OwnPool {
  public:
    OwnPool() = default;
    ~OwnPool() { qcvParallelUninit(pool_); }
    OwnPool(const OwnPool&) = delete;
    OwnPool& operator=(const OwnPool&) = delete;
    operator QcvParallelPool*() const { return pool_; }

  private:
    QcvParallelPool* pool_ = qcvParallelInit(nullptr, 3);  ///< the caller is the fourth
};

/// For every output pixel a column and a row of the camera's image. `mask` may be empty; it is 255 where that
/// place lies between the centres of the image's outermost pixels, else 0. All have one size.
struct MapPlanes {
    Plane<float> x, y;
    Plane<uint8_t> mask;
};

/// (X, Y, Z) = toRay (x, y, 1) is the ray of an output pixel, and (X / Z, Y / Z, 1) the one that `camera`
/// sees in an image of size `source`.
struct MapView {
    Mat3 toRay;
    CameraModel camera;
    ImageSize source;
};

/// Distorts by the lens's polynomial, without its tangential part.
void mapByPolynomial(QcvParallelPool* pool, const MapView& view, const MapPlanes& map);

/// Distorts by a curve, evaluated at every pixel: a table of radii would be up to a tenth of a pixel off. The
/// curve's first entry is 0, its last one belongs to the distance of the principal point from the image's
/// origin. The last piece goes on for two more tenths; further out nothing is distorted.
void mapByCurve(QcvParallelPool* pool, const MapView& view, const DistortionCurve& curve,
                const MapPlanes& map);

/// The polynomial with its tangential part, then the curve at the radius that the polynomial gives.
void mapByPolynomialAndCurve(QcvParallelPool* pool, const MapView& view, const DistortionCurve& curve,
                             const MapPlanes& map);

/// Distorts by another map, such as one that a lens maker measured: what the ideal camera sees at (x, y) is
/// found in `through` at (x scaleX, y scaleY), between its entries. Before the first column and row it goes
/// on in a straight line, so that what the camera doesn't see stays outside its image; beyond the last ones,
/// the edge counts.
void mapThroughMap(QcvParallelPool* pool, const MapView& view, const MapPlanes& through, float scaleX,
                   float scaleY, const MapPlanes& map);

}  // namespace tov
