/*
 * Converts between packed colour and luma with chroma pairs, at full or halved chroma resolution,
 * and also swaps pair order and derives hue, saturation and value. Work is handed out by rows, or
 * by pairs of rows where two share their chroma. toColourRow does the arithmetic towards colour
 * and Chroma::take the arithmetic back, so both resolutions round alike. Where several loops
 * follow each other, forPieces cuts the row so that one loop's results fit a small local buffer
 * for the next.
 */
#include "mat/colour.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

template <bool UFirst>
void toColourRow(const uint8_t* luma, const ChromaPair* chroma, int width, Bgr* __restrict out) {
    for (int x = 0; x < width; ++x) {
        uint16_t pair;  // V, U as one little-endian number: taking halves needs no shuffling of lanes
        std::memcpy(&pair, chroma + x, 2);
        // first is the byte at the lower address; UFirst tells whether that is u, and the
        // arguments below are ordered to match.
        const int first = pair & 255, second = pair >> 8;
        out[x] = UFirst ? yuvPixelToBgr(luma[x], first, second) : yuvPixelToBgr(luma[x], second, first);
    }
}

constexpr int kPairs = 256;  ///< chroma pairs that a loop leaves in the cache for the next one

/// Luma, and chroma around 0 in whole steps, of up to 2 kPairs pixels.
struct Chroma {
    int16_t v[2 * kPairs], u[2 * kPairs];

    void take(const Bgr* pixels, int count, uint8_t* __restrict luma) {
        int16_t* __restrict const toV = v, * __restrict const toU = u;
        for (int x = 0; x < count; ++x) {
            const Bgr p = pixels[x];
            // Chroma is taken from the rounded luma just stored, not from an exact one. Pure red
            // has luma 76, and its v is (179 * 11682 + 8192) >> 14 = 128.
            const uint8_t l = luma[x] = lumaOf(p);
            toV[x] = static_cast<int16_t>(((p.r - l) * 11682 + 8192) >> 14);
            toU[x] = static_cast<int16_t>(((p.b - l) * 9241 + 8192) >> 14);
        }
    }
};

/// Calls f(first, count) for pieces of a row of `pairs`.
template <class F>
void forPieces(int pairs, F f) {
    // 600 pairs are cut into pieces of 256, 256 and 88; none come for an empty row.
    for (int first = 0; first < pairs; first += kPairs) f(first, std::min(pairs - first, kPairs));
}

void meanOfFour(const Chroma& upper, const Chroma& lower, int count, ChromaPair* __restrict out) {
    const auto mean = [](const int16_t* a, const int16_t* b) {
        // The shift rounds down: offsets 1, 2, 2 and 2 give 519 >> 2 = 129.
        return clampU8((a[0] + a[1] + b[0] + b[1] + 512) >> 2);  // four times the offset of 128
    };
    for (int i = 0; i < count; ++i) {
        out[i] = {mean(upper.v + 2 * i, lower.v + 2 * i), mean(upper.u + 2 * i, lower.u + 2 * i)};
    }
}

}  // namespace

void convertYuvToBgr(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> vu,
                     Plane<Bgr> dst) {
    forEachRow(pool, dst.height,
               [=](int y) { toColourRow<false>(luma.row(y), vu.row(y), dst.width, dst.row(y)); });
}

void convertYuvUvToBgr(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> uv,
                       Plane<Bgr> dst) {
    forEachRow(pool, dst.height,
               [=](int y) { toColourRow<true>(luma.row(y), uv.row(y), dst.width, dst.row(y)); });
}

void convertNv21ToBgrQ14(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> vu,
                         Plane<Bgr> dst) {
    // Halving and doubling drops an odd last row, which has no partner to share chroma with.
    forEachRow(pool, dst.height / 2 * 2, [=](int y) {
        // Each pair is written out for both of its pixels, so that the conversion runs on whole vectors.
        forPieces(dst.width / 2, [&](int first, int count) {
            // A piece has at most kPairs pairs, so its doubled pairs fit exactly.
            ChromaPair twice[2 * kPairs];
            const ChromaPair* const c = vu.row(y / 2) + first;
            for (int i = 0; i < count; ++i) twice[2 * i] = twice[2 * i + 1] = c[i];
            toColourRow<false>(luma.row(y) + 2 * first, twice, 2 * count, dst.row(y) + 2 * first);
        });
    });
}

