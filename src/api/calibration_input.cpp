/*
 * Turns the calibration layouts of hosts into one record of floats in the handle, and later passes
 * that record to the engine together with the image sizes. The setters here mostly just store what
 * they get; describeCameras checks it when a request comes, and is the place where missing data
 * become an error. So the calibration and the camera image sizes have to be set before
 * TOV_ZVKP_SetCaliTransParam or a depth request.
 */
#include "api/calibration_input.h"

#include <algorithm>
#include <cstring>

#include "api/dumps.h"
#include "base/numeric.h"
#include "calib/decode.h"
#include "calib/encode.h"
#include "engine/calibration.h"
#include "engine/context/log.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;
constexpr char kRequest[] = "Calibration";
// The sizes of the zero-filled copies that are decoded. Type 3 also passes the larger one to its
// decoder as the length of the data.
constexpr int32_t kContainer = 2048, kPairContainer = 4112;

/// The 24 values of one pair; the record's other six, which describe distortions that aren't round, stay.
template <class Record>
void placePair(const Record& from, _tagCALIBRATIONDATA& to) {
    // Source and target differ because the six values that stay lie in between: slots 11 to 13 and
    // 19 to 21. Source value 13, for example, lands in slot 14 + 2 = 16.
    const auto place = [&](int source, int count, int target) {
        for (int i = 0; i < count; ++i) to.v[target + i] = static_cast<float>(from.v[source + i]);
    };
    place(0, 11, 0);
    place(11, 5, 14);
    place(16, 8, 22);
}

/// A copy that the decoders may read to their end.
template <int32_t Size>
struct Padded {
    uint8_t bytes[Size] = {};

    explicit Padded(const _tagTOV_ZV_CALDATA& data) {
        // Shorter data are followed by zeros and longer data are cut. The size must not be
        // negative, as the cast would make it a huge count; TOV_ZVKP_SetCaliData_Inter refuses
        // sizes below 1.
        std::memcpy(bytes, data.data, static_cast<size_t>(std::min(data.size, Size)));
    }
};

}  // namespace

bool tov::IQUtils_Base::DecodeCalibrationData(const _tagTOV_ZV_CALDATA& data, int32_t type,
                                              _tagCALIBRATIONDATA& record, bool swapCameras) {
    if (type == 0) {
        const Padded<kContainer> container(data);
        // Decoded apart from the record, so that a failure halfway can't leave a mixture. Unlike
        // the other types, this one replaces the whole record.
        _tagCALIBRATIONDATA all{};
        if (decodeDepthPair(container.bytes, all) != Status::ok) return false;
        record = all;
        return true;
    }
    if (type == 3 || type == 5) {
        CalibRecordF24 pair{};
        const Padded<kPairContainer> container(data);
        // Type 3 is read from the padded copy, type 5 from the host's bytes with their own size.
        const Status decoded = type == 3 ? decodePair(container.bytes, kPairContainer, swapCameras, pair)
                                         : decodePair(data.data, data.size, swapCameras, pair);
        if (decoded != Status::ok) return false;
        placePair(pair, record);
        return true;
    }
    uint8_t container[kContainer] = {};
    // Stays invalid for an unknown type, and for types 2 and 4 when the data aren't exactly 512
    // bytes, so these cases end in the same refusal below.
    Status packed = Status::invalid;
    if (type == 1) packed = encodePelar(data.data, data.size, container);
    if (type == 2 && data.size == 512) packed = encodeQz(data.data, true, container);
    if (type == 4 && data.size == 512) packed = encodeTesk(data.data, container);
    CalibRecordD24 pair{};
    // The three packed layouts share one decoder. It runs only when the packing worked, and the
    // record is touched only after both.
    if (packed != Status::ok || decodePair(container, swapCameras, pair) != Status::ok) return false;
    placePair(pair, record);
    return true;
}

