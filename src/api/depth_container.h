// The form in which hosts store a depth blob: cut into pieces, with fillers between them and its rows from
// the bottom up.
//
//     32 bytes   "PMPD", u16 2, u16 100, u32 1, the container's capacity (at 12), the blob's size (at 16),
//                1056 (at 20)
//     1024       0x80
//     50 x 1152  1024 bytes of the blob, then 0x00 to 0x7F
//     the rest of the blob, and one byte
//
// Readers look at "PMPD", the blob's size and the 1056 only: any version with this layout will do.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "engine/disparity_blob.h"

namespace tov {

constexpr int64_t kContainerOverhead = 7460;  ///< bytes beside the blob

namespace DepthmapEncoder {

/// `container` has room for the blob and its overhead. The blob's rows are turned over on the way.
/// badDisparity for blobs that are too short for the pieces, or damaged.
Status EncodeDepth(uint8_t* blob, int32_t size, uint8_t* container);

/// Puts the rows of the depth into the opposite order. badDisparity for damaged blobs.
Status FlipDepthmap(uint8_t* blob, int32_t size);

}  // namespace DepthmapEncoder

/// What a host hands back: a container, or the blob itself.
class StoredDepth {
  public:
    /// badDisparity for a damaged container. The blob isn't looked at.
    Status open(const uint8_t* stored, int32_t storedSize);

    const uint8_t* data() const { return data_; }
    int32_t size() const { return size_; }

  private:
    const uint8_t* data_ = nullptr;  ///< the host's memory, or unpacked_
    int32_t size_ = 0;
    Buf<uint8_t> unpacked_;
};

/// Makes `image` a gray image over the blob's depth plane; an empty plane changes nothing.
void describeDepth(const DisparityBlob& blob, __tag_PXFR_OFFSCREEN& image);

}  // namespace tov
