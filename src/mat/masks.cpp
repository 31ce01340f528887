/*
 * Builds 8-bit masks from maps, combines masks and blends planes by weight maps. Most functions
 * hand mapPixels a small per-pixel function; splitMaskByMask, with its two outputs, and the chroma
 * blends, which read the weights at twice their own coordinates, loop over bands themselves. Int
 * thresholds are clamped to bytes for the comparison, so the cases in which the clamped byte would
 * answer differently return earlier.
 */
#include "mat/masks.h"

#include <algorithm>
#include <array>

#include "base/independent.h"
#include "base/numeric.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

constexpr uint8_t mask(bool set) { return set ? 255 : 0; }

/// A threshold that the loops can compare with whole vectors of bytes. Thresholds beyond the bytes, which
/// hold for every pixel or for none, are settled before.
uint8_t byteOf(int t) { return static_cast<uint8_t>(std::clamp(t, 0, 255)); }

// Passes dst as its own source only because mapPixels needs one; the pixel read is ignored.
void fill(QcvParallelPool* pool, MapPlane dst, uint8_t value) {
    mapPixels(pool, dst, dst, [value](uint8_t) { return value; });
}

// `Full` is the weight scale. At 256 the largest sum is 255 * 256 + 128 = 65408, which still fits
// 16 bits. With weight 0, a value of 200 stays 200 at 256, but becomes 51128 >> 8 = 199 at 255.
// The loop follows dst alone, so a, b and the doubled weight coordinates must cover it.
template <int Full>
void blendChroma(QcvParallelPool* pool, Plane<const ChromaPair> a, Plane<const ChromaPair> b,
                 Plane<ChromaPair> dst, MapView weight) {
    const auto blend = [](int p, int q, int w) {
        return static_cast<uint8_t>(static_cast<uint16_t>(p * (Full - w) + q * w + 128) >> 8);
    };
    forBands(pool, dst.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const ChromaPair* const p = a.row(y);
            const ChromaPair* const q = b.row(y);
            ChromaPair* const out = dst.row(y);
            const uint8_t* const w = weight.row(2 * y);
            TOV_INDEPENDENT
            for (int x = 0; x < dst.width; ++x) {
                out[x] = {blend(p[x].v, q[x].v, w[2 * x]), blend(p[x].u, q[x].u, w[2 * x])};
            }
        }
    });
}

}  // namespace

void binarizeNonZero(QcvParallelPool* pool, MapPlane map) {
    mapPixels(pool, map, map, [](uint8_t p) { return mask(p != 0); });
}

void maskBelowThreshold(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold) {
    // Clamped to 255, a threshold of 256 would leave out the pixels of 255.
    if (threshold > 255) return fill(pool, dst, 255);
    mapPixels(pool, dst, src, [t = byteOf(threshold)](uint8_t p) { return mask(p < t); });
}

void maskAboveThreshold(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold) {
    // Clamped to 0, a threshold of -1 would leave out the pixels of 0.
    if (threshold < 0) return fill(pool, dst, 255);
    mapPixels(pool, dst, src, [t = byteOf(threshold)](uint8_t p) { return mask(p > t); });
}

void maskInRange(QcvParallelPool* pool, MapView src, MapPlane dst, int low, int high) {
    if (high < 0) return fill(pool, dst, 0);
    // A negative low lets 0 in, which p > 0 would reject, so only the upper test remains.
    if (low < 0) return mapPixels(pool, dst, src, [h = byteOf(high)](uint8_t p) { return mask(p <= h); });
    mapPixels(pool, dst, src,
              [l = byteOf(low), h = byteOf(high)](uint8_t p) { return mask(p > l && p <= h); });
}

void maskNonZeroBelow(QcvParallelPool* pool, MapView src, MapPlane dst, int threshold) {
    // Threshold 10 becomes 0 < p <= 9. The max turns 0 and below into the empty range 0 < p <= 0
    // and keeps the subtraction from overflowing.
    maskInRange(pool, src, dst, 0, std::max(threshold, 1) - 1);
}

void absThreshold(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, int threshold) {
    if (threshold < 0) return fill(pool, dst, 255);
    mapPixels(pool, dst, a, b, [t = byteOf(threshold)](uint8_t p, uint8_t q) {
        return mask(static_cast<uint8_t>(std::max(p, q) - std::min(p, q)) > t);
    });
}

