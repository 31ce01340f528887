// How the pixels of every format lie in memory: the one table that all code reads. What takes images from
// outside starts here:
//
//     Plane<uint8_t> planes[4];
//     TOV_TRY(planesOf(image, planes));  // says no to unknown formats, bad sides or pitches, missing planes
//     const Samples& u = layoutOf(image.format)->u;
//     const uint8_t value = planes[u.plane].row(u.row(y))[u.column(x)];
//
// Half sides are rounded down: an odd last row or column has no chroma of its own. A pitch of 0 stands for
// rows without gaps.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/types.h"

namespace tov {

using Image = __tag_PXFR_OFFSCREEN;

/// Where the samples of one kind are. 2^shiftX pixels of a row share one, and 2^shiftY rows do.
struct Samples {
    int plane = 0, offset = 0;
    int step = 0;  ///< bytes from one to the next; 0: the format has none
    int shiftX = 0, shiftY = 0;

    constexpr explicit operator bool() const { return step != 0; }
    constexpr int column(int x) const { return offset + (x >> shiftX) * step; }
    constexpr int row(int y) const { return y >> shiftY; }

    /// Bytes of a row of `width` pixels. The row of an odd width ends with the first half of a pair.
    constexpr int64_t rowBytes(int64_t width) const { return width * step >> shiftX; }
};

struct Layout {
    uint32_t format = 0;
    int planes = 1;
    int bytes = 1;  ///< of a sample
    Samples y{}, u{},
        v{};  ///< y: also the whole pixels of what is neither luma with chroma nor bytes of colour
    Samples r{}, g{}, b{}, a{};

