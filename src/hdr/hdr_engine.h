// What the two-frame HDR engine keeps between calls.
#pragma once

#include "tovalin/toolkit/hdr_engine.h"

struct KhdrHandle {
    static constexpr int32_t kMagic = 2333;
    int32_t magic = kMagic;
    KHDR_FACEREF faces{};
    __tag_rect crop{};
};

namespace tov {

inline constexpr int32_t kHdrBadHandle = 21;  ///< not one of this engine's handles
inline constexpr int32_t kHdrBadFormat = 22;  ///< frames that are neither NV12 nor NV21

inline bool isEngine(const KhdrHandle* engine) { return engine && engine->magic == KhdrHandle::kMagic; }

/// Why KHDR_Run has answered with this status, which isn't TOV_OK.
const char* hdrReason(int32_t status, const __tag_PXFR_OFFSCREEN* frames, int32_t count,
                      const __tag_PXFR_OFFSCREEN& output);

}  // namespace tov
