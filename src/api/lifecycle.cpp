// Making, emptying and freeing a handle.
#include <chrono>
#include <new>

#include "api/calibration_input.h"
#include "api/handle.h"
#include "base/file.h"
#include "platform/log.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;
using Tuning = Zorvane_Image_IQTuning;

// Stops at the first engine whose status counts and leaves the handle partly built;
// TOV_ZVKP_Init_Inter then releases what exists. Mode 17 starts the depth engine in mode 2, other
// modes are passed on as they are.
int32_t createEngines(Handle& h, int32_t mode) {
    if (const int32_t status = TOVZVK_Init(&h.engine, mode == 17 ? 2 : mode)) return status;
    constexpr uint32_t kPortraits = 60;
    TOVZVK_InitDeepPortraitSegmentationEngine(h.engine, kPortraits);  // pictures without people do without it
    TOVZVK_SetPortraitSegmentationParallelMode(h.engine, 2);
    if (const int32_t status =
            KFD_InitialFaceEngine(nullptr, &h.faceDetector, KFD_ALL_DIRECTIONS, 16, Handle::kMostFaces))
        return status;
    if (const int32_t status = h.bodyDetector.Init()) return status;
    if (const int32_t status = BOKEHBASE_KNS_Init(nullptr, &h.bokehBase)) return status;
    return BOKEHBASE_KNS_GetDefaultParam(&h.bokehBaseParams);
}

// Reads up to 11 numbers separated by commas. The first has no comma before it, hence the change
// of format. Reading ends at the first mismatch and the remaining entries keep their values: "0.1,
// 0.2 ,0.3" yields two, because a blank before a comma doesn't match.
void readDistortion(const char* path, std::array<float, 11>& table) {
    const tov::File file = tov::openFile(path, "r");
    const char* format = "%f";
    for (size_t i = 0; file && i < table.size() && std::fscanf(file.get(), format, &table[i]) == 1; ++i)
        format = ",%f";
}

// Applies the parts that the tuning switches on, independently of each other. It reports nothing,
// so an unreadable file doesn't make creation fail. The engine must exist by now, as the last step
// sets a value in it.
void InitIQConfigs(Handle& h) {
    const Tuning& t = h.tuning;
    if (t.useCalibrationFile) {
        const tov::Buf<uint8_t> data = tov::CMyUtils::ReadFileStream(t.calibrationFile);
        // The decoder takes a 32-bit size, so a larger file is passed over rather than cut by the
        // cast.
        if (data.size() > 0 && data.size() <= INT32_MAX)
            tov::IQUtils_Base::DecodeCalibrationData({data.data(), static_cast<int32_t>(data.size())},
                                                     t.calibrationType, h.calibration);
    }
    if (t.useDistortionFiles) {
        readDistortion(t.mainDistortionFile, h.distortion.percent[0]);
        readDistortion(t.auxDistortionFile, h.distortion.percent[1]);
    }
    if (t.useCropSizeFile) tov::IQUtils_Base::GetCameraImageParams(t.cropSizeFile, &h.camera, nullptr);
    if (t.overrideEffects) TOVZVK_SetVyrBokehDegree(h.engine, static_cast<uint32_t>(t.vyrBokehDegree));
}

}  // namespace

// The record is static: the pointer stays valid while the program runs and isn't the caller's to
// free.
const TovZvkpVersion* TOV_ZVKP_GetVersion() {
    static const TovZvkpVersion version = {
        {1, 6, 12523, 74}, "1.6.12523.74", "12/23/2026", "All rights reserved."};
    return &version;
}

int32_t TOV_ZVKP_GetDefaultParam(_tag_TOV_ZVKP_PARAM* param) {
    if (!param) return tov::refuseNull();
    *param = {};
    return TOV_OK;
}

// Wall-clock time, which can jump when the system's clock is set; use it to label things, not to
// measure durations.
int64_t tov::millisecondsNow() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

int32_t TOV_ZVKP_Init(Handle** handle, int32_t mode) {
    static const Tuning none{};
    return TOV_ZVKP_Init_Inter(handle, mode, &none);
}

// `*handle` is purely an output: what it held before is overwritten without being freed, and after
// a failure it is null.
int32_t TOV_ZVKP_Init_Inter(Handle** handle, int32_t mode, const Tuning* tuning) {
    constexpr char kRequest[] = "TOV_ZVKP_Init";
    if (!handle) return tov::refuseNull(kRequest);
    *handle = new (std::nothrow) Handle;
    if (!*handle) return tov::refuse(TOV_NO_MEMORY, tov::kNoMemory, kRequest);
    Handle& h = **handle;
    if (const int32_t status = createEngines(h, mode)) {
        // Deletes the object that `h` refers to, so only `status` may be used from here on.
        TOV_ZVKP_Uninit(handle);
        return tov::refuse(status, status == TOV_INVALID ? "modes are 1, 2 and 17" : tov::kNoMemory,
                           kRequest);
    }
    h.created = tov::millisecondsNow();
    if (tuning) {
        // Has to come before InitIQConfigs, which reads the handle's copy and not the argument.
        h.tuning = *tuning;
        InitIQConfigs(h);
    }
    return TOV_OK;
}

int32_t TOV_ZVKP_Uninit(Handle** handle) { return TOV_ZVKP_Uninit_Inter(handle); }

// Also serves handles that createEngines left half made. The parts are released before the delete
// because their pointers live in the handle, and the caller's pointer is cleared, so a second call
// does nothing.
int32_t TOV_ZVKP_Uninit_Inter(Handle** handle) {
    if (!handle || !*handle) return TOV_OK;
    Handle& h = **handle;
    if (h.engine) TOVZVK_Uninit(&h.engine);
    KFD_UninitialFaceEngine(nullptr, h.faceDetector);
    PortraitFilter_Uninit(h.portraitFilter);
    tov::UnInitHDR(h);
    BOKEHBASE_KNS_Uninit(&h.bokehBase);
    h.bodyDetector.Uninit();
    delete *handle;
    *handle = nullptr;
    return TOV_OK;
}

// Resets the depth engine alone; the HDR engine, the calibration and the tuning stay.
int32_t TOV_ZVKP_Reset(Handle* handle) {
    if (!handle) return tov::refuseNull();
    return TOVZVK_Reset(handle->engine);
}

// Keeps the timestamp; the last argument is ignored.
int32_t TOV_ZVKP_SetDumpInfo(Handle* handle, int64_t timestamp, int32_t) {
    if (!handle) return tov::refuseNull();
    handle->dumpTimestamp = timestamp;
    return TOV_OK;
}
