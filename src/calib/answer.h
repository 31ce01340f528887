// How the functions of tovalin/calibration.h end: with a status, and in the log with what was wrong.
#pragma once

#include "calib/container.h"
#include "platform/log.h"

namespace tov {

inline int32_t refuseArgument(const char* call = __builtin_FUNCTION()) {
    return refuse(TOV_INVALID, "an argument is missing, or a size or number can't be right", call);
}

inline int32_t answer(Status status, const char* call = __builtin_FUNCTION()) {
    if (status == Status::ok) return TOV_OK;
    const char* const why = status == kSegmentsDontFit   ? "the segments don't fit into a container"
                            : status == kNoSuchSegment   ? "there is no such segment"
                            : status == kSegmentTooLarge ? "the segment is larger than the buffer"
                                                         : "there is no usable calibration in these data";
    return refuse(code(status), why, call);
}

}  // namespace tov
