/*
 * Converts pictures between byte-per-channel colour, 565 and luma-chroma formats. planConversion
 * checks both images and fixes how much is written; the Conversion it returns then picks one of
 * five row loops for a range of rows. The loops that touch luma and chroma cut each row into
 * pieces, spread them over the channels of a Piece, calculate there and write the result, while
 * the pure colour loops shuffle packed bytes directly. Nothing is kept between runs and each run
 * has its own pieces, so bands of one picture can be converted side by side.
 */
#include "imgproc/color/convert.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/numeric.h"
#include "base/vec.h"
#include "imgproc/color/exact.h"
#include "tovalin/toolkit/color.h"

namespace tov {
namespace {

struct Size {
    int width, height;
};

// Rests on TOV_YUYV to TOV_VYUY being consecutive numbers with no other kind of format in between.
bool isPacked422(uint32_t format) { return format >= TOV_YUYV && format <= TOV_VYUY; }
bool isColor(uint32_t format) {
    const Layout* const layout = layoutOf(format);
    return layout && layout->r;
}
bool is565(uint32_t format) { return format == TOV_BGR565 || format == TOV_RGB565; }

// The smallest picture accepted for a pair. Whatever is not listed needs 2 by 2, so that rounding
// down to even numbers in convertedSize leaves at least one group of chroma: 3 by 3 becomes 2 by
// 2, and nothing becomes 0 by 0.
Size leastSize(uint32_t from, uint32_t to) {
    if (isColor(from) && (isColor(to) || to == TOV_YV24)) return {1, 1};
    if (isColor(from) && (isPacked422(to) || to == TOV_I422H)) return {2, 1};
    if (from == TOV_YUYV && isColor(to)) return {2, 1};
    return {2, 2};
}

/// Calls work(x, y, count) for every piece of rows [first, end).
template <class Work>
void forPieces(const Conversion& c, int first, int end, Work work) {
    for (int y = first; y < end; ++y)
        for (int x = 0; x < c.width; x += kPiece) work(x, y, std::min(kPiece, c.width - x));
}

/// The part of an image that the conversion writes: some leave an odd last row or column alone.
Size convertedSize(uint32_t from, uint32_t to, Size all) {
    const Size even{all.width & ~1, all.height & ~1};
    const bool packed = to == TOV_YUV || to == TOV_YUYV;
    const Samples& chroma = layoutOf(from)->u;
    const bool shared = chroma.shiftX || chroma.shiftY;
    // Sources whose chroma is not shared keep their odd edges. TOV_I444 is the exception and goes
    // on to the rules below, where it is cut like a shared one.
    if (from == TOV_YV12 || (!shared && from != TOV_I444)) return all;
    if (from == TOV_YUYV) return to == TOV_I420 ? even : all;
    if ((from == TOV_NV12 || from == TOV_NV21) && packed) return all;
    // Where chroma has a row for every luma row, only the columns are cut: TOV_I422H of 5 by 5 is
    // written as 4 by 5, but TOV_I420 to TOV_RGBA8888 as 4 by 4.
    const bool everyRow = from == TOV_I422H || from == TOV_LPI422H || (from == TOV_I444 && to == TOV_LPI422H);
    return everyRow ? Size{even.width, all.height} : even;
}

bool hasPlanes(const Image& image, uint32_t format) {
    const Layout* const layout = layoutOf(format);
    return layout &&
           std::all_of(image.planes, image.planes + layout->planes, [](const uint8_t* p) { return p; });
}

// ---- colour to luma and chroma ----

/// The weights of B - Y and R - Y, as multiples of 1 / 2^shift.
struct ChromaWeights {
    int u, uShift, v, vShift;
};
// The usual pair is 9/16 and 91/128. TOV_LPI422H has coarser ones, 9/16 and 23/32 from
// TOV_RGBA8888, 1/2 and 7/8 from other colours, so merging the cases would change the bytes
// written.
constexpr ChromaWeights weightsFor(uint32_t from, uint32_t to) {
    if (to != TOV_LPI422H) return {9, 4, 91, 7};
    return from == TOV_RGBA8888 ? ChromaWeights{9, 4, 23, 5} : ChromaWeights{1, 1, 7, 3};
}

/// All of it fits 16 bits, and so do twice as many pixels into a vector.
constexpr int16_t short16(int x) { return static_cast<int16_t>(x); }

// The weights add up to 64, so white stays 255 (255 * 64 >> 6) and no sum leaves a byte.
void findLuma(const Piece& rgb, int count, Piece& yuv) {
    for (int x = 0; x < count; ++x)
        yuv.a[x] = static_cast<uint8_t>((19 * rgb.a[x] + 38 * rgb.b[x] + 7 * rgb.c[x]) >> 6);
}

/// The chroma of every 2^shiftX-th pixel.
void findChroma(const Piece& rgb, int count, int shiftX, const ChromaWeights& w, Piece& yuv) {
    const auto find = [&](const uint8_t* color, int weight, int shift, uint8_t* out) {
        // Worked out for every pixel: vectors do that faster than they skip.
        uint8_t all[kPiece];
        for (int x = 0; x < count; ++x) {
            // Luma has to be there already, since chroma is the scaled distance from it. Pure red
            // gives the largest product: luma 75, then 180 * 91 = 16380, which still fits 16 bits.
            const int16_t far = short16(short16(color[x] - yuv.a[x]) * short16(weight));
            // Pure blue needs the clamp: luma 27, 228 * 9 >> 4 = 128, and 128 + 128 is one more
            // than a byte holds.
            all[x] = clampU8((far >> shift) + 128);
        }
        // A group takes the chroma of its first pixel, not a mean. The count is rounded up for an
        // odd end: 5 pixels with shiftX 1 give 3 samples, from pixels 0, 2 and 4.
        gather(all, 1 << shiftX, (count + shiftX) >> shiftX, out);
    };
    find(rgb.c, w.u, w.uShift, yuv.b);
    find(rgb.a, w.v, w.vShift, yuv.c);
}

void colorToYuv(const Conversion& c, int first, int end) {
    const Layout& layout = *layoutOf(c.from);
    const Layout& out = *layoutOf(c.to);
    const ChromaWeights weights = weightsFor(c.from, c.to);
    const bool exact = layout.r.step == 4 && c.to == TOV_NV21;
    // Where the row's tail begins, which toYuvExact rounds in its own way. Because of the - 1 the
    // tail has 1 to 8 pixels and is never empty: width 16 gives 8, width 17 gives 16.
    const int body = (c.width - 1) / 8 * 8;
    Piece rgb, yuv;
    forPieces(c, first, end, [&](int x, int y, int count) {
        const bool chroma = y % (1 << out.u.shiftY) == 0;
        if (exact) {
            const uint8_t* const pixels = rowOf(c.src, 0, y) + 4 * static_cast<ptrdiff_t>(x);
            // A byte offset times 8 is the shift that brings this byte down in a little-endian
            // word: offset 2 becomes 16. `body - x` counts the tail's start from this piece.
            toYuvExact({pixels, 8 * layout.r.offset, 8 * layout.b.offset}, count, body - x, chroma, yuv);
        } else {
            readColor(c.src, layout, x, y, count, rgb);
            findLuma(rgb, count, yuv);
            if (chroma) findChroma(rgb, count, out.u.shiftX, weights, yuv);
        }
        writeYuv(c.dst, out, x, y, count, yuv);
    });
}

// ---- between luma-chroma layouts ----

/// Chroma samples of the destination's columns from `x` on.
void readChroma(const Image& src, const Layout& l, int x, int chromaRow, int samples, int shiftX,
                Piece& yuv) {
    // If the destination has denser chroma, each source sample serves twice. If the source is
    // denser, every (1 << skip)-th sample is taken, as from TOV_I444 to TOV_I420.
    const bool repeats = shiftX < l.u.shiftX;
    const int skip = repeats ? 0 : shiftX - l.u.shiftX, count = repeats ? (samples + 1) / 2 : samples;
    // Behind an odd last pixel, a row may end within the group; then the group before it serves.
    const int bytes = l.u.plane == 0 ? l.y.step * src.width : std::abs(src.pitches[l.u.plane]);
    const int first = x >> l.u.shiftX;
    // A row of TOV_YUYV with width 5 has 10 bytes at 4 a group, so only groups 0 and 1 are whole.
    // The fifth pixel would want group 2, but `last` becomes min(2, 2 - 1) = 1.
    const int last = std::min(first + ((count - 1) << skip), std::max(bytes / l.u.step, 1) - 1);
    const auto read = [&](int plane, int offset, uint8_t* out) {
        uint8_t once[kPiece];
        uint8_t* const to = repeats ? once : out;
        const uint8_t* const row = rowOf(src, plane, chromaRow) + offset;
        // Only the last sample can lie beyond the row, so it is left out here and fetched singly
        // by its limited index.
        gather(row + static_cast<ptrdiff_t>(first) * l.u.step, l.u.step << skip, count - 1, to);
        to[count - 1] = row[static_cast<ptrdiff_t>(last) * l.u.step];
        if (repeats) twice(once, count, out);
    };
    read(l.u.plane, l.u.offset, yuv.b);
    read(l.v.plane, l.v.offset, yuv.c);
}

void readLuma(const Image& src, const Layout& l, int x, int y, int count, Piece& yuv) {
    gather(rowOf(src, 0, y) + l.y.offset + static_cast<ptrdiff_t>(x) * l.y.step, l.y.step, count, yuv.a);
}

// Luma is copied and chroma only regrouped, never averaged: from TOV_I422H to TOV_I420, rows 0, 2
// and 4 give their chroma and that of the odd rows is dropped.
void yuvToYuv(const Conversion& c, int first, int end) {
    const Layout &in = *layoutOf(c.from), &out = *layoutOf(c.to);
    const bool evenRows = c.from == TOV_I444 && c.to == TOV_YUYV;  // whose odd rows repeat the chroma above
    Piece yuv;
    forPieces(c, first, end, [&](int x, int y, int count) {
        readLuma(c.src, in, x, y, count, yuv);
        if (y % (1 << out.u.shiftY) == 0)
            readChroma(c.src, in, x, (evenRows ? y & ~1 : y) >> in.u.shiftY,
                       (count + out.u.shiftX) >> out.u.shiftX, out.u.shiftX, yuv);
        writeYuv(c.dst, out, x, y, count, yuv);
    });
}

// ---- luma and chroma to colour ----

/// What chroma adds to the luma of its pixels.
struct Tints {
    int16_t r[kPiece], g[kPiece], b[kPiece];
};

/// Some pairs of formats round once for each colour, the others every product down.
bool roundsOnce(uint32_t from, uint32_t to) {
    return to == TOV_BGR888 ? from == TOV_NV21 || from == TOV_NV12 : from == TOV_NV21 && to == TOV_RGBA8888;
}

template <bool RoundsOnce>
void findTints(const Piece& yuv, int samples, Tints& t) {
    // The half changes results by one: for u = v = 1, green gets (16 - 11 - 23) >> 5 = -1 when
    // rounded once, but 0 when both products are rounded down.
    constexpr int half = RoundsOnce ? 16 : 0;
    for (int i = 0; i < samples; ++i) {
        const int16_t u = short16(yuv.b[i] - 128), v = short16(yuv.c[i] - 128);
        const int16_t u11 = short16(11 * u), v23 = short16(23 * v);
        t.r[i] = short16(short16(45 * v + half) >> 5);
        t.b[i] = short16(short16(57 * u + half) >> 5);
        t.g[i] = RoundsOnce ? short16(short16(half - u11 - v23) >> 5) : short16(-((u11 >> 5) + (v23 >> 5)));
    }
}

void addTints(const uint8_t* luma, const Tints& t, int samples, int shiftX, int count, Piece& rgb) {
    const auto add = [&](const int16_t* tint, uint8_t* __restrict out) {
        int16_t wide[kPiece];
        // Here a tint covers two pixels, so it is spread to pixel width first. An odd count leaves
        // one spare entry at the end of `wide`.
        if (shiftX) {
            twice(tint, samples, wide);
            tint = wide;
        }
        for (int x = 0; x < count; ++x) {
            const int16_t value = short16(luma[x] + tint[x]);
            out[x] = static_cast<uint8_t>(std::clamp<int16_t>(value, 0, 255));
        }
    };
    add(t.r, rgb.a);
    add(t.g, rgb.b);
    add(t.b, rgb.c);
}

// Chroma is read again on every row: rows 0 and 1 of a 4:2:0 picture both fetch chroma row 0, so
// no row depends on what the one before left in `yuv` or `tints`.
void yuvToColor(const Conversion& c, int first, int end) {
    const Layout& in = *layoutOf(c.from);
    const Layout& out = *layoutOf(c.to);
    const bool exact = c.from == TOV_NV21 && c.to == TOV_BGRA8888, once = roundsOnce(c.from, c.to);
    // The tail for toColorExact has width % 16 pixels. Unlike the one in colorToYuv, it may be
    // empty.
    const int body = c.width / 16 * 16;
    Piece yuv, rgb;
    Tints tints;
    forPieces(c, first, end, [&](int x, int y, int count) {
        const int samples = (count + in.u.shiftX) >> in.u.shiftX;
        readLuma(c.src, in, x, y, count, yuv);
        readChroma(c.src, in, x, y >> in.u.shiftY, samples, in.u.shiftX, yuv);
        if (exact) {
            toColorExact(yuv, count, body - x, rgb);
        } else {
            if (once)
                findTints<true>(yuv, samples, tints);
            else
                findTints<false>(yuv, samples, tints);
            addTints(yuv.a, tints, samples, in.u.shiftX, count, rgb);
        }
        writeColor(c.dst, out, x, y, count, rgb, c.alpha);
    });
}

// ---- between colour layouts ----

constexpr int kOpaque = 16;

/// Puts the bytes of every pixel into another order: `Bytes` names the old place of each new one. A vector
/// takes four or five pixels; when they leave some of it unused, the next ones write over that.
template <int OldSize, int... Bytes>
void reorder(const uint8_t* from, int count, uint8_t* to) {
    constexpr int newSize = sizeof...(Bytes), pixels = std::min(16 / OldSize, 16 / newSize);
    constexpr std::array<int, newSize> bytes{Bytes...};
    constexpr auto oldPlace = [=](int i) {
        const int byte = bytes[static_cast<size_t>(i % newSize)];
        // Index 16 is the first byte of `opaque`. The others stop at 15, since unused places at
        // the vector's end would ask for bytes behind the 16 loaded: place 15 of 3 to 3 bytes
        // would want 3 * 5 + 2 = 17.
        return byte == kOpaque ? kOpaque : std::min(OldSize * (i / newSize) + byte, 15);
    };
    const auto opaque = splat<u8x16>(255);
    int x = 0;
    // Six three-byte pixels are 18 bytes and cover a 16-byte load or store; five would be 15. As a
    // step is at most five, the loop below has at least one pixel left and overwrites what the
    // last store spilled.
    for (; x + 6 <= count; x += pixels) {
        const auto v = load<u8x16>(from + OldSize * x);
        store(
            to + newSize * x, [&]<int... I>(std::integer_sequence<int, I...>) {
                return __builtin_shufflevector(v, opaque, oldPlace(I)...);
            }(std::make_integer_sequence<int, 16>()));
    }
    for (; x < count; ++x) {
        uint8_t old[kOpaque + 1];
        std::copy_n(from + OldSize * x, OldSize, old);
        old[kOpaque] = 255;
        for (int i = 0; i < newSize; ++i) to[newSize * x + i] = old[bytes[static_cast<size_t>(i)]];
    }
}

void colorToColor(const Conversion& c, int first, int end) {
    // The first test has to come first, because the other three choices read three-byte pixels.
    // Four-byte results get 255 in their first byte, whatever c.alpha holds.
    const auto run = c.from == TOV_RGBA8888 ? reorder<4, 2, 1, 0>
                     : c.to == TOV_BGR888   ? reorder<3, 2, 1, 0>
                     : c.from == TOV_BGR888 ? reorder<3, kOpaque, 2, 1, 0>
                                            : reorder<3, kOpaque, 0, 1, 2>;
    for (int y = first; y < end; ++y) run(rowOf(c.src, 0, y), c.width, rowOf(c.dst, 0, y));
}

/// `Low` is the place of the byte that comes into the word's low bits: 0 or 2.
template <int Low>
void packTo565(const uint8_t* from, int count, uint8_t* to) {
    constexpr int high = 2 - Low;
    const auto fourPixels = [&](int x) {
        const auto v = load<u8x16>(from + 3 * x);  // four bytes too many; -1 is any of them
        return __builtin_shufflevector(v, v, Low, 1, high, -1, Low + 3, 4, high + 3, -1, Low + 6, 7, high + 6,
                                       -1, Low + 9, 10, high + 9, -1);
    };
    const auto eightPixels = [&](int x) {
        const auto words = reinterpret_cast<u32x8>(__builtin_shufflevector(
            fourPixels(x), fourPixels(x + 4), 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17,
            18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31));
        // A word holds the low colour in bits 0 to 7, green in 8 to 15 and the high colour in 16
        // to 23. The masks also drop the undefined top byte. Low 8, green 128 and high 255 give
        // 0xF800 | 0x400 | 1 = 0xFC01.
        return (words >> 8 & 0xF800) | (words >> 5 & 0x7E0) | (words >> 3 & 0x1F);
    };
    int x = 0;
    // The last load starts at pixel x + 12 and ends 52 bytes after pixel x. 17 pixels have only 51
    // bytes, so 18 must remain.
    for (; x + 18 <= count; x += 16) {
        const auto a = reinterpret_cast<u16x16>(eightPixels(x)),
                   b = reinterpret_cast<u16x16>(eightPixels(x + 8));
        store(to + 2 * x,
              __builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30));
    }
    for (; x < count; ++x) {
        const uint8_t* const p = from + 3 * x;
        const auto word = static_cast<uint16_t>(p[high] >> 3 << 11 | p[1] >> 2 << 5 | p[Low] >> 3);
        std::memcpy(to + 2 * x, &word, 2);
    }
}

void colorTo565(const Conversion& c, int first, int end) {
    const bool redLow = c.to == TOV_BGR565, redFirst = c.from == TOV_RGB888;
    // Byte 0 goes into the low bits if red is both first and low, or neither. From TOV_BGR888 to
    // TOV_BGR565 red is low but not first, so byte 2 goes there.
    const auto run = redLow == redFirst ? packTo565<0> : packTo565<2>;
    for (int y = first; y < end; ++y) run(rowOf(c.src, 0, y), c.width, rowOf(c.dst, 0, y));
}

}  // namespace