    /// Samples of the plane, which tell how large it is. Several kinds in one plane take equally much.
    constexpr const Samples& in(int plane) const {
        if (r) return r;
        if (plane == 0) return y;
        return u.plane == plane ? u : v.plane == plane ? v : y;
    }
};

namespace detail {

constexpr Layout whole(uint32_t format, int pixel, int bytes) {
    return {.format = format, .bytes = bytes, .y = {0, 0, pixel}};
}
/// The places of the bytes within a pixel; `a` -1: no alpha.
constexpr Layout colour(uint32_t format, int size, int r, int g, int b, int a = -1) {
    return {.format = format,
            .r = {0, r, size},
            .g = {0, g, size},
            .b = {0, b, size},
            .a = a < 0 ? Samples{} : Samples{0, a, size}};
}
/// The places of Y, U and V within two pixels.
constexpr Layout packed422(uint32_t format, int y, int u, int v) {
    return {.format = format, .y = {0, y, 2}, .u = {0, u, 4, 1}, .v = {0, v, 4, 1}};
}
constexpr Layout planar(uint32_t format, int u, int v, int shiftX, int shiftY) {
    return {.format = format,
            .planes = 3,
            .y = {0, 0, 1},
            .u = {u, 0, 1, shiftX, shiftY},
            .v = {v, 0, 1, shiftX, shiftY}};
}
constexpr Layout pairs(uint32_t format, int u, int v, int shiftX, int shiftY) {
    return {.format = format,
            .planes = 2,
            .y = {0, 0, 1},
            .u = {1, u, 2, shiftX, shiftY},
            .v = {1, v, 2, shiftX, shiftY}};
}

}  // namespace detail

inline constexpr Layout kLayouts[] = {
    detail::pairs(TOV_NV21, 1, 0, 1, 1),
    detail::pairs(TOV_NV12, 0, 1, 1, 1),
    detail::pairs(TOV_LPI422H, 0, 1, 1, 0),
    detail::pairs(TOV_LPI422H_VU, 1, 0, 1, 0),
    detail::pairs(TOV_NV41, 1, 0, 2, 2),
    detail::pairs(TOV_LPI444_VU, 1, 0, 0, 0),
    detail::planar(TOV_I420, 1, 2, 1, 1),
    detail::planar(TOV_YV12, 2, 1, 1, 1),
    detail::planar(TOV_I422V, 1, 2, 0, 1),
    detail::planar(TOV_I422H, 1, 2, 1, 0),
    detail::planar(TOV_I444, 1, 2, 0, 0),
    detail::planar(TOV_YV24, 2, 1, 0, 0),
    detail::packed422(TOV_YUYV, 0, 1, 3),
    detail::packed422(TOV_YVYU, 0, 3, 1),
    detail::packed422(TOV_UYVY, 1, 0, 2),
    detail::packed422(TOV_VYUY, 1, 2, 0),
    {.format = TOV_YUV, .y = {0, 0, 3}, .u = {0, 1, 3}, .v = {0, 2, 3}},
    detail::colour(TOV_BGR888, 3, 2, 1, 0),
    detail::colour(TOV_RGB888, 3, 0, 1, 2),
    detail::colour(TOV_BGRA8888, 4, 2, 1, 0, 3),
    detail::colour(TOV_ARGB8888, 4, 1, 2, 3, 0),
    detail::colour(TOV_RGBA8888, 4, 0, 1, 2, 3),
    {.format = TOV_PLANAR8888, .planes = 4, .y = {0, 0, 1}},
    detail::whole(TOV_BGR565, 2, 2),
    detail::whole(TOV_RGB565, 2, 2),
    detail::whole(TOV_GRAY8, 1, 1),
    detail::whole(TOV_GRAY16, 2, 2),
    detail::whole(TOV_SIGNED16, 2, 2),
    detail::whole(TOV_SIGNED16X3, 6, 2),
    detail::whole(TOV_WORD32, 4, 4),
    detail::whole(TOV_BAYER_RGGB, 2, 2),
    detail::whole(TOV_BAYER_GRBG, 2, 2),
    detail::whole(TOV_BAYER_GBRG, 2, 2),
    detail::whole(TOV_BAYER_BGGR, 2, 2),
    detail::whole(TOV_RAW10_RGGB, 2, 2),
    detail::whole(TOV_RAW10_GRBG, 2, 2),
    detail::whole(TOV_RAW10_GBRG, 2, 2),
    detail::whole(TOV_RAW10_BGGR, 2, 2),
    detail::whole(TOV_RAW10_GRAY, 2, 2),
};

/// Null for formats without a layout. It searches: ask once for an image, not for every row.
constexpr const Layout* layoutOf(uint32_t format) {
    for (const Layout& l : kLayouts)
        if (l.format == format) return &l;
    return nullptr;
}

/// Whether an image has luma in one plane and a pair of chroma for each 2 x 2 pixels in the other.
constexpr bool isNv12OrNv21(const Image& image) {
    return image.format == TOV_NV12 || image.format == TOV_NV21;
}

/// Where red stands in each 2 x 2 block of a Bayer mosaic; blue stands across from it.
struct BayerRed {
    int x, y;
};
constexpr BayerRed bayerRed(uint32_t format) {
    const int order = static_cast<int>((format - 1) & 3);
    return {order & 1, order >> 1};
}

/// Every byte of each plane that the format has; the others are empty. Unsupported: no layout. Invalid: a
/// side below 1, a missing plane, a pitch that is shorter than a row.
Status planesOf(const Image& image, Plane<uint8_t> (&planes)[4]);
/// The same of an image that is taken for another format, such as a frame of which only the luma is read.
Status planesAs(uint32_t format, const Image& image, Plane<uint8_t> (&planes)[4]);

/// Lays out an image whose format and sides are set: pitches rounded up to `alignment`, planes one behind the
/// other, room for the chroma of an odd last row and column. Returns the size in bytes; 0 and the image as it
/// was without a layout, for sides below 1 and beyond 31 bits. placePlanes then points the planes into a
/// block of that size.
int32_t layOut(Image& image, int alignment);
void placePlanes(Image& image, uint8_t* block);

/// The same image with every pitch of 0 replaced by what it stands for.
Image withPitches(Image image, const Layout& layout);

/// The planes of an 8-bit image with interleaved 4:2:0 chroma that planesOf, or who made it, has checked.
inline Plane<uint8_t> lumaPlane(const Image& i) {
    return {i.planes[0], i.width, i.height, i.pitches[0] ? i.pitches[0] : i.width};
}
inline Plane<ChromaPair> chromaPlane(const Image& i) {
    return {reinterpret_cast<ChromaPair*>(i.planes[1]), i.width / 2, i.height / 2,
            i.pitches[1] ? i.pitches[1] : i.width / 2 * 2};
}

}  // namespace tov
