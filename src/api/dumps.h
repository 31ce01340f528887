// Writes what went into a run and what came out into a folder, for tuning and fault reports. A file that
// can't be written is left out. All files of a run carry its timestamp, in milliseconds.
#pragma once

#include "api/iq_files.h"
#include "tovalin/calibration.h"

namespace tov::IQUtils_Image {

struct DumpTarget {
    const char* folder;
    int64_t timestamp;
    bool secondCamera = false;
};

/// The pair of a depth request. `metadata` may be null.
void DumpInputDataAndParams(const __tag_PXFR_OFFSCREEN* main, const __tag_PXFR_OFFSCREEN* aux,
                            const _tag_TOV_ZVK_METADATA_INTER* metadata,
                            const _tagCALIBRATIONDATA& calibration,
                            const _tagTOV_REFOCUSCAMERAIMAGE_PARAM& sizes, const DumpTarget& target);

/// The picture to refocus with the depth blob as the engine gets it. `metadata` and `depth` may be null.
void DumpRefocusInputData(const __tag_PXFR_OFFSCREEN* main, const _tag_TOV_ZVK_METADATA_INTER* metadata,
                          const uint8_t* depth, int32_t depthSize, const Zorvane_Param_Image& params,
                          const DumpTarget& target);

/// The refocused picture, under a name that spells out all parameters, and the depth plane unless it is null.
void DumpResultData(const __tag_PXFR_OFFSCREEN* depth, const __tag_PXFR_OFFSCREEN* result,
                    const Zorvane_Param_Image& params, const DumpTarget& target);

/// That name.
void GetDumpResPath(int32_t width, int32_t height, uint32_t format, const char* prefix, int64_t timestamp,
                    const Zorvane_Param_Image& params, const char* folder, char path[4096]);

}  // namespace tov::IQUtils_Image

namespace tov::IQUtils_Base {

/// The camera images' sizes, in a file named after the time at which the handle was made.
void DumpCropSizes(const char* folder, int64_t created, const _tagTOV_REFOCUSCAMERAIMAGE_PARAM& sizes);

/// The 30 numbers as text, one a line.
void SaveCalibrationDataDecoded(const char* path, const _tagCALIBRATIONDATA& calibration);

}  // namespace tov::IQUtils_Base
