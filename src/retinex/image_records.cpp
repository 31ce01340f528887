// Images as the enhancer's hosts lay them out: even sizes, all planes in one block.
#include <cstring>
#include <utility>

#include "base/numeric.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/light_tools.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;

// How a format spreads its bytes: gray has one plane of luma, packed one plane with two bytes for
// a pixel, planar separate u and v planes, and pairs a second plane in which both alternate.
enum class Kind { unknown, gray, packed, planar, pairs };

Kind kindOf(uint32_t format) {
    switch (format) {
        case TOV_GRAY8:
            return Kind::gray;
        case TOV_YUYV:
        case TOV_UYVY:
            return Kind::packed;
        case TOV_I420:
        case TOV_I422H:
            return Kind::planar;
        case TOV_NV12:
        case TOV_NV21:
        case TOV_LPI422H:
        case TOV_LPI422H_VU:
            return Kind::pairs;
        default:
            return Kind::unknown;
    }
}

// Uses the result of layoutOf without a test, so the format must have passed kindOf as a known
// one.
int chromaRows(uint32_t format, int height) { return tov::layoutOf(format)->u.row(height); }

/// Planes are addresses, or offsets when `start` is 0. Returns the block's size.
int64_t layOut(uintptr_t start, int width, int height, uint32_t format, const Image* reference,
               Image& image) {
    // An odd last column or row is dropped: 101 x 51 is laid out as 100 x 50.
    const int evenWidth = width & ~1, rows = height & ~1;
    const Kind kind = kindOf(format);
    // A reference replaces the computed pitches, so the block's size follows from its pitches too.
    const auto pitch = [&](int plane, int own) { return reference ? reference->pitches[plane] : own; };
    const auto at = [&](int64_t offset) {
        return reinterpret_cast<uint8_t*>(start + static_cast<uintptr_t>(offset));
    };
    image.format = static_cast<decltype(image.format)>(format);
    image.width = evenWidth;
    image.height = rows;
    // Format and size are already set here, but planes and pitches stay as the caller left them.
    if (kind == Kind::unknown) return 0;

    image.planes[0] = at(0);
    image.pitches[0] = pitch(0, kind == Kind::packed ? 2 * evenWidth : tov::roundUp(evenWidth, 4));
    const int64_t luma = int64_t{rows} * image.pitches[0];
    // Packed formats fill only the first plane and pitch; the other entries aren't touched.
    if (kind == Kind::packed) return luma;
    if (kind == Kind::gray) {
        image.planes[1] = image.planes[2] = nullptr;
        image.pitches[1] = image.pitches[2] = image.pitches[3] = 0;
        return luma;
    }
    image.planes[1] = at(luma);
    // Pitches are rounded up to 4 bytes. For TOV_I420 at 102 x 50 luma takes 104 x 50 = 5200 bytes
    // and each chroma plane 52 x 25 = 1300, 7800 in all.
    image.pitches[1] = pitch(1, tov::roundUp(kind == Kind::planar ? width >> 1 : evenWidth, 4));
    const int64_t chroma = int64_t{chromaRows(format, rows)} * image.pitches[1];
    if (kind == Kind::pairs) return luma + chroma;
    image.planes[2] = at(luma + chroma);
    // Both chroma planes share one pitch, so a reference's third pitch is never read.
    image.pitches[2] = image.pitches[1];
    image.pitches[3] = 0;
    return luma + 2 * chroma;
}

// Goes row by row because the two pitches may differ; bytes beyond the given width keep their
// content in the target. The 64-bit y keeps the product with the pitch from overflowing.
void copyPlane(const Image& to, const Image& from, int plane, int bytes, int rows) {
    for (int64_t y = 0; y < rows; ++y)
        std::memcpy(to.planes[plane] + y * to.pitches[plane], from.planes[plane] + y * from.pitches[plane],
                    static_cast<size_t>(bytes));
}

template <class Change>
void changePairs(const Image* image, Change change) {
    // Does nothing for a missing image or a format without alternating chroma, so callers needn't
    // test the format.
    if (!image || !image->planes[1] || kindOf(image->format) != Kind::pairs) return;
    const int64_t pitch = withPitches(*image, *tov::layoutOf(image->format)).pitches[1];
    for (int64_t y = 0; y < chromaRows(image->format, image->height); ++y) {
        uint8_t* const row = image->planes[1] + y * pitch;
        for (int x = 0; x + 1 < image->width; x += 2) change(row[x], row[x + 1]);
    }
}

}  // namespace

