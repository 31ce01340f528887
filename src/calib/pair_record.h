// The 32 doubles that describe a camera pair inside a container.
//
//     0..9    camera 1: fx, fy, cx, cy, skew, k1, k2, k3, packed width, packed height
//     10..19  camera 2
//     20..22  rotation vector, 23..25 the same as three angles in degrees
//     26..28  translation
//     30, 31  when they add up to 0.1 or more: the larger one says same view or wide and tele
#pragma once

#include <array>

#include "base/mat3.h"
#include "base/numeric.h"

namespace tov {

/// A number that holds 100 size + tangential coefficient.
struct Packed {
    int size;
    double rest;

    explicit Packed(double packed) : size(truncSat<int>(packed / 100.0 + 0.5)), rest(packed - size * 100.0) {}
};

struct PairRecord {
    std::array<double, 32> v{};

    double& operator[](size_t i) { return v[i]; }
    double operator[](size_t i) const { return v[i]; }

    /// Rotation as a vector that belongs to the three angles.
    void setRotationVector(const Vec3& r) { v[20] = r[0], v[21] = r[1], v[22] = r[2]; }
    Vec3 angles() const { return {v[23], v[24], v[25]}; }
    void setAngles(const Vec3& degrees) { v[23] = degrees[0], v[24] = degrees[1], v[25] = degrees[2]; }

    /// Half a turn of both cameras about their axes.
    void flip();
};

/// Makes the second camera the first one. A record of floats has what comes before the flags.
void calDataSwapCamerasD(PairRecord& record);
void calDataSwapCamerasF(std::array<float, 29>& record);

/// The rotation vector of three angles in degrees, as calibration records mean them.
Vec3 angleToVector(const Vec3& degrees);

}  // namespace tov
