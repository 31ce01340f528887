/*
 * Converts single pixels and whole images between B, G, R and Y, U, V, and between the byte orders
 * and 16-bit form of RGB. The arithmetic is in whole numbers and exists once, in termsOf, chromaOf
 * and toBgr. Each YUV format is a constant Layout that says where its samples lie; fromBgr and
 * toBgrImage take it as a template argument, and the macros near the end turn each layout into a
 * pair of public functions. Formats without shared chroma samples outside YUV go through
 * eachPixel. No function here allocates, so callers provide planes and pitches that are large
 * enough.
 */
#include "tovalin/toolkit/skin_colour.h"

#include "base/numeric.h"
#include "base/plane.h"

namespace {

using tov::Bgr;
using tov::clampU8;

// ---- one pixel between B, G, R and Y, U, V, in 1/32768 ----

struct Yuv {
    uint8_t y, u, v;
};

/// Luma and the two differences that chroma is made of, before they are rounded.
struct Terms {
    // `luma` is already rounded to 0..255, while `u` and `v` are still in 1/32768 and have no 128
    // added.
    int luma, u, v;
};

constexpr Terms termsOf(Bgr p) {
    // The weights add up to 32769, one more than 1.0, yet white still gives 255 after rounding, so
    // luma needs no clamp.
    const int sum = 19235 * p.g + 9798 * p.r + 3736 * p.b;
    // Luma in 1/128, to match the colours times 128 below. The products are then in 1/128 of
    // 1/32768, and the shift by 7 removes the former.
    const int64_t y7 = sum >> 8;
    return {(sum + 16384) >> 15, static_cast<int>(((p.b * 128 - y7) * 18492) >> 7),
            static_cast<int>(((p.r * 128 - y7) * 23372) >> 7)};
}

// The clamp is needed: pure red has a V term of 4177927, which rounds to 128 and would give 256.
constexpr uint8_t chromaOf(int term) { return clampU8(((term + 16384) >> 15) + 128); }

constexpr Yuv toYuv(Bgr p) {
    const Terms t = termsOf(p);
    return {static_cast<uint8_t>(t.luma), chromaOf(t.u), chromaOf(t.v)};
}

// The half for rounding is added to y once and so reaches all three colours. A round trip isn't
// exact: B, G, R of 255, 0, 0 becomes Y, U, V of 29, 255, 107 and returns as 254, 0, 0.
constexpr Bgr toBgr(Yuv p) {
    const int y = p.y * 32768 + 16384, u = p.u - 128, v = p.v - 128;
    return {clampU8((y + 58065 * u) >> 15), clampU8((y - 11277 * u - 23401 * v) >> 15),
            clampU8((y + 45941 * v) >> 15)};
}

// ---- layouts ----

/// Where sample i of a row lies: in groups of 2^shift samples, `unit` bytes apart, one group every `step`
/// bytes.
struct Samples {
    int plane, first, step, shift = 0, unit = 1;
    // For the luma of kY8U4V4, with groups of 8 every 16 bytes, sample 10 lies at 1 * 16 + 2 = 18.
    constexpr int at(int i) const { return first + (i >> shift) * step + (i & ((1 << shift) - 1)) * unit; }
};

/// Pixels that share chroma take the mean of their finished values, or of the terms before rounding.
enum class Mean { ofValues, ofTerms };

struct Layout {
    Samples y, u, v;
    int wide, high;  ///< pixels that share one U and V
    Mean mean = Mean::ofValues;
    // Must stay below `wide`, whose value it takes by default.
    int group = wide;  ///< pixels in a row that are converted together or not at all
};

constexpr Layout kYUV{{0, 0, 3}, {0, 1, 3}, {0, 2, 3}, 1, 1};
constexpr Layout kUYVY{{0, 1, 2}, {0, 0, 4}, {0, 2, 4}, 2, 1};
constexpr Layout kYUYV{{0, 0, 2}, {0, 1, 4}, {0, 3, 4}, 2, 1};
// The negative unit swaps the lumas of each pair: samples 0, 1, 2 and 3 lie at bytes 2, 0, 6 and
// 4.
constexpr Layout kY1VY0U{{0, 2, 4, 1, -2}, {0, 3, 4}, {0, 1, 4}, 2, 1};
constexpr Layout kYYUV{{0, 0, 4, 1}, {0, 2, 4}, {0, 3, 4}, 2, 1};
// Eight lumas, four U and four V fill 16 bytes. The group of 8 keeps a row from ending within such
// a block: of 20 pixels, 16 are converted.
constexpr Layout kY8U4V4{{0, 0, 16, 3}, {0, 8, 16, 2}, {0, 12, 16, 2}, 2, 1, Mean::ofTerms, 8};
// This layout and the next differ only in which chroma byte comes first in plane 1.
constexpr Layout kYUV420LP{{0, 0, 1}, {1, 0, 2}, {1, 1, 2}, 2, 2, Mean::ofTerms};
constexpr Layout kYUV420VU{{0, 0, 1}, {1, 1, 2}, {1, 0, 2}, 2, 2, Mean::ofTerms};
constexpr Layout kYUV422LP{{0, 0, 1}, {1, 0, 2}, {1, 1, 2}, 2, 1};
constexpr Layout kYUV444Planar{{0, 0, 1}, {1, 0, 1}, {2, 0, 1}, 1, 1};
constexpr Layout kYUV422Planar{{0, 0, 1}, {1, 0, 1}, {2, 0, 1}, 2, 1};
constexpr Layout kYUV420Planar{{0, 0, 1}, {1, 0, 1}, {2, 0, 1}, 2, 2};

constexpr Bgr load(const uint8_t* p) { return {p[0], p[1], p[2]}; }
constexpr void store(uint8_t* p, Bgr c) {
    p[0] = c.b;
    p[1] = c.g;
    p[2] = c.r;
}

// A view that owns nothing. Byte is const when reading, so one type serves both directions.
template <Layout L, class Byte>
struct YuvImage {
    Byte* const* planes;
    const uint32_t* pitches;