void convertBgrToNv21Q14(QcvParallelPool* pool, Plane<const Bgr> src, Plane<uint8_t> luma,
                         Plane<ChromaPair> vu) {
    // One step owns two luma rows and the chroma row they share, so no two steps write the same
    // row.
    forEachRow(pool, src.height / 2, [=](int y) {
        forPieces(src.width / 2, [&](int first, int count) {
            Chroma rows[2];
            for (int i = 0; i < 2; ++i) {
                const int row = 2 * y + i;
                rows[i].take(src.row(row) + 2 * first, 2 * count, luma.row(row) + 2 * first);
            }
            meanOfFour(rows[0], rows[1], count, vu.row(y) + first);
        });
    });
}

void convertBgrToYuvFullChroma(QcvParallelPool* pool, Plane<const Bgr> src, Plane<uint8_t> luma,
                               Plane<ChromaPair> vu) {
    forEachRow(pool, src.height, [=](int y) {
        // Here the pieces count pixels, not pairs, so at most half of each array in Chroma is
        // used.
        forPieces(src.width, [&](int first, int count) {
            Chroma c;
            c.take(src.row(y) + first, count, luma.row(y) + first);
            ChromaPair* const out = vu.row(y) + first;
            // The clamp is needed at the top: v is 128 for pure red, which would become 256.
            for (int x = 0; x < count; ++x) out[x] = {clampU8(c.v[x] + 128), clampU8(c.u[x] + 128)};
        });
    });
}

void swapChromaPairs(QcvParallelPool* pool, Plane<ChromaPair> plane) {
    forEachRow(pool, plane.height, [=](int y) {
        ChromaPair* const row = plane.row(y);
        // The braces build a whole new pair before the assignment, so neither byte is overwritten
        // before it is read.
        for (int x = 0; x < plane.width; ++x) row[x] = {row[x].u, row[x].v};
    });
}

void hsvFixedPoint(QcvParallelPool* pool, Plane<const Bgr> src, Plane<Bgr> dst) {
    // 255 / i and 30 / i in 1/4096.
    static const auto tables = [] {
        // Entry 0 stays zero in both tables. Black therefore gets saturation 0 and grey gets hue 0
        // without a division or a branch.
        std::array<std::array<int, 256>, 2> t{};
        for (int i = 1; i < 256; ++i) {
            t[0][static_cast<size_t>(i)] = static_cast<int>(1044480.0 / i + 0.5);
            t[1][static_cast<size_t>(i)] = static_cast<int>(737280.0 / (6.0 * i) + 0.5);
        }
        return t;
    }();
    forEachRow(pool, dst.height, [&](int y) {
        const Bgr* const from = src.row(y);
        Bgr* const to = dst.row(y);
        for (int x = 0; x < dst.width; ++x) {
            const int b = from[x].b, g = from[x].g, r = from[x].r;
            const int value = std::max({b, g, r}), spread = value - std::min({b, g, r});
            // The position on the colour circle in sixths, times spread: red starts at 0, green at
            // 2 and blue at 4. On a tie red goes before green, and green before blue.
            const int sector = r == value ? g - b : g == value ? b - r + 2 * spread : r - g + 4 * spread;
            const int saturation = (spread * tables[0][static_cast<size_t>(value)] + 2048) >> 12;
            const int hue = (sector * tables[1][static_cast<size_t>(spread)] + 2048) >> 12;
            // Hues just below red are negative. For r 255, g 0, b 128, sector is -128 and hue -15,
            // which wraps to 165.
            to[x] = {clampU8(hue < 0 ? hue + 180 : hue), static_cast<uint8_t>(saturation),
                     static_cast<uint8_t>(value)};
        }
    });
}

}  // namespace tov
