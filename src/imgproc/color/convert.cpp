#include "imgproc/color/convert.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "tovalin/color.h"

namespace tov {
namespace {

struct Size {
    int width, height;
};

bool isPacked422(uint32_t format) { return format >= TOV_YUYV && format <= TOV_VYUY; }
bool isColor(uint32_t format) { return colorLayout(format).size != 0; }
bool is565(uint32_t format) { return format == TOV_BGR565 || format == TOV_RGB565; }

Size leastSize(uint32_t from, uint32_t to) {
    if (isColor(from) && (isColor(to) || to == TOV_YV24)) return {1, 1};
    if (isColor(from) && (isPacked422(to) || to == TOV_I422H)) return {2, 1};
    if (from == TOV_YUYV && isColor(to)) return {2, 1};
    return {2, 2};
}

/// The part of an image that the conversion writes: some leave an odd last row or column alone.
Size convertedSize(uint32_t from, uint32_t to, Size all) {
    const Size even{all.width & ~1, all.height & ~1};
    if (isColor(from)) return isPacked422(to) || to == TOV_I422H ? Size{even.width, all.height} : all;
    if (isColor(to)) {
        if (from == TOV_YV12 || from == TOV_YUYV) return all;
        return from == TOV_LPI422H ? Size{even.width, all.height} : even;
    }
    const bool wholeHeight = from == TOV_I422H || from == TOV_YV12 || (from == TOV_YUYV && to != TOV_I420) ||
                             (from == TOV_NV21 && to == TOV_YUYV) || (from == TOV_I444 && to == TOV_LPI422H);
    return wholeHeight ? Size{even.width, all.height} : even;
}

bool hasPlanes(const Image& image, uint32_t format) {
    if (!image.planes[0]) return false;
    if (!isYuv(format)) return true;
    const YuvLayout l = yuvLayout(format);
    return image.planes[l.uPlane] && image.planes[l.vPlane];
}

// ---- colour to luma and chroma ----

/// The weights of B - Y and R - Y, as multiples of 1 / 2^shift.
struct ChromaWeights {
    int u, uShift, v, vShift;
};
constexpr ChromaWeights weightsFor(uint32_t from, uint32_t to) {
    if (to != TOV_LPI422H) return {9, 4, 91, 7};
    return from == TOV_RGBA8888 ? ChromaWeights{9, 4, 23, 5} : ChromaWeights{1, 1, 7, 3};
}

void toYuvPiece(const Piece& rgb, int count, int shiftX, const ChromaWeights& w, Piece& yuv) {
    for (int x = 0; x < count; ++x)
        yuv.a[x] = static_cast<uint8_t>((19 * rgb.a[x] + 38 * rgb.b[x] + 7 * rgb.c[x]) >> 6);
    // Worked out for every pixel: vectors do that faster than they skip.
    uint8_t u[kPiece], v[kPiece];
    for (int x = 0; x < count; ++x) {
        u[x] = clampU8((((rgb.c[x] - yuv.a[x]) * w.u) >> w.uShift) + 128);
        v[x] = clampU8((((rgb.a[x] - yuv.a[x]) * w.v) >> w.vShift) + 128);
    }
    gather(u, 1 << shiftX, (count + shiftX) >> shiftX, yuv.b);
    gather(v, 1 << shiftX, (count + shiftX) >> shiftX, yuv.c);
}

/// With the exact weights. Rounding differs between the row's body and its last pixels, as it always has.
void toYuvPieceExact(const Piece& rgb, int count, int body, Piece& yuv) {
    const auto put = [&](int x, auto luma, auto u, auto v) {
        yuv.a[x] = clampU8(static_cast<int>(luma));
        if (x % 2) return;
        yuv.b[x / 2] = clampU8(static_cast<int>(u) + 128);
        yuv.c[x / 2] = clampU8(static_cast<int>(v) + 128);
    };
    for (int x = 0; x < count; ++x) {
        if (x < body) {
            const float r = rgb.a[x], g = rgb.b[x], b = rgb.c[x];
            put(x, (0.299f * r + 0.587f * g) + 0.114f * b, (-0.1687f * r + -0.3313f * g) + 0.5f * b,
                (0.5f * r + -0.4187f * g) + -0.0813f * b);
        } else {
            const double r = rgb.a[x], g = rgb.b[x], b = rgb.c[x];
            put(x, static_cast<float>(std::fma(0.114, b, std::fma(0.299, r, 0.587 * g))),
                std::fma(0.5, b, std::fma(-0.1687, r, -0.3313 * g)),
                std::fma(-0.0813, b, std::fma(0.5, r, -0.4187 * g)));
        }
    }
}

void colorToYuv(const Image& src, uint32_t from, const Image& dst, uint32_t to, Size size) {
    const ColorLayout layout = colorLayout(from);
    const int shiftX = yuvLayout(to).shiftX;
    const ChromaWeights weights = weightsFor(from, to);
    const bool exact = layout.size == 4 && to == TOV_NV21;
    const int body = size.width >= 9 ? (size.width - 1) / 8 * 8 : 0;
    Piece rgb, yuv;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; x += kPiece) {
            const int count = std::min(kPiece, size.width - x);
            readColor(src, layout, x, y, count, rgb);
            if (exact)
                toYuvPieceExact(rgb, count, body - x, yuv);
            else
                toYuvPiece(rgb, count, shiftX, weights, yuv);
            writeYuv(dst, to, x, y, count, yuv);
        }
}

// ---- between luma-chroma layouts ----

/// Chroma samples of the destination's columns from `x` on.
void readChroma(const Image& src, const YuvLayout& l, int x, int chromaRow, int samples, int shiftX,
                Piece& yuv) {
    const auto read = [&](int plane, int offset, uint8_t* out) {
        const uint8_t* const row = rowOf(src, plane, chromaRow) + offset;
        const ptrdiff_t first = static_cast<ptrdiff_t>(x >> l.shiftX) * l.chromaStep;
        if (shiftX >= l.shiftX) return gather(row + first, l.chromaStep << (shiftX - l.shiftX), samples, out);
        for (int i = 0; i < samples; ++i) out[i] = row[first + (i >> 1) * l.chromaStep];
    };
    read(l.uPlane, l.uOffset, yuv.b);
    read(l.vPlane, l.vOffset, yuv.c);
}

void yuvToYuv(const Image& src, uint32_t from, const Image& dst, uint32_t to, Size size) {
    const YuvLayout in = yuvLayout(from), out = yuvLayout(to);
    const bool evenRows = from == TOV_I444 && to == TOV_YUYV;  // whose odd rows repeat the chroma above
    Piece yuv;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; x += kPiece) {
            const int count = std::min(kPiece, size.width - x);
            gather(rowOf(src, 0, y) + in.lumaOffset + static_cast<ptrdiff_t>(x) * in.lumaStep, in.lumaStep,
                   count, yuv.a);
            if ((y & ((1 << out.shiftY) - 1)) == 0)
                readChroma(src, in, x, (evenRows ? y & ~1 : y) >> in.shiftY,
                           (count + out.shiftX) >> out.shiftX, out.shiftX, yuv);
            writeYuv(dst, to, x, y, count, yuv);
        }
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

/// All of it fits 16 bits, and so do twice as many pixels into a vector.
constexpr int16_t short16(int x) { return static_cast<int16_t>(x); }

template <bool RoundsOnce>
void findTints(const Piece& yuv, int samples, Tints& t) {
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
    Tints wide;
    const Tints* all = &t;
    if (shiftX) {
        const auto twice = [&](const int16_t* from, int16_t* __restrict to) {
            for (int i = 0; i < samples; ++i) to[2 * i] = to[2 * i + 1] = from[i];
        };
        twice(t.r, wide.r);
        twice(t.g, wide.g);
        twice(t.b, wide.b);
        all = &wide;
    }
    const auto add = [&](const int16_t* tint, uint8_t* __restrict out) {
        for (int x = 0; x < count; ++x) {
            const int16_t value = short16(luma[x] + tint[x]);
            out[x] = static_cast<uint8_t>(std::clamp<int16_t>(value, 0, 255));
        }
    };
    add(all->r, rgb.a);
    add(all->g, rgb.b);
    add(all->b, rgb.c);
}

/// With the exact weights; again with another rounding in the row's last pixels.
void toColorPieceExact(const Piece& yuv, int count, int body, Piece& rgb) {
    for (int x = 0; x < count; ++x) {
        const auto y = static_cast<float>(yuv.a[x]);
        const auto u = static_cast<float>(yuv.b[x / 2] - 128), v = static_cast<float>(yuv.c[x / 2] - 128);
        const float g =
            x < body ? (-0.714f * v + -0.344f * u) + y : std::fma(u, -0.344f, std::fma(v, -0.714f, y));
        rgb.a[x] = clampU8(static_cast<int>(1.402f * v + y));
        rgb.b[x] = clampU8(static_cast<int>(g));
        rgb.c[x] = clampU8(static_cast<int>(1.772f * u + y));
    }
}

void yuvToColor(const Image& src, uint32_t from, const Image& dst, uint32_t to, Size size, uint8_t alpha) {
    const YuvLayout in = yuvLayout(from);
    const ColorLayout out = colorLayout(to);
    const bool exact = from == TOV_NV21 && to == TOV_BGRA8888, once = roundsOnce(from, to);
    const int body = size.width / 16 * 16;
    Piece yuv, rgb;
    Tints tints;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; x += kPiece) {
            const int count = std::min(kPiece, size.width - x), samples = (count + in.shiftX) >> in.shiftX;
            gather(rowOf(src, 0, y) + in.lumaOffset + static_cast<ptrdiff_t>(x) * in.lumaStep, in.lumaStep,
                   count, yuv.a);
            readChroma(src, in, x, y >> in.shiftY, samples, in.shiftX, yuv);
            if (exact) {
                toColorPieceExact(yuv, count, body - x, rgb);
            } else {
                if (once)
                    findTints<true>(yuv, samples, tints);
                else
                    findTints<false>(yuv, samples, tints);
                addTints(yuv.a, tints, samples, in.shiftX, count, rgb);
            }
            writeColor(dst, out, x, y, count, rgb, alpha);
        }
}

