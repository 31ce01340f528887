// Tells a host how far its request is. The host may end it.
#pragma once

#include <cstdint>

#include "tovalin/hdr_frames.h"

namespace tov {

struct HostProgress {
    int32_t& done;  ///< of a hundred
    KmeProgressCallback callback = nullptr;
    void* userData = nullptr;

    /// False: the host has had enough.
    bool report() const { return !callback || callback(done, 0, userData) != 6; }
};

}  // namespace tov
