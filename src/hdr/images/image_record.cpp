/*
 * Creates, wraps, copies, crops and frees image records whose layout follows from one table of
 * formats. The table gives the planes, pitches and row counts, from which both the allocation and
 * the copies are worked out. A created image has its planes one after another in a single zeroed
 * block that begins at planes[0], so that one address is enough to free it. Copies check formats,
 * rectangles and planes first, replace pitches of 0, and then move rows plane by plane, with
 * separate paths for rectangles that may begin at odd places. The exported functions at the end
 * check pointers and turn a Status into its code.
 */
#include "hdr/images/image_record.h"

#include <algorithm>
#include <limits>

#include "base/buf.h"
#include "base/numeric.h"

namespace tov {
namespace {

/// What one row of the table says about a range of formats.
struct Kind {
    // Both ends belong to the range.
    uint32_t first, last;
    int planes, pixel;   ///< bytes of a pixel in plane 0
    int shiftX, shiftY;  ///< of the other planes; pairs keep the full row
    // Whether copyRect accepts the format, without and with its odd flag. A format can have a
    // layout and still refuse both.
    bool copies, oddCopies;
};

// The ranges don't overlap, so their order is free. copyOddPart knows the packed formats with
// chroma by the row that begins at 0x501; splitting or moving the start of that row changes which
// copy they get.
constexpr Kind kKinds[] = {
    {0x301, 0x301, 1, 3, 0, 0, true, true},   {0x302, 0x302, 1, 4, 0, 0, true, true},
    {0x303, 0x303, 1, 3, 0, 0, true, true},   {0x304, 0x304, 1, 4, 0, 0, true, true},
    {0x401, 0x404, 1, 3, 0, 0, true, true},   {0x501, 0x504, 1, 2, 0, 0, true, true},
    {0x505, 0x508, 1, 2, 0, 0, true, false},  {0x601, 0x601, 3, 1, 1, 1, true, true},
    {0x605, 0x605, 3, 1, 1, 1, true, true},   {0x602, 0x602, 3, 1, 0, 1, true, true},
    {0x606, 0x606, 3, 1, 0, 1, true, true},   {0x603, 0x603, 3, 1, 1, 0, true, true},
    {0x607, 0x607, 3, 1, 1, 0, true, true},   {0x604, 0x604, 3, 1, 0, 0, true, true},
    {0x608, 0x608, 3, 1, 0, 0, true, true},   {0x701, 0x701, 1, 1, 0, 0, true, true},
    {0x801, 0x802, 2, 1, 0, 1, true, true},   {0x803, 0x803, 2, 1, 0, 0, true, true},
    {0xC00, 0xCFF, 1, 2, 0, 0, false, false}, {0xD00, 0xDFF, 1, 2, 0, 0, true, false},
    {0xE00, 0xEFF, 1, 6, 0, 0, false, false},
};

const Kind* kindOf(uint32_t format) {
    for (const Kind& k : kKinds)
        if (format >= k.first && format <= k.last) return &k;
    return nullptr;
}

// Serves for lengths and for offsets alike: given a left edge instead of a width, it yields the
// byte where that column begins. Halved planes round down, so width 5 has 2 bytes of chroma.
int64_t rowBytes(const Kind& kind, int plane, int width) {
    return plane == 0 ? int64_t{width} * kind.pixel : width >> kind.shiftX;
}
/// What a row's samples take, which a tight pitch leaves room for: the last column of an odd width has no
/// pair of chroma.
int64_t sampleBytes(const Kind& kind, int plane, int width) {
    return kind.planes == 2 && plane == 1 ? width & ~1 : rowBytes(kind, plane, width);
}
int rowCount(const Kind& kind, int plane, int height) { return plane == 0 ? height : height >> kind.shiftY; }

/// Sets all but the planes. Returns the size of the block, 0 when it can't be had.
int64_t SetImageLayout_AOD(KmeImageAOD& image, const Kind& kind, int width, int height, uint32_t format) {
    image.format = format;
    image.width = width;
    image.height = height;
    int64_t size = 0;
    for (int p = 0; p < 3; ++p) {
        // Pitches are multiples of 4, and planes that the format lacks get 0. At 6 x 4, format
        // 0x601 has pitches 8, 4 and 4 with 4, 2 and 2 rows, which makes 32 + 8 + 8 = 48 bytes.
        const int64_t pitch = p < kind.planes ? roundUp<int64_t>(rowBytes(kind, p, width), 4) : 0;
        if (pitch > std::numeric_limits<int32_t>::max()) return 0;
        image.pitches[p] = static_cast<int32_t>(pitch);
        size += pitch * rowCount(kind, p, height);
    }
    // 0 is also the honest size of an image without pixels; allocate tells the two apart by the
    // sides.
    return size <= std::numeric_limits<int32_t>::max() ? size : 0;
}

// The record is cleared before anything can fail, so after a failure its planes are null. A block
// that it held before is forgotten, not freed.
Status allocate(KmeImageAOD& image, int width, int height, uint32_t format, PlatMemHandle memory) {
    image = {};
    const Kind* const kind = kindOf(format);
    if (!kind) return Status::unsupported;
    if (width < 0 || height < 0) return Status::invalid;
    const int64_t size = SetImageLayout_AOD(image, *kind, width, height, format);
    // An image without pixels still owns a block, so that it can be told from a failure.
    Buf<uint8_t> block;
    // A size of 0 with both sides above 0 means that the layout was too large. The block then
    // stays empty, and the answer is noMemory.
    if (size > 0 || width == 0 || height == 0) block = Buf<uint8_t>::zeroed(size, memory);
    if (!block) return Status::noMemory;
    // From here on the image owns the block through planes[0], which KME_FreeImageData_AOD hands
    // back.
    uint8_t* next = block.release();
    for (int p = 0; p < kind->planes; ++p) {
        image.planes[p] = next;
        next += int64_t{image.pitches[p]} * rowCount(*kind, p, height);
    }
    return Status::ok;
}

/// With every pitch of 0 replaced by what it stands for, also in formats that no stage reads.
KmeImageAOD pitched(KmeImageAOD image, const Kind& kind) {
    for (int p = 0; p < kind.planes; ++p)
        if (image.pitches[p] == 0) image.pitches[p] = static_cast<int32_t>(sampleBytes(kind, p, image.width));
    return image;
}

__tag_rect whole(const KmeImageAOD& image) { return {0, 0, image.width, image.height}; }

// Empty rectangles pass. Once this holds, right - left and bottom - top can't overflow, which is
// why copyRect asks it before comparing sizes.
bool inside(const __tag_rect& r, const KmeImageAOD& image) {
    return r.left >= 0 && r.top >= 0 && r.right >= r.left && r.bottom >= r.top && r.right <= image.width &&
           r.bottom <= image.height;
}

/// Rows from one image's plane to another's, as far as both have samples; first row first, since a crop moves
/// them within one block.
struct RowCopy {
    // References, so a RowCopy mustn't outlive its images; the pitched ones are temporaries that
    // last until copyRect's call is done.
    const KmeImageAOD &to, &from;
    const Kind& kind;