    Byte& sample(const Samples& s, int i, int row) const {
        // The row is widened before it is multiplied, so offsets in large planes don't overflow 32
        // bits.
        return planes[s.plane][int64_t{row} * pitches[s.plane] + s.at(i)];
    }
};

template <Layout L>
void fromBgr(const uint8_t* source, int32_t pitch, uint8_t* const* planes, const uint32_t* pitches,
             int32_t width, int32_t height) {
    const YuvImage<L, uint8_t> to{planes, pitches};
    constexpr int kShared = L.wide * L.high, kShift = kShared / 2;  // 0, 1 and 2 for 1, 2 and 4 pixels
    // Only whole blocks are converted. With chroma shared by two rows, the last row of an odd
    // height isn't written, and neither are columns beyond the last whole group.
    for (int y = 0; y + L.high <= height; y += L.high) {
        for (int x = 0; x < width / L.group * L.group; x += L.wide) {
            int u = 0, v = 0;
            for (int i = 0; i < kShared; ++i) {
                // Goes through the block row by row: in a 2 x 2 block, i = 2 is the left pixel of
                // the lower row.
                const int px = x + i % L.wide, py = y + i / L.wide;
                const Terms t = termsOf(load(source + int64_t{py} * pitch + 3 * px));
                to.sample(L.y, px, py) = static_cast<uint8_t>(t.luma);
                u += L.mean == Mean::ofTerms ? t.u : chromaOf(t.u);
                v += L.mean == Mean::ofTerms ? t.v : chromaOf(t.v);
            }
            // The two ways can differ by one. Terms of 13107 and 16384 round to 128 and 129, whose
            // mean is rounded up to 129; the mean of the terms themselves rounds to 128.
            const auto mean = [](int sum) {
                if constexpr (L.mean == Mean::ofTerms) {
                    // Adds half a unit for each pixel, then divides by 32768 and the number of
                    // pixels in one shift.
                    return tov::clampU8(((sum + kShared * 16384) >> (15 + kShift)) + 128);
                } else {
                    return static_cast<uint8_t>((sum + kShared / 2) >> kShift);
                }
            };
            to.sample(L.u, x / L.wide, y / L.high) = mean(u);
            to.sample(L.v, x / L.wide, y / L.high) = mean(v);
        }
    }
}

/// From the end to the start, so that colours may take the place of narrower pixels.
template <Layout L>
void toBgrImage(const uint8_t* const* planes, const uint32_t* pitches, uint8_t* destination, int32_t pitch,
                int32_t width, int32_t height) {
    const YuvImage<L, const uint8_t> from{planes, pitches};
    for (int y = height / L.high * L.high - 1; y >= 0; --y) {
        // Starts at the last whole group: for 7 pixels in pairs, at x = 4.
        for (int x = width / L.group * L.group - L.wide; x >= 0; x -= L.wide) {
            const uint8_t u = from.sample(L.u, x / L.wide, y / L.high),
                          v = from.sample(L.v, x / L.wide, y / L.high);
            // The block's lumas and chroma are read before any colour is stored. In YUYV, the
            // first pair lies in bytes 0 to 3 and its colours in bytes 0 to 5, so writing in place
            // would otherwise destroy samples still to be read.
            uint8_t luma[L.wide];
            for (int i = 0; i < L.wide; ++i) luma[i] = from.sample(L.y, x + i, y);
            for (int i = L.wide - 1; i >= 0; --i)
                store(destination + int64_t{y} * pitch + 3 * (x + i), toBgr({luma[i], u, v}));
        }
    }
}

/// Pixel by pixel, from `in` to `out` bytes each.
template <class Convert>
void eachPixel(const uint8_t* source, int32_t sourcePitch, int in, uint8_t* destination,
               int32_t destinationPitch, int out, int32_t width, int32_t height, Convert convert) {
    for (int64_t y = 0; y < height; ++y)
        for (int64_t x = 0; x < width; ++x)
            convert(source + y * sourcePitch + x * in, destination + y * destinationPitch + x * out);
}

// Keeps the upper 5, 6 and 5 bits and stores the low byte first. For r = 255, g = 128, b = 8 the
// value is 0xFC01, written as 01, FC.
void to565(uint8_t* p, int r, int g, int b) {
    const int value = (r >> 3) << 11 | (g >> 2) << 5 | b >> 3;
    p[0] = static_cast<uint8_t>(value);
    p[1] = static_cast<uint8_t>(value >> 8);
}

constexpr uint32_t pack(int a, int b, int c) { return static_cast<uint32_t>(a << 16 | b << 8 | c); }
// The cast drops what lies above the wanted byte, so no mask is needed.
constexpr uint8_t byteAt(uint32_t x, int shift) { return static_cast<uint8_t>(x >> shift); }

}  // namespace

