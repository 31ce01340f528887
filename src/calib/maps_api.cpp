// The exported functions of tovalin/toolkit/rectification_maps.h.
#include "tovalin/toolkit/rectification_maps.h"

#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "calib/build_map.h"
#include "calib/curve_factor.h"
#include "calib/rectify.h"

using namespace tov;

namespace {

/// Entries behind the largest radius that a canvas shows.
constexpr int kSpare = 500;

template <class... P>
bool missing(const P*... pointers) {
    return (!pointers || ...);
}

Mat3 wide(const float* m) {
    Mat3 r;
    std::copy_n(m, 9, r.m.begin());
    return r;
}
void store(const Mat3& m, _tag_Matrix3f& out) {
    std::transform(m.m.begin(), m.m.end(), out.m, [](double v) { return static_cast<float>(v); });
}

/// The left 3 x 3 part of a projection.
Mat3 leftOf(const tag_TovMatf& p) {
    Mat3 r;
    for (int y = 0; y < 3; ++y) std::copy_n(p.data + int64_t{y} * p.cols, 3, &r(y, 0));
    return r;
}
void storeProjection(const Mat3& m, tag_TovMatf& p) {
    for (int y = 0; y < 3; ++y) {
        for (int x = 0; x < 4; ++x) p.data[4 * y + x] = x < 3 ? static_cast<float>(m(y, x)) : 0;
    }
}

bool isProjection(const tag_TovMatf* p, int cols = 3) {
    return p && p->data && p->rows == 3 && p->cols >= cols;
}

const float kIdeal[8] = {};

CameraModel cameraOf(const float* c, const float* d = kIdeal) {
    return {c[0], c[1], c[2], c[3], d[0], d[1], d[4], d[2], d[3], d[5], d[6], d[7]};
}

MapPlanes planesOf(const tag_TovMatf& x, const tag_TovMatf& y, uint8_t* mask = nullptr) {
    const ptrdiff_t pitch = ptrdiff_t{x.cols} * 4;
    return {{x.data, x.cols, x.rows, pitch}, {y.data, x.cols, x.rows, pitch}, {mask, x.cols, x.rows, x.cols}};
}
bool areMaps(const tag_TovMatf* x, const tag_TovMatf* y) {
    return x && y && x->data && y->data && x->rows == y->rows && x->cols == y->cols;
}

/// The last entry that a map of this size asks its lookup for.
int lastEntry(const Mat3& toRay, ImageSize size, const CameraModel& c) {
    _tag_Matrix3f m;
    store(toRay, m);
    int32_t largest = 0;
    findMaxR2(m.m, size.width, size.height, static_cast<float>(c.fx), static_cast<float>(c.fy), &largest);
    return largest >> 10;
}

/// Calls build(pool, ray of a pixel) unless something is missing.
template <class Build>
int32_t buildFor(const _tag_Matrix3f* rotation, const tag_TovMatf* projection, const tag_TovMatf* mapx,
                 const tag_TovMatf* mapy, Build build) {
    if (!rotation || !isProjection(projection) || !areMaps(mapx, mapy)) return TOV_INVALID;
    const OwnPool pool;
    build(pool, inverse(leftOf(*projection) * wide(rotation->m)));
    return TOV_OK;
}

ImageSize sizeOf(const int32_t* s) { return {s[0], s[1]}; }

/// Invalid: impossible sizes and modes.
Status optionsOf(const int32_t* in1, const int32_t* in2, const int32_t* out1, const int32_t* out2,
                 const int32_t* canvas1, int32_t mode, RectifyOptions& o) {
    using Mode = RectifyOptions::Mode;
    constexpr Mode modes[] = {Mode::centred, Mode::mainStays, Mode::anyAngle};
    if (missing(in1, in2, out1, out2, canvas1) || mode < 0 || mode > 2) return Status::invalid;
    o.mode = modes[mode];
    o.in[0] = sizeOf(in1), o.in[1] = sizeOf(in2);
    o.map[0] = sizeOf(mode == 2 ? canvas1 : out1), o.map[1] = sizeOf(out2);
    o.out = sizeOf(out1);
    return Status::ok;
}

/// What describes a rectification, without any map. It also checks the record and the sizes.
Status describe(const float* record, const RectifyOptions& o, _tagRecParameters& found) {
    const MapPlanes none[2];
    return buildRectifyMaps(nullptr, record, o, none, found);
}

Status makeLookup(const Mat3& toRay, ImageSize canvas, const CameraModel& c, const float* table,
                  float*& out) {
    const int last = lastEntry(toRay, canvas, c);
    Buf<float> lookup = Buf<float>::zeroed(int64_t{last} + kSpare);
    if (!lookup) return Status::noMemory;
    findDisMapMultiThread(table, last, static_cast<float>(c.cx), static_cast<float>(c.cy), lookup.data());
    out = lookup.release();
    return Status::ok;
}

/// Both lookups, or none.
Status makeLookups(const Mat3 toRay[2], const int32_t* canvas1, const int32_t* canvas2,
                   const CameraPair& pair, const float* table1, const float* table2, float** lookup1,
                   float** lookup2) {
    TOV_TRY(makeLookup(toRay[0], sizeOf(canvas1), pair.camera[0], table1, *lookup1));
    const Status second = makeLookup(toRay[1], sizeOf(canvas2), pair.camera[1], table2, *lookup2);
    if (second != Status::ok) {
        PlatMemFree(nullptr, *lookup1);
        *lookup1 = nullptr;
    }
    return second;
}

/// What callers build their maps from: cameras of the images that were given.
void storePair(const CameraPair& pair, float* record) {
    pair.storeCentres(record);
    const Vec3 t = withoutNoise(pair.translation);
    std::transform(t.begin(), t.end(), record + 26, [](double v) { return static_cast<float>(v); });
}

void takeMeasured(const float* measured, float* table) {
    if (measured) std::copy(measured + 1, measured + 11, table + 1);
}

}  // namespace

