/*
 * Reads, writes and mirrors the stored form of a depth map. Parsing yields views into the blob;
 * loading copies them into a Depth of its own, while flipping changes the blob through them in
 * place. The writer has to put its fields in the order in which read() takes them, so the two
 * change together. TOVZVK_GetDispMapSize has to agree with the writer to the byte, because
 * TOVZVK_GetDisparityMap isn't told how large the host's buffer is.
 */
#include "engine/disparity_blob.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "engine/refocus.h"

namespace tov {
namespace {

/// Reads 32-bit numbers one after the other, at any alignment, and 0 behind the end.
class Reader {
  public:
    Reader(const uint8_t* data, int64_t size) : at_(data), left_(size) {}
    int32_t next() {
        int32_t value = 0;
        if (left_ >= 4) std::memcpy(&value, at_, 4);
        skip(4);
        return value;
    }
    // Returns where the skipped bytes begin. Once they pass the end, left_ stays negative and at_
    // stands still, so later calls can't bring the reader back. With 3 bytes left, next() gives 0
    // and leaves -1. Pointers returned after that mean nothing until whole() or broken() has been
    // asked.
    const uint8_t* skip(int64_t bytes) {
        const uint8_t* here = at_;
        if (left_ >= 0) left_ -= bytes;
        if (left_ >= 0) at_ += bytes;
        return here;
    }
    bool whole() const { return left_ == 0; }
    bool broken() const { return left_ < 0; }

  private:
    const uint8_t* at_;
    int64_t left_;
};

// Knows no end: the buffer must have the size that TOVZVK_GetDispMapSize gives for the same depth.
class Writer {
  public:
    explicit Writer(void* to) : at_(static_cast<uint8_t*>(to)) {}
    template <class T>
    void put(const T& value) {
        std::memcpy(at_, &value, sizeof value);
        at_ += sizeof value;
    }
    // A plain function wins over the template, so matrices come here and not to the byte copy of
    // their header. Rows go out with their padding, which is why the step is stored as pitch.
    void put(const ImageMat& plane) {
        const int64_t bytes = int64_t{plane.rows} * plane.step;
        if (plane.empty()) return;
        PlatMemCpy(at_, plane.data, bytes);
        at_ += bytes;
    }