// Most pairs come from the lists that also define the exported functions; the rest are named by
// hand at the end. planConversion does not ask this, so a caller with arbitrary formats has to.
bool canConvert(uint32_t from, uint32_t to) {
#define TOV_COLOR_MATCHES(name, A, B) \
    if (from == (A) && to == (B)) return true;
    TOV_COLOR_TO_YUV(TOV_COLOR_MATCHES)
    TOV_YUV_TO_YUV(TOV_COLOR_MATCHES)
    TOV_YUV_TO_COLOR(TOV_COLOR_MATCHES)
    TOV_YUV_TO_COLOR_ALPHA(TOV_COLOR_MATCHES)
    TOV_COLOR_TO_COLOR(TOV_COLOR_MATCHES)
#undef TOV_COLOR_MATCHES
    if (from == TOV_YUYV) return to == TOV_I420 || to == TOV_NV12 || to == TOV_NV21;
    if (is565(to)) return from == TOV_BGR888 || from == TOV_RGB888;
    return (from == TOV_RGB888 && to == TOV_BGR888) || (from == TOV_YV12 && to == TOV_NV21);
}

void Conversion::qcvColorBandWorker(int first, int end) const {
    // 565 has to be settled first, as the loops below know nothing of 16-bit pixels.
    if (is565(to)) return colorTo565(*this, first, end);
    if (isColor(from)) return isColor(to) ? colorToColor(*this, first, end) : colorToYuv(*this, first, end);
    return isColor(to) ? yuvToColor(*this, first, end) : yuvToYuv(*this, first, end);
}

