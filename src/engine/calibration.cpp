// Takes the camera pair's calibration and turns it into rectification maps.
#include "engine/calibration.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <tuple>
#include <utility>

#include "calib/rectify.h"
#include "engine/context/log.h"
#include "tovalin/rectification.h"

namespace tov {
namespace {

/// Where a run of values lies in the calibration and in the record of the map builders.
struct Range {
    int record, calibration, count;
};
constexpr Range kSameValues[] = {{0, 22, 4},  {5, 6, 2},   {7, 10, 1}, {8, 8, 2},  {10, 26, 4}, {15, 14, 2},
                                 {17, 18, 1}, {18, 16, 2}, {20, 0, 3}, {26, 3, 3}, {32, 11, 3}, {35, 19, 3}};

_tagRecCalibParam recordOf(const CalibrationFloats& calibration) {
    _tagRecCalibParam p{};
    for (const Range& r : kSameValues) std::copy_n(&calibration[r.calibration], r.count, p.v + r.record);
    p.v[31] = 1.0f;
    return p;
}

/// Resamples a distortion table for the crop in use. `camera` is the part of the record with the image centre
/// and, from `size` on, the calibrated size in hundredths.
Status cropTable(const DistortionTabTransParam& crop, const float* centre, const float* size,
                 DistortionTable& table) {
    float cx = crop.cx, cy = crop.cy;
    if (cx == 0 || cy == 0) {
        cx = centre[0] - (size[0] / 100 - static_cast<float>(crop.width)) * 0.5f;
        cy = centre[1] - (size[1] / 100 - static_cast<float>(crop.height)) * 0.5f;
    }
    const bool possible =
        KSSC_DistortionTransform(table.data(), static_cast<int>(table.size()), crop.width, crop.height,
                                 crop.newWidth, crop.newHeight, table.data(), cx, cy) == TOV_OK;
    return possible ? Status::ok : Status::invalid;
}

/// For pictures that stand upright or lie on a side. The auxiliary camera may see more than the main one.
Status makeMaps(TovZvkContext& c, FrameSizes frames, const _tagRecCalibParam& p) {
    const MatSize work{c.workWidth, c.workHeight};
    MatSize canvas = work;
    DistortionSettings& d = c.distortion;
    if (d.distortionMapEnabled || d.undistortByTableFirst) d.largeFovEnabled = false;
    if (d.largeFovEnabled && frames.main.width > 0) {
        const float scale = static_cast<float>(work.width) / static_cast<float>(frames.main.width);
        const auto evenCeil = [&](int32_t x) {
            return static_cast<int32_t>(std::ceil(static_cast<float>(x) * scale)) & ~1;
        };
        int32_t size[2], margin[2];
        KSSC_LargerFOV_Map(frames.main.width, frames.main.height, size, margin, p.v[0], 2.0f);
        canvas = {evenCeil(size[0]), evenCeil(size[1])};
    }
    c.auxMargin = {(canvas.width - work.width) >> 1, (canvas.height - work.height) >> 1};
    c.maps.mainMapSize = work;
    c.maps.auxCanvasSize = canvas;
    c.maps.auxCanvasOffset = c.auxMargin;
    return genRectifyMaps(c, frames, p);
}

/// For pictures at any angle: both cameras' maps hold the whole turned picture.
Status makeMapsAtAnyAngle(TovZvkContext& c, FrameSizes frames, const _tagRecCalibParam& p, int imageDegree) {
    if (c.workWidth < 1 || c.workHeight < 1) return Status::invalid;
    const ImageSize turned = rotatedCanvas(p.v, {c.workWidth, c.workHeight});
    const MatSize canvas{turned.width, turned.height};
    if (std::max(canvas.width, canvas.height) > INT16_MAX) return Status::outOfRange;  // what spans can hold
    c.auxMargin = {};
    c.maps.mainMapSize = c.maps.auxCanvasSize = canvas;
    c.maps.auxCanvasOffset = {};
    return genRectifyMapsDiagonal(c, frames, {c.workWidth, c.workHeight}, p, imageDegree);
}

}  // namespace

Status calibrate(TovZvkContext& c, FrameSizes frames, std::optional<int> imageDegree) {
    if (!c.calibration) return Status::invalid;
    _tagRecCalibParam p = recordOf(*c.calibration);

    DistortionSettings& d = c.distortion;
    const auto given = std::pair(d.tableMain, d.tableAux);
    if (d.tableCrop && d.tableMain && d.tableAux && (d.distortionCoefEnabled || d.undistortByTableFirst)) {
        TOV_TRY(cropTable((*d.tableCrop)[0], p.v + 2, p.v + 8, *d.tableMain));
        if (const Status s = cropTable((*d.tableCrop)[1], p.v + 12, p.v + 18, *d.tableAux); s != Status::ok) {
            d.tableMain = given.first;
            return s;
        }
    }
    if (c.imageCrop) {
        const CaliTransParam& crop = *c.imageCrop;
        const int32_t* const v = crop.values;
        KSSC_ParamTransform(p.v, v[0], v[1], v[2], v[3], v[4], crop.extraAngles.data(), p.v, crop.scale1,
                            crop.scale2);
    }
    c.transformedCalibration = c.calibration;
    for (const Range& r : kSameValues)
        std::copy_n(p.v + r.record, r.count, &(*c.transformedCalibration)[r.calibration]);

    MatSize work = c.dispResolution;
    if (work.width < 1 || work.height < 1)
        work = workingSizeFor(frames.main.width, frames.main.height, c.performanceLevel);
    c.workWidth = work.width;
    c.workHeight = work.height;
    c.maps.mapsReady = false;
    const Status made = imageDegree ? makeMapsAtAnyAngle(c, frames, p, *imageDegree) : makeMaps(c, frames, p);
    std::tie(d.tableMain, d.tableAux) = given;  // the next calibration crops them anew
    return made;
}

MatSize workingSizeFor(int32_t mainWidth, int32_t mainHeight, int32_t performanceLevel) {
    const int limit = performanceLevel == 1   ? 1008
                      : performanceLevel == 2 ? 800
                      : performanceLevel == 3 ? 640
                                              : 1080;
    const int longer = std::max(mainWidth, mainHeight);
    int divisor = 1;
    while (longer / divisor > limit) ++divisor;
    return {mainWidth / divisor & ~1, mainHeight / divisor & ~1};
}

}  // namespace tov