// Y is in bits 16 to 23, U in 8 to 15 and V in the lowest byte; the result has R, G and B in the
// same places. It is both stored and returned, so `rgb` can't be null.
uint32_t kfvideomskd_YUV2RGB(uint32_t yuv, uint32_t* rgb) {
    const Bgr p = toBgr({byteAt(yuv, 16), byteAt(yuv, 8), byteAt(yuv, 0)});
    return *rgb = pack(p.r, p.g, p.b);
}
uint32_t kfvideomskd_RGB2YUV(uint32_t rgb, uint32_t* yuv) {
    // Bgr begins with blue, which is the lowest byte here, hence the rising shifts.
    const Yuv p = toYuv({byteAt(rgb, 0), byteAt(rgb, 8), byteAt(rgb, 16)});
    return *yuv = pack(p.y, p.u, p.v);
}
// Same weights and rounding as termsOf. Colours have to be within 0..255, as the cast would wrap a
// larger result.
void kfvideomskd_RGB2Y(int32_t r, int32_t g, int32_t b, uint8_t* luma) {
    *luma = static_cast<uint8_t>((19235 * g + 9798 * r + 3736 * b + 16384) >> 15);
}

// Both directions of a layout: from B, G, R and back.
#define PACKED(layout, there, back)                                                                        \
    void there(const uint8_t* source, int32_t sourcePitch, uint8_t* destination, int32_t destinationPitch, \
               int32_t width, int32_t height) {                                                            \
        const auto pitch = static_cast<uint32_t>(destinationPitch);                                        \
        fromBgr<layout>(source, sourcePitch, &destination, &pitch, width, height);                         \
    }                                                                                                      \
    void back(const uint8_t* source, int32_t sourcePitch, uint8_t* destination, int32_t destinationPitch,  \
              int32_t width, int32_t height) {                                                             \
        const auto pitch = static_cast<uint32_t>(sourcePitch);                                             \
        toBgrImage<layout>(&source, &pitch, destination, destinationPitch, width, height);                 \
    }
// Takes the caller's arrays of planes and pitches as they are, whereas PACKED makes arrays of one
// from its single pointer and pitch.
#define PLANAR(layout, there, back)                                                                         \
    void there(const uint8_t* source, int32_t sourcePitch, uint8_t* const* planes, const uint32_t* pitches, \
               int32_t width, int32_t height) {                                                             \
        fromBgr<layout>(source, sourcePitch, planes, pitches, width, height);                               \
    }                                                                                                       \
    void back(const uint8_t* const* planes, const uint32_t* pitches, uint8_t* destination,                  \
              int32_t destinationPitch, int32_t width, int32_t height) {                                    \
        toBgrImage<layout>(planes, pitches, destination, destinationPitch, width, height);                  \
    }
