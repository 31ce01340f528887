// What can be done with an image descriptor as a whole: lay out its planes, allocate, copy, save.
#pragma once

#include <cstdint>

#include "base/status.h"
#include "tovalin/types.h"

namespace TOV_QMFW {

/// The internal pixel-format code, under which the functions below know an image's layout.
using QmfwImageFormat = int32_t;

struct QMFWImageFormatDefine {
    /// 0 for a public code without a layout of its own.
    static QmfwImageFormat ConvertPXFRoQMFW(int32_t publicCode);
};

}  // namespace TOV_QMFW

/// Half heights are rounded down throughout; AllocPxfrOffScreen leaves room for the rounded-up row that the
/// converters write for odd heights.
struct PxfrOffscreenUtils {
    /// Bytes per row of each plane for `multiplier` bytes a sample, rounded up to `alignment` when that is
    /// above 0; all 0 when it is negative or the format has no layout.
    static void CalcPitchsByAlignType(int32_t width, int32_t format, int32_t pitches[4], int32_t alignment,
                                      int32_t multiplier);

    /// Bytes of an image whose planes follow each other; 0 without a layout or beyond 31 bits.
    static uint32_t CalcMemSizeByPitches(int32_t width, int32_t height, int32_t format,
                                         const int32_t pitches[4]);

    /// Points the planes into a block. Invalid for a null block, unsupported without a layout.
    static tov::Status DistributePlanesByPitchs(int32_t width, int32_t height, int32_t format, uint8_t* block,
                                                const int32_t pitches[4], uint8_t* planes[4]);

    /// Allocates the pixels of an image whose format and size are set, with its own pitches when pitch 0 is
    /// positive. Returns the size in bytes, 0 on failure. The caller frees plane 0 with PlatMemFree. The size
    /// leaves out the room for an odd last chroma row, behind which plane 2 begins.
    static int32_t AllocPxfrOffScreen(__tag_PXFR_OFFSCREEN* image, int32_t alignment);

    /// Copies pixels between images of equal size and format; each keeps its pitches. `whole` says that both
    /// are single blocks.
    static tov::Status CopyPxfrOffScreenToDest(const __tag_PXFR_OFFSCREEN* source,
                                               __tag_PXFR_OFFSCREEN* destination, bool whole);

    /// Writes the planes one after the other, padding included.
    static tov::Status SavePxfrOffScreen(const __tag_PXFR_OFFSCREEN* image, const char* path);

    /// Reads exactly `count` bytes from the start of a file; returns 0 when it is shorter.
    static int32_t ReadDataFromFile(const char* path, int32_t count, uint8_t* buffer);

    /// The dump-file extension with its dot. `capacity` is 12 to 32; a longer text is cut.
    static bool GetFileExtByQMFWImageFormat(uint32_t format, char* text, uint32_t capacity);
};
