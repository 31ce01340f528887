/*
 * Converts depth blobs to the container that hosts store and back, and offers both to hosts as C
 * functions. For storing, a host asks TOV_ZVKP_GetDisparityDataSize for the size and then fetches
 * the container; the handle remembers the blob's size in between, so that a changed map is
 * noticed. For reading, StoredDepth and TOV_ZVKP_DecodeDepthmap share unpack and differ in who
 * holds the memory. Data without the container's mark count as a plain blob and are used where
 * they lie.
 */
#include "api/depth_container.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <numeric>

#include "api/handle.h"
#include "base/file.h"
#include "platform/log.h"

namespace tov {
namespace {

constexpr int kPieces = 50, kPiece = 1024, kFiller = 128, kFirstPiece = 1056;
// 50 x 1024 = 51200 bytes, the least that a blob must have to be stored.
constexpr int32_t kInPieces = kPieces * kPiece;

int32_t wordAt(const uint8_t* data, int offset) {
    int32_t word;
    // Copied, because the host's bytes needn't be aligned for an int32_t.
    std::memcpy(&word, data + offset, sizeof word);
    return word;
}

// The size is tested first, so that fewer than 4 bytes are never compared.
bool isContainer(const uint8_t* data, int64_t size) { return size >= 4 && !std::memcmp(data, "PMPD", 4); }

/// The size of the blob inside; 0 for a damaged container.
int32_t blobSizeIn(const uint8_t* container, int64_t size) {
    // Makes sure that the words at 16 and 20 can be read.
    if (size < kFirstPiece) return 0;
    const int64_t blob = wordAt(container, 16);
    // Computed in 64 bits, so a damaged size near the limit of int32_t can't overflow the sum. The
    // smallest container that passes has 51200 + 1056 + 6400 = 58656 bytes; the single byte at the
    // end isn't asked for.
    const bool whole = blob >= kInPieces && wordAt(container, 20) == kFirstPiece &&
                       size >= blob + kFirstPiece + kPieces * kFiller;
    return whole ? static_cast<int32_t>(blob) : 0;
}

/// `blob` has room for blobSizeIn(container), which isn't 0.
Status DecodeDepthmap(const uint8_t* container, int32_t blobSize, uint8_t* blob) {
    const uint8_t* from = container + kFirstPiece;
    // Each step of 1152 skips the filler as well, so `from` ends at 58656, where the uncut rest
    // begins.
    for (int i = 0; i < kPieces; ++i, from += kPiece + kFiller) std::copy_n(from, kPiece, blob + i * kPiece);
    std::copy_n(from, blobSize - kInPieces, blob + kInPieces);
    return DepthmapEncoder::FlipDepthmap(blob, blobSize);
}

/// Unpacks the blob, and tells its size. `memoryFor(size)` finds the place for it.
template <class MemoryFor>
Status unpack(const uint8_t* container, int64_t containerSize, int32_t& size, MemoryFor memoryFor) {
    size = blobSizeIn(container, containerSize);
    if (size == 0) return Status::badDisparity;
    // When decoding fails after this, the memory stays with whoever supplied it, who has to
    // release it.
    uint8_t* const blob = memoryFor(size);
    return blob ? DecodeDepthmap(container, size, blob) : Status::noMemory;
}

}  // namespace

Status DepthmapEncoder::FlipDepthmap(uint8_t* blob, int32_t size) {
    const auto view = DisparityBlob::parse(blob, size);
    if (!view) return Status::badDisparity;
    // The view is read-only, so the writable pointer is made from the plane's offset in the blob.
    uint8_t* const depth = blob + (view->depth.data - blob);
    const auto rowAt = [&](int y) { return depth + y * view->depth.pitch; };
    // Whole pitches are swapped, padding included. With 5 rows, 0 trades with 4 and 1 with 3, and
    // row 2 stays; a second call restores the order.
    for (int y = 0; y < view->depth.height / 2; ++y)
        std::swap_ranges(rowAt(y), rowAt(y) + view->depth.pitch, rowAt(view->depth.height - 1 - y));
    return Status::ok;
}

Status DepthmapEncoder::EncodeDepth(uint8_t* blob, int32_t size, uint8_t* out) {
    // Checked before the flip, so a blob that is too short isn't changed.
    if (size < kInPieces) return Status::badDisparity;
    // This happens in the caller's memory: the blob stays upside down after the call.
    TOV_TRY(FlipDepthmap(blob, size));
    const auto capacity = static_cast<int32_t>(size + kContainerOverhead);
    constexpr int32_t kVersion = 2 | 100 << 16;
    // Eight words make the 32 bytes of the header. The first one is "PMPD" when stored with the
    // low byte first, which wordAt relies on too.
    const int32_t header[] = {0x44504D50, kVersion, 1, capacity, size, kFirstPiece, 0, 0};
    std::memcpy(out, header, sizeof header);
    std::memset(out + sizeof header, 0x80, kFirstPiece - sizeof header);
    uint8_t* to = out + kFirstPiece;
    // For a blob of 60000 bytes the pieces end at 58656 and the rest adds 8800. With the last byte
    // that makes 67457, three fewer than the capacity of 67460.
    for (int i = 0; i < kPieces; ++i) {
        to = std::copy_n(blob + i * kPiece, kPiece, to);
        std::iota(to, to + kFiller, uint8_t{0});
        to += kFiller;
    }
    *std::copy(blob + kInPieces, blob + size, to) = 0;
    return Status::ok;
}

Status StoredDepth::open(const uint8_t* stored, int32_t storedSize) {
    // A plain blob isn't copied, so the host's memory must outlive this object.
    data_ = stored;
    size_ = storedSize;
    if (!isContainer(stored, storedSize)) return Status::ok;
    // size_ goes in by reference and becomes the blob's size, or 0 for a damaged container.
    return unpack(stored, storedSize, size_, [&](int32_t size) {
        unpacked_ = Buf<uint8_t>::alloc(size);
        data_ = unpacked_.data();
        return unpacked_.data();
    });
}

void describeDepth(const DisparityBlob& blob, __tag_PXFR_OFFSCREEN& image) {
    const Plane<const uint8_t>& depth = blob.depth;
    if (depth.width < 1 || depth.height < 1) return;
    image.format = TOV_GRAY8;
    image.width = depth.width;
    image.height = depth.height;
    // The image only borrows the plane: the blob must outlive it, and the cast gives no right to
    // write into a host's constant data.
    image.planes[0] = const_cast<uint8_t*>(depth.data);
    image.pitches[0] = static_cast<int32_t>(depth.pitch);
}

}  // namespace tov