void maskAnd(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst) {
    mapPixels(pool, dst, a, b, [](uint8_t p, uint8_t q) { return mask(p != 0 && q != 0); });
}

void maskOr(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst) {
    mapPixels(pool, dst, a, b, [](uint8_t p, uint8_t q) { return mask((p | q) != 0); });
}

// Gives a clean 0 or 255 only if both inputs hold just these: 1 and 255 are both set, yet give
// 254.
void maskXor(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst) {
    mapPixels(pool, dst, a, b, [](uint8_t p, uint8_t q) { return p ^ q; });
}

void splitMaskByMask(QcvParallelPool* pool, MapView a, MapView b, MapPlane both, MapPlane onlyA) {
    forBands(pool, both.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < both.width; ++x) {
                // Both inputs are read before either output is written, since an output may be one
                // of them.
                const bool inA = a.at(x, y) != 0, inB = b.at(x, y) != 0;
                both.at(x, y) = mask(inA && inB);
                onlyA.at(x, y) = mask(inA && !inB);
            }
        }
    });
}

void maxInPlace8(QcvParallelPool* pool, MapPlane a, MapView b) {
    mapPixels(pool, a, a, b, [](uint8_t p, uint8_t q) { return std::max(p, q); });
}

void minInPlace8(QcvParallelPool* pool, MapPlane a, MapView b) {
    mapPixels(pool, a, a, b, [](uint8_t p, uint8_t q) { return std::min(p, q); });
}

void subtractClampU8(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst) {
    // Where q is larger this is q - q = 0, so the difference never goes negative.
    mapPixels(pool, dst, a, b, [](uint8_t p, uint8_t q) { return std::max(p, q) - q; });
}

// Works out the ramp once per possible value, then looks each pixel up. Low 10, high 20 and 5
// steps give perLevel 51 and span 2, so 14 maps to 255 - 4 * 51 / 2 = 153. If high isn't above
// low, the loop is skipped and the ramp is a hard edge: 255 below low, 0 from there on.
void rampDownMask(QcvParallelPool* pool, MapView src, MapPlane dst, int low, int high, int steps) {
    // 256 is one past the last index, so a ramp may begin or end beyond all pixels.
    low = std::clamp(low, 0, 256);
    high = std::clamp(high, 0, 256);
    const int perLevel = div0(255, steps);
    const float span = static_cast<float>(high - low) / static_cast<float>(steps);
    std::array<uint8_t, 256> table{};
    std::fill_n(table.begin(), low, uint8_t{255});
    for (int i = low; i < high; ++i) {
        table[static_cast<size_t>(i)] =
            truncSat<uint8_t>(255 - static_cast<float>((i - low) * perLevel) / span);
    }
    // The function refers to the local table, so all bands must be done when mapPixels returns.
    mapPixels(pool, dst, src, [&table](uint8_t p) { return table[p]; });
}

void alphaBlendByMask(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, MapView weight) {
    mapPixels(pool, dst, a, b, weight, [](uint8_t p, uint8_t q, uint8_t w) {
        return static_cast<uint16_t>(p * (255 - w) + q * w + 128) >> 8;
    });
}

// Equal inputs come out unchanged, as the weights add up to 128. A weight above 128 would make the
// first factor negative and the sum could wrap in 16 bits.
void alphaBlend7Bit(QcvParallelPool* pool, MapView a, MapView b, MapPlane dst, MapView weight) {
    mapPixels(pool, dst, a, b, weight, [](uint8_t p, uint8_t q, uint8_t w) {
        return static_cast<uint16_t>(p * (128 - w) + q * w + 64) >> 7;
    });
}

void alphaBlendChroma(QcvParallelPool* pool, Plane<const ChromaPair> a, Plane<const ChromaPair> b,
                      Plane<ChromaPair> dst, MapView weight) {
    blendChroma<256>(pool, a, b, dst, weight);
}

void alphaBlendChroma255(QcvParallelPool* pool, Plane<const ChromaPair> a, Plane<const ChromaPair> b,
                         Plane<ChromaPair> dst, MapView weight) {
    blendChroma<255>(pool, a, b, dst, weight);
}

}  // namespace tov