PACKED(kYUV, kfvideomskd_BGRIMG2YUV, kfvideomskd_YUVIMG2BGR)
PACKED(kUYVY, kfvideomskd_BGRIMG2UYVY, kfvideomskd_UYVYIMG2BGR)
PACKED(kYUYV, kfvideomskd_BGRIMG2YUYV, kfvideomskd_YUYVIMG2BGR)
PACKED(kY1VY0U, kfvideomskd_BGRIMG2Y1VY0U, kfvideomskd_Y1VY0UIMG2BGR)
PACKED(kYYUV, kfvideomskd_BGRIMG2YYUV, kfvideomskd_YYUVIMG2BGR)
PACKED(kY8U4V4, kfvideomskd_BGRIMG2Y8U4V4, kfvideomskd_Y8U4V4IMG2BGR)
PLANAR(kYUV420LP, kfvideomskd_BGRIMG2YUV420LP, kfvideomskd_YUV420LPIMG2BGR)
PLANAR(kYUV420VU, kfvideomskd_BGRIMG2YUV420VU, kfvideomskd_YUV420VUIMG2BGR)
PLANAR(kYUV422LP, kfvideomskd_BGRIMG2YUV422LP, kfvideomskd_YUV422LPIMG2BGR)
PLANAR(kYUV444Planar, kfvideomskd_BGRIMG2YUV444Planar, kfvideomskd_YUV444PlanarIMG2BGR)
PLANAR(kYUV422Planar, kfvideomskd_BGRIMG2YUV422Planar, kfvideomskd_YUV422PlanarIMG2BGR)
PLANAR(kYUV420Planar, kfvideomskd_BGRIMG2YUV420Planar, kfvideomskd_YUV420PlanarIMG2BGR)

#define BYTES_TO_BYTES(name)                                                                              \
    void name(const uint8_t* source, int32_t sourcePitch, uint8_t* destination, int32_t destinationPitch, \
              int32_t width, int32_t height)

BYTES_TO_BYTES(kfvideomskd_BGRIMG2Y) {
    // Uses the same luma as the YUV formats, so a grey image equals their Y samples.
    eachPixel(source, sourcePitch, 3, destination, destinationPitch, 1, width, height,
              [](const uint8_t* p, uint8_t* out) { *out = static_cast<uint8_t>(termsOf(load(p)).luma); });
}
BYTES_TO_BYTES(kfvideomskd_BGRIMG2RGB565) {
    eachPixel(source, sourcePitch, 3, destination, destinationPitch, 2, width, height,
              [](const uint8_t* p, uint8_t* out) { to565(out, p[2], p[1], p[0]); });
}
BYTES_TO_BYTES(kfvideomskd_RGBIMG2RGB565) {
    // Red is byte 0 here and byte 2 in the function above; the rest is the same.
    eachPixel(source, sourcePitch, 3, destination, destinationPitch, 2, width, height,
              [](const uint8_t* p, uint8_t* out) { to565(out, p[0], p[1], p[2]); });
}
BYTES_TO_BYTES(kfvideomskd_RGB565IMG2BGR) {
    eachPixel(source, sourcePitch, 2, destination, destinationPitch, 3, width, height,
              [](const uint8_t* p, uint8_t* out) {
                  // Undoes to565, but the dropped bits stay 0: 0xFC01 gives r = 248, g = 128, b =
                  // 8, so a red of 255 doesn't come back in full.
                  const int value = p[0] | p[1] << 8;
                  store(out,
                        {static_cast<uint8_t>(value << 3 & 0xF8), static_cast<uint8_t>(value >> 3 & 0xFC),
                         static_cast<uint8_t>(value >> 8 & 0xF8)});
              });
}
BYTES_TO_BYTES(kfvideomskd_BGRIMG2RGB) {
    eachPixel(source, sourcePitch, 3, destination, destinationPitch, 3, width, height,
              [](const uint8_t* p, uint8_t* out) {
                  // The three bytes are read into a Bgr before the first is written, so an image
                  // can be converted in place when both pitches are equal.
                  store(out, {p[2], p[1], p[0]});
              });
}
BYTES_TO_BYTES(kfvideomskd_RGBIMG2BGR) {
    // Swapping the first and third byte is its own inverse, so one function serves both
    // directions.
    kfvideomskd_BGRIMG2RGB(source, sourcePitch, destination, destinationPitch, width, height);
}