  private:
    uint8_t* at_;
};

template <class T>
T get(const uint8_t* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// Zero sizes pass, since a blob may lack a plane. A pitch of at least the width can't be negative
// here, so the byte counts made from it can't be either.
bool plausible(int32_t width, int32_t height, int32_t pitch) {
    return width >= 0 && width <= kReach && height >= 0 && height <= kReach && pitch >= width;
}

/// Copies a plane into a matrix that takes its size.
Status copyInto(Plane<const uint8_t> plane, ImageMat& mat) {
    ImageMat fresh;
    if (plane.width > 0 && plane.height > 0 && !matTryCreate(fresh, plane.height, plane.width, kU8)) {
        return Status::noMemory;
    }
    // An empty plane leaves `fresh` without rows, so its data isn't touched. The pitch of the blob
    // is dropped, only the pixels of each row are copied.
    for (int y = 0; y < fresh.rows; ++y) PlatMemCpy(fresh.row(y), plane.row(y), plane.width);
    mat = std::move(fresh);
    return Status::ok;
}

// Subtracts in unsigned numbers, where odd values in a blob wrap around instead of overflowing.
void mirror(uint8_t* first, uint8_t* second, int32_t size) {
    for (uint8_t* at : {first, second}) {
        const int32_t value = static_cast<int32_t>(static_cast<uint32_t>(size) - get<uint32_t>(at));
        std::memcpy(at, &value, 4);
    }
}

/// Mirrors the rows or the columns of a rectangle at `rect`. Its ends aren't exchanged: readers of flipped
/// blobs know them the wrong way round.
void mirrorRect(uint8_t* rect, MatSize image, bool columns) {
    // In an image 640 wide, left 100 and right 180 become left 540 and right 460.
    if (columns) {
        mirror(rect, rect + 8, image.width);
    } else {
        mirror(rect + 4, rect + 12, image.height);
    }
}

void mirrorPlane(Plane<const uint8_t> plane, bool columns) {
    uint8_t* const pixels = const_cast<uint8_t*>(plane.data);
    for (int y = 0; y < plane.height; ++y) {
        uint8_t* const row = pixels + y * plane.pitch;
        if (columns) {
            // Swapping stops at half the height: of 5 rows, 0 changes with 4 and 1 with 3, while
            // row 2 stays. Padding isn't mirrored in either direction.
            std::reverse(row, row + plane.width);
        } else if (y < plane.height / 2) {
            std::swap_ranges(row, row + plane.width, pixels + (plane.height - 1 - y) * plane.pitch);
        }
    }
}

// Takes the header in stored order and then only steps over the data. Running out of data behind
// the face count isn't noticed here; parse() asks for it at the end.
std::optional<DisparityBlob> read(Reader& reader) {
    DisparityBlob view;
    int32_t width = reader.next();
    // The older form begins with the width. Values from the marker up would be negative widths, so
    // the two can't be confused. 0xFFFF0003 gives flags 3: a range and a mask.
    if (static_cast<uint32_t>(width) >= DisparityBlob::kMarker) {
        view.flags = static_cast<uint32_t>(width) & 0xFFFF;
        width = reader.next();
    }
    // Zeros pass the check below when the blob has no mask.
    int32_t maskHeader[3] = {};
    const int32_t height = reader.next(), pitch = reader.next();
    if (view.flags & DisparityBlob::kHasMask) std::generate_n(maskHeader, 3, [&] { return reader.next(); });
    view.faceCount = reader.next();
    const auto [maskWidth, maskHeight, maskPitch] = maskHeader;
    if (!plausible(width, height, pitch) || !plausible(maskWidth, maskHeight, maskPitch)) return {};
    if (view.faceCount < 0 || reader.broken()) return {};

    view.faces = reader.skip(int64_t{view.faceCount} * DisparityBlob::kFaceBytes);
    if (view.flags & DisparityBlob::kHasExtras) {
        // The counts are unsigned and multiplied in 64 bits, so large ones run past the end
        // instead of stepping backward.
        const auto a = static_cast<uint32_t>(reader.next()), b = static_cast<uint32_t>(reader.next());
        reader.skip(4 + int64_t{a} * 20 + int64_t{b} * 16);
    }
    if (view.flags & DisparityBlob::kHasRange) view.range = reader.skip(8);
    if (view.flags & DisparityBlob::kHasMask) {
        view.maskRect = reader.skip(32);
        view.mask = {reader.skip(int64_t{maskPitch} * maskHeight), maskWidth, maskHeight, maskPitch};
    }
    view.depth = {reader.skip(int64_t{pitch} * height), width, height, pitch};
    return view;
}

}  // namespace

std::optional<DisparityBlob> DisparityBlob::parse(const void* blob, int64_t size) {
    // The smallest form has 16 bytes: width, height, pitch and face count.
    if (!blob || size < 16) return {};
    Reader reader(static_cast<const uint8_t*>(blob), size);
    const std::optional<DisparityBlob> view = read(reader);
    // Missing bytes and surplus ones are both refused. The views are handed out only after this
    // test.
    return reader.whole() ? view : std::nullopt;
}

// With the size set to the largest number the reader practically never meets an end, so the blob
// must not be null and must hold all that its header announces.
std::optional<DisparityBlob> DisparityBlob::parseWhole(const void* blob) {
    Reader reader(static_cast<const uint8_t*>(blob), std::numeric_limits<int64_t>::max());
    return read(reader);
}

Status loadRefocusDepthRecord(const void* blob, int64_t size, Depth& depth) {
    const std::optional<DisparityBlob> view = DisparityBlob::parse(blob, size);
    if (!view) return Status::badDisparity;
    // Filled apart and moved over at the end, so that a lack of memory halfway leaves `depth` as
    // it was.
    Depth d;
    TOV_TRY(copyInto(view->mask, d.segNetMask));
    TOV_TRY(copyInto(view->depth, d.disparityMap8));
    // Faces beyond the room in the list are dropped; the blob itself may have more.
    d.faces.faceCount = std::min<int32_t>(view->faceCount, WorkFaceList::kMaxFaces);
    for (int i = 0; i < d.faces.faceCount; ++i) {
        const uint8_t* const face = view->faces + i * DisparityBlob::kFaceBytes;
        d.faces.face[i] = {withinReach(get<__tag_rect>(face + 4)),
                           headFrom(get<int32_t>(face), Head::unknown)};
    }
    if (view->range) {
        d.disparityOffset = get<int32_t>(view->range);
        d.disparityRange = get<int32_t>(view->range + 4);
    }
    // The flags lie behind the 16 bytes of the rectangle, at 16 and 24.
    if (view->maskRect) {
        d.segMaskRect = withinReach(get<__tag_rect>(view->maskRect));
        d.largeRegionFlag = get<int64_t>(view->maskRect + 16) != 0;
        d.faceRegionFlag = get<int64_t>(view->maskRect + 24) != 0;
    }
    depth = std::move(d);
    return Status::ok;
}

Status loadDepth(TovZvkContext& c, const void* blob, int64_t size) {
    Depth depth;
    TOV_TRY(loadRefocusDepthRecord(blob, size, depth));
    // A blob may be well formed and still have no depth plane. It is refused before keepDepth, so
    // the old depth survives.
    if (depth.disparityMap8.empty()) return Status::badDisparity;
    keepDepth(c, std::move(depth));
    return Status::ok;
}

}  // namespace tov

using tov::DisparityBlob;

// The 72 bytes are the marker, two plane headers of 12, the face count, the range of 8, the
// rectangle of 16 and the two flags of 8. Two faces and a map of 480 rows with step 640, without a
// mask, give 72 + 40 + 307200 = 307312.
int32_t TOVZVK_GetDispMapSize(TovZvkContext* c, uint32_t* size) {
    if (!c || !size) return TOV_INVALID;
    const tov::Depth& d = c->depth;
    const auto bytes = [](const tov::ImageMat& m) {
        return static_cast<uint32_t>(m.rows) * static_cast<uint32_t>(m.step);
    };
    *size = 72 + static_cast<uint32_t>(DisparityBlob::kFaceBytes * d.faces.faceCount) +
            bytes(d.disparityMap8) + bytes(d.segNetMask);
    return TOV_OK;
}

int32_t TOVZVK_GetDisparityMap(TovZvkContext* c, void* blob) {
    if (!c || !blob) return TOV_INVALID;
    const tov::Depth& d = c->depth;
    tov::Writer writer(blob);
    // The mask flag is set even when there is no mask; its header then says 0 x 0, and no pixels
    // follow.
    writer.put(DisparityBlob::kMarker | DisparityBlob::kHasRange | DisparityBlob::kHasMask);
    for (const tov::ImageMat* plane : {&d.disparityMap8, &d.segNetMask}) {
        writer.put(plane->cols);
        writer.put(plane->rows);
        writer.put(plane->step);
    }
    writer.put(d.faces.faceCount);
    for (int i = 0; i < d.faces.faceCount; ++i) {
        writer.put(d.faces.face[i].head);
        writer.put(d.faces.face[i].rect);
    }
    writer.put(d.disparityOffset);
    writer.put(d.disparityRange);
    writer.put(d.segMaskRect);
    writer.put(int64_t{d.largeRegionFlag});
    writer.put(int64_t{d.faceRegionFlag});
    // The mask goes before the depth, though their headers come the other way round.
    writer.put(d.segNetMask);
    writer.put(d.disparityMap8);
    return TOV_OK;
}

int32_t TOVZVK_FlipDisparityMap(TovZvkContext* c, void* blob, int32_t size, int32_t flipCode) {
    if (!c || !blob || (flipCode != 0 && flipCode != 1)) return TOV_INVALID;
    // Parsing comes before the first change, so a damaged blob is returned untouched.
    const std::optional<DisparityBlob> view = DisparityBlob::parse(blob, size);
    if (!view) return TOV_BAD_DISPARITY;
    const bool columns = flipCode == 1;
    const tov::MatSize image{view->depth.width, view->depth.height};
    // Finds the same place in the host's writable blob by its distance from the start.
    const auto writable = [&](const uint8_t* at) {
        return static_cast<uint8_t*>(blob) + (at - static_cast<const uint8_t*>(blob));
    };

    using tov::Head;
    // Code 1 mirrors columns and exchanges left and right; code 0 mirrors rows and exchanges up
    // and down.
    const Head one = columns ? Head::left : Head::up, other = columns ? Head::right : Head::down;
    for (int i = 0; i < view->faceCount; ++i) {
        uint8_t* const face = writable(view->faces + i * DisparityBlob::kFaceBytes);
        const Head head = tov::get<Head>(face);  // other writers may know more directions, which stay
        const Head flipped = head == one ? other : head == other ? one : head;
        std::memcpy(face, &flipped, 4);
        tov::mirrorRect(face + 4, image, columns);
    }
    if (view->maskRect) tov::mirrorRect(writable(view->maskRect), image, columns);
    tov::mirrorPlane(view->mask, columns);
    tov::mirrorPlane(view->depth, columns);
    return TOV_OK;
}