std::optional<Conversion> planConversion(const Image& src, uint32_t from, const Image& dst, uint32_t to,
                                         uint8_t alpha) {
    const Size least = leastSize(from, to);
    // Here the source says how large the picture is.
    const bool bySource = isColor(from) && to == TOV_LPI422H;
    // The leader sets the size and the other image may be larger: a source of 100 by 50 and a
    // destination of 64 by 32 convert the first 64 columns of the first 32 rows.
    const Image &leader = bySource ? src : dst, &other = bySource ? dst : src;
    if (leader.width < least.width || leader.height < least.height || other.width < leader.width ||
        other.height < leader.height || !hasPlanes(src, from) || !hasPlanes(dst, to))
        return std::nullopt;
    // This has to follow the checks: convertedSize dereferences the layout of `from`, and
    // hasPlanes has shown that there is one.
    const Size size = convertedSize(from, to, {leader.width, leader.height});
    return Conversion{withPitches(src, *layoutOf(from)),
                      withPitches(dst, *layoutOf(to)),
                      from,
                      to,
                      size.width,
                      size.height,
                      alpha};
}

int32_t convertColor(const Image* src, uint32_t from, const Image* dst, uint32_t to, uint8_t alpha) {
    if (!src || !dst) return -1;
    const auto conversion = planConversion(*src, from, *dst, to, alpha);
    if (!conversion) return -2;
    // All rows run on the calling thread; dispatch to several threads calls the worker by bands
    // instead.
    conversion->qcvColorBandWorker(0, conversion->height);
    return 0;
}

