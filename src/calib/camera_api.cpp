// The exported functions of tovalin/toolkit/rectification.h that deal with camera parameters and single
// points.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/numeric.h"
#include "calib/camera_model.h"
#include "calib/rectify.h"
#include "calib/rotation.h"

using tov::CameraModel;
using tov::ImageSize;
using tov::Mat3;
using tov::Vec3;

namespace {

void store(const Vec3& v, float* out) {
    std::transform(v.begin(), v.end(), out, [](double x) { return static_cast<float>(x); });
}

// Expects eight distortion values. d[2] and d[3] go unread and the tangential terms stay 0, so the
// lens is purely radial.
CameraModel cameraOf(const float* distortion, const float* focal, const float* centre) {
    const float* const d = distortion;
    return {focal[0], focal[1], centre[0], centre[1], d[0], d[1], d[4], 0, 0, d[5], d[6], d[7]};
}

Mat3 matrixOf(double fx, double fy, double cx, double cy, double skew = 0) {
    return {{fx, skew, cx, 0, fy, cy, 0, 0, 1}};
}

}  // namespace

int32_t KSSC_ParamTransform(const float* in, int32_t count, int32_t width1, int32_t height1, int32_t width2,
                            int32_t height2, const float* extraAngles, float* out, float scale1,
                            float scale2) {
    if (!in || !out || !extraAngles || count < 29 || count > 38) return TOV_INVALID;
    const struct {
        int camera;
        ImageSize now;
        float scale;
    } sides[] = {{0, {width1, height1}, scale1}, {10, {width2, height2}, scale2}};
    // Must be read before the loop, which strips the sizes from out, and out may be the same
    // record as in. As in CameraPair, the first width alone tells whether sizes are known.
    const bool packed = tov::PackedSize(in[8]).size != 0;
    std::memmove(out, in, sizeof(float) * static_cast<size_t>(count));
    for (const auto& s : sides) {
        float* const c = out + s.camera;
        const tov::PackedSize width(c[8]), height(c[9]);
        // Only the coefficients stay, so another pass over the result finds no sizes and leaves
        // the centres unshifted.
        c[8] = width.rest, c[9] = height.rest;
        if (packed) {
            // The shift counts unscaled pixels and so comes before the scaling: a centre of 960 in
            // a width of 1920, cut to 1280 and scaled by 0.5, becomes 640 and then 320.
            c[2] -= static_cast<float>((width.size - s.now.width) / 2);
            c[3] -= static_cast<float>((height.size - s.now.height) / 2);
        }
        for (int i = 0; i < 4; ++i) c[i] *= s.scale;
    }
    // Without an extra turn the stored vector stays untouched. Otherwise the degrees at 23 take
    // the extra and the vector at 20 is computed anew from them, so that both describe one
    // rotation.
    if (std::all_of(extraAngles, extraAngles + 3, [](float a) { return std::fabs(double{a}) <= 1e-7; }))
        return TOV_OK;
    for (int i = 0; i < 3; ++i) out[23 + i] += extraAngles[i];
    return KSSC_Angle2Rad(out + 23, out + 20);
}

// Resamples the table for a centred image of another size. With 11 entries, 800 x 600 centred on
// (400, 300) and a new size of 400 x 300, the corner distance falls from 500 to 250, so entry i
// reads at i / 2: entry 5 becomes the mean of the old 2 and 3, entry 10 the old 5.
int32_t KSSC_DistortionTransform(const float* table, int32_t count, int32_t width, int32_t height,
                                 int32_t newWidth, int32_t newHeight, float* out, float cx, float cy) {
    if (!table || !out || count < 2 || count > 64) return TOV_INVALID;
    const float halfW = static_cast<float>(width / 2), halfH = static_cast<float>(height / 2);
    // The corner that the table's last entry stands for.
    const float w = static_cast<float>(width), h = static_cast<float>(height);
    const float dx = halfW < cx && halfH != cy ? cx : w - cx;
    const float dy = halfW != cx && halfH < cy ? cy : h - cy;
    const float old = std::hypot(dx, dy);
    const float now = std::hypot(dx - (halfW - static_cast<float>(newWidth / 2)),
                                 dy - (halfH - static_cast<float>(newHeight / 2)));
    if (!(old > 0) || !std::isfinite(now)) return TOV_INVALID;
    // The copy lets out be the table itself.
    float from[64];
    std::copy_n(table, count, from);
    for (int i = 0; i < count; ++i) {
        const float at = std::min(now / static_cast<float>(count - 1) * static_cast<float>(i) / old * 10,
                                  static_cast<float>(count - 1));
        // Keeps k + 1 inside the table. Radii beyond the old corner were cut to the last entry,
        // and there part is 1.
        const int k = std::min(static_cast<int>(at), count - 2);
        const float part = at - static_cast<float>(k);
        out[i] = (1 - part) * from[k] + part * from[k + 1];
    }
    return TOV_OK;
}

