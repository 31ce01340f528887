// The depth map as a gray image that a photo file can carry, and the rest of the blob in a header:
//
//     "PMDG", u16 4, u16 100, i32 length, 24 bytes 0, then `length` bytes of the blob up to its depth plane
#include <algorithm>
#include <cstring>

#include "api/dump_files.h"
#include "api/refocus.h"
#include "base/file.h"
#include "engine/context/log.h"
#include "imgproc/image/layout.h"

namespace {

using Handle = _tag_TOV_ZVKP_Handle;
using Record = _tagTOV_ZVK_GDepthData;
using tov::Buf;
using tov::Status;

// Copied byte for byte to and from the record, so the order and sizes of the fields are the stored
// format, in the machine's byte order.
struct GDepthHeader {
    char magic[4] = {'P', 'M', 'D', 'G'};
    uint16_t version[2] = {4, 100};
    int32_t length = 0;
    int32_t unused[6] = {};
};
constexpr char kRequest[] = "Picture";
constexpr int32_t kHeaderBytes = sizeof(GDepthHeader), kLeastBlock = 512;
// 4 + 4 + 4 + 24 bytes, without padding. A field added or resized would move the blob behind the
// header and make stored records unreadable.
static_assert(kHeaderBytes == 36);

/// False without memory for the header.
bool fill(Handle& h, Record& record, int32_t length) {
    // A blob part of 100 bytes needs 136 and gets a block of 512; one of 600 gets 636. Readers
    // must therefore take the part's length from the header, not from headerSize.
    const int32_t size = std::max(kLeastBlock, kHeaderBytes + length);
    // The block is replaced only when it is too small, so a handle used repeatedly keeps its
    // memory.
    if (h.gdepthHeader.size() < size) h.gdepthHeader = Buf<uint8_t>::zeroed(size);
    if (!h.gdepthHeader) return false;
    GDepthHeader header;
    header.length = length;
    std::memcpy(h.gdepthHeader.data(), &header, kHeaderBytes);
    std::copy_n(h.gdepthBlob.data(), length, h.gdepthHeader.data() + kHeaderBytes);
    // The record borrows the handle's block: the next TOV_ZVKP_GetGDepthData on this handle
    // overwrites or replaces it, so a host must copy what it wants to keep.
    record.header = h.gdepthHeader.data();
    record.headerSize = size;
    return true;
}

/// Puts header and image together again.
Status join(TovZvkContext& engine, const Record& record, Buf<uint8_t>& blob) {
    // An empty image is told apart first, because it gets another status than one whose planes
    // aren't whole.
    if (record.image.width == 0 || record.image.height == 0)
        return because(engine, Status::failed, "the record's image is empty");
    tov::Plane<uint8_t> planes[4];
    if (planesAs(TOV_GRAY8, record.image, planes) != Status::ok)
        return because(engine, Status::invalid, "the record's image isn't whole");
    const tov::Plane<const uint8_t> image = planes[0];
    GDepthHeader header;
    const auto damaged = [&] {
        return because(engine, Status::badDisparity, "the record's header is damaged");
    };
    // Must come before the copy, which reads 36 bytes whatever the record holds.
    if (record.headerSize < kHeaderBytes) return damaged();
    std::memcpy(&header, record.header, kHeaderBytes);
    // Rows count with their full pitch: 80 bytes in front of a plane with pitch 320 and height 240
    // make 80 + 76800 = 76880.
    const int64_t pixels = image.pitch * image.height, size = header.length + pixels;
    constexpr int32_t kSizes = 16;  // of the depth plane, behind the marker
    // The part in front of the plane needs at least 16 bytes, because the pitch written below may
    // take bytes 12 to 15. It also has to lie within the record, and the whole must fit the 32-bit
    // size that the engine call takes.
    if (header.length < kSizes || header.length > record.headerSize - kHeaderBytes || size > INT32_MAX)
        return damaged();
    blob = Buf<uint8_t>::alloc(size);
    if (!blob) return because(engine, Status::failed, tov::kNoMemory);
    std::copy_n(record.header + kHeaderBytes, header.length, blob.data());
    uint8_t* const depth = blob.data() + header.length;
    // Clears the gaps between the rows, which the loop below doesn't write.
    std::fill_n(depth, pixels, uint8_t{0});
    for (int y = 0; y < image.height; ++y)  // the last row may end with its pixels
        std::copy_n(image.row(y), image.width, depth + y * image.pitch);
    // Between two photo programs the rows may have got another pitch.
    uint32_t first;
    std::memcpy(&first, blob.data(), sizeof first);
    const auto pitch = static_cast<int32_t>(image.pitch);
    // With a marker in front, the pitch sits 4 bytes further back, at 12 instead of 8. It has to
    // match the rows as copied above, or the plane would be read askew.
    std::memcpy(blob.data() + (first >= tov::DisparityBlob::kMarker ? 12 : 8), &pitch, sizeof pitch);
    return Status::ok;
}

void dump(const Handle& h, const Record& record, const char* folder) {
    const tov::Plane<const uint8_t> image = tov::lumaPlane(record.image);
    // Tools know these files by the numbers, whatever the image's size.
    const tov::FileName name("%s/GDepth_%lld_142X142.gdepth", folder,
                             static_cast<long long>(h.dumpTimestamp));
    tov::File file = tov::openFile(name, "wb");
    if (!file) return;
    // The header block goes out whole, filling included, and the image's rows follow directly.
    std::fwrite(record.header, 1, static_cast<size_t>(record.headerSize), file.get());
    tov::writeRows(file.get(), image);
    tov::finishFile(std::move(file), name);
}

}  // namespace

