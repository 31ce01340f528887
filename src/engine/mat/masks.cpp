/*
 * Makes masks from 8-bit maps, combines them and blends planes by weights. The work goes through
 * mapPixels, which applies a small function to each pixel over bands of rows; only
 * splitMaskByMask, with two outputs, and alphaBlendChroma, with two resolutions, loop for
 * themselves. Nothing is kept between calls, and the sources must cover the whole target.
 */
#include "engine/mat/masks.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "engine/mat/map_pixels.h"

namespace tov {
namespace {

constexpr uint8_t mask(bool set) { return set ? 255 : 0; }

/// A threshold for bytes. Conditions that hold for all or for no byte are decided by the callers, so that the
/// loops can compare whole vectors of bytes.
uint8_t byteOf(int t) { return static_cast<uint8_t>(std::clamp(t, 0, 255)); }

void fill(QcvParallelPool* pool, MapPlane dst, uint8_t value) {
    mapPixels(
        pool, dst, [value](uint8_t) { return value; }, MapView(dst));
}

}  // namespace

void binarizeNonZero(QcvParallelPool* pool, MapPlane map) {
    mapPixels(
        pool, map, [](uint8_t p) { return mask(p != 0); }, MapView(map));
}

void maskBelowThreshold(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold) {
    // Clamped to 255, a threshold of 256 would miss pixels of 255. At 0 or less, t is 0 and no
    // byte is below it, so the mask comes out empty.
    if (threshold > 255) return fill(pool, dst, 255);
    mapPixels(
        pool, dst, [t = byteOf(threshold)](uint8_t p) { return mask(p < t); }, src);
}

void maskAboveThreshold(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold) {
    if (threshold < 0) return fill(pool, dst, 255);
    mapPixels(
        pool, dst, [t = byteOf(threshold)](uint8_t p) { return mask(p > t); }, src);
}

void maskInRange(QcvParallelPool* pool, MapView src, MapPlane dst, int low, int high) {
    if (low >= high || high < 0) return fill(pool, dst, 0);
    const auto h = byteOf(high), l = byteOf(low);
    // A pixel of 0 lies above a negative low, but p > l with l clamped to 0 would drop it, so only
    // the upper bound is tested.
    if (low < 0)
        return mapPixels(
            pool, dst, [h](uint8_t p) { return mask(p <= h); }, src);
    mapPixels(
        pool, dst, [l, h](uint8_t p) { return mask(p > l && p <= h); }, src);
}

void maskNonZeroBelow(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold) {
    if (threshold > 255)
        return mapPixels(
            pool, dst, [](uint8_t p) { return mask(p != 0); }, src);
    mapPixels(
        pool, dst, [t = byteOf(threshold)](uint8_t p) { return mask(p != 0 && p < t); }, src);
}

void absThreshold(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, int threshold) {
    if (threshold < 0) return fill(pool, dst, 255);
    mapPixels(
        pool, dst,
        [t = byteOf(threshold)](uint8_t p, uint8_t q) {
            const auto d = static_cast<uint8_t>(std::max(p, q) - std::min(p, q));
            return mask(d > t);
        },
        a, b);
}

// Each side is tested by itself: 1 & 2 is 0 although both pixels are set.
void maskAnd(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst) {
    mapPixels(
        pool, dst, [](uint8_t p, uint8_t q) { return mask(p != 0 && q != 0); }, a, b);
}

void maskOr(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst) {
    mapPixels(
        pool, dst, [](uint8_t p, uint8_t q) { return mask((p | q) != 0); }, a, b);
}

void maskXor(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst) {
    mapPixels(
        pool, dst, [](uint8_t p, uint8_t q) { return p ^ q; }, a, b);
}

void splitMaskByMask(QcvParallelPool* pool, MapView a, MapView b, MapPlane both, MapPlane onlyA) {
    forBands(pool, both.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < both.width; ++x) {
                // Both inputs are read before either output is written, so an output may also be
                // an input.
                const bool inA = a.at(x, y) != 0, inB = b.at(x, y) != 0;
                both.at(x, y) = mask(inA && inB);
                onlyA.at(x, y) = mask(inA && !inB);
            }
        }
    });
}

