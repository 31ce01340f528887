// The status that internal functions return. The compiler insists on a look at it; only an exported
// function turns it into a number.
#pragma once

#include <cstdint>

#include "tovalin/types.h"

namespace tov {

enum class [[nodiscard]] Status : int32_t{
    ok = TOV_OK,
    failed = TOV_FAILED,
    invalid = TOV_INVALID,
    unsupported = TOV_UNSUPPORTED,
    noMemory = TOV_NO_MEMORY,
    badDisparity = TOV_BAD_DISPARITY,
    outOfRange = TOV_BAD_DISPARITY,  ///< geometry or measurements that can't be right
    overTime = TOV_OVER_TIME,
    flatDepth = TOV_FLAT_DEPTH,
};

constexpr int32_t code(Status s) { return static_cast<int32_t>(s); }

}  // namespace tov

/// Leaves the enclosing function with the status of `call` unless that is ok.
#define TOV_TRY(call)                                                                           \
    do {                                                                                        \
        if (const ::tov::Status status_ = (call); status_ != ::tov::Status::ok) return status_; \
    } while (false)
