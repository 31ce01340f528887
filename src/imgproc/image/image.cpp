/*
 * Keeps a table of image formats and derives from it row pitches, block sizes, plane positions and
 * file extensions, which in turn serve to allocate, copy and save images. Sizes and extensions are
 * looked up by internal code, while copying and saving start from the public code in the
 * descriptor. Allocation runs through the whole chain: convert the code, choose pitches, add up
 * the size, get the block, then place the planes in it. A format without rows falls out at the
 * lookup or ends with a size of 0.
 */
#include "imgproc/image/image.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <utility>

#include "base/file.h"
#include "base/numeric.h"
#include "imgproc/image/layout.h"
#include "tovalin/memory.h"

namespace {

using tov::Status;

/// What a caller's sample size does to the bytes of a row.
enum class Room : uint8_t {
    fixed,       // nothing
    scaled,      // multiplies them
    wholeFile,   // compressed: pitch 0 is the size
    notLaidOut,  // these utilities know such images by name only
};

// One table row ties the two codes to an extension and to the way sizes are worked out. Rows are
// found by either code.
struct Format {
    uint32_t publicCode;  // 0: internal only
    uint32_t code;
    const char* extension;
    Room room;
};

// Each internal code stands here once, so the order of the rows doesn't affect that lookup. None
// is 0, because 0 is the answer for an unknown public code and must find nothing. The rows with
// public code 0 are all compressed or not laid out.
constexpr Format kFormats[] = {
    {TOV_NV12, 2, ".NV12", Room::scaled},
    {TOV_NV21, 1, ".NV21", Room::scaled},
    {TOV_NV41, 9, ".NV41", Room::scaled},
    {TOV_I420, 3, ".I420", Room::scaled},
    {TOV_YV12, 4, ".YV12", Room::scaled},
    {TOV_I422V, 7, ".i422v", Room::scaled},
    {TOV_I422H, 6, ".i422h", Room::scaled},
    {TOV_I444, 8, ".I444", Room::scaled},
    {TOV_YUYV, 5, ".YUYV", Room::scaled},
    {TOV_GRAY8, 134, ".GRAY", Room::fixed},
    {TOV_GRAY16, 135, ".GRAY16", Room::fixed},
    {TOV_BGR565, 132, ".B5G6R5", Room::fixed},
    {TOV_RGB565, 133, ".R5G6B5", Room::fixed},
    {TOV_BGR888, 130, ".BGR24", Room::fixed},
    {TOV_RGB888, 131, ".RGB24", Room::fixed},
    {TOV_BGRA8888, 128, ".BGRA32", Room::fixed},
    {TOV_ARGB8888, 129, ".ARGB32", Room::fixed},
    {TOV_RGBA8888, 148, ".RGBA32", Room::fixed},
    {TOV_RAW10_RGGB, 144, ".RAW10RGGB16", Room::scaled},
    {TOV_RAW10_GRBG, 145, ".RAW10GRBG16", Room::scaled},
    {TOV_RAW10_GBRG, 146, ".RAW10GBRG16", Room::scaled},
    {TOV_RAW10_BGGR, 147, ".RAW10BGGR16", Room::scaled},
    {TOV_RAW10_GRAY, 150, ".RAW10GRAY16", Room::scaled},
    {TOV_BAYER_RGGB, 136, ".RAW10RGGB10", Room::notLaidOut},
    {TOV_BAYER_GRBG, 137, ".RAW10GRBG10", Room::notLaidOut},
    {TOV_BAYER_GBRG, 138, ".RAW10GBRG10", Room::notLaidOut},
    {TOV_BAYER_BGGR, 139, ".RAW10BGGR10", Room::notLaidOut},
    {0xD05, 140, ".RAW12RGGB12", Room::notLaidOut},
    {0xD06, 141, ".RAW12GRBG12", Room::notLaidOut},
    {0xD07, 142, ".RAW12GBRG12", Room::notLaidOut},
    {0xD08, 143, ".RAW12BGGR12", Room::notLaidOut},
    {TOV_SIGNED16X3, 149, ".RAW10GRAY10", Room::notLaidOut},
    {0, 256, ".jpg", Room::wholeFile},
    {0, 257, ".png", Room::wholeFile},
    {0, 258, ".bmp", Room::notLaidOut},
    {0, 0x10000001, ".mp4", Room::notLaidOut},
    {0, 0x10000002, ".AVI", Room::notLaidOut},
    {0, 0x20000001, ".MNV21", Room::notLaidOut},
    {0, 0x20000002, ".MNV12", Room::notLaidOut},
    {0, 0x20000003, ".MI420", Room::notLaidOut},
    {0, 0x20000004, ".MYV12", Room::notLaidOut},
    {0, 0x20000005, ".MYUYV", Room::notLaidOut},
    {0, 0x20000006, ".MGRAY", Room::notLaidOut},
};

const Format* findFormat(uint32_t code) {
    const auto* f = std::find_if(std::begin(kFormats), std::end(kFormats),
                                 [&](const Format& x) { return x.code == code; });
    return f == std::end(kFormats) ? nullptr : f;
}

/// Null without rows. Chroma of a quarter of the size gets the room of half the size, in
/// which conversions put it.
const tov::Layout* rowsOf(const Format& f) {
    if (f.room == Room::wholeFile || f.room == Room::notLaidOut) return nullptr;
    // Rows with public code 0 have left above, so 0 is never looked up as a layout.
    return tov::layoutOf(f.publicCode == TOV_NV41 ? uint32_t{TOV_NV21} : f.publicCode);
}

/// Null for what isn't laid out as rows.
const Format* formatOf(const tov::Image& image) {
    const Format* const f = std::find_if(std::begin(kFormats), std::end(kFormats), [&](const Format& x) {
        // Without the test for 0, a descriptor whose format is 0 would match the first internal
        // row.
        return x.publicCode != 0 && x.publicCode == image.format;
    });
    return f != std::end(kFormats) && rowsOf(*f) ? f : nullptr;
}

int planeCount(const Format& f) {
    const tov::Layout* const rows = rowsOf(f);
    // The comparison yields 1 for a compressed file and 0 for a format that isn't laid out, so
    // loops over the planes of the latter do nothing.
    return rows ? rows->planes : f.room == Room::wholeFile;
}

int64_t planeRows(const Format& f, int plane, int32_t height) {
    const tov::Layout* const rows = rowsOf(f);
    // A compressed file counts as one row. Rows times pitch then gives pitch 0, which is its size.
    return rows ? rows->in(plane).row(height) : 1;
}

/// Copies rows that may lie at different distances; as one run when there is nothing to skip.
void copyRows(const uint8_t* from, int32_t fromPitch, uint8_t* to, int32_t toPitch, int64_t rows,
              int32_t bytes) {
    // One run needs rows that fill their pitch completely. Otherwise it would carry bytes between
    // the rows into the destination.
    if (fromPitch == toPitch && bytes == fromPitch) {
        PlatMemCpy(to, from, rows * bytes);
        return;
    }
    for (int64_t y = 0; y < rows; ++y) PlatMemCpy(to + y * toPitch, from + y * fromPitch, bytes);
}

}  // namespace