int32_t KSSC_k2Table(int32_t w, int32_t h, float* table, float focal, float k1, float k2, float k3, float o1,
                     float o2, float o3) {
    if (!table) return TOV_INVALID;
    // The table reaches to half the diagonal. For 1600 x 1200, a focal length of 1000 and k1 =
    // -0.1 alone, its last entry stands at r = 1 and is -10.
    const CameraModel camera{focal, focal, 0, 0, k1, k2, k3, 0, 0, o1, o2, o3};
    const tov::DistortionCurve curve = curveOf(camera, std::hypot(double{1} * w, double{1} * h) / 2);
    std::copy(curve.begin(), curve.end(), table);
    return TOV_OK;
}

void KSSC_LargerFOV_Map(int32_t w, int32_t h, int32_t* size, int32_t* margin, float focal, float degrees) {
    const double angle = degrees * tov::kRectifyPi / 180;
    const double halfW = w / 2, halfH = h / 2;
    const Vec3 q = tov::rotationFromVector({angle, -angle, 0}) * Vec3{-halfW / focal, -halfH / focal, 1};
    // A corner that the tilt brings level with the camera would be infinitely far away.
    const auto even = [](double x) {
        // Cuts to an even number: 10.4 becomes 11, then 10. The cap is even itself, so the mask
        // leaves it alone.
        return std::min(tov::truncSat<int32_t>(std::fabs(x) + 1), 1 << 16) & ~1;
    };
    margin[0] = even(q[0] / q[2] * focal + halfW);
    margin[1] = even(q[1] / q[2] * focal + halfH);
    size[0] = w + 2 * margin[0];
    size[1] = h + 2 * margin[1];
}

int32_t KSSC_GetRotateImageSize(const float* record, int32_t, int32_t, int32_t w, int32_t h,
                                int32_t* outWidth, int32_t* outHeight) {
    if (!record || !outWidth || !outHeight || w < 1 || h < 1) return TOV_INVALID;
    const ImageSize canvas = tov::rotatedCanvas(record, {w, h});
    *outWidth = canvas.width;
    *outHeight = canvas.height;
    return TOV_OK;
}

// Goes through the matrix, since three angles in radians are not a rotation vector. The input is
// read before the first write, so both arrays may be the same.
int32_t KSSC_Angle2Rad(const float* degrees, float* vector) {
    if (!degrees || !vector) return TOV_INVALID;
    store(vectorFromRotation(tov::rotationFromAngles({degrees[0], degrees[1], degrees[2]})), vector);
    return TOV_OK;
}

int32_t KSSC_Rad2Angle(const float* vector, float* degrees) {
    if (!vector || !degrees) return TOV_INVALID;
    const Mat3 r = tov::rotationFromVector({vector[0], vector[1], vector[2]});
    // Rounding can push r(2, 0) slightly past 1, where asin would give NaN. At 1 or -1 itself the
    // other two angles are no longer unique.
    const Vec3 angles{std::atan2(-r(2, 1), r(2, 2)), std::asin(std::clamp(r(2, 0), -1.0, 1.0)),
                      std::atan2(-r(1, 0), r(0, 0))};
    store(tov::scaled(angles, 180 / tov::kRectifyPi), degrees);
    return TOV_OK;
}

