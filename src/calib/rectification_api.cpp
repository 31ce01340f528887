// The exported functions of tovalin/rectification.h: each names a set of options.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "base/numeric.h"
#include "calib/rectify.h"
#include "calib/rotation.h"

namespace {

using tov::ImageSize;
using tov::RectifyOptions;
using Mode = RectifyOptions::Mode;

tov::MapPlanes planes(float* x, float* y, ImageSize size, uint8_t* mask = nullptr) {
    const ptrdiff_t pitch = size.width * ptrdiff_t{sizeof(float)};
    return {{x, size.width, size.height, pitch},
            {y, size.width, size.height, pitch},
            {mask, size.width, size.height, size.width}};
}

RectifyOptions options(Mode mode, ImageSize in1, ImageSize in2, ImageSize map1, ImageSize map2) {
    RectifyOptions o;
    o.mode = mode;
    o.in[0] = in1, o.in[1] = in2;
    o.out = o.map[0] = map1;
    o.map[1] = map2;
    return o;
}

RectifyOptions withTables(RectifyOptions o, const float* first, const float* second, bool complete) {
    o.useTables = true;
    o.complete = complete;
    o.tables[0] = first, o.tables[1] = second;
    return o;
}

int32_t build(const RectifyOptions& o, const tov::MapPlanes& first, const tov::MapPlanes& second,
              const float* record, _tagRecParameters* found) {
    const auto positive = [](ImageSize s) { return s.width > 0 && s.height > 0; };
    if (!record || !found || !first.x || !first.y || !second.x || !second.y) return TOV_INVALID;
    if (!positive(o.in[0]) || !positive(o.in[1]) || !positive(o.map[0]) || !positive(o.map[1]))
        return TOV_INVALID;
    _tagRecCalibParam copy;
    std::copy_n(record, 38, copy.v);
    const tov::MapPlanes maps[] = {first, second};
    return code(tov::buildRectifyMaps(copy, o, maps, *found));
}

}  // namespace

int32_t KSSC_ParamTransform(const float* in, int32_t count, int32_t width1, int32_t height1, int32_t width2,
                            int32_t height2, const float* extraAngles, float* out, float scale1,
                            float scale2) {
    if (!in || !out || !extraAngles || count != 38) return TOV_INVALID;
    const struct {
        int camera;
        ImageSize now;
        float scale;
    } sides[] = {{0, {width1, height1}, scale1}, {10, {width2, height2}, scale2}};
    const bool packed = tov::PackedSize(in[8]).size != 0;
    if (out != in) std::memmove(out, in, sizeof(float) * 38);
    for (const auto& s : sides) {
        float* const c = out + s.camera;
        const tov::PackedSize width(c[8]), height(c[9]);
        c[8] = width.rest, c[9] = height.rest;
        if (packed) {
            c[2] -= static_cast<float>((width.size - s.now.width) / 2);
            c[3] -= static_cast<float>((height.size - s.now.height) / 2);
        }
        for (int i = 0; i < 4; ++i) c[i] *= s.scale;
    }
    if (std::all_of(extraAngles, extraAngles + 3, [](float a) { return std::fabs(double{a}) <= 1e-7; }))
        return TOV_OK;
    for (int i = 0; i < 3; ++i) out[23 + i] += extraAngles[i];
    const tov::Vec3 v = tov::vectorFromRotation(tov::rotationFromAngles({out[23], out[24], out[25]}));
    for (int i = 0; i < 3; ++i) out[20 + i] = static_cast<float>(v[static_cast<size_t>(i)]);
    return TOV_OK;
}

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
    float from[64];
    std::copy_n(table, count, from);
    for (int i = 0; i < count; ++i) {
        const float at = std::min(now / static_cast<float>(count - 1) * static_cast<float>(i) / old * 10,
                                  static_cast<float>(count - 1));
        const int k = std::min(static_cast<int>(at), count - 2);
        const float part = at - static_cast<float>(k);
        out[i] = (1 - part) * from[k] + part * from[k + 1];
    }
    return TOV_OK;
}