TOV_QMFW::QmfwImageFormat TOV_QMFW::QMFWImageFormatDefine::ConvertPXFRoQMFW(int32_t publicCode) {
    for (const Format& f : kFormats) {
        // Public code 0 marks internal formats in the table, so it must not match them.
        if (publicCode != 0 && f.publicCode == static_cast<uint32_t>(publicCode)) {
            return static_cast<QmfwImageFormat>(f.code);
        }
    }
    // No table row has code 0, so the size functions refuse the result without a check by the
    // caller.
    return 0;
}

void PxfrOffscreenUtils::CalcPitchsByAlignType(int32_t width, int32_t format, int32_t pitches[4],
                                               int32_t alignment, int32_t multiplier) {
    // Clearing first makes each early return leave zeros, and planes that the format lacks keep
    // them too.
    std::fill_n(pitches, 4, 0);
    const Format* f = findFormat(static_cast<uint32_t>(format));
    const tov::Layout* const rows = f ? rowsOf(*f) : nullptr;
    if (!rows || alignment < 0) return;
    const int32_t sample = f->room == Room::scaled ? multiplier : 1;
    for (int p = 0; p < rows->planes; ++p) {
        const int64_t pitch = rows->in(p).rowBytes(width) * sample;
        // A row of 100 bytes with multiplier 2 and alignment 64 becomes 200 and then 256.
        // Alignment 0 leaves it at 200.
        const int64_t aligned = alignment > 0 ? tov::roundUp<int64_t>(pitch, alignment) : pitch;
        // A pitch beyond 31 bits turns into 0 for that plane alone.
        pitches[p] = aligned > std::numeric_limits<int32_t>::max() ? 0 : static_cast<int32_t>(aligned);
    }
}

uint32_t PxfrOffscreenUtils::CalcMemSizeByPitches(int32_t, int32_t height, int32_t format,
                                                  const int32_t pitches[4]) {
    const Format* f = findFormat(static_cast<uint32_t>(format));
    if (!f || height < 0) return 0;
    int64_t size = 0;
    // I420 of height 4 with pitches 64, 32 and 32 takes 256 + 64 + 64 = 384 bytes. A format that
    // isn't laid out has no planes here and ends at 0.
    for (int p = 0; p < planeCount(*f); ++p) size += planeRows(*f, p, height) * pitches[p];
    // The sum is kept in 64 bits, so an excessive size is seen here instead of wrapping.
    return size < 0 || size > std::numeric_limits<int32_t>::max() ? 0 : static_cast<uint32_t>(size);
}