// ---- between colour layouts ----

void colorToColor(const Image& src, uint32_t from, const Image& dst, uint32_t to, Size size) {
    Piece rgb;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; x += kPiece) {
            const int count = std::min(kPiece, size.width - x);
            readColor(src, colorLayout(from), x, y, count, rgb);
            writeColor(dst, colorLayout(to), x, y, count, rgb, 255);
        }
}

void colorTo565(const Image& src, uint32_t from, const Image& dst, uint32_t to, Size size) {
    Piece rgb;
    const uint8_t *const low = to == TOV_BGR565 ? rgb.a : rgb.c, *const high =
                                                                     to == TOV_BGR565 ? rgb.c : rgb.a;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; x += kPiece) {
            const int count = std::min(kPiece, size.width - x);
            readColor(src, colorLayout(from), x, y, count, rgb);
            auto* const out = reinterpret_cast<uint16_t*>(rowOf(dst, 0, y)) + x;
            for (int i = 0; i < count; ++i)
                out[i] = static_cast<uint16_t>((high[i] >> 3) << 11 | (rgb.b[i] >> 2) << 5 | low[i] >> 3);
        }
}

}  // namespace

bool canConvert(uint32_t from, uint32_t to) {
#define TOV_COLOR_MATCHES(A, B) \
    if (from == TOV_##A && to == TOV_##B) return true;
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

int32_t convertColor(const Image* src, uint32_t from, const Image* dst, uint32_t to, uint8_t alpha) {
    if (!src || !dst) return -1;
    const Size least = leastSize(from, to);
    // Here the source says how large the picture is.
    const bool bySource = isColor(from) && to == TOV_LPI422H;
    const Image &leader = bySource ? *src : *dst, &other = bySource ? *dst : *src;
    if (leader.width < least.width || leader.height < least.height || other.width < leader.width ||
        other.height < leader.height || !hasPlanes(*src, from) || !hasPlanes(*dst, to))
        return -2;
    const Size size = convertedSize(from, to, {leader.width, leader.height});
    if (is565(to))
        colorTo565(*src, from, *dst, to, size);
    else if (isColor(from) && isColor(to))
        colorToColor(*src, from, *dst, to, size);
    else if (isColor(from))
        colorToYuv(*src, from, *dst, to, size);
    else if (isColor(to))
        yuvToColor(*src, from, *dst, to, size, alpha);
    else
        yuvToYuv(*src, from, *dst, to, size);
    return 0;
}

int32_t convertChecked(const Image* src, uint32_t from, const Image* dst, uint32_t to, uint8_t alpha) {
    if (!src || !dst) return -1;
    return src->format == from && dst->format == to ? convertColor(src, from, dst, to, alpha) : -2;
}

}  // namespace tov

#define TOV_COLOR_DEFINE(A, B) \
    TOV_COLOR_PAIR(A, B) { return tov::convertChecked(source, TOV_##A, destination, TOV_##B); }
TOV_COLOR_TO_YUV(TOV_COLOR_DEFINE)
TOV_YUV_TO_YUV(TOV_COLOR_DEFINE)
TOV_YUV_TO_COLOR(TOV_COLOR_DEFINE)
TOV_COLOR_TO_COLOR(TOV_COLOR_DEFINE)
TOV_COLOR_TO_565(TOV_COLOR_DEFINE)

#define TOV_COLOR_DEFINE_ALPHA(A, B) \
    TOV_COLOR_PAIR_ALPHA(A, B) { return tov::convertChecked(source, TOV_##A, destination, TOV_##B, alpha); }
TOV_YUV_TO_COLOR_ALPHA(TOV_COLOR_DEFINE_ALPHA)