// Fetches the engine's depth into the handle and splits it: the image describes the depth plane,
// and the header block gets a copy of what lies in front of it.
int32_t TOV_ZVKP_GetGDepthData(Handle* handle, Record* record) {
    if (!handle || !record) return tov::refuseNull();
    Handle& h = *handle;
    uint32_t size = 0;
    if (const int32_t status = TOVZVK_GetDispMapSize(h.engine, &size)) return status;
    // Frees the former blob first, so that the old and the new one never take memory together.
    h.gdepthBlob = {};
    h.gdepthBlob = Buf<uint8_t>::alloc(size);
    if (!h.gdepthBlob) return tov::refuse(TOV_NO_MEMORY, tov::kNoMemory);
    if (const int32_t status = TOVZVK_GetDisparityMap(h.engine, h.gdepthBlob.data())) return status;
    const auto blob = tov::DisparityBlob::parse(h.gdepthBlob.data(), size);
    if (!blob) return TOV_BAD_DISPARITY;
    tov::describeDepth(*blob, record->image);
    // The distance from the blob's start to its depth plane, which is the part that a gray image
    // can't carry.
    const auto length = static_cast<int32_t>(blob->depth.data - h.gdepthBlob.data());
    return fill(h, *record, length) ? TOV_OK : tov::refuse(TOV_NO_MEMORY, tov::kNoMemory);
}

int32_t TOV_ZVKP_ProcessWithGDepth(Handle* handle, const __tag_PXFR_OFFSCREEN* source, const Record* record,
                                   const _tag_TOV_ZVKP_REFOCUS_PARAM* request, const _tag_TOV_ZVKP_METADATA*,
                                   const __tag_PXFR_OFFSCREEN* destination) {
    if (!handle || !request) return tov::refuseNull(kRequest);
    // Holds the translated parameters and metadata; it must live until the call below returns, as
    // that gets pointers into it.
    tov::HostRequest host(*handle, *request);
    return TOV_ZVKP_ProcessWithGDepth_Inter(handle, source, record, &host.params, &host.metadata, destination,
                                            0, nullptr);
}

int32_t TOV_ZVKP_ProcessWithGDepth_Inter(Handle* handle, const __tag_PXFR_OFFSCREEN* source,
                                         const Record* record, const Zorvane_Param_Image* params,
                                         _tag_TOV_ZVK_METADATA_INTER* metadata,
                                         const __tag_PXFR_OFFSCREEN* destination, int32_t dumps,
                                         const char* folder) {
    // The header pointer is checked here because join reads through it without a test of its own.
    if (!handle || !source || !record || !record->header || !params || !metadata || !destination)
        return tov::refuseNull(kRequest);
    Buf<uint8_t> blob;
    // A failed join ends the request here, so it is logged here too.
    if (const Status status = join(*handle->engine, *record, blob); status != Status::ok) {
        logOutcome(*handle->engine, kRequest, status);
        return code(status);
    }
    // Comes after join, so a damaged record leaves no file and the header size is known to be
    // positive.
    if (dumps != 0 && folder) dump(*handle, *record, folder);
    // The blob belongs to this function and is freed on return. Its size fits 32 bits because join
    // refuses larger ones.
    return TOV_ZVKP_Process_Inter(handle, source, blob.data(), static_cast<int32_t>(blob.size()), params,
                                  metadata, destination, dumps, folder);
}