Status PxfrOffscreenUtils::DistributePlanesByPitchs(int32_t, int32_t height, int32_t format, uint8_t* block,
                                                    const int32_t pitches[4], uint8_t* planes[4]) {
    if (!block) return Status::invalid;
    // Comes after the test of the block but before that of the format: a null block leaves the
    // caller's pointers alone, an unsupported format clears them.
    std::fill_n(planes, 4, nullptr);
    const Format* f = findFormat(static_cast<uint32_t>(format));
    if (!f || f->room == Room::notLaidOut) return Status::unsupported;
    for (int p = 0; p < planeCount(*f); ++p) {
        planes[p] = block;
        // Each plane starts where the one before it ends. I420 of height 4 with pitches 64, 32 and
        // 32 has its planes at 0, 256 and 320. The block must hold what CalcMemSizeByPitches
        // returns for the same pitches.
        block += planeRows(*f, p, height) * pitches[p];
    }
    return Status::ok;
}

int32_t PxfrOffscreenUtils::AllocPxfrOffScreen(__tag_PXFR_OFFSCREEN* image, int32_t alignment) {
    if (!image) return 0;
    const int32_t format =
        TOV_QMFW::QMFWImageFormatDefine::ConvertPXFRoQMFW(static_cast<int32_t>(image->format));
    int32_t pitches[4];
    if (image->pitches[0] >= 1) {
        // The caller's pitches are taken as they are, all four of them, and the alignment is
        // ignored.
        std::copy_n(image->pitches, 4, pitches);
    } else {
        CalcPitchsByAlignType(image->width, format, pitches, alignment, 1);
    }
    const uint32_t size = CalcMemSizeByPitches(image->width, image->height, format, pitches);
    // An unknown format arrives here as code 0 and size 0, and returns before the descriptor is
    // touched.
    if (size == 0) return 0;

    // Converters write a chroma row for an odd last luma row, and a pair for an odd last column.
    const int64_t spare = int64_t{pitches[1]} + pitches[2] + 64;
    // Adds one row of each chroma plane and 64 bytes: pitches 64, 32 and 32 give 128 bytes more
    // than the planes need.
    auto* block = static_cast<uint8_t*>(PlatMemAlloc(nullptr, size + spare));
    // Stored before the test, so that a failed allocation leaves a null plane 0 behind.
    image->planes[0] = block;
    if (!block) return 0;
    std::copy_n(pitches, 4, image->pitches);
    if (DistributePlanesByPitchs(image->width, image->height, format, block, pitches, image->planes) !=
        Status::ok) {
        PlatMemFree(nullptr, block);
        // Clears the pointer to the block just freed, so that the caller can't use or free it
        // again.
        image->planes[0] = nullptr;
        return 0;
    }
    // Plane 2 moves down by one row to make room for the third chroma row of plane 1. With height
    // 5 and pitches 64, 32 and 32, plane 1 starts at 320 and its two counted rows end at 384, so
    // plane 2 goes to 416. The size of 448 plus 128 spare bytes still covers three rows there.
    if (image->planes[2] && image->height % 2 != 0 &&
        rowsOf(*findFormat(static_cast<uint32_t>(format)))->in(2).shiftY > 0) {
        image->planes[2] += pitches[1];
    }
    return static_cast<int32_t>(size);
}