int32_t innerRectify(float* record, const int32_t* in1, const int32_t* in2, const int32_t* out1,
                     const int32_t* out2, const int32_t* canvas1, const int32_t*, int32_t mode,
                     _tag_Matrix3f* rotation1, _tag_Matrix3f* rotation2, float* lens1, float* lens2,
                     tag_TovMatf* projection1, tag_TovMatf* projection2, _tagRecParameters* found) {
    RectifyOptions o;
    if (missing(record, rotation1, rotation2, lens1, lens2, found) || !isProjection(projection1, 4) ||
        !isProjection(projection2, 4) || optionsOf(in1, in2, out1, out2, canvas1, mode, o) != Status::ok)
        return TOV_INVALID;
    if (const Status s = describe(record, o, *found); s != Status::ok) return code(s);
    CameraPair pair(record);
    pair.centreOn(o.in[0], o.in[1]);
    const Rectification r = rectificationOf(pair, o);
    store(r.camera[0].rotation, *rotation1);
    store(r.camera[1].rotation, *rotation2);
    storeProjection(r.camera[0].projection, *projection1);
    storeProjection(r.camera[1].projection, *projection2);
    float* const lenses[] = {lens1, lens2};
    for (int i = 0; i < 2; ++i) {
        const CameraModel& c = pair.camera[i];
        const double values[] = {c.k1, c.k2, c.p1, c.p2, c.k3, c.o1, c.o2, c.o3};
        std::transform(values, values + 8, lenses[i], [](double v) { return static_cast<float>(v); });
    }
    storePair(pair, record);
    return TOV_OK;
}

int32_t innerRectify_UsingTable(float* record, const int32_t* in1, const int32_t* in2, const int32_t* out1,
                                const int32_t* out2, const int32_t* canvas1, const int32_t* canvas2,
                                int32_t mode, bool useMeasured, const float* measured1,
                                const float* measured2, _tag_Matrix3f* toRay1, _tag_Matrix3f* toRay2,
                                float* table1, float* table2, float** lookup1, float** lookup2,
                                _tagRecParameters* found) {
    RectifyOptions o;
    if (missing(record, canvas2, toRay1, toRay2, table1, table2, lookup1, lookup2, found) ||
        optionsOf(in1, in2, out1, out2, canvas1, mode, o) != Status::ok)
        return TOV_INVALID;
    o.useTables(useMeasured, measured1, measured2);
    if (const Status s = describe(record, o, *found); s != Status::ok) return code(s);
    CameraPair pair(record);
    pair.centreOn(o.in[0], o.in[1]);
    const Rectification r = rectificationOf(pair, o);
    Mat3 toRay[2];
    float* const tables[] = {table1, table2};
    for (int i = 0; i < 2; ++i) {
        toRay[i] = inverse(r.camera[i].projection * r.camera[i].rotation);
        const DistortionCurve curve = curveFor(pair, o, i);
        std::copy(curve.begin(), curve.end(), tables[i]);
    }
    store(toRay[0], *toRay1);
    store(toRay[1], *toRay2);
    const Status made = makeLookups(toRay, canvas1, canvas2, pair, table1, table2, lookup1, lookup2);
    if (made != Status::ok) return code(made);
    storePair(pair, record);
    return TOV_OK;
}

