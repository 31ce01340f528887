#include "imgproc/image/image.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <limits>

#include "base/file.h"
#include "base/numeric.h"
#include "tovalin/memory.h"

namespace {

using tov::Status;

enum class Chroma : uint8_t {
    none,        // one plane
    pairs420,    // one plane of pairs, half the rows
    planes420,   // two planes, half the rows and columns
    planes422v,  // two planes, half the rows
    planes422h,  // two planes, half the columns
    planes444,   // two planes like the luma
    wholeFile,   // compressed: pitch 0 is the size
    notLaidOut,
};

struct Format {
    uint32_t publicCode;  // 0: internal only
    uint32_t code;
    const char* extension;
    Chroma chroma;
    uint8_t bytes = 0;         // per pixel of plane 0
    bool sampleSized = false;  // the sample size given by the caller multiplies the pitch
};

constexpr Format kFormats[] = {
    {0x801, 2, ".NV12", Chroma::pairs420, 1, true},
    {0x802, 1, ".NV21", Chroma::pairs420, 1, true},
    {0x805, 9, ".NV41", Chroma::pairs420, 1, true},
    {0x601, 3, ".I420", Chroma::planes420, 1, true},
    {0x605, 4, ".YV12", Chroma::planes420, 1, true},
    {0x602, 7, ".i422v", Chroma::planes422v, 1, true},
    {0x603, 6, ".i422h", Chroma::planes422h, 1, true},
    {0x604, 8, ".I444", Chroma::planes444, 1, true},
    {0x501, 5, ".YUYV", Chroma::none, 2, true},
    {0x701, 134, ".GRAY", Chroma::none, 1},
    {0xC02, 135, ".GRAY16", Chroma::none, 2},
    {0x101, 132, ".B5G6R5", Chroma::none, 2},
    {0x105, 133, ".R5G6B5", Chroma::none, 2},
    {0x201, 130, ".BGR24", Chroma::none, 3},
    {0x204, 131, ".RGB24", Chroma::none, 3},
    {0x302, 128, ".BGRA32", Chroma::none, 4},
    {0x304, 129, ".ARGB32", Chroma::none, 4},
    {0x305, 148, ".RGBA32", Chroma::none, 4},
    {0xD09, 144, ".RAW10RGGB16", Chroma::none, 2, true},
    {0xD0A, 145, ".RAW10GRBG16", Chroma::none, 2, true},
    {0xD0B, 146, ".RAW10GBRG16", Chroma::none, 2, true},
    {0xD0C, 147, ".RAW10BGGR16", Chroma::none, 2, true},
    {0xE81, 150, ".RAW10GRAY16", Chroma::none, 2, true},
    {0xD01, 136, ".RAW10RGGB10", Chroma::notLaidOut},
    {0xD02, 137, ".RAW10GRBG10", Chroma::notLaidOut},
    {0xD03, 138, ".RAW10GBRG10", Chroma::notLaidOut},
    {0xD04, 139, ".RAW10BGGR10", Chroma::notLaidOut},
    {0xD05, 140, ".RAW12RGGB12", Chroma::notLaidOut},
    {0xD06, 141, ".RAW12GRBG12", Chroma::notLaidOut},
    {0xD07, 142, ".RAW12GBRG12", Chroma::notLaidOut},
    {0xD08, 143, ".RAW12BGGR12", Chroma::notLaidOut},
    {0xE01, 149, ".RAW10GRAY10", Chroma::notLaidOut},
    {0, 256, ".jpg", Chroma::wholeFile},
    {0, 257, ".png", Chroma::wholeFile},
    {0, 258, ".bmp", Chroma::notLaidOut},
    {0, 0x10000001, ".mp4", Chroma::notLaidOut},
    {0, 0x10000002, ".AVI", Chroma::notLaidOut},
    {0, 0x20000001, ".MNV21", Chroma::notLaidOut},
    {0, 0x20000002, ".MNV12", Chroma::notLaidOut},
    {0, 0x20000003, ".MI420", Chroma::notLaidOut},
    {0, 0x20000004, ".MYV12", Chroma::notLaidOut},
    {0, 0x20000005, ".MYUYV", Chroma::notLaidOut},
    {0, 0x20000006, ".MGRAY", Chroma::notLaidOut},
};

const Format* findFormat(uint32_t code) {
    const auto* f = std::find_if(std::begin(kFormats), std::end(kFormats),
                                 [&](const Format& x) { return x.code == code; });
    return f == std::end(kFormats) ? nullptr : f;
}

int planeCount(Chroma c) {
    switch (c) {
        case Chroma::notLaidOut:
            return 0;
        case Chroma::none:
        case Chroma::wholeFile:
            return 1;
        case Chroma::pairs420:
            return 2;
        default:
            return 3;
    }
}

bool halfRows(Chroma c) { return c == Chroma::pairs420 || c == Chroma::planes420 || c == Chroma::planes422v; }

int64_t planeRows(const Format& f, int plane, int32_t height) {
    if (f.chroma == Chroma::wholeFile) return 1;
    return plane > 0 && halfRows(f.chroma) ? height >> 1 : height;
}

/// Copies rows that may lie at different distances; as one run when there is nothing to skip.
void copyRows(const uint8_t* from, int32_t fromPitch, uint8_t* to, int32_t toPitch, int64_t rows,
              int32_t bytes) {
    if (fromPitch == toPitch && bytes == fromPitch) {
        PlatMemCpy(to, from, rows * bytes);
        return;
    }
    for (int64_t y = 0; y < rows; ++y) PlatMemCpy(to + y * toPitch, from + y * fromPitch, bytes);
}

}  // namespace

