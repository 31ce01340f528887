// Calls that a host's arguments make impossible. Each has its line in the log:
//
//     if (!handle || !rect) return tov::refuseNull();  // TOV_ZVKP_SetCropRect: status 2, an argument is null
//
// Requests, which a host knows by other names as well, name themselves.
#pragma once

#include "engine/context/log.h"
#include "imgproc/image/layout.h"

namespace tov {

inline constexpr char kNullArgument[] = "an argument is null", kNoMemory[] = "out of memory";

/// Returns `status`.
inline int32_t refuse(int32_t status, const char* why, const char* call = __builtin_FUNCTION()) {
    logFailure(call, status, why);
    return status;
}

inline int32_t refuseNull(const char* call = __builtin_FUNCTION()) {
    return refuse(TOV_INVALID, kNullArgument, call);
}

/// Whether all pixels are there that the format and the size ask for. Formats that no request takes aren't
/// judged: they are refused by name.
inline bool isWhole(const __tag_PXFR_OFFSCREEN& image) {
    Plane<uint8_t> planes[4];
    const bool taken = isNv12OrNv21(image) || image.format == TOV_BGR888 || image.format == TOV_RGB888;
    return !taken || planesOf(image, planes) == Status::ok;
}

}  // namespace tov