int32_t KSSC_k2Table(int32_t w, int32_t h, float* table, float focal, float k1, float k2, float k3, float o1,
                     float o2, float o3) {
    if (!table) return TOV_INVALID;
    tov::CameraModel camera;
    camera.fx = focal;
    camera.k1 = k1, camera.k2 = k2, camera.k3 = k3;
    camera.o1 = o1, camera.o2 = o2, camera.o3 = o3;
    const tov::DistortionCurve curve = curveOf(camera, std::hypot(double{1} * w, double{1} * h) / 2);
    std::copy(curve.begin(), curve.end(), table);
    return TOV_OK;
}

void KSSC_LargerFOV_Map(int32_t w, int32_t h, int32_t* size, int32_t* margin, float focal, float degrees) {
    const double angle = degrees * std::numbers::pi / 180;
    const double halfW = w / 2, halfH = h / 2;
    const tov::Vec3 q =
        tov::rotationFromVector({angle, -angle, 0}) * tov::Vec3{-halfW / focal, -halfH / focal, 1};
    const auto even = [](double x) { return tov::truncSat<int32_t>(std::fabs(x) + 1) & ~1; };
    margin[0] = even(q[0] / q[2] * focal + halfW);
    margin[1] = even(q[1] / q[2] * focal + halfH);
    size[0] = w + 2 * margin[0];
    size[1] = h + 2 * margin[1];
}

int32_t KSSC_GetRotateImageSize(const float* record, int32_t, int32_t, int32_t w, int32_t h,
                                int32_t* outWidth, int32_t* outHeight) {
    if (!record || !outWidth || !outHeight || w < 1 || h < 1) return TOV_INVALID;
    _tagRecCalibParam copy;
    std::copy_n(record, 38, copy.v);
    const ImageSize canvas = tov::rotatedCanvas(copy, {w, h});
    *outWidth = canvas.width;
    *outHeight = canvas.height;
    return TOV_OK;
}

int32_t KSSC_Gen_WTRectificationMap_W(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW,
                                      int32_t mapH, float* map1x, float* map1y, float* map2x, float* map2y,
                                      const float* record, _tagRecParameters* found) {
    return KSSC_Gen_WTRectificationMap_LargeFOV_W(in1W, in1H, in2W, in2H, mapW, mapH, mapW, mapH, map1x,
                                                  map1y, map2x, map2y, record, found);
}

int32_t KSSC_Gen_WTRectificationMap_LargeFOV_W(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                               int32_t mapW, int32_t mapH, int32_t canvasW, int32_t canvasH,
                                               float* map1x, float* map1y, float* map2x, float* map2y,
                                               const float* record, _tagRecParameters* found) {
    const ImageSize map{mapW, mapH}, canvas{canvasW, canvasH};
    return build(options(Mode::mainStays, {in1W, in1H}, {in2W, in2H}, map, canvas), planes(map1x, map1y, map),
                 planes(map2x, map2y, canvas), record, found);
}

int32_t KSSC_Gen_WTRectificationMap_WUsingTable(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                                float* map2x, float* map2y, const float* record,
                                                _tagRecParameters* found, int32_t complete,
                                                const float* table1, const float* table2) {
    return KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable(in1W, in1H, in2W, in2H, mapW, mapH, mapW, mapH,
                                                            map1x, map1y, map2x, map2y, record, found,
                                                            complete, table1, table2);
}

int32_t KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH, int32_t canvasW,
    int32_t canvasH, float* map1x, float* map1y, float* map2x, float* map2y, const float* record,
    _tagRecParameters* found, int32_t complete, const float* table1, const float* table2) {
    const ImageSize map{mapW, mapH}, canvas{canvasW, canvasH};
    const RectifyOptions o = options(Mode::mainStays, {in1W, in1H}, {in2W, in2H}, map, canvas);
    return build(withTables(o, table1, table2, complete != 0 && table1 && table2), planes(map1x, map1y, map),
                 planes(map2x, map2y, canvas), record, found);
}

