/*
 * Turns packed BGR, 565 and I420 pictures into three bytes of hue, saturation and lightness for
 * each pixel. Each exported function supplies a reader that fills a Piece with R, G and B; the
 * shared loop in `convert` calls it, converts the piece and writes it out in the places of R, G
 * and B. Sizes are checked only in that loop, before the first read, and the readers depend on its
 * minimum of 3 by 3.
 */
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "base/numeric.h"
#include "imgproc/color/layouts.h"
#include "tovalin/toolkit/color.h"

namespace {

using tov::Piece;

/// 65536 / k, at most 65535, also for 0. Divided anew each time: vectors do that faster than they look up,
/// and no quotient comes so near to a whole number that single precision would miss it.
int reciprocal(int k) { return static_cast<int>(std::min(65536.0f / static_cast<float>(k), 65535.0f)); }

struct Hsl {
    uint8_t h, s, l;
};

// Hue is 0, 85 or 170 for the strongest colour, shifted by up to 42 towards a neighbour. R 200, G
// 100, B 50 give lightness 125, saturation 38375 * 262 >> 16 = 153, and turn (-2100 + 75) * 436 >>
// 16 = -14, so hue 14.
inline Hsl qcvHslFromRgbPixel(int b, int g, int r) {
    const int most = std::max(r, std::max(g, b)), least = std::min(r, std::min(g, b));
    const int sum = most + least, range = most - least, lightness = (sum + 1) >> 1;
    const int possible = lightness < 128 ? sum : 510 - sum;
    const int saturation = ((255 * range + (possible >> 1)) * reciprocal(possible)) >> 16;

    // Gray comes out as 170, 0 by itself: both numerators are then too small.
    const bool redMost = (r > g) & (r >= b), greenMost = (g >= r) & (g >= b) & (range > 0);
    const int offset = redMost ? 0 : greenMost ? 85 : 170;
    const int toward = redMost ? b - g : greenMost ? r - b : g - r;
    const int turn = ((42 * toward + (range >> 1)) * reciprocal(range)) >> 16;
    return {tov::clampU8(offset - turn), tov::clampU8(saturation), static_cast<uint8_t>(lightness)};
}

void toHsl(const Piece& rgb, int count, Piece& hsl) {
    for (int x = 0; x < count; ++x) {
        const Hsl pixel = qcvHslFromRgbPixel(rgb.c[x], rgb.b[x], rgb.a[x]);
        hsl.a[x] = pixel.h;
        hsl.b[x] = pixel.s;
        hsl.c[x] = pixel.l;
    }
}

/// One row of packed colour.
tov::Image row(const uint8_t* pixels, uint32_t format) {
    // No pitch is given, so callers move the pointer to the wanted row themselves and then ask for
    // row 0.
    return {format, 0, 1, {const_cast<uint8_t*>(pixels)}, {}};
}

/// read(x, y, count, rgb) gives a piece of R, G, B.
template <class Read>
int32_t convert(uint8_t* out, uint32_t width, uint32_t height, uint32_t pitch, Read read) {
    // The upper limit keeps three times any column within an int.
    if (width < 3 || height < 3 || width > INT32_MAX / 3) return -2;
    const int columns = static_cast<int>(width);
    Piece rgb, hsl;
    for (uint32_t y = 0; y < height; ++y)
        for (int x = 0; x < columns; x += tov::kPiece) {
            const int count = std::min(tov::kPiece, columns - x);
            read(x, y, count, rgb);
            toHsl(rgb, count, hsl);
            // Widening y first keeps the product from wrapping at 32 bits in large pictures.
            const tov::Image to = row(out + size_t{y} * pitch, TOV_RGB888);
            tov::writeColor(to, *tov::layoutOf(TOV_RGB888), x, 0, count, hsl, 0);
        }
    return 0;
}

int32_t convert565(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width, uint32_t srcPitch,
                   uint32_t dstPitch, uint8_t (Piece::*low)[tov::kPiece],
                   uint8_t (Piece::*high)[tov::kPiece]) {
    if (!src || !dst) return -1;
    return convert(dst, width, height, dstPitch, [=](int x, uint32_t y, int count, Piece& rgb) {
        const auto* const from = reinterpret_cast<const uint8_t*>(src) + size_t{y} * srcPitch + size_t{2} * x;
        uint8_t *const l = rgb.*low, *const h = rgb.*high;
        for (int i = 0; i < count; ++i) {
            uint16_t word;
            std::memcpy(&word, from + 2 * i, 2);
            // The casts cut off the bits of the neighbouring colours, and the freed low bits stay
            // zero, so full strength is 248 here and 252 in green. 0xFC01 gives 8, 128 and 248.
            l[i] = static_cast<uint8_t>(word << 3);
            rgb.b[i] = static_cast<uint8_t>(word >> 5 << 2);
            h[i] = static_cast<uint8_t>(word >> 11 << 3);
        }
    });
}

}  // namespace

