// A calibrated camera pair as the rectification sees it.
//
// A ray (x, y, 1) at radius r from the axis lands at (cx + fx x g, cy + fy y g) with
// g = 1 + k1 r^2 + k2 r^4 + k3 r^6 + o1 r + o2 r^3 + o3 r^5.
//
// A second form of the same curve is a table of 11 values: 100 (g - 1) at 0, 0.1, ... 1.0 of the distance
// from the principal point to the image corner.
#pragma once

#include <array>
#include <cmath>

#include "base/mat3.h"
#include "tovalin/toolkit/rectification.h"

namespace tov {

struct ImageSize {
    int width = 0;
    int height = 0;
    bool operator==(const ImageSize&) const = default;
};

struct CameraModel {
    double fx = 0, fy = 0, cx = 0, cy = 0;
    double k1 = 0, k2 = 0, k3 = 0;
    double p1 = 0, p2 = 0;  ///< tangential; few users of the model apply them
    double o1 = 0, o2 = 0, o3 = 0;
    double skew = 0;

    double radial(double r2) const {
        const double r = std::sqrt(r2);
        return 1 + r2 * (k1 + r2 * (k2 + r2 * k3)) + r * (o1 + r2 * (o2 + r2 * o3));
    }

    /// The same lens without its skew and tangential part.
    CameraModel radialOnly() const;

    /// The undistorted ray (x, y, 1) of a pixel. Where the polynomial folds back, so that no ray lands there,
    /// the one that comes nearest.
    Vec3 rayOf(double u, double v) const;
};

/// The second camera sees X at R X + T.
struct CameraPair {
    CameraModel camera[2];
    ImageSize calibrated[2];  ///< the images that the principal points refer to; 0 x 0 when not known
    Vec3 rotation{};          ///< as a vector
    Vec3 translation{};

    /// From the 38 values of a _tagRecCalibParam.
    explicit CameraPair(const float* record);

    /// Moves the principal points to centred images of another size.
    void centreOn(ImageSize first, ImageSize second);
    /// Writes the principal points to where the constructor read them.
    void storeCentres(float* record) const;
};

using DistortionCurve = std::array<float, 11>;

/// 100 (g - 1) at tenths of `radius` pixels.
DistortionCurve curveOf(const CameraModel& camera, double radius);

/// Splits a value that holds 100 size + coefficient.
struct PackedSize {
    /// No image is that large, and sizes of damaged records can still be added and subtracted.
    static constexpr int kLargest = 1 << 24;

    int size;
    float rest;
    explicit PackedSize(float packed);
};

}  // namespace tov