using Context = TovZvkContext;

int32_t TOVZVK_SetCaliData(Context* c, const void* record, int32_t size) {
    if (!c || !record || (size != 120 && size != 96)) return TOV_INVALID;
    tov::CalibrationFloats values{};
    if (size == 120) {
        std::memcpy(values.data(), record, sizeof values);
    } else {
        // The older form lacks the two triples that describe how a distortion isn't round.
        float old[24];
        std::memcpy(old, record, sizeof old);
        std::copy_n(old, 11, &values[0]);
        std::copy_n(old + 11, 5, &values[14]);
        std::copy_n(old + 16, 8, &values[22]);
    }
    c->calibration = c->transformedCalibration = values;
    return TOV_OK;
}

int32_t TOVZVK_SetCaliTransParam(Context* c, int32_t count, int32_t width1, int32_t height1, int32_t width2,
                                 int32_t height2, const double* extraAngles, float scale1, float scale2) {
    if (!c || !extraAngles) return TOV_INVALID;
    tov::CaliTransParam& crop = c->imageCrop.emplace();
    const int32_t values[] = {count, width1, height1, width2, height2};
    std::copy(std::begin(values), std::end(values), crop.values);
    for (int i = 0; i < 3; ++i) crop.extraAngles[i] = static_cast<float>(extraAngles[i]);
    crop.scale1 = scale1;
    crop.scale2 = scale2;
    return TOV_OK;
}