TOV_QMFW::QmfwImageFormat TOV_QMFW::QMFWImageFormatDefine::ConvertPXFRoQMFW(int32_t publicCode) {
    for (const Format& f : kFormats) {
        if (publicCode != 0 && f.publicCode == static_cast<uint32_t>(publicCode)) {
            return static_cast<QmfwImageFormat>(f.code);
        }
    }
    return 0;
}

void PxfrOffscreenUtils::CalcPitchsByAlignType(int32_t width, int32_t format, int32_t pitches[4],
                                               int32_t alignment, int32_t multiplier) {
    std::fill_n(pitches, 4, 0);
    const Format* f = findFormat(static_cast<uint32_t>(format));
    if (!f || f->bytes == 0 || alignment < 0) return;
    const int32_t sample = f->sampleSized ? multiplier : 1;
    const bool halfColumns = f->chroma == Chroma::planes420 || f->chroma == Chroma::planes422h;
    for (int p = 0; p < planeCount(f->chroma); ++p) {
        const int64_t columns = p > 0 && halfColumns ? width >> 1 : width;
        const int64_t pitch = columns * f->bytes * sample;
        const int64_t aligned = alignment > 0 ? tov::roundUp<int64_t>(pitch, alignment) : pitch;
        pitches[p] = aligned > std::numeric_limits<int32_t>::max() ? 0 : static_cast<int32_t>(aligned);
    }
}

uint32_t PxfrOffscreenUtils::CalcMemSizeByPitches(int32_t, int32_t height, int32_t format,
                                                  const int32_t pitches[4]) {
    const Format* f = findFormat(static_cast<uint32_t>(format));
    if (!f || height < 0) return 0;
    int64_t size = 0;
    for (int p = 0; p < planeCount(f->chroma); ++p) size += planeRows(*f, p, height) * pitches[p];
    return size < 0 || size > std::numeric_limits<int32_t>::max() ? 0 : static_cast<uint32_t>(size);
}

