// Takes the camera pair's calibration and turns it into rectification maps.
#include "engine/calibration.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "engine/context/log.h"
#include "engine/rectify/rectify_maps.h"
#include "tovalin/toolkit/rectification.h"

namespace tov {
namespace {

/// Where a run of values lies in the calibration and in the record of the map builders.
struct Range {
    int record, calibration, count;
};
// The entries cover each of the 30 calibration values exactly once, so copying to the record and
// back loses nothing. The first one pairs calibration values 22 to 25 with record places 0 to 3.
constexpr Range kSameValues[] = {{0, 22, 4},  {5, 6, 2},   {7, 10, 1}, {8, 8, 2},  {10, 26, 4}, {15, 14, 2},
                                 {17, 18, 1}, {18, 16, 2}, {20, 0, 3}, {26, 3, 3}, {32, 11, 3}, {35, 19, 3}};

// Record places that the table doesn't name stay 0, apart from the one set below.
RectifyCameraParams recordOf(const CalibrationFloats& calibration) {
    RectifyCameraParams record{};
    for (const Range& r : kSameValues) std::copy_n(&calibration[r.calibration], r.count, &record[r.record]);
    record[31] = 1.0f;
    return record;
}

/// Resamples a distortion table for the crop in use. `camera` is the part of the record with the image centre
/// and, from `size` on, the calibrated size in hundredths. False for an impossible crop.
bool cropTable(const DistortionTabTransParam& crop, const float* centre, const float* size,
               DistortionTable& table) {
    float cx = crop.cx, cy = crop.cy;
    // A zero in either coordinate replaces both. The centre moves by half of what the crop
    // removes: centre 2000, calibrated width 4000 (stored as 400000) and crop width 3000 give 2000
    // - 500 = 1500.
    if (cx == 0 || cy == 0) {
        cx = centre[0] - (size[0] / 100 - static_cast<float>(crop.width)) * 0.5f;
        cy = centre[1] - (size[1] / 100 - static_cast<float>(crop.height)) * 0.5f;
    }
    // The table is both input and output, so it must be a copy that may be changed.
    return KSSC_DistortionTransform(table.data(), static_cast<int>(table.size()), crop.width, crop.height,
                                    crop.newWidth, crop.newHeight, table.data(), cx, cy) == TOV_OK;
}

/// Fits the calibration and the distortion tables to the frames.
Status describeMaps(TovZvkContext& c, MatSize main, MatSize aux, std::optional<int> imageDegree,
                    MapsInput& wanted) {
    // Everything below works on these copies. The context keeps the uncropped calibration and
    // tables, so the next call starts from them again instead of cropping twice. The caller must
    // have checked that there is a calibration.
    wanted = {main, aux, workingSizeFor(c, main), imageDegree, recordOf(*c.calibration), c.distortion};
    float* const p = wanted.cameras.data();
    DistortionSettings& d = wanted.distortion;
    // Switched off in the copy only; the host's setting in the context survives.
    if (d.distortionMapEnabled || d.undistortByTableFirst) d.largeFovEnabled = false;
    // Tables are resampled only if both exist and an option that uses them is on. The offsets pick
    // each camera's image centre and calibrated size from the record.
    if (d.tableCrop && d.distortionTableMain && d.distortionTableAux &&
        (d.distortionCoefEnabled || d.undistortByTableFirst) &&
        !(cropTable((*d.tableCrop)[0], p + 2, p + 8, *d.distortionTableMain) &&
          cropTable((*d.tableCrop)[1], p + 12, p + 18, *d.distortionTableAux)))
        return because(c, Status::invalid, "the distortion tables don't fit their crop");
    if (!c.imageCrop) return Status::ok;
    const CaliTransParam& crop = *c.imageCrop;
    const int32_t* const v = crop.values;
    // Rewrites the record in place. The first value is the count given by the host, followed by
    // both sizes.
    if (KSSC_ParamTransform(p, v[0], v[1], v[2], v[3], v[4], crop.extraAngles.data(), p, crop.scale1,
                            crop.scale2) == TOV_OK)
        return Status::ok;
    return because(c, Status::invalid, "the calibration can't be cropped as a record of %d values", v[0]);
}

}  // namespace

// Fits copies of the settings to the frames, publishes the working size and the cropped
// calibration, and then makes maps unless the present ones came from an equal input.
Status calibrate(TovZvkContext& c, MatSize main, MatSize aux, std::optional<int> imageDegree) {
    if (!c.calibration) return because(c, Status::invalid, "no calibration");
    MapsInput wanted;
    // The first statement in describeMaps sets the working size, so it is valid even if this
    // fails.
    const Status described = describeMaps(c, main, aux, imageDegree, wanted);
    c.workWidth = wanted.work.width;  // a failed request needs it, too
    c.workHeight = wanted.work.height;
    TOV_TRY(described);
    // The assignment makes sure that the optional holds a value; the loop then overwrites all 30
    // floats with the cropped ones.
    c.transformedCalibration = c.calibration;
    for (const Range& r : kSameValues)
        std::copy_n(&wanted.cameras[r.record], r.count, &(*c.transformedCalibration)[r.calibration]);
    // Compared after cropping, so a change to sizes, crop, tables or switches is noticed here and
    // the setters needn't discard maps.
    if (c.maps.mapsReady && c.maps.madeFrom == wanted) return Status::ok;
    // An image degree takes precedence over the large field of view.
    const auto generate = imageDegree                         ? genRectifyMapsDiagonal
                          : wanted.distortion.largeFovEnabled ? genRectifyMapsLargeFov
                                                              : genRectifyMaps;
    const Status made = generate(c.bandPool, wanted, c.maps);
    // Running out of memory says nothing about the calibration, so it skips this message and
    // returns through the check below.
    if (made != Status::ok && made != Status::noMemory)
        return because(c, made, "the calibration doesn't bring frames of %d x %d and %d x %d onto equal rows",
                       main.width, main.height, aux.width, aux.height);
    TOV_TRY(made);
    if (!imageDegree) zvkLogPrintf("CCD end \n");
    return Status::ok;
}

MatSize workingSizeFor(int32_t mainWidth, int32_t mainHeight, int32_t performanceLevel) {
    const int limit = performanceLevel == 1   ? 1008
                      : performanceLevel == 2 ? 800
                      : performanceLevel == 3 ? 640
                                              : 1080;
    // A 4000 x 3000 image at the default limit of 1080 ends with divisor 4, as 4000 / 3 = 1333 is
    // still too long, and gives 1000 x 750. An image within the limit keeps divisor 1.
    const int longer = std::max(mainWidth, mainHeight);
    int divisor = 1;
    while (longer / divisor > limit) ++divisor;
    return {mainWidth / divisor & ~1, mainHeight / divisor & ~1};
}

MatSize workingSizeFor(const TovZvkContext& c, MatSize main) {
    const MatSize chosen = c.dispResolution;
    // The host's choice counts only with a calibration and two positive sides; otherwise the
    // performance level decides.
    if (!c.calibration || chosen.width < 1 || chosen.height < 1)
        return workingSizeFor(main.width, main.height, c.performanceLevel);
    return {chosen.width & ~1, chosen.height & ~1};  // chroma comes in pairs
}

}  // namespace tov