void maxInPlace8(QcvParallelPool* pool, MapPlane a, MapView b) {
    mapPixels(
        pool, a, [](uint8_t p, uint8_t q) { return std::max(p, q); }, MapView(a), b);
}

void minInPlace8(QcvParallelPool* pool, MapPlane a, MapView b) {
    mapPixels(
        pool, a, [](uint8_t p, uint8_t q) { return std::min(p, q); }, MapView(a), b);
}

// Where q is larger, the maximum is q and the result 0: 10 and 30 give 30 - 30.
void subtractClampU8(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst) {
    mapPixels(
        pool, dst, [](uint8_t p, uint8_t q) { return std::max(p, q) - q; }, a, b);
}

void rampDownMask(QcvParallelPool* pool, MapView src, MapPlane dst, int low, int high, int steps) {
    // A bound of 256 puts the whole byte range below it. If low isn't less than high, the loop
    // doesn't run and the mask drops from 255 to 0 at low.
    low = std::clamp(low, 0, 256);
    high = std::clamp(high, 0, 256);
    std::array<uint8_t, 256> table{};
    std::fill_n(table.begin(), low, uint8_t{255});
    const int perLevel = steps == 0 ? 0 : 255 / steps;
    for (int i = low; i < high; ++i) {
        // For low 10, high 20 and 5 steps, perLevel is 51 and span 2, so level 15 gets 255 - 5 *
        // 51 / 2 = 127.5, stored as 127. With 0 steps the maximum avoids a division by zero, and
        // the table stays at 255 up to high.
        const float span = static_cast<float>(high - low) / static_cast<float>(std::max(steps, 1));
        const float value = 255.0f - static_cast<float>((i - low) * perLevel) / span;
        table[static_cast<size_t>(i)] = static_cast<uint8_t>(std::clamp(value, 0.0f, 255.0f));
    }
    mapPixels(
        pool, dst, [&table](uint8_t p) { return table[p]; }, src);
}

void alphaBlendByMask(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, MapView weight) {
    mapPixels(
        pool, dst,
        [](uint8_t p, uint8_t q, uint8_t w) {
            // The largest sum, 255 * 255 + 128 = 65153, fits 16 bits. Two equal pixels of 200 give
            // 51128 >> 8 = 199.
            return static_cast<uint16_t>(p * (255 - w) + q * w + 128) >> 8;
        },
        a, b, weight);
}

void alphaBlend7Bit(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, MapView weight) {
    mapPixels(
        pool, dst,
        [](uint8_t p, uint8_t q, uint8_t w) {
            // Weight 128 gives q exactly; a larger one would make 128 - w negative.
            return static_cast<uint16_t>(p * (128 - w) + q * w + 64) >> 7;
        },
        a, b, weight);
}

void alphaBlendChroma(QcvParallelPool* pool, Plane<const ChromaPair> a, Plane<const ChromaPair> b,
                      Plane<ChromaPair> dst, MapView weight) {
    const auto blend = [](int p, int q, int w) {
        // Weight 255 still leaves a share of 1/256 to p: 0 and 255 give 65153 >> 8 = 254.
        return static_cast<uint8_t>((q * w + (256 - w) * p + 128) >> 8);
    };
    forBands(pool, dst.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const ChromaPair* const p = a.row(y);
            const ChromaPair* const q = b.row(y);
            ChromaPair* const out = dst.row(y);
            // The weight plane needs at least 2 * height - 1 rows and 2 * width - 1 columns, in
            // terms of the size of dst.
            const uint8_t* const w = weight.row(2 * y);
#pragma GCC ivdep
            for (int x = 0; x < dst.width; ++x) {
                out[x] = {blend(p[x].v, q[x].v, w[2 * x]), blend(p[x].u, q[x].u, w[2 * x])};
            }
        }
    });
}

}  // namespace tov