Status PxfrOffscreenUtils::DistributePlanesByPitchs(int32_t, int32_t height, int32_t format, uint8_t* block,
                                                    const int32_t pitches[4], uint8_t* planes[4]) {
    if (!block) return Status::invalid;
    std::fill_n(planes, 4, nullptr);
    const Format* f = findFormat(static_cast<uint32_t>(format));
    if (!f || f->chroma == Chroma::notLaidOut) return Status::unsupported;
    for (int p = 0; p < planeCount(f->chroma); ++p) {
        planes[p] = block;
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
        std::copy_n(image->pitches, 4, pitches);
    } else {
        CalcPitchsByAlignType(image->width, format, pitches, alignment, 1);
    }
    const uint32_t size = CalcMemSizeByPitches(image->width, image->height, format, pitches);
    if (size == 0) return 0;

    // Converters write a chroma row for an odd last luma row, and a pair for an odd last column.
    const int64_t spare = int64_t{pitches[1]} + pitches[2] + 64;
    auto* block = static_cast<uint8_t*>(PlatMemAlloc(nullptr, size + spare));
    image->planes[0] = block;
    if (!block) return 0;
    std::copy_n(pitches, 4, image->pitches);
    if (DistributePlanesByPitchs(image->width, image->height, format, block, pitches, image->planes) !=
        Status::ok) {
        PlatMemFree(nullptr, block);
        image->planes[0] = nullptr;
        return 0;
    }
    if (image->planes[2] && image->height % 2 != 0 &&
        halfRows(findFormat(static_cast<uint32_t>(format))->chroma)) {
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
    const int32_t code =
        TOV_QMFW::QMFWImageFormatDefine::ConvertPXFRoQMFW(static_cast<int32_t>(source->format));
    const uint32_t size = CalcMemSizeByPitches(source->width, source->height, code, source->pitches);
    if (size == 0) return Status::unsupported;
    if (destination->pitches[0] < 1) std::copy_n(source->pitches, 4, destination->pitches);

    const Format& f = *findFormat(static_cast<uint32_t>(code));
    const int planes = planeCount(f.chroma);
    if (whole) {
        // One copy is right only when the planes lie alike in both blocks.
        bool alike = std::equal(source->pitches, source->pitches + planes, destination->pitches);
        for (int p = 1; p < planes; ++p) {
            alike = alike &&
                    source->planes[p] - source->planes[0] == destination->planes[p] - destination->planes[0];
        }
        if (alike &&
            (planes == 1 || source->planes[planes - 1] ==
                                source->planes[0] + size -
                                    planeRows(f, planes - 1, source->height) * source->pitches[planes - 1])) {
            PlatMemCpy(destination->planes[0], source->planes[0], size);
            return Status::ok;
        }
    }
    int32_t payload[4];
    CalcPitchsByAlignType(source->width + source->width % 2, code, payload, 0, 1);
    for (int p = 0; p < planes; ++p) {
        if (!source->planes[p] || !destination->planes[p]) return Status::invalid;
        const int32_t bytes = std::min({payload[p], source->pitches[p], destination->pitches[p]});
        copyRows(source->planes[p], source->pitches[p], destination->planes[p], destination->pitches[p],
                 planeRows(f, p, source->height), bytes);
    }
    return Status::ok;
}

Status PxfrOffscreenUtils::SavePxfrOffScreen(const __tag_PXFR_OFFSCREEN* image, const char* path) {
    if (!image || !path) return Status::invalid;
    const tov::File file = tov::openFile(path, "wb");
    if (!file) return Status::failed;
    const int32_t code =
        TOV_QMFW::QMFWImageFormatDefine::ConvertPXFRoQMFW(static_cast<int32_t>(image->format));
    const Format* f = findFormat(static_cast<uint32_t>(code));
    if (!f || f->chroma == Chroma::notLaidOut) return Status::failed;
    for (int p = 0; p < planeCount(f->chroma); ++p) {
        const int64_t bytes = planeRows(*f, p, image->height) * image->pitches[p];
        if (!image->planes[p] || bytes < 0) return Status::failed;
        const size_t count = static_cast<size_t>(bytes);
        if (std::fwrite(image->planes[p], 1, count, file.get()) != count) return Status::failed;
    }
    return std::fflush(file.get()) == 0 ? Status::ok : Status::failed;
}

int32_t PxfrOffscreenUtils::ReadDataFromFile(const char* path, int32_t count, uint8_t* buffer) {
    if (!path || !buffer || count <= 0) return 0;
    const tov::File file = tov::openFile(path, "rb");
    if (!file || std::fseek(file.get(), 0, SEEK_END) != 0 || std::ftell(file.get()) < count) return 0;
    std::rewind(file.get());
    const size_t wanted = static_cast<size_t>(count);
    return std::fread(buffer, 1, wanted, file.get()) == wanted ? count : 0;
}

bool PxfrOffscreenUtils::GetFileExtByQMFWImageFormat(uint32_t format, char* text, uint32_t capacity) {
    if (!text || capacity < 12 || capacity > 32) return false;
    std::memset(text, 0, capacity);
    const Format* f = findFormat(format);
    if (!f) return false;
    std::memcpy(text, f->extension, std::min<size_t>(std::strlen(f->extension), capacity - 1));
    return true;
}
