// Turning and scaling a picture in one step.
#pragma once

#include <cmath>

#include "base/numeric.h"
#include "nn/portable/operator.h"

namespace tov::nn::portable {

/// Positions have 16 bits after the point.
inline constexpr int kPoint = 16;
inline constexpr float kOne = 1 << kPoint;

/// Output pixel (x, y) sees input pixel (u + x acrossU + y downU, v + x acrossV + y downV).
struct Turn {
    int64_t u, v, acrossU, acrossV, downU, downV;

    Turn(const CropRotateResizeOp& op, int h, int w) {
        const float scaleY = op.zoom * static_cast<float>(op.crop_h) / static_cast<float>(h);
        const float scaleX = op.zoom * static_cast<float>(op.crop_w) / static_cast<float>(w);
        const auto angle = static_cast<float>(op.angle * 3.141592653 / 180.0);
        const float c = std::cos(angle), s = std::sin(angle);
        const float x = static_cast<float>(op.dst_center_x), y = static_cast<float>(op.dst_center_y);
        const auto fixed = [](float a) { return int64_t{truncSat<int32_t>(a * kOne)}; };
        acrossU = fixed(c * scaleX);
        acrossV = -fixed(s * scaleX);
        downU = fixed(s * scaleY);
        downV = fixed(c * scaleY);
        u = fixed(static_cast<float>(op.center_x) - (c * scaleX * x + s * scaleY * y));
        v = fixed(static_cast<float>(op.center_y) - (-s * scaleX * x + c * scaleY * y));
    }
};

template <class T>
T sample(const T* plane, ptrdiff_t pitch, int64_t u, int64_t v) {
    constexpr int64_t kFraction = (1 << kPoint) - 1;
    const T *const upper = plane + (v >> kPoint) * pitch + (u >> kPoint), *const lower = upper + pitch;
    const auto blend = [](int64_t a, int64_t b, int64_t fraction) {
        return a + ((b - a) * fraction >> kPoint);
    };
    return static_cast<T>(blend(blend(upper[0], upper[1], u & kFraction),
                                blend(lower[0], lower[1], u & kFraction), v & kFraction));
}

/// Whether the pixel and its neighbours to the right and below lie inside.
inline bool inside(int64_t u, int64_t v, int h, int w) {
    return u >= 0 && v >= 0 && (u >> kPoint) < w - 1 && (v >> kPoint) < h - 1;
}

template <class T>
void turn(const Turn& t, const Tensor<T>& in, const Tensor<T>& out) {
    for (int c = 0; c < out.c; ++c) {
        for (int y = 0; y < out.h; ++y) {
            int64_t u = t.u + y * t.downU, v = t.v + y * t.downV;
            for (int x = 0; x < out.w; ++x, u += t.acrossU, v += t.acrossV) {
                out.at(0, c, y, x) = inside(u, v, in.h, in.w) ? sample(in.planeAt(0, c), in.row, u, v) : T{0};
            }
        }
    }
}

}  // namespace tov::nn::portable