int32_t innerUndistort_UsingTable(float* record, const int32_t* in1, const int32_t* in2, const int32_t* out1,
                                  const int32_t*, const int32_t* canvas1, const int32_t* canvas2,
                                  const float* measured1, const float* measured2, _tag_Matrix3f* toRay1,
                                  _tag_Matrix3f* toRay2, float* table1, float* table2, float** lookup1,
                                  float** lookup2) {
    RectifyOptions o;
    _tagRecParameters found{};
    if (missing(record, canvas2, toRay1, toRay2, table1, table2, lookup1, lookup2) ||
        optionsOf(in1, in2, out1, in2, canvas1, 1, o) != Status::ok)
        return TOV_INVALID;
    if (const Status s = describe(record, o, found); s != Status::ok) return code(s);
    if (measured1 && measured2) takeMeasured(measured1, table1), takeMeasured(measured2, table2);
    CameraPair pair(record);
    pair.centreOn(o.in[0], o.in[1]);
    const double scale = static_cast<double>(o.out.width) / o.in[0].width;
    Mat3 toRay[2];
    for (int i = 0; i < 2; ++i) {
        const CameraModel& c = pair.camera[i];
        toRay[i] = inverse(Mat3{{scale * c.fx, 0, scale * c.cx, 0, scale * c.fy, scale * c.cy, 0, 0, 1}});
    }
    store(toRay[0], *toRay1);
    store(toRay[1], *toRay2);
    const Status made = makeLookups(toRay, canvas1, canvas2, pair, table1, table2, lookup1, lookup2);
    if (made == Status::ok) pair.storeCentres(record);
    return code(made);
}

int32_t innerUndistortTele_UsingTable(const float* camera, const tag_TovMatf* projection,
                                      _tag_Matrix3f rotation, int32_t w, int32_t h, const float* measured,
                                      _tag_Matrix3f* toRay, float* table, float** lookup) {
    if (missing(camera, toRay, table, lookup) || !isProjection(projection) || w < 1 || h < 1)
        return TOV_INVALID;
    takeMeasured(measured, table);
    const Mat3 ray = inverse(leftOf(*projection) * wide(rotation.m));
    store(ray, *toRay);
    return code(makeLookup(ray, {w, h}, cameraOf(camera), table, *lookup));
}

void findMaxR2(const float* toRay, int32_t w, int32_t h, float fx, float fy, int32_t* out) {
    const Mat3 m = wide(toRay);
    double largest = 0;
    const int columns[] = {0, w / 2, w - 1}, rows[] = {0, h / 2, h - 1};
    for (const int x : columns) {
        for (const int y : rows) {
            const Vec3 ray = m * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
            const double r2 = std::pow(fx * ray[0] / ray[2], 2) + std::pow(fy * ray[1] / ray[2], 2);
            largest = std::max(largest, r2);
        }
    }
    *out = truncSat<int32_t>(largest + 0.5 + 10.0 * w);
}

int32_t findDisMapMultiThread(const float* table, int32_t last, float cx, float cy, float* lookup) {
    if (missing(table, lookup) || last < 0) return TOV_INVALID;
    const CurveFactor factor(table, std::hypot(double{cx}, double{cy}));
    for (int64_t k = 0; k <= last; ++k) lookup[k] = factor(1024 * static_cast<float>(k));
    return TOV_OK;
}

int32_t findMapMultiThread(const float* camera, const float* lens, const _tag_Matrix3f* rotation,
                           const tag_TovMatf* projection, tag_TovMatf* mapx, tag_TovMatf* mapy) {
    if (missing(camera, lens)) return TOV_INVALID;
    return buildFor(rotation, projection, mapx, mapy, [&](QcvParallelPool* pool, const Mat3& toRay) {
        mapByPolynomial(pool, {toRay, cameraOf(camera, lens), {}}, planesOf(*mapx, *mapy));
    });
}

int32_t findDiagonalMapMultiThread(const float* camera, const float* lens, const _tag_Matrix3f* rotation,
                                   const tag_TovMatf* projection, int32_t w, int32_t h, tag_TovMatf* mapx,
                                   tag_TovMatf* mapy, uint8_t* mask) {
    if (missing(camera, lens, mask)) return TOV_INVALID;
    return buildFor(rotation, projection, mapx, mapy, [&](QcvParallelPool* pool, const Mat3& toRay) {
        mapByPolynomial(pool, {toRay, cameraOf(camera, lens), {w, h}}, planesOf(*mapx, *mapy, mask));
    });
}