Status PxfrOffscreenUtils::CopyPxfrOffScreenToDest(const __tag_PXFR_OFFSCREEN* source,
                                                   __tag_PXFR_OFFSCREEN* destination, bool whole) {
    if (!source || !destination || !source->planes[0] || !destination->planes[0]) return Status::invalid;
    if (source->width != destination->width || source->height != destination->height ||
        source->format != destination->format) {
        return Status::invalid;
    }
    const Format* const format = formatOf(*source);
    if (!format) return Status::unsupported;
    const Format& f = *format;
    const int32_t code = static_cast<int32_t>(f.code);
    // Both are local copies in which a pitch of 0 is replaced by the gapless one. The caller's
    // descriptors stay unchanged.
    const tov::Image from = withPitches(*source, *rowsOf(f)), to = withPitches(*destination, *rowsOf(f));
    const uint32_t size = CalcMemSizeByPitches(from.width, from.height, code, from.pitches);
    if (size == 0) return Status::unsupported;

    const int planes = planeCount(f);
    if (whole) {
        // One copy is right only when the planes lie alike in both blocks.
        bool alike = std::equal(from.pitches, from.pitches + planes, to.pitches);
        // Compares distances from plane 0, since the blocks themselves lie at different addresses.
        for (int p = 1; p < planes; ++p) {
            alike = alike && from.planes[p] - from.planes[0] == to.planes[p] - to.planes[0];
        }
        // The last plane must also end exactly at the computed size. I420 of height 4 with pitches
        // 64, 32 and 32 needs plane 2 at 384 - 64 = 320. An allocation of odd height, whose plane
        // 2 was moved down, fails this test and is copied plane by plane.
        if (alike && (planes == 1 || from.planes[planes - 1] == from.planes[0] + size -
                                                                    planeRows(f, planes - 1, from.height) *
                                                                        from.pitches[planes - 1])) {
            PlatMemCpy(to.planes[0], from.planes[0], size);
            return Status::ok;
        }
    }
    // An odd last column has a chroma sample, where the rows have room for it. What stands behind the last
    // luma sample may belong to the picture that this is a view of.
    int32_t luma[4], chroma[4];
    CalcPitchsByAlignType(from.width, code, luma, 0, 1);
    // Rounds the width up to even for the chroma planes: width 5 in NV12 asks for 5 luma bytes but
    // 6 chroma bytes.
    CalcPitchsByAlignType(from.width + from.width % 2, code, chroma, 0, 1);
    for (int p = 0; p < planes; ++p) {
        // Planes are checked one by one, so a missing later plane ends the copy after the earlier
        // ones were written.
        if (!from.planes[p] || !to.planes[p]) return Status::invalid;
        // The smallest value keeps the copy inside both rows. For width 5 in NV12, a chroma pitch
        // of 8 lets all 6 bytes through, while a pitch given as 0 was filled in as 4 and cuts them
        // to 4.
        const int32_t bytes = std::min({p == 0 ? luma[p] : chroma[p], from.pitches[p], to.pitches[p]});
        copyRows(from.planes[p], from.pitches[p], to.planes[p], to.pitches[p], planeRows(f, p, from.height),
                 bytes);
    }
    return Status::ok;
}

Status PxfrOffscreenUtils::SavePxfrOffScreen(const __tag_PXFR_OFFSCREEN* image, const char* path) {
    if (!image || !path) return Status::invalid;
    const Format* const f = formatOf(*image);
    if (!f || image->width < 1 || image->height < 1) return Status::failed;
    const tov::Layout& rows = *rowsOf(*f);
    const tov::Image withGaps = withPitches(*image, rows);
    tov::Plane<const uint8_t> planes[4];
    for (int p = 0; p < rows.planes; ++p) {
        planes[p] = {image->planes[p], static_cast<int>(rows.in(p).rowBytes(image->width)),
                     rows.in(p).row(image->height), withGaps.pitches[p]};
        // All planes are checked before the file is opened, so a bad descriptor neither creates a
        // file nor empties an existing one.
        if (!planes[p] || planes[p].pitch < 0) return Status::failed;
    }
    tov::File file = tov::openFile(path, "wb");
    if (!file) return Status::failed;
    for (int p = 0; p < rows.planes; ++p) tov::writeRows(file.get(), planes[p]);
    // Hands over the file, which must not be used afterwards. The result decides between ok and
    // failed.
    return tov::finishFile(std::move(file), path) ? Status::ok : Status::failed;
}

int32_t PxfrOffscreenUtils::ReadDataFromFile(const char* path, int32_t count, uint8_t* buffer) {
    if (!path || !buffer || count <= 0) return 0;
    const tov::File file = tov::openFile(path, "rb");
    // The position at the end is the file's length. A failing ftell returns -1, which is below any
    // count accepted here and so also ends in 0.
    if (!file || std::fseek(file.get(), 0, SEEK_END) != 0 || std::ftell(file.get()) < count) return 0;
    // Goes back from the end, where fread would find nothing.
    std::rewind(file.get());
    const size_t wanted = static_cast<size_t>(count);
    // A short read counts as failure, though part of the buffer may have been overwritten by then.
    return std::fread(buffer, 1, wanted, file.get()) == wanted ? count : 0;
}

bool PxfrOffscreenUtils::GetFileExtByQMFWImageFormat(uint32_t format, char* text, uint32_t capacity) {
    if (!text || capacity < 12 || capacity > 32) return false;
    // Comes before the lookup, so an unknown format leaves an empty text.
    std::memset(text, 0, capacity);
    const Format* f = findFormat(format);
    if (!f) return false;
    // Keeps the last byte for the terminating zero. The longest extensions have 12 characters, so
    // a capacity of 12 cuts .RAW10RGGB16 to .RAW10RGGB1, and 13 holds it whole.
    std::memcpy(text, f->extension, std::min<size_t>(std::strlen(f->extension), capacity - 1));
    return true;
}