int32_t convertChecked(const Image* src, uint32_t from, const Image* dst, uint32_t to, uint8_t alpha) {
    if (!src || !dst) return -1;
    // A format that differs from the fixed pair gets the same -2 as images of unfit size.
    return src->format == from && dst->format == to ? convertColor(src, from, dst, to, alpha) : -2;
}

}  // namespace tov

#define TOV_COLOR_DEFINE(name, from, to)                                    \
    int32_t name(const tov::Image* source, const tov::Image* destination) { \
        return tov::convertChecked(source, from, destination, to);          \
    }
TOV_COLOR_TO_YUV(TOV_COLOR_DEFINE)
TOV_YUV_TO_YUV(TOV_COLOR_DEFINE)
TOV_YUV_TO_COLOR(TOV_COLOR_DEFINE)
TOV_COLOR_TO_COLOR(TOV_COLOR_DEFINE)
TOV_COLOR_TO_565(TOV_COLOR_DEFINE)

#define TOV_COLOR_DEFINE_ALPHA(name, from, to)                                             \
    int32_t name(const tov::Image* source, const tov::Image* destination, uint8_t alpha) { \
        return tov::convertChecked(source, from, destination, to, alpha);                  \
    }
TOV_YUV_TO_COLOR_ALPHA(TOV_COLOR_DEFINE_ALPHA)
