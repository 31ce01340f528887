// What went into an HDR run and what came out, as files.
#pragma once

#include "tovalin/hdr.h"

namespace tov::IQUtils_HDR {

struct DumpTarget {
    const char* folder;
    int64_t timestamp;  ///< milliseconds
    int32_t firstIndex;
};

struct RunParams {
    const __tag_KHDR_Param& param;
    int64_t cameraType, performance, ghostLevel;
};

void DumpFrames(const __tag_PXFR_OFFSCREEN* frames, int32_t count, const DumpTarget& target);
/// `faces` may be null.
void DumpResult(const __tag_PXFR_OFFSCREEN& output, const RunParams& run, const _tag_TOV_HDR_FACEINFO* faces,
                const DumpTarget& target);

}  // namespace tov::IQUtils_HDR