int32_t qcvColorBGR888toHSL888u8(const uint8_t* src, uint8_t* dst, uint32_t height, uint32_t width,
                                 uint32_t srcPitch, uint32_t dstPitch) {
    if (!src || !dst) return -1;
    return convert(dst, width, height, dstPitch, [=](int x, uint32_t y, int count, Piece& rgb) {
        const tov::Image from = row(src + size_t{y} * srcPitch, TOV_BGR888);
        tov::readColor(from, *tov::layoutOf(TOV_BGR888), x, 0, count, rgb);
    });
}

int32_t qcvColorBGR565toHSL888u8(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width,
                                 uint32_t srcPitch, uint32_t dstPitch) {
    // The low five bits go to Piece::c, which toHsl takes as blue; the RGB565 function swaps the
    // two members.
    return convert565(src, dst, height, width, srcPitch, dstPitch, &Piece::c, &Piece::a);
}

int32_t qcvColorRGB565toHSL888u8(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width,
                                 uint32_t srcPitch, uint32_t dstPitch) {
    return convert565(src, dst, height, width, srcPitch, dstPitch, &Piece::a, &Piece::c);
}

// Takes width before height, unlike the other three exported functions.
int32_t qcvColorI420toHSL888u8(const uint8_t* luma, const uint8_t* u, const uint8_t* v, uint32_t width,
                               uint32_t height, uint8_t* dst, uint32_t lumaPitch, uint32_t chromaPitch,
                               uint32_t dstPitch) {
    if (!luma || !u || !v || !dst) return -1;
    return convert(dst, width, height, dstPitch, [=](int x, uint32_t y, int count, Piece& rgb) {
        // Whole pairs of rows and columns share their chroma; an odd last one takes that of the pair before.
        const size_t at = std::min(y / 2, height / 2 - 1) * size_t{chromaPitch};
        const int first = x / 2, samples = (count + 1) / 2;
        // Counts only samples of whole column pairs: width 5 in one piece has 3 samples but
        // `whole` is 2, and column 4 takes sample 1.
        const int whole = std::min(samples, static_cast<int>(width / 2) - first);
        int16_t cb[tov::kPiece], cr[tov::kPiece];
        const auto read = [&](const uint8_t* plane, int16_t* __restrict to) {
            const uint8_t* const from = plane + at + first;
            for (int i = 0; i < whole; ++i) to[2 * i] = to[2 * i + 1] = static_cast<int16_t>(from[i] - 128);
            // If a piece consists of just the odd last column, `whole` is 0 and from[-1] is the
            // sample before it in the same row. It exists because the width is at least 3.
            if (whole < samples) to[count - 1] = static_cast<int16_t>(from[whole - 1] - 128);
        };
        read(u, cb);
        read(v, cr);
        const uint8_t* const from = luma + size_t{y} * lumaPitch + x;
        for (int i = 0; i < count; ++i) {
            // The weights are multiples of 1 / 16384, and 8192 is the half for rounding. Luma 100
            // with cr = 50 gives red 2795942 >> 14 = 170.
            const int base = 16384 * from[i] + 8192;
            rgb.a[i] = tov::clampU8((base + 22987 * cr[i]) >> 14);
            rgb.b[i] = tov::clampU8((base - 5636 * cb[i] - 11698 * cr[i]) >> 14);
            rgb.c[i] = tov::clampU8((base + 29049 * cb[i]) >> 14);
        }
    });
}
