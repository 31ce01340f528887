// Operators that cut a region out of a picture and scale, or turn and scale it in one step. Only the first
// image of a batch is read.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/numeric.h"
#include "nn/graph/scratch.h"
#include "nn/portable/crop.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// Positions have 16 bits after the point.
constexpr int kPoint = 16;
constexpr float kOne = 1 << kPoint;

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
bool inside(int64_t u, int64_t v, int h, int w) {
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

}  // namespace

NetStatus cropResize(TovN_Net_Stru* net, CropResizeOp& op) {
    constexpr int kPlanes = 3;
    if (!holds<uint8_t>(bottom(net, op)) || !holds<uint8_t>(top(net, op))) return NetStatus::invalid;
    if (op.resize_mode > kCropNearest) return NetStatus::invalid;
    const auto in = tensor<uint8_t>(bottom(net, op)), out = tensor<uint8_t>(top(net, op));
    if (in.c < kPlanes || out.c < kPlanes || in.n < 1 || out.n < 1) return NetStatus::invalid;
    if (!cropFits(op.offset_x, op.crop_w, in.w) || !cropFits(op.offset_y, op.crop_h, in.h)) {
        return NetStatus::invalid;
    }
    CropTables tables(scratch(net));
    if (!tables.make(op.resize_mode, op.crop_h, op.crop_w, out.h, out.w)) return NetStatus::noMemory;
    for (int c = 0; c < kPlanes; ++c) {
        const uint8_t* const region = &in.at(0, c, op.offset_y, op.offset_x);
        for (int y = 0; y < out.h; ++y) {
            for (int x = 0; x < out.w; ++x) out.at(0, c, y, x) = tables.sample(region, in.row, x, y);
        }
    }
    return NetStatus::ok;
}

NetStatus cropRotateResize(TovN_Net_Stru* net, CropRotateResizeOp& op) {
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    return forIntegers(inBlob, outBlob, NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        const auto in = tensor<T>(inBlob), out = tensor<T>(outBlob);
        const bool known = in.c == out.c && (in.c == 1 || (in.c == 3 && holds<uint8_t>(inBlob)));
        if (!known || in.n < 1 || out.n < 1) return NetStatus::invalid;
        turn(Turn(op, out.h, out.w), in, out);
        return NetStatus::ok;
    });
}

}  // namespace tov::nn::portable
