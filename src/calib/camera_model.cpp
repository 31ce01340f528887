/*
 * Unpacks a flat calibration record into two cameras and does the lens arithmetic on them. The
 * constructor splits sizes from coefficients, centreOn uses those sizes to shift the principal
 * points, and storeCentres puts these back into a record. rayOf inverts the radial curve step by
 * step, while curveOf samples it forwards.
 */
#include "calib/camera_model.h"

#include <cmath>

#include "base/numeric.h"

namespace tov {

CameraModel CameraModel::radialOnly() const {
    CameraModel c = *this;
    c.p1 = c.p2 = c.skew = 0;
    return c;
}

Vec3 CameraModel::rayOf(double u, double v) const {
    // How the distorted radius grows with the undistorted one. Where it stops growing, the lens's picture
    // would fold back, and the polynomial no longer describes it.
    const auto growth = [&](double r) {
        const double r2 = r * r;
        // The derivative of r * radial(r * r), which is also the divisor of the Newton step.
        return 1 + r2 * (3 * k1 + r2 * (5 * k2 + r2 * 7 * k3)) + r * (2 * o1 + r2 * (4 * o2 + r2 * 6 * o3));
    };
    // A long step could reach the far side of the fold, where it seems to grow again.
    const auto folds = [&](double from, double to) {
        constexpr int parts = 16;
        // Written as a negated comparison so that NaN counts as a fold too. The bound of 0.01
        // keeps the divisor away from 0.
        for (int i = 1; i <= parts; ++i)
            if (!(growth(from + (to - from) * i / parts) > 0.01)) return true;
        return false;
    };
    const double y0 = (v - cy) / fy, x0 = (u - cx) / fx - skew * y0;
    double x = 0, y = 0, r = 0;
    // Newton's method along the radius; the small tangential part follows from the ray found so far.
    for (int i = 0; i < 50; ++i) {
        const double tx = x0 - (2 * p1 * x * y + p2 * (r * r + 2 * x * x));
        const double ty = y0 - (2 * p2 * x * y + p1 * (r * r + 2 * y * y));
        const double target = std::hypot(tx, ty);
        double next = r + (target - r * radial(r * r)) / growth(r);
        // Halving pulls the step back before the fold. A pixel that no ray reaches thus ends close
        // to the fold instead of jumping across it.
        for (int k = 0; k < 30 && folds(r, next); ++k) next = (next + r) / 2;
        const double scale = target > 0 ? next / target : 0;
        const double change = std::hypot(tx * scale - x, ty * scale - y);
        x = tx * scale;
        y = ty * scale;
        r = next;
        if (!(change > 1e-13)) break;
    }
    return {x, y, 1};
}

// Adding 0.5 before truncating also suits negative coefficients: 191999.95 gives 1920 and about
// -0.05. size must stay declared before rest, which is computed from it.
PackedSize::PackedSize(float packed)
    : size(clampTo(truncSat<int>(static_cast<double>(packed / 100.0f) + 0.5), -kLargest, kLargest)),
      rest(packed - static_cast<float>(static_cast<double>(size) * 100)) {}

CameraPair::CameraPair(const float* v) {
    for (int i = 0; i < 2; ++i) {
        const float* const c = v + 10 * i;
        const float* const odd = v + 32 + 3 * i;
        const PackedSize width(c[8]), height(c[9]);
        camera[i] = {c[0],       c[1],        c[2],   c[3],   c[5],   c[6], c[7],
                     width.rest, height.rest, odd[0], odd[1], odd[2], c[4]};
        calibrated[i] = {width.size, height.size};
    }
    if (calibrated[0].width == 0) calibrated[0] = calibrated[1] = {};
    rotation = {v[20], v[21], v[22]};
    translation = {v[26], v[27], v[28]};
}

// The calibrated sizes stay as they are, so a second call would shift again. From 4000 to 3000
// columns cx drops by 500.
void CameraPair::centreOn(ImageSize first, ImageSize second) {
    if (calibrated[0].width == 0) return;
    const ImageSize now[] = {first, second};
    for (int i = 0; i < 2; ++i) {
        camera[i].cx -= (calibrated[i].width - now[i].width) * 0.5;
        camera[i].cy -= (calibrated[i].height - now[i].height) * 0.5;
    }
}

void CameraPair::storeCentres(float* record) const {
    for (int i = 0; i < 2; ++i) {
        record[10 * i + 2] = static_cast<float>(camera[i].cx);
        record[10 * i + 3] = static_cast<float>(camera[i].cy);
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