// With a focal length of 1000 and k1 = 0.1 alone, a point 500 to the right of the centre has g =
// 1.025 and lands at 512.5.
int32_t KSSC_distortedPoints(const float* distortion, const void*, const float* focal, const float* centre,
                             const float* point, float* out) {
    if (!distortion || !focal || !centre || !point || !out) return TOV_INVALID;
    const CameraModel c = cameraOf(distortion, focal, centre);
    const double x = (point[0] - c.cx) / c.fx, y = (point[1] - c.cy) / c.fy, g = c.radial(x * x + y * y);
    out[0] = static_cast<float>(c.cx + c.fx * x * g);
    out[1] = static_cast<float>(c.cy + c.fy * y * g);
    return TOV_OK;
}

int32_t KSSC_undistortedPoints(const float* distortion, const void*, const float* focal, const float* centre,
                               const float* point, float* out) {
    if (!distortion || !focal || !centre || !point || !out) return TOV_INVALID;
    const CameraModel c = cameraOf(distortion, focal, centre);
    const Vec3 ray = c.rayOf(point[0], point[1]);
    out[0] = static_cast<float>(c.cx + c.fx * ray[0]);
    out[1] = static_cast<float>(c.cy + c.fy * ray[1]);
    return TOV_OK;
}

void undistortionPoints(const float* from, float* to, int32_t count, const _undistPoints* u) {
    const CameraModel camera{u->fx, u->fy, u->cx, u->cy, u->k1, u->k2,  u->k3,
                             0,     0,     u->o1, u->o2, u->o3, u->skew};
    for (int32_t i = 0; i < count; ++i) {
        const Vec3 ray = camera.rayOf(from[2 * i], from[2 * i + 1]);
        to[2 * i] = static_cast<float>(u->idealCx + u->idealFx * ray[0]);
        to[2 * i + 1] = static_cast<float>(u->idealCy + u->idealFy * ray[1]);
    }
}

// Writes the moved centres into the record but leaves its sizes there, so another call with the
// same record moves them again where the sizes differ.
void KSSC_WTGetHMatrix_W(int32_t w, int32_t h, float* record, float* first, float* second) {
    tov::CameraPair pair(record);
    pair.centreOn({w, h}, {w, h});
    pair.storeCentres(record);
    const CameraModel& main = pair.camera[0];
    const Mat3 turns[] = {{}, tov::rotationFromVector(tov::scaled(pair.rotation, -1))};
    float* const out[] = {first, second};
    for (int i = 0; i < 2; ++i) {
        const CameraModel& c = pair.camera[i];
        // Read from the right: a pixel becomes a ray by the camera's own centre and skew, is
        // turned, and is drawn around the main camera's centre, which both results share.
        const Mat3 m = matrixOf(c.fx, c.fy, main.cx, main.cy) * turns[i] *
                       inverse(matrixOf(c.fx, c.fy, c.cx, c.cy, c.skew));
        std::transform(m.m.begin(), m.m.end(), out[i], [](double x) { return static_cast<float>(x); });
    }
}

// Writes eight floats, the corners clockwise from the top left. The first lens is undone, the
// second not applied, and the translation left out, as fits distant points. The record must carry
// its image sizes, since the corners come from them.
void KSSC_teleMap2WideBlock(const float* record, const void*, float* corners) {
    const tov::CameraPair pair(record);
    const CameraModel main = pair.camera[0].radialOnly(), &second = pair.camera[1];
    const Mat3 toSecond =
        matrixOf(second.fx, second.fy, second.cx, second.cy) * tov::rotationFromVector(pair.rotation);
    const double right = pair.calibrated[0].width - 1, bottom = pair.calibrated[0].height - 1;
    for (const auto& [x, y] : {std::pair{0.0, 0.0}, {right, 0.0}, {right, bottom}, {0.0, bottom}}) {
        const Vec3 q = toSecond * main.rayOf(x, y);
        *corners++ = static_cast<float>(q[0] / q[2]);
        *corners++ = static_cast<float>(q[1] / q[2]);
    }
}