using Context = TovZvkContext;

// Accepts 30 floats (120 bytes) or 24 (96 bytes) and no other size.
int32_t TOVZVK_SetCaliData(Context* c, const void* record, int32_t size) {
    if (!c || !record || (size != 120 && size != 96)) return TOV_INVALID;
    tov::CalibrationFloats values{};
    if (size == 120) {
        std::memcpy(values.data(), record, sizeof values);
    } else {
        // The older form lacks the two triples that describe how a distortion isn't round.
        float old[24];
        std::memcpy(old, record, sizeof old);
        // Old values 0 to 10 stay in place, 11 to 15 move to 14 and on, 16 to 23 to 22 and on. The
        // gaps at 11 to 13 and 19 to 21 keep their zeros.
        std::copy_n(old, 11, &values[0]);
        std::copy_n(old + 11, 5, &values[14]);
        std::copy_n(old + 16, 8, &values[22]);
    }
    // Both start out equal; the transformed one differs only once `calibrate` has applied a crop.
    c->calibration = c->transformedCalibration = values;
    return TOV_OK;
}

int32_t TOVZVK_SetCaliTransParam(Context* c, int32_t count, int32_t width1, int32_t height1, int32_t width2,
                                 int32_t height2, const double* extraAngles, float scale1, float scale2) {
    if (!c || !extraAngles) return TOV_INVALID;
    // Replaces an earlier crop as a whole. Its values are judged only when `calibrate` applies
    // them, so an impossible crop is accepted here.
    tov::CaliTransParam& crop = c->imageCrop.emplace();
    const int32_t values[] = {count, width1, height1, width2, height2};
    std::copy(std::begin(values), std::end(values), crop.values);
    for (int i = 0; i < 3; ++i) crop.extraAngles[i] = static_cast<float>(extraAngles[i]);
    crop.scale1 = scale1;
    crop.scale2 = scale2;
    return TOV_OK;
}

