// Calls on a shot that a host's arguments make impossible have a line in the system's log:
//
//     if (const char* const why = faultOf(context, frames, count, 2))
//         return code(refuseShot(Status::invalid, why));  // HDR shot: status 2, there is no context
#pragma once

#include "base/status.h"
#include "platform/log.h"
#include "tovalin/hdr_frames.h"

namespace tov {

/// Returns `status`.
inline Status refuseShot(Status status, const char* why) { return refuse(status, why, "HDR shot"); }

/// What a call with frames lacks; null: nothing.
inline const char* faultOf(const KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames, int64_t count,
                           int least) {
    if (!context) return "there is no context";
    if (!frames) return "there are no frames";
    return count < least || count > 3 ? "two or three frames are needed" : nullptr;
}

}  // namespace tov