    void run(int plane, int toRow, int64_t toByte, int fromRow, int64_t fromByte, int rows,
             int64_t bytes) const {
        // Limits the row to the samples that follow the start on either side. In a two-plane image
        // of width 5, a full chroma row is asked for as 5 bytes and cut to 4.
        bytes = std::min({bytes, sampleBytes(kind, plane, to.width) - toByte,
                          sampleBytes(kind, plane, from.width) - fromByte});
        // Nothing is left when a part begins at the unpaired last column, and the addresses below
        // are then not formed.
        if (bytes <= 0) return;
        uint8_t* d = to.planes[plane] + int64_t{toRow} * to.pitches[plane] + toByte;
        const uint8_t* s = from.planes[plane] + int64_t{fromRow} * from.pitches[plane] + fromByte;
        // The bytes are moved rather than copied because, in a crop, a row may overlap its own new
        // place.
        for (int y = 0; y < rows; ++y, d += to.pitches[plane], s += from.pitches[plane])
            PlatMemMove(d, s, bytes);
    }
};

// Edges and sizes are turned into plane units by the same rounding down: in format 0x601 a left
// edge of 5 becomes chroma column 2, a height of 5 becomes 2 rows.
void copyPart(const KmeImageAOD& to, const __tag_rect& d, const KmeImageAOD& from, const __tag_rect& s,
              const Kind& kind) {
    const int width = d.right - d.left, height = d.bottom - d.top;
    const RowCopy copy{to, from, kind};
    for (int p = 0; p < kind.planes; ++p)
        copy.run(p, rowCount(kind, p, d.top), rowBytes(kind, p, d.left), rowCount(kind, p, s.top),
                 rowBytes(kind, p, s.left), rowCount(kind, p, height), rowBytes(kind, p, width));
}

/// Luma stands at the even bytes of a packed pixel pair, or at the odd ones. Chroma belongs to the pair: when
/// the parts begin at different halves, every byte has to find its own kind again.
void copyPackedOdd(const KmeImageAOD& to, const __tag_rect& d, const KmeImageAOD& from, const __tag_rect& s) {
    // Source offsets for the four bytes of two pixels, by where luma stands and by the parity of
    // the destination's left edge. The source's parity is the opposite one, since copyOddPart
    // calls this just for differing halves. Luma keeps its place; chroma goes to the byte of its
    // own kind.
    static constexpr int kMoves[2][2][4] = {{{0, -1, 2, 1}, {0, 3, 2, 1}}, {{-2, 1, 0, 3}, {2, 1, 0, 3}}};
    const int width = d.right - d.left;
    const auto& move = kMoves[to.format >= 0x503][d.left & 1];
    // The last byte of a row may have its source beyond the row's end; then the pair before has it.
    const int last = 2 * (from.width - s.left) - 1;
    for (int y = 0; y < d.bottom - d.top; ++y) {
        uint8_t* const out = to.planes[0] + int64_t{d.top + y} * to.pitches[0] + 2 * int64_t{d.left};
        const uint8_t* const in = from.planes[0] + int64_t{s.top + y} * from.pitches[0] + 2 * int64_t{s.left};
        for (int i = 0; i < 2 * width; ++i) {
            int source = (i & ~3) + move[i & 3];
            // With a source of width 3 from column 0 and an odd destination, last is 5. Byte 5
            // would come from 4 + 3 = 7 and takes byte 3 instead, the same kind of chroma one pair
            // earlier.
            if (source > last) source -= 4;
            if (source < -2 * s.left) source += 4;
            out[i] = in[source];
        }
    }
}

int evenUp(int v) { return v + (v & 1); }

void copyPairsOdd(const KmeImageAOD& to, const __tag_rect& d, const KmeImageAOD& from, const __tag_rect& s,
                  const Kind& kind) {
    const int width = d.right - d.left;
    // Chroma rows that begin inside the destination part are written; one that begins above it
    // keeps its content. From top 3 to bottom 8 these are rows 2 and 3, which belong to luma rows
    // 4 to 7.
    const int top = kind.shiftY ? evenUp(d.top) / 2 : d.top;
    const int rows = kind.shiftY ? (d.bottom - evenUp(d.top)) / 2 : d.bottom - d.top;
    const int fromTop = s.top >> kind.shiftY;
    const RowCopy copy{to, from, kind};
    // Both parts begin at the same half of a pair, so the bytes already line up.
    if ((d.left & 1) == (s.left & 1)) return copy.run(1, top, d.left, fromTop, s.left, rows, width);
    // The destination begins a pair and the source stands in the middle of one. One byte back is
    // the start of that pair: left 3 reads from byte 2.
    if (s.left & 1) return copy.run(1, top, d.left, fromTop, s.left - 1, rows, width);
    // What remains is an odd destination and an even source, where neighbours change places. Both
    // limits count whole pairs, leaving out the unpaired column of an odd width.
    const int end = std::min(width, (to.width & ~1) - d.left), last = (from.width & ~1) - s.left - 1;
    // A source narrower than one pair has no chroma to give.
    if (last < 0 && s.left == 0) return;
    for (int y = 0; y < rows; ++y) {
        uint8_t* const out = to.planes[1] + int64_t{top + y} * to.pitches[1] + d.left;
        const uint8_t* const in = from.planes[1] + int64_t{fromTop + y} * from.pitches[1] + s.left;
        // j ^ 1 swaps the two bytes of a pair. For a source of width 5 from column 0, last is 3: j
        // = 4 would need byte 5 and takes byte 3, the same kind from the pair before.
        for (int j = 0; j < end; ++j) out[j] = in[(j ^ 1) > last ? (j ^ 1) - 2 : j ^ 1];
    }
}

// Like the rows of copyPairsOdd, halved columns count when they begin inside the part: from left 3
// to right 9 these are columns 2 and 3. The source's start is rounded down instead.
void copyPlanarOdd(const KmeImageAOD& to, const __tag_rect& d, const KmeImageAOD& from, const __tag_rect& s,
                   const Kind& kind) {
    const int left = kind.shiftX ? evenUp(d.left) / 2 : d.left;
    const int top = kind.shiftY ? evenUp(d.top) / 2 : d.top;
    const int bytes = kind.shiftX ? (d.right - evenUp(d.left)) / 2 : d.right - d.left;
    const int rows = kind.shiftY ? (d.bottom - evenUp(d.top)) / 2 : d.bottom - d.top;
    const RowCopy copy{to, from, kind};
    for (int p = 1; p < 3; ++p)
        copy.run(p, top, left, s.top >> kind.shiftY, s.left >> kind.shiftX, rows, bytes);
}

void copyOddPart(const KmeImageAOD& to, const __tag_rect& d, const KmeImageAOD& from, const __tag_rect& s,
                 const Kind& kind) {
    // Packed pixels whose parts begin at the same half need no sorting and go through the plain
    // row copy below, as luma does.
    if (kind.first == 0x501 && ((d.left ^ s.left) & 1)) return copyPackedOdd(to, d, from, s);
    RowCopy{to, from, kind}.run(0, d.top, rowBytes(kind, 0, d.left), s.top, rowBytes(kind, 0, s.left),
                                d.bottom - d.top, rowBytes(kind, 0, d.right - d.left));
    if (kind.planes == 2) copyPairsOdd(to, d, from, s, kind);
    if (kind.planes == 3) copyPlanarOdd(to, d, from, s, kind);
}

// A null rectangle stands for the whole image. Both parts must have the same size, since nothing
// is scaled, and all checks come before the first byte is written.
Status copyRect(__tag_PXFR_OFFSCREEN* to, const __tag_rect* toRect, const __tag_PXFR_OFFSCREEN* from,
                const __tag_rect* fromRect, bool odd) {
    if (!to || !from || to->format != from->format) return Status::invalid;
    const __tag_rect d = toRect ? *toRect : whole(*to), s = fromRect ? *fromRect : whole(*from);
    if (!inside(d, *to) || !inside(s, *from) || d.right - d.left != s.right - s.left ||
        d.bottom - d.top != s.bottom - s.top)
        return Status::invalid;
    const Kind* const kind = kindOf(to->format);
    if (!kind || !(odd ? kind->oddCopies : kind->copies)) return Status::unsupported;
    for (int p = 0; p < kind->planes; ++p)
        if (!to->planes[p] || !from->planes[p]) return Status::invalid;
    (odd ? copyOddPart : copyPart)(pitched(*to, *kind), d, pitched(*from, *kind), s, *kind);
    return Status::ok;
}

// Works within the image's own block. The planes keep their addresses, so planes[0] can still be
// freed, while pitches shrink to those of the new width.
Status crop(KmeImageAOD& image, const __tag_rect& part) {
    if (!inside(part, image)) return Status::invalid;
    const Kind* const kind = kindOf(image.format);
    if (!kind) return Status::unsupported;
    // The old pitches are needed for reading while cropped already has the new ones.
    const KmeImageAOD whole = pitched(image, *kind);
    KmeImageAOD cropped = image;
    SetImageLayout_AOD(cropped, *kind, part.right - part.left, part.bottom - part.top, image.format);
    // New pitches are rounded up to 4 and can exceed tight ones: format 0x701 at 5 x 2 with pitch
    // 5 has 10 bytes, but would need 16 even for its whole area.
    for (int p = 0; p < kind->planes; ++p)
        if (int64_t{cropped.pitches[p]} * rowCount(*kind, p, cropped.height) >
            int64_t{whole.pitches[p]} * rowCount(*kind, p, whole.height))
            return Status::invalid;
    TOV_TRY(copyRect(&cropped, nullptr, &whole, &part, false));
    // The caller's record changes after the copy has succeeded, not before.
    image = cropped;
    return Status::ok;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_CreateImage_AOD(KmeImageAOD** image, int32_t width, int32_t height, uint32_t format,
                            PlatMemHandle memory) {
    if (!image) return TOV_INVALID;
    *image = nullptr;
    // Record and pixels are two allocations from the same memory. If the second fails, the record
    // is freed on return and *image stays null.
    auto record = Buf<KmeImageAOD>::alloc(1, memory);
    if (!record) return TOV_NO_MEMORY;
    const Status status = allocate(record[0], width, height, format, memory);
    if (status == Status::ok) *image = record.release();
    return code(status);
}

// Fills a record of the caller's. Free the pixels it holds first, as allocate overwrites their
// address.
int32_t KME_CreateImage_AOD1(__tag_PXFR_OFFSCREEN* image, int32_t width, int32_t height, uint32_t format,
                             PlatMemHandle memory) {
    return image ? code(allocate(*image, width, height, format, memory)) : TOV_INVALID;
}

// Describes pixels that stay the caller's; nothing is allocated or copied. An unknown format is
// taken to have one plane, and entries beyond the format's planes keep their old values.
int32_t KME_SetImage_AOD(__tag_PXFR_OFFSCREEN* image, int32_t width, int32_t height, uint32_t format,
                         uint8_t* const* planes, const int32_t* pitches) {
    if (!image || !planes || !pitches) return TOV_INVALID;
    const Kind* const kind = kindOf(format);
    const int count = kind ? kind->planes : 1;
    image->format = format;
    image->width = width;
    image->height = height;
    std::copy_n(planes, count, image->planes);
    std::copy_n(pitches, count, image->pitches);
    return TOV_OK;
}

// The other planes lie in the same block and need no call of their own. The handle has to be the
// one that the image was made with.
void KME_FreeImageData_AOD(__tag_PXFR_OFFSCREEN* image, PlatMemHandle memory) {
    if (!image) return;
    PlatMemFree(memory, image->planes[0]);
    image->planes[0] = nullptr;
}

void KME_FreeImage_AOD(KmeImageAOD** image, PlatMemHandle memory) {
    if (!image || !*image) return;
    // Pixels go first, since their address is in the record. A null image has returned above,
    // which OwnedImage::reset relies on when it is empty.
    KME_FreeImageData_AOD(*image, memory);
    PlatMemFree(memory, *image);
    *image = nullptr;
}

int32_t KME_CloneImage_AOD(KmeImageAOD** clone, const __tag_PXFR_OFFSCREEN* source, PlatMemHandle memory) {
    return KME_CloneImageROI_AOD(clone, source, nullptr, memory);
}

int32_t KME_CloneImageROI_AOD(KmeImageAOD** clone, const __tag_PXFR_OFFSCREEN* source, const __tag_rect* part,
                              PlatMemHandle memory) {
    if (!clone || !source) return TOV_INVALID;
    const __tag_rect r = part ? *part : whole(*source);
    *clone = nullptr;
    if (!inside(r, *source)) return TOV_INVALID;
    const int32_t status =
        KME_CreateImage_AOD(clone, r.right - r.left, r.bottom - r.top, source->format, memory);
    // When the copy is refused, as for 0xC00 to 0xCFF, the clone stays allocated and is the
    // caller's to free.
    return status == TOV_OK ? code(copyRect(*clone, nullptr, source, &r, false)) : status;
}

int32_t KME_CopyImage_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_PXFR_OFFSCREEN* source) {
    return code(copyRect(destination, nullptr, source, nullptr, false));
}

int32_t KME_CopyImageROI_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_rect* to,
                             const __tag_PXFR_OFFSCREEN* source, const __tag_rect* from) {
    return code(copyRect(destination, to, source, from, false));
}

int32_t KME_CopyImageROIOddRect_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_rect* to,
                                    const __tag_PXFR_OFFSCREEN* source, const __tag_rect* from) {
    return code(copyRect(destination, to, source, from, true));
}

// Here a null part is invalid; it doesn't stand for the whole image as in the copies.
int32_t KME_CropImage_AOD(KmeImageAOD* image, const __tag_rect* part) {
    return image && part ? code(crop(*image, *part)) : TOV_INVALID;
}

// Compares shape and format, not pixels or pitches. Two nulls are not equal.
int32_t KME_IsImageEqual_AOD(const __tag_PXFR_OFFSCREEN* a, const __tag_PXFR_OFFSCREEN* b) {
    return a && b && a->width == b->width && a->height == b->height && a->format == b->format;
}