int32_t findUsingTableMapMultiThread(const float* camera, const float*, const _tag_Matrix3f* rotation,
                                     const tag_TovMatf* projection, const float* table, tag_TovMatf* mapx,
                                     tag_TovMatf* mapy) {
    if (missing(camera, table)) return TOV_INVALID;
    return buildFor(rotation, projection, mapx, mapy, [&](QcvParallelPool* pool, const Mat3& toRay) {
        const CurveFactor factor(table, std::hypot(double{camera[2]}, double{camera[3]}), 11);
        mapByFactor(pool, {toRay, cameraOf(camera), {}}, factor, planesOf(*mapx, *mapy));
    });
}

int32_t findDiagonalUsingTableMapMultiThread_Dis(const float* camera, const float* toRay, const float*,
                                                 const float* lookup, int32_t w, int32_t h, tag_TovMatf* mapx,
                                                 tag_TovMatf* mapy, uint8_t* mask) {
    if (missing(camera, toRay, lookup) || !areMaps(mapx, mapy)) return TOV_INVALID;
    const MapView view{wide(toRay), cameraOf(camera), {w, h}};
    const FactorLookup factor(lookup, lastEntry(view.toRay, {mapx->cols, mapx->rows}, view.camera));
    mapByFactor(OwnPool(), view, factor, planesOf(*mapx, *mapy, mask));
    return TOV_OK;
}
int32_t findUsingTableMapMultiThread_Dis(const float* camera, const float* toRay, const float* unused,
                                         const float* lookup, tag_TovMatf* mapx, tag_TovMatf* mapy) {
    return findDiagonalUsingTableMapMultiThread_Dis(camera, toRay, unused, lookup, 0, 0, mapx, mapy, nullptr);
}

int32_t findMapMultiThread_UsingTableUndistortFirst(const float* camera, const float* lens,
                                                    const _tag_Matrix3f* rotation,
                                                    const tag_TovMatf* projection, const float*,
                                                    const float* lookup, tag_TovMatf* mapx,
                                                    tag_TovMatf* mapy) {
    if (missing(camera, lens, lookup)) return TOV_INVALID;
    return buildFor(rotation, projection, mapx, mapy, [&](QcvParallelPool* pool, const Mat3& toRay) {
        const CameraModel c = cameraOf(camera, lens);
        // A polynomial that bends outwards leads further out than the rays do.
        const int undistorted = lastEntry(toRay, {mapx->cols, mapx->rows}, c);
        const double growth = std::max(1.0, c.radial(1024.0 * undistorted / (c.fx * c.fx)));
        const int last = truncSat<int>(undistorted * growth * growth);
        mapByPolynomialAndFactor(pool, {toRay, c, {}}, FactorLookup(lookup, last), planesOf(*mapx, *mapy));
    });
}

int32_t findMapMultiThread_UsingMap(const float* throughX, const float* throughY, const int32_t* size,
                                    uint32_t pitch, const int32_t* scale, float, const float* camera,
                                    const _tag_Matrix3f* rotation, const tag_TovMatf* projection,
                                    tag_TovMatf* mapx, tag_TovMatf* mapy) {
    if (missing(throughX, throughY, size, scale, camera) || size[0] < 1 || size[1] < 1 || scale[0] < 1 ||
        scale[1] < 1)
        return TOV_INVALID;
    const auto plane = [&](const float* data) {
        return Plane<float>{const_cast<float*>(data), size[0], size[1], static_cast<ptrdiff_t>(pitch)};
    };
    return buildFor(rotation, projection, mapx, mapy, [&](QcvParallelPool* pool, const Mat3& toRay) {
        mapThroughMap(pool, {toRay, cameraOf(camera), {}}, {plane(throughX), plane(throughY), {}},
                      1 / static_cast<float>(scale[0]), 1 / static_cast<float>(scale[1]),
                      planesOf(*mapx, *mapy));
    });
}

int32_t InitDistortRectifyMap(const float* camera, const _tag_Matrix3f* rotation,
                              const tag_TovMatf* projection, tag_TovMatf* mapx, tag_TovMatf* mapy) {
    if (!camera) return TOV_INVALID;
    const float pinhole[] = {camera[0], camera[4], camera[2], camera[5]};
    return findMapMultiThread(pinhole, kIdeal, rotation, projection, mapx, mapy);
}