int32_t TOVZVK_SetDistortionCoef(Context* c, const float* mainTable, const float* auxTable) {
    // Both tables are required, so one is never set without the other. Each must have 11 floats.
    if (!c || !mainTable || !auxTable) return TOV_INVALID;
    std::copy_n(mainTable, 11, c->distortion.distortionTableMain.emplace().begin());
    std::copy_n(auxTable, 11, c->distortion.distortionTableAux.emplace().begin());
    return TOV_OK;
}

int32_t TOVZVK_SetDistortionTabTransParam(Context* c, int32_t mainWidth, int32_t mainHeight,
                                          int32_t mainNewWidth, int32_t mainNewHeight, int32_t auxWidth,
                                          int32_t auxHeight, int32_t auxNewWidth, int32_t auxNewHeight,
                                          float mainCx, float mainCy, float auxCx, float auxCy) {
    if (!c) return TOV_INVALID;
    // Takes effect at the next calibration, and only if the distortion tables have been set. A
    // centre with a zero coordinate is worked out there.
    c->distortion.tableCrop = {{{mainWidth, mainHeight, mainNewWidth, mainNewHeight, mainCx, mainCy},
                                {auxWidth, auxHeight, auxNewWidth, auxNewHeight, auxCx, auxCy}}};
    return TOV_OK;
}

int32_t TOVZVK_SetEnableDistortionCoef(Context* c, int64_t on) {
    if (!c) return TOV_INVALID;
    // Any nonzero value switches it on. It also lets describeMaps resample the tables for their
    // crop.
    c->distortion.distortionCoefEnabled = on != 0;
    return TOV_OK;
}

int32_t TOVZVK_SetbEnableUnDisByTabFirst(Context* c, int64_t on) {
    if (!c) return TOV_INVALID;
    // Besides allowing the tables to be cropped, this turns the large field of view off in
    // describeMaps.
    c->distortion.undistortByTableFirst = on != 0;
    return TOV_OK;
}

int32_t TOVZVK_SetUseFullDistortionCoefParam(Context* c, int64_t on, uint32_t mainFrom, uint32_t auxFrom) {
    // As the starts are unsigned, a negative number from the host arrives as a huge one and is
    // refused as well.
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
    // Entry i names the double that becomes parameter i, so parameter 3 comes from values[18]. The
    // highest index is 37, well within the 64 values demanded above.
    constexpr int kFrom[17] = {8, 9, 10, 18, 19, 20, 35, 36, 37, 3, 4, 5, 6, 13, 14, 15, 16};
    std::array<float, 17>& params = c->depthCam.params.emplace();
    for (int i = 0; i < 17; ++i) params[i] = static_cast<float>(values[kFrom[i]]);
    return TOV_OK;
}

int32_t TOVZVK_CalCaliData(Context* c, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight) {
    if (!c || mainWidth < 1 || mainHeight < 1 || auxWidth < 1 || auxHeight < 1) return TOV_INVALID;
    // Without an image degree, the large-field setting chooses between the two remaining kinds of
    // maps.
    const tov::Status status = tov::calibrate(*c, {mainWidth, mainHeight}, {auxWidth, auxHeight});
    tov::logOutcome(*c, "Calibration", status);
    return code(status);
}

int32_t TOVZVK_CalCaliData_Diagonal(Context* c, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                                    int32_t auxHeight, int32_t imageDegree) {
    if (!c || mainWidth < 1 || mainHeight < 1 || auxWidth < 1 || auxHeight < 1) return TOV_INVALID;
    // Any degree, even 0, selects the diagonal maps, because `calibrate` asks only whether one was
    // given.
    const tov::Status status =
        tov::calibrate(*c, {mainWidth, mainHeight}, {auxWidth, auxHeight}, imageDegree);
    tov::logOutcome(*c, "Calibration", status);
    return code(status);
}