tov::Status tov::describeCameras(Handle& h, const __tag_PXFR_OFFSCREEN& main,
                                 const __tag_PXFR_OFFSCREEN& aux) {
    // All checks come before the first call that changes the engine's settings, and calibrate
    // comes last, when the settings have been handed over.
    TovZvkContext& engine = *h.engine;
    if (h.camera.mainWidth < 1 || h.camera.auxWidth < 1)
        return because(engine, Status::failed, "the sizes of the camera images are missing");
    const auto hasCamera = [&](int focalLengths) {
        // Both focal lengths of a camera lie side by side: 22 and 23 for one, 26 and 27 for the
        // other. A record of zeros fails here.
        return h.calibration.v[focalLengths] > 0 && h.calibration.v[focalLengths + 1] > 0;
    };
    if (!hasCamera(22) || !hasCamera(26))
        return because(engine, Status::failed, "there is no calibration, or none that could be decoded");
    TOVZVK_SetCaliData(&engine, h.calibration.v, sizeof h.calibration);
    if (h.distortion.enabled) {
        const auto& [mainTable, auxTable] = h.distortion.percent;
        TOVZVK_SetDistortionCoef(&engine, mainTable.data(), auxTable.data());
        TOVZVK_SetEnableDistortionCoef(&engine, 1);
    }
    constexpr double kNoTurn[3] = {};
    const auto scale = [](int32_t now, int32_t camera) {
        // Divided as floats, since whole numbers would turn a frame of 2000 from a camera image of
        // 4000 into 0 instead of 0.5. The widths checked above keep the divisor from being 0.
        return static_cast<float>(now) / static_cast<float>(camera);
    };
    TOVZVK_SetCaliTransParam(&engine, 38, h.camera.mainWidth, h.camera.mainHeight, h.camera.auxWidth,
                             h.camera.auxHeight, kNoTurn, scale(main.width, h.camera.mainWidth),
                             scale(aux.width, h.camera.auxWidth));
    // A size of other proportions than the frames' is refused, and the performance level chooses.
    engine.dispResolution = {};
    // Without a wish of the host the size cleared above stands, so one from an earlier request
    // doesn't live on.
    if (h.tuning.useDisparitySize)
        TOVZVK_SetDispResolution(&engine, main.width, main.height, h.tuning.disparityWidth,
                                 h.tuning.disparityHeight);
    return calibrate(engine, {main.width, main.height}, {aux.width, aux.height},
                     h.upright() ? std::nullopt : std::optional(h.imageDegree));
}

int32_t TOV_ZVKP_SetCaliTransParam(Handle* handle, const __tag_PXFR_OFFSCREEN* main,
                                   const __tag_PXFR_OFFSCREEN* aux) {
    if (!handle || !main || !aux) return tov::refuseNull(kRequest);
    // describeCameras doesn't check the frames' own sizes, so it is done here.
    if (main->width < 1 || main->height < 1 || aux->width < 1 || aux->height < 1)
        return tov::refuse(TOV_INVALID, "a frame is empty", kRequest);
    const tov::Status status = tov::describeCameras(*handle, *main, *aux);
    logOutcome(*handle->engine, kRequest, status);
    return code(status);
}

int32_t TOV_ZVKP_SetCameraImageInfo(Handle* handle, const _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info) {
    if (!handle || !info) return tov::refuseNull();
    // Sizes of 0 are accepted here and refused by describeCameras.
    handle->camera = *info;
    return TOV_OK;
}

int32_t TOV_ZVKP_SetCameraImageInfo_Inter(Handle* handle, const _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info,
                                          int32_t dump, const char* folder) {
    const int32_t status = TOV_ZVKP_SetCameraImageInfo(handle, info);
    if (status == TOV_OK && dump == 1) tov::IQUtils_Base::DumpCropSizes(folder, handle->created, *info);
    return status;
}

int32_t TOV_ZVKP_SetCaliData(Handle* handle, const _tagTOV_ZV_CALDATA* calibration) {
    return TOV_ZVKP_SetCaliData_Inter(handle, calibration, 0);
}

int32_t TOV_ZVKP_SetCaliData_Inter(Handle* handle, const _tagTOV_ZV_CALDATA* calibration, int32_t type) {
    if (!handle || !calibration || !calibration->data) return tov::refuseNull(kRequest);
    if (calibration->size < 1) return tov::refuse(TOV_INVALID, "it has no bytes", kRequest);
    // The host still gets TOV_OK, and an earlier calibration stays in force. If there was none,
    // the next describeCameras fails.
    if (!tov::IQUtils_Base::DecodeCalibrationData(*calibration, type, handle->calibration))
        tov::logFailure(kRequest, TOV_OK, "these data can't be decoded and change nothing");
    return TOV_OK;
}

int32_t TOV_ZVKP_SetDistortionCoef(Handle* handle, const float* mainTable, const float* auxTable) {
    if (!handle || !mainTable || !auxTable) return tov::refuseNull();
    tov::DistortionTables& tables = handle->distortion;
    // Each table must hold 11 values. They are copied, so the host may free its own, and the flag
    // makes describeCameras pass them on.
    std::copy_n(mainTable, 11, tables.percent[0].begin());
    std::copy_n(auxTable, 11, tables.percent[1].begin());
    tables.enabled = true;
    return TOV_OK;
}

int32_t TOV_ZVKP_GetImageSizeInCalibration(Handle* handle, int32_t* mainWidth, int32_t* mainHeight,
                                           int32_t* auxWidth, int32_t* auxHeight) {
    if (!handle) return tov::refuseNull();
    const auto put = [&](int32_t* to, int from) {
        // A null pointer means that the host doesn't want this value.
        if (to) *to = tov::truncSat<int32_t>(handle->calibration.v[from]);
    };
    put(mainWidth, 8);
    put(mainHeight, 9);
    put(auxWidth, 16);
    put(auxHeight, 17);
    return TOV_OK;
}
