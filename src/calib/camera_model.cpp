#include "calib/camera_model.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"

namespace tov {

std::array<double, 2> CameraModel::undistorted(double u, double v) const {
    const double x = (u - cx) / fx, y = (v - cy) / fy, distorted = std::hypot(x, y);
    double r = distorted;
    for (int i = 0; i < 50; ++i) {
        const double g = radial(r * r);
        if (!(g > 0.1)) break;  // beyond where the polynomial describes a lens
        const double next = distorted / g;
        const double change = std::fabs(next - r);
        r = next;
        if (change < 1e-12) break;
    }
    const double s = distorted > 0 ? r / distorted : 1;
    return {cx + fx * x * s, cy + fy * y * s};
}

PackedSize::PackedSize(float packed)
    : size(truncSat<int>(static_cast<double>(packed / 100.0f) + 0.5)),
      rest(packed - static_cast<float>(static_cast<double>(size) * 100)) {}

CameraPair::CameraPair(const _tagRecCalibParam& record) {
    const float* const v = record.v;
    for (int i = 0; i < 2; ++i) {
        const float* const c = v + 10 * i;
        const float* const odd = v + 32 + 3 * i;
        const PackedSize width(c[8]), height(c[9]);
        camera[i] = {c[0], c[1],       c[2],        c[3],   c[5],   c[6],
                     c[7], width.rest, height.rest, odd[0], odd[1], odd[2]};
        calibrated[i] = {width.size, height.size};
    }
    if (calibrated[0].width == 0) calibrated[0] = calibrated[1] = {};
    rotation = {v[20], v[21], v[22]};
    for (size_t i = 0; i < 3; ++i) {
        const double t = v[26 + i];
        translation[i] = std::fabs(t) <= 0.05 ? 0 : t;
    }
}

void CameraPair::centreOn(ImageSize first, ImageSize second) {
    const ImageSize now[] = {first, second};
    for (int i = 0; i < 2; ++i) {
        if (calibrated[i].width == 0) continue;
        camera[i].cx -= (calibrated[i].width - now[i].width) * 0.5;
        camera[i].cy -= (calibrated[i].height - now[i].height) * 0.5;
    }
}

DistortionCurve curveOf(const CameraModel& camera, double radius) {
    DistortionCurve curve{};
    for (int i = 1; i <= 10; ++i) {
        const double r = i / 10.0 * radius / camera.fx;
        curve[static_cast<size_t>(i)] = static_cast<float>((camera.radial(r * r) - 1) * 100);
    }
    return curve;
}

}  // namespace tov
