#include "api/depth_container.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <numeric>

#include "api/handle.h"
#include "engine/blob.h"

namespace tov {
namespace {

constexpr int kPieces = 50, kPiece = 1024, kFiller = 128, kFirstPiece = 1056;
constexpr int32_t kInPieces = kPieces * kPiece;

int32_t wordAt(const uint8_t* data, int offset) {
    int32_t word;
    std::memcpy(&word, data + offset, sizeof word);
    return word;
}

Status turnOver(uint8_t* blob, int32_t size) {
    const auto view = BlobView::parse(blob, size);
    if (!view) return Status::badDisparity;
    uint8_t* const depth = blob + (view->depth.data - blob);
    const auto rowAt = [&](int y) { return depth + y * view->depth.pitch; };
    for (int y = 0; y < view->depth.height / 2; ++y)
        std::swap_ranges(rowAt(y), rowAt(y) + view->depth.pitch, rowAt(view->depth.height - 1 - y));
    return Status::ok;
}

}  // namespace

bool isContainer(const uint8_t* data, int64_t size) { return size >= 4 && !std::memcmp(data, "PMPD", 4); }

Status encodeDepth(uint8_t* blob, int32_t size, uint8_t* out) {
    if (size < kInPieces) return Status::badDisparity;
    TOV_TRY(turnOver(blob, size));
    const int32_t header[] = {0x44504D50, 2 | 100 << 16, 1, static_cast<int32_t>(size + kContainerOverhead),
                              size,       kFirstPiece,   0, 0};
    std::memcpy(out, header, sizeof header);
    std::memset(out + sizeof header, 0x80, kFirstPiece - sizeof header);
    uint8_t* to = out + kFirstPiece;
    for (int i = 0; i < kPieces; ++i) {
        to = std::copy_n(blob + i * kPiece, kPiece, to);
        std::iota(to, to + kFiller, uint8_t{0});
        to += kFiller;
    }
    *std::copy(blob + kInPieces, blob + size, to) = 0;
    return Status::ok;
}

int32_t blobSizeIn(const uint8_t* container, int64_t size) {
    if (!isContainer(container, size) || size < kFirstPiece) return 0;
    const int64_t blob = wordAt(container, 16);
    const bool whole = blob >= kInPieces && wordAt(container, 20) == kFirstPiece &&
                       size >= blob + kFirstPiece + kPieces * kFiller;
    return whole ? static_cast<int32_t>(blob) : 0;
}

Status decodeDepth(const uint8_t* container, int64_t size, uint8_t* blob) {
    const int32_t blobSize = blobSizeIn(container, size);
    if (blobSize == 0) return Status::badDisparity;
    const uint8_t* from = container + kFirstPiece;
    for (int i = 0; i < kPieces; ++i, from += kPiece + kFiller) std::copy_n(from, kPiece, blob + i * kPiece);
    std::copy_n(from, blobSize - kInPieces, blob + kInPieces);
    return turnOver(blob, blobSize);
}

}  // namespace tov

using Handle = _tag_TOV_ZVKP_Handle;

int32_t TOV_ZVKP_GetDisparityDataSize(Handle* handle, uint32_t* size) {
    if (!handle || !size) return TOV_INVALID;
    const int32_t status = TOVZVK_GetDispMapSize(handle->engine, size);
    handle->blobSize = status == TOV_OK ? *size : 0;
    *size += static_cast<uint32_t>(tov::kContainerOverhead);
    return status;
}

int32_t TOV_ZVKP_GetDisparityData(Handle* handle, uint8_t* data) {
    if (!handle || !data) return TOV_INVALID;
    uint32_t size = 0;
    if (const int32_t status = TOVZVK_GetDispMapSize(handle->engine, &size)) return status;
    if (size != handle->blobSize) return TOV_BAD_DISPARITY;  // the host's memory is for another map
    const tov::Buf<uint8_t> blob = tov::Buf<uint8_t>::alloc(size);
    if (!blob) return TOV_NO_MEMORY;
    if (const int32_t status = TOVZVK_GetDisparityMap(handle->engine, blob.data())) return status;
    return code(tov::encodeDepth(blob.data(), static_cast<int32_t>(size), data));
}

int32_t TOV_ZVKP_DecodeDepthmap(const uint8_t* data, int32_t size, uint8_t** blob, int32_t* blobSize,
                                int64_t* owned) {
    if (!data || size < 1 || !blob || !blobSize || !owned) return -1;
    *blob = const_cast<uint8_t*>(data);
    *blobSize = size;
    *owned = 0;
    if (!tov::isContainer(data, size)) return 0;
    const int32_t unpacked = tov::blobSizeIn(data, size);
    auto* const memory = unpacked ? static_cast<uint8_t*>(std::malloc(unpacked)) : nullptr;
    if (!memory || tov::decodeDepth(data, size, memory) != tov::Status::ok) {
        std::free(memory);
        return -1;
    }
    *blob = memory;
    *blobSize = unpacked;
    *owned = 1;
    return 0;
}

int32_t TOV_ZVKP_GetDepthmapPXFR(uint8_t* blob, int32_t size, __tag_PXFR_OFFSCREEN* image) {
    if (!blob || !image) return -1;
    const auto view = tov::BlobView::parse(blob, size);
    if (!view) return -1;
    const auto offset = static_cast<int32_t>(view->depth.data - blob);
    image->format = TOV_GRAY8;
    image->width = view->depth.width;
    image->height = view->depth.height;
    image->pitches[0] = static_cast<int32_t>(view->depth.pitch);
    image->planes[0] = blob + offset;
    return offset;
}
