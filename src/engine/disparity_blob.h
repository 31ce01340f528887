// The depth map with everything that a later refocus needs, as hosts store it: the parser that all readers
// share. Little-endian, without padding:
//
//     u32 marker: 0xFFFF0000 and the flags below, absent in an older form
//     i32 width, height, pitch of the depth plane
//     i32 width, height, pitch of the mask plane    with kHasMask
//     i32 face count
//     per face: u32 orientation, i32 left, top, right, bottom
//     u32 a, b, unused; a x 20 and b x 16 bytes     with kHasExtras, which other writers may set
//     i32 disparity offset, disparity range         with kHasRange
//     i32 left, top, right, bottom of the mask      with kHasMask
//     i64 large-region flag, i64 face-region flag   with kHasMask
//     mask plane                                    with kHasMask
//     depth plane
#pragma once

#include <optional>

#include "base/plane.h"
#include "engine/context/context.h"

namespace tov {

struct DisparityBlob {
    enum Flags : uint32_t { kHasRange = 1, kHasMask = 2, kHasExtras = 4 };
    static constexpr uint32_t kMarker = 0xFFFF0000;
    static constexpr int kFaceBytes = 20;

    uint32_t flags = 0;
    int32_t faceCount = 0;
    const uint8_t* faces = nullptr;
    const uint8_t* range = nullptr;     ///< 8 bytes; null without kHasRange
    const uint8_t* maskRect = nullptr;  ///< 16 bytes, and the two flags behind them; null without kHasMask
    Plane<const uint8_t> mask;          ///< null data when the blob has none
    Plane<const uint8_t> depth;

    /// Empty when `size` isn't exactly what the header announces, or a plane can't be what it says.
    static std::optional<DisparityBlob> parse(const void* blob, int64_t size);
    /// For a blob that is known to be whole. Empty only when a plane can't be what the header says.
    static std::optional<DisparityBlob> parseWhole(const void* blob);
};

/// Replaces `depth` by a stored one. badDisparity, with nothing changed, for a damaged blob.
Status loadRefocusDepthRecord(const void* blob, int64_t size, Depth& depth);

/// The same for a context's depth; badDisparity also for a blob without a depth plane.
Status loadDepth(TovZvkContext& context, const void* blob, int64_t size);

}  // namespace tov