int32_t TOVZVK_SetDistortionCoef(Context* c, const float* mainTable, const float* auxTable) {
    if (!c || !mainTable || !auxTable) return TOV_INVALID;
    std::copy_n(mainTable, 11, c->distortion.tableMain.emplace().begin());
    std::copy_n(auxTable, 11, c->distortion.tableAux.emplace().begin());
    return TOV_OK;
}

int32_t TOVZVK_SetDistortionTabTransParam(Context* c, int32_t mainWidth, int32_t mainHeight,
                                          int32_t mainNewWidth, int32_t mainNewHeight, int32_t auxWidth,
                                          int32_t auxHeight, int32_t auxNewWidth, int32_t auxNewHeight,
                                          float mainCx, float mainCy, float auxCx, float auxCy) {
    if (!c) return TOV_INVALID;
    c->distortion.tableCrop = {{{mainWidth, mainHeight, mainNewWidth, mainNewHeight, mainCx, mainCy},
                                {auxWidth, auxHeight, auxNewWidth, auxNewHeight, auxCx, auxCy}}};
    return TOV_OK;
}

int32_t TOVZVK_SetEnableDistortionCoef(Context* c, int64_t on) {
    if (!c) return TOV_INVALID;
    c->distortion.distortionCoefEnabled = on != 0;
    return TOV_OK;
}

int32_t TOVZVK_SetbEnableUnDisByTabFirst(Context* c, int64_t on) {
    if (!c) return TOV_INVALID;
    c->distortion.undistortByTableFirst = on != 0;
    return TOV_OK;
}

int32_t TOVZVK_SetUseFullDistortionCoefParam(Context* c, int64_t on, uint32_t mainFrom, uint32_t auxFrom) {
    if (!c || mainFrom > 11 || auxFrom > 11) return TOV_INVALID;
    c->distortion.fullDistortionCoef = on != 0;
    c->distortion.fullCoefStartMain = static_cast<int32_t>(mainFrom);
    c->distortion.fullCoefStartAux = static_cast<int32_t>(auxFrom);
    return TOV_OK;
}

int32_t TOVZVK_SetDistortionMap(Context* c, const float*, const float*, int32_t, int32_t, const float*,
                                const float*, int32_t, int32_t) {
    return c ? TOV_OK : TOV_INVALID;
}

int32_t TOVZVK_SetEnableDistortionMap(Context* c, int64_t on) {
    if (!c) return TOV_INVALID;
    c->distortion.distortionMapEnabled = on != 0;
    return TOV_OK;
}

int32_t TOVZVK_SetDepthCamCaliData(Context* c, const double* values, int32_t count) {
    if (!c || !values || count != 64) return TOV_INVALID;
    constexpr int kFrom[17] = {8, 9, 10, 18, 19, 20, 35, 36, 37, 3, 4, 5, 6, 13, 14, 15, 16};
    std::array<float, 17>& params = c->depthCam.params.emplace();
    for (int i = 0; i < 17; ++i) params[i] = static_cast<float>(values[kFrom[i]]);
    return TOV_OK;
}

int32_t TOVZVK_CalCaliData(Context* c, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight) {
    if (!c || mainWidth < 1 || mainHeight < 1 || auxWidth < 1 || auxHeight < 1) return TOV_INVALID;
    const tov::Status status = tov::calibrate(*c, {{mainWidth, mainHeight}, {auxWidth, auxHeight}});
    if (status == tov::Status::ok) tov::zvkLogPrintf("CCD end \n");
    return tov::code(status);
}

int32_t TOVZVK_CalCaliData_Diagonal(Context* c, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                                    int32_t auxHeight, int32_t imageDegree) {
    if (!c || mainWidth < 1 || mainHeight < 1 || auxWidth < 1 || auxHeight < 1) return TOV_INVALID;
    return tov::code(tov::calibrate(*c, {{mainWidth, mainHeight}, {auxWidth, auxHeight}}, imageDegree));
}