int32_t KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst(int32_t in1W, int32_t in1H, int32_t in2W,
                                                               int32_t in2H, int32_t mapW, int32_t mapH,
                                                               float* map1x, float* map1y, float* map2x,
                                                               float* map2y, const float* record,
                                                               _tagRecParameters* found, const float* table1,
                                                               const float* table2) {
    const ImageSize map{mapW, mapH};
    RectifyOptions o =
        withTables(options(Mode::mainStays, {in1W, in1H}, {in2W, in2H}, map, map), table1, table2, true);
    o.polynomialFirst = true;
    return build(o, planes(map1x, map1y, map), planes(map2x, map2y, map), record, found);
}

int32_t KSSC_Gen_WTRectification_diagonal(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                          int32_t map1W, int32_t map1H, int32_t map2W, int32_t map2H,
                                          const float* record, int32_t outW, int32_t outH, float* map1x,
                                          float* map1y, float* map2x, float* map2y, _tagRecParameters* found,
                                          uint8_t* mask1, uint8_t* mask2) {
    const ImageSize map1{map1W, map1H}, map2{map2W, map2H};
    RectifyOptions o = options(Mode::anyAngle, {in1W, in1H}, {in2W, in2H}, map1, map2);
    o.out = {outW, outH};
    return build(o, planes(map1x, map1y, map1, mask1), planes(map2x, map2y, map2, mask2), record, found);
}

int32_t KSSC_Gen_WTRectification_diagonal_UsingTable(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                     int32_t map1W, int32_t map1H, int32_t map2W,
                                                     int32_t map2H, const float* record, int32_t outW,
                                                     int32_t outH, float* map1x, float* map1y, float* map2x,
                                                     float* map2y, _tagRecParameters* found, uint8_t* mask1,
                                                     uint8_t* mask2, int32_t complete, const float* table1,
                                                     const float* table2) {
    const ImageSize map1{map1W, map1H}, map2{map2W, map2H};
    RectifyOptions o = options(Mode::anyAngle, {in1W, in1H}, {in2W, in2H}, map1, map2);
    o.out = {outW, outH};
    return build(withTables(o, table1, table2, complete != 0 && table1 && table2),
                 planes(map1x, map1y, map1, mask1), planes(map2x, map2y, map2, mask2), record, found);
}

int32_t KSSC_Gen_WTiRectTeleMap(int32_t w, int32_t h, float* mapx, float* mapy,
                                const _tagRecParameters* found) {
    if (!mapx || !mapy || !found || w < 1 || h < 1) return TOV_INVALID;
    return code(tov::buildInverseMap(*found, {}, planes(mapx, mapy, {w, h})));
}

int32_t KSSC_Gen_WTiRectTeleMap_UsingTable(int32_t w, int32_t h, float* mapx, float* mapy,
                                           const _tagRecParameters* found, const float* table,
                                           int32_t complete) {
    if (!mapx || !mapy || !found || w < 1 || h < 1) return TOV_INVALID;
    return code(tov::buildInverseMap(*found, withTables({}, table, nullptr, complete != 0 && table),
                                     planes(mapx, mapy, {w, h})));
}

int32_t KSSC_Gen_WTiRectTeleMap_WTUsingTableUndistortFirst(int32_t w, int32_t h, float* mapx, float* mapy,
                                                           const float* table,
                                                           const _tagRecParameters* found) {
    if (!mapx || !mapy || !found || w < 1 || h < 1) return TOV_INVALID;
    RectifyOptions o = withTables({}, table, nullptr, true);
    o.polynomialFirst = true;
    return code(tov::buildInverseMap(*found, o, planes(mapx, mapy, {w, h})));
}
