#include "engine/rectify/rectify_maps.h"

#include <algorithm>
#include <cmath>

#include "calib/rectify.h"

namespace tov {
namespace {

/// The tables that the generators take: as measured, or the lens's own curve with the measured one outside.
struct Tables {
    DistortionTable main{}, aux{};
    bool complete = false;
};

DistortionTable blended(const _tagRecCalibParam& p, int camera, ImageSize frame,
                        const DistortionTable& measured, int from) {
    const float* const c = p.v + 10 * camera;
    const float* const odd = p.v + 32 + 3 * camera;
    DistortionTable table;
    KSSC_k2Table(frame.width, frame.height, table.data(), c[0], c[5], c[6], c[7], odd[0], odd[1], odd[2]);
    std::copy(measured.begin() + std::clamp(from, 0, 11), measured.end(),
              table.begin() + std::clamp(from, 0, 11));
    return table;
}

Tables tablesOf(const DistortionSettings& d, FrameSizes frames, const _tagRecCalibParam& p) {
    if (!d.fullDistortionCoef) return {*d.tableMain, *d.tableAux, false};
    return {blended(p, 0, frames.main, *d.tableMain, d.fullCoefStartMain),
            blended(p, 1, frames.aux, *d.tableAux, d.fullCoefStartAux), true};
}

/// A turned or widened picture is larger than the picture itself, but only so much: more than twice its
/// longest possible side means a damaged record, whose maps could take all the memory that a phone has.
bool plausible(MatSize canvas, MatSize picture) {
    const int64_t most = 2 * (int64_t{picture.width} + picture.height);
    return canvas.width <= most && canvas.height <= most;
}

Status allocate(RectifyMaps& m, bool masks) {
    if (!plausible(m.mainMapSize, m.resultSize) || !plausible(m.auxCanvasSize, m.resultSize))
        return Status::outOfRange;
    const int64_t main = int64_t{m.mainMapSize.width} * m.mainMapSize.height;
    const int64_t aux = int64_t{m.auxCanvasSize.width} * m.auxCanvasSize.height;
    if (m.mainMapSize.width < 1 || m.mainMapSize.height < 1 || m.auxCanvasSize.width < 1 ||
        m.auxCanvasSize.height < 1) {
        return Status::invalid;
    }
    for (Buf<float>* b : {&m.mainMapX, &m.mainMapY, &m.inverseMapX, &m.inverseMapY})
        *b = Buf<float>::alloc(main);
    for (Buf<float>* b : {&m.auxMapX, &m.auxMapY}) *b = Buf<float>::alloc(aux);
    m.mainValidMask = masks ? Buf<uint8_t>::alloc(main) : Buf<uint8_t>{};
    m.auxValidMask = masks ? Buf<uint8_t>::alloc(aux) : Buf<uint8_t>{};
    const bool all = m.mainMapX && m.mainMapY && m.auxMapX && m.auxMapY && m.inverseMapX && m.inverseMapY &&
                     (!masks || (m.mainValidMask && m.auxValidMask));
    return all ? Status::ok : Status::noMemory;
}

MapPlanes planesOf(const Buf<float>& x, const Buf<float>& y, MatSize size, const Buf<uint8_t>& mask = {}) {
    return {x.plane(size.width, size.height), y.plane(size.width, size.height),
            mask.plane(size.width, size.height)};
}

/// All maps, and what is known about the rectified cameras.
Status build(QcvParallelPool* pool, const _tagRecCalibParam& cameras, const RectifyOptions& options,
             RectifyMaps& m, _tagRecParameters& found) {
    const MapPlanes maps[] = {planesOf(m.mainMapX, m.mainMapY, m.mainMapSize, m.mainValidMask),
                              planesOf(m.auxMapX, m.auxMapY, m.auxCanvasSize, m.auxValidMask)};
    TOV_TRY(buildRectifyMaps(pool, cameras.v, options, maps, found));
    return buildInverseMap(pool, found, options, planesOf(m.inverseMapX, m.inverseMapY, m.mainMapSize));
}

ImageSize sizeOf(MatSize s) { return {s.width, s.height}; }

/// 0, 90, 180 or 270 within an eighth of a turn, or -1.
int nearestQuarter(float degrees) {
    if (degrees > 360) degrees -= 360;
    const auto near = [&](float to) { return std::fabs(degrees - to) < 22.5f; };
    if (near(0) || near(360)) return 0;
    for (const int quarter : {90, 180, 270}) {
        if (near(static_cast<float>(quarter))) return quarter;
    }
    return -1;
}

}  // namespace

Status genRectifyMaps(TovZvkContext& context, FrameSizes f, const _tagRecCalibParam& p) {
    RectifyMaps& m = context.maps;
    const DistortionSettings& d = context.distortion;
    m.mapsReady = false;
    m.resultSize = m.mainMapSize;
    TOV_TRY(allocate(m, false));
    RectifyOptions options{
        RectifyOptions::Mode::mainStays, {f.main, f.aux}, {sizeOf(m.mainMapSize), sizeOf(m.auxCanvasSize)}};
    Tables tables;
    if (d.tableMain && d.tableAux && d.undistortByTableFirst) {
        options.correctByTables(d.tableMain->data(), d.tableAux->data());
    } else if (d.tableMain && d.tableAux && d.distortionCoefEnabled) {
        tables = tablesOf(d, f, p);
        options.useTables(tables.complete, tables.main.data(), tables.aux.data());
    }
    _tagRecParameters found{};
    TOV_TRY(build(context.bandPool, p, options, m, found));
    m.mapsReady = true;
    return Status::ok;
}

Status genRectifyMapsDiagonal(TovZvkContext& context, FrameSizes f, ImageSize out, const _tagRecCalibParam& p,
                              int imageDegree) {
    RectifyMaps& m = context.maps;
    const DistortionSettings& d = context.distortion;
    m.mapsReady = false;
    m.resultSize = {out.width, out.height};
    TOV_TRY(allocate(m, true));
    RectifyOptions options{RectifyOptions::Mode::anyAngle,
                           {f.main, f.aux},
                           {sizeOf(m.mainMapSize), sizeOf(m.auxCanvasSize)},
                           out};
    Tables tables;
    if (d.distortionCoefEnabled && d.tableMain && d.tableAux) {
        tables = tablesOf(d, f, p);
        options.useTables(tables.complete, tables.main.data(), tables.aux.data());
    }
    _tagRecParameters found{};
    TOV_TRY(build(context.bandPool, p, options, m, found));
    const int quarter = nearestQuarter(static_cast<float>(imageDegree) - found.rollDegrees);
    if (quarter < 0) return Status::outOfRange;
    m.rectifiedRotation = quarter;
    // Turned by a quarter, a baseline along the rows has become one along the columns.
    if ((quarter % 180 != 0) != (found.verticalBaseline != 0)) return Status::outOfRange;
    m.mapsReady = true;
    return Status::ok;
}

}  // namespace tov