using Handle = _tag_TOV_ZVKP_Handle;

namespace {

constexpr char kRequest[] = "Stored depth", kDamaged[] = "the depth is damaged";

}  // namespace

int32_t TOV_ZVKP_GetDisparityDataSize(Handle* handle, uint32_t* size) {
    if (!handle || !size) return tov::refuseNull();
    const int32_t status = TOVZVK_GetDispMapSize(handle->engine, size);
    // Remembered without the overhead, to be compared with the engine's own size later. After a
    // failure it is 0, which matches no real map.
    handle->blobSize = status == TOV_OK ? *size : 0;
    *size += static_cast<uint32_t>(tov::kContainerOverhead);
    return status;
}

int32_t TOV_ZVKP_GetDisparityData(Handle* handle, uint8_t* data) {
    return TOV_ZVKP_GetDisparityData_Inter(handle, data);
}

int32_t TOV_ZVKP_GetDisparityData_Inter(Handle* handle, uint8_t* data) {
    if (!handle || !data) return tov::refuseNull(kRequest);
    uint32_t size = 0;
    if (const int32_t status = TOVZVK_GetDispMapSize(handle->engine, &size)) return status;
    if (size != handle->blobSize)  // the host's memory is for another map
        return tov::refuse(TOV_BAD_DISPARITY, "its size wasn't asked for since it was measured", kRequest);
    // A buffer of its own, since the container interleaves the blob with fillers and can't be
    // filled by the engine directly.
    const tov::Buf<uint8_t> blob = tov::Buf<uint8_t>::alloc(size);
    if (!blob) return tov::refuse(TOV_FAILED, tov::kNoMemory, kRequest);
    if (const int32_t status = TOVZVK_GetDisparityMap(handle->engine, blob.data())) return status;
    // Where field tools look for the last depth; other systems have no such folder.
    tov::writeFile("/sdcard/dm.data", blob.data(), size);
    // Comes after the file is written, because it turns the rows of `blob` over.
    const tov::Status status =
        tov::DepthmapEncoder::EncodeDepth(blob.data(), static_cast<int32_t>(size), data);
    if (status == tov::Status::ok) return TOV_OK;
    return tov::refuse(code(status), "there is none, or too little to store", kRequest);
}

int32_t TOV_ZVKP_DecodeDepthmap(const uint8_t* data, int32_t size, uint8_t** blob, int32_t* blobSize,
                                int64_t* owned) {
    if (!data || !blob || !blobSize || !owned) return tov::refuse(-1, tov::kNullArgument);
    if (size < 1) return tov::refuse(-1, "there are no data");
    *blob = const_cast<uint8_t*>(data);
    *blobSize = size;
    *owned = 0;
    // A plain blob is given back as it is, with `*owned` 0: the host must not free it apart from
    // its own data.
    if (!tov::isContainer(data, size)) return 0;
    uint8_t* memory = nullptr;
    int32_t unpacked;
    const tov::Status status = tov::unpack(data, size, unpacked, [&](int32_t bytes) {
        // The address is kept outside the lambda, so that it can be freed when decoding fails
        // after the allocation.
        return memory = static_cast<uint8_t*>(std::malloc(static_cast<size_t>(bytes)));
    });
    if (status != tov::Status::ok) {
        // Still null when nothing was allocated, which free accepts.
        std::free(memory);
        return tov::refuse(-1, status == tov::Status::noMemory ? tov::kNoMemory : kDamaged);
    }
    *blob = memory;
    *blobSize = unpacked;
    *owned = 1;
    return 0;
}

int32_t TOV_ZVKP_GetDepthmapPXFR(uint8_t* blob, int32_t size, __tag_PXFR_OFFSCREEN* image) {
    if (!blob || !image) return tov::refuse(-1, tov::kNullArgument);
    const auto view = tov::DisparityBlob::parse(blob, size);
    if (!view) return tov::refuse(-1, kDamaged);
    tov::describeDepth(*view, *image);
    // The offset of the depth in the blob, so success is any result but -1.
    return static_cast<int32_t>(view->depth.data - blob);
}

int32_t TOV_ZVKP_GetHeaderSize(const uint8_t* blob, int32_t* width, int32_t* height, int32_t* pitch) {
    if (!blob || !width || !height || !pitch) return tov::refuse(-1, tov::kNullArgument);
    // No size is passed in, so the blob has to be complete in memory.
    const auto view = tov::DisparityBlob::parseWhole(blob);
    if (!view) return tov::refuse(-1, kDamaged);
    *width = view->depth.width;
    *height = view->depth.height;
    *pitch = static_cast<int32_t>(view->depth.pitch);
    return static_cast<int32_t>(view->depth.data - blob);
}
