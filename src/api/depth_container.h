// The form in which hosts store a depth blob: cut into pieces, with fillers between them and its rows from
// the bottom up.
//
//     32 bytes   "PMPD", versions, the container's capacity (at 12), the blob's size (at 16), 1056 (at 20)
//     1024       0x80
//     50 x 1152  1024 bytes of the blob, then 0x00 to 0x7F
//     the rest of the blob, and one byte
#pragma once

#include "base/buf.h"
#include "base/status.h"

namespace tov {

constexpr int64_t kContainerOverhead = 7460;  ///< bytes beside the blob

bool isContainer(const uint8_t* data, int64_t size);

/// `container` has room for the blob and its overhead. The blob's rows are turned over on the way.
/// badDisparity for blobs that are too short for the pieces, or damaged.
Status encodeDepth(uint8_t* blob, int32_t size, uint8_t* container);

/// badDisparity for a damaged container.
Status decodeDepth(const uint8_t* container, int64_t size, uint8_t* blob);
/// What decodeDepth will write; 0 for a damaged container.
int32_t blobSizeIn(const uint8_t* container, int64_t size);

}  // namespace tov
