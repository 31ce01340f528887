// What the functions of this folder return, and what their callers make of it.
#pragma once

#include <cstdint>

#include "base/status.h"

/// A status of tovalin/segmentation.h. Those of the network engine and of the image library pass through it.
enum class [[nodiscard]] SegStatus : int32_t{ok = 0,          modelMemory = 1, invalid = 2,
                                             unsupported = 3, noMemory = 4,    noModel = 12};

constexpr int32_t code(SegStatus s) { return static_cast<int32_t>(s); }

#define SEG_TRY(call)                                                                   \
    do {                                                                                \
        if (const SegStatus status_ = (call); status_ != SegStatus::ok) return status_; \
    } while (false)

/// What the stages of the engines that ask for masks make of such a status.
constexpr tov::Status statusOf(int32_t segmentation) {
    switch (segmentation) {
        case 0:
            return tov::Status::ok;
        case 1:
        case 4:
            return tov::Status::noMemory;
        case 2:
            return tov::Status::invalid;
        case 3:
        case 12:
            return tov::Status::unsupported;
        default:
            return tov::Status::failed;
    }
}
