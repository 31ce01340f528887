// Finds out from the pictures how far the cameras have turned since they were calibrated. Not built in yet:
// the calibration is taken as it is.
#pragma once

#include "base/mat3.h"
#include "base/status.h"
#include "engine/postproc/chain.h"

namespace tov {

struct SelfCalibration {
    /// Lead a point of each rectified frame to its corrected place.
    Mat3 main;
    Mat3 aux;
    /// Features found in both frames, and the disparities that they suggest, in whole pixels.
    const PointMatch* points = nullptr;
    int pointCount = 0;
    int smallest = 0;
    int largest = 128;

    bool corrects() const { return !(main == Mat3{} && aux == Mat3{}); }
};

inline Status runSelfCalibration(Plane<const uint8_t>, Plane<const uint8_t>, SelfCalibration& result) {
    result = {};
    return Status::ok;
}

}  // namespace tov