namespace KNS_FOR_BOKEH {

int32_t SetOffscreenMemory(uint8_t* buffer, int32_t width, int32_t height, int32_t format, Image* image,
                           const Image* reference) {
    if (!image || width < 1 || height < 1) return TOV_INVALID;
    const auto code = static_cast<uint32_t>(format);
    if (!buffer && kindOf(code) == Kind::unknown) return TOV_UNSUPPORTED;
    // Without a buffer the start is 0 and the planes become offsets, which lets a host learn the
    // layout before it has memory.
    layOut(reinterpret_cast<uintptr_t>(buffer), width, height, code, reference, *image);
    return TOV_OK;
}

int32_t AllocOffscreenMemory(PlatMemHandle memory, int32_t width, int32_t height, int32_t format,
                             Image* image, int32_t grayPitch, int32_t) {
    if (!image || width < 1 || height < 1) return TOV_INVALID;
    const auto code = static_cast<uint32_t>(format);
    if (kindOf(code) == Kind::unknown) return TOV_UNSUPPORTED;
    Image gray{};
    gray.pitches[0] = grayPitch;
    // The host's pitch applies to gray pictures only, and 0 asks for the computed one.
    const Image* const reference = code == TOV_GRAY8 && grayPitch != 0 ? &gray : nullptr;
    // The first layout starts at 0 and serves to learn the size; the second one below puts the
    // planes into the block.
    const int64_t size = layOut(0, width, height, code, reference, *image);
    // A picture one pixel wide or high is cut to an even size of 0 and needs no bytes, so one byte
    // is asked for to get a block all the same.
    image->planes[0] = static_cast<uint8_t*>(PlatMemAlloc(memory, size > 0 ? size : 1));
    if (!image->planes[0]) return TOV_NO_MEMORY;
    layOut(reinterpret_cast<uintptr_t>(image->planes[0]), width, height, code, reference, *image);
    return TOV_OK;
}

void FreeOffscreenMemory(PlatMemHandle memory, Image* image) {
    // planes[0] is the start of the only block, and the other planes point into it. They aren't
    // cleared, so they must not be used after this.
    if (image) PlatMemFree(memory, std::exchange(image->planes[0], nullptr));
}

int32_t CopyImageData(const Image* to, const Image* from) {
    if (!to || !from || to->format != from->format || to->width != from->width || to->height != from->height)
        return TOV_INVALID;
    const Kind kind = kindOf(from->format);
    if (kind == Kind::unknown || kind == Kind::gray) return TOV_UNSUPPORTED;
    const tov::Layout& layout = *tov::layoutOf(from->format);
    const Image in = withPitches(*from, layout), out = withPitches(*to, layout);
    copyPlane(out, in, 0, kind == Kind::packed ? 2 * from->width : from->width, from->height);
    const int rows = chromaRows(from->format, from->height);
    // One u and one v serve two pixels, so a row has as many bytes as the even width: 50 pairs for
    // 100 pixels.
    if (kind == Kind::pairs) copyPlane(out, in, 1, from->width & ~1, rows);
    for (int plane = 1; kind == Kind::planar && plane < 3; ++plane)
        copyPlane(out, in, plane, from->width >> 1, rows);
    return TOV_OK;
}

// Turns TOV_NV12 data into TOV_NV21 data and back, but leaves the format field, which the caller
// has to match.
void UVImage_Swap(const Image* image) {
    changePairs(image, [](uint8_t& a, uint8_t& b) { std::swap(a, b); });
}

void UVImage_Adjust(const Image* image) {
    changePairs(image, [](uint8_t& a, uint8_t& b) {
        // Flipping the top bit turns chroma centred on 128 into signed bytes around 0: 130 becomes
        // 2 and 126 becomes 254, which is -2. A second call restores the values.
        a ^= 0x80;
        b ^= 0x80;
    });
}

}  // namespace KNS_FOR_BOKEH
