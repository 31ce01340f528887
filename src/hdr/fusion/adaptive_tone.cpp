/*
 * Turns a fused picture with four extra bits into 12-bit levels through one table of 4096 entries.
 * A histogram of the values, rounded to 8-bit levels, yields the black and white points and the
 * median. From these, or from the means under a mask, comes a gamma, and the table joins it with
 * the contrast curve. Finding the gamma may also move both points, so the final stretch has to be
 * worked out after it.
 */
#include "hdr/fusion/adaptive_tone.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/fusion/gamma.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

constexpr int kMostBlack = 16;  ///< 8-bit levels that become black at most

/// Of all 8-bit levels that 16-bit values can stand for.
class Histogram {
  public:
    explicit Histogram(Plane<const int16_t> plane) {
        for (int y = 0; y < plane.height; ++y)
            for (int x = 0; x < plane.width; ++x) {
                // Rounding takes the int16_t range to -2048 to 2048, which is what the 2 * kZero +
                // 1 counters hold.
                const int v = (plane.row(y)[x] + 8) >> 4;
                ++counts_[static_cast<size_t>(v + kZero)];
                low = std::min(low, v);
                high = std::max(high, v);
            }
    }
    int64_t operator[](int level) const { return counts_[static_cast<size_t>(level + kZero)]; }

    /// The first level from the top at which more than `many` pixels have been met.
    int fromTop(int64_t many, int otherwise) const {
        int64_t sum = 0;
        for (int v = high; v >= low; --v)
            if ((sum += (*this)[v]) > many) return v;
        return otherwise;
    }

    // `low` starts above every possible level so that the first pixel replaces it; `high` does not
    // fall below 0.
    int low = 65536, high = 0;

  private:
    static constexpr int kZero = 2048;
    std::array<int32_t, 2 * kZero + 1> counts_{};
};

struct Points {
    int black, white, median;
    float boost = 0;  ///< of the midtones, for shadows that were cut off or opened
};

/// Shadows above 50 open up below the darkest level there is, less than 50 keep part of what would be cut.
void openShadows(const Histogram& histogram, int shadow, int dark, Points& p) {
    if (shadow < 1) return;
    // With `shadow` 25, a lowest level of 4 and a black point of 20, this gives (100 + 500) / 50 =
    // 12, halfway between them. At 100 the point lies 10 below the lowest level.
    p.black = shadow > 49 ? histogram.low - (shadow - 50) / 5
                          : (histogram.low * shadow + p.black * (50 - shadow)) / 50;
    p.boost = static_cast<float>(-0.002 * shadow);
    // The boost grows if `dark` is less than 8 levels above the lowest one and shrinks if it is
    // more than 16 above; between these it stays.
    const int room = histogram.low + 8 - dark, lack = histogram.low + 16 - dark;
    if (room > 0) {
        p.boost += std::min(static_cast<float>(0.06 * room), 0.3f);
    } else if (lack < 0) {
        p.boost += std::max(static_cast<float>(0.06 * lack), -0.5f);
    }
}

Points findPoints(const Histogram& histogram, int64_t pixels, const AdaptiveTone& tone) {
    Points p{};
    p.median = tone.midtone >= 1 ? histogram.fromTop(pixels / 2, 0) : 0;
    // The share that may be cut off falls from 1 % at a setting of 0 to 0.1 % at 100. The shadows
    // below use the same formula.
    p.white = histogram.fromTop(pixels / (9 * tone.highlight + 100), histogram.high);
    int64_t sum = 0;
    int dark = 65536, onePercent = histogram.low;
    for (int v = histogram.low; v <= p.white; ++v) {
        if ((sum += histogram[v]) <= pixels / (9 * tone.shadow + 100)) continue;
        dark = v;
        break;
    }
    for (int v = dark; v <= p.white; ++v) {
        if ((sum += histogram[v]) <= pixels / 100) continue;
        onePercent = v;
        break;
    }
    // Black rises above `dark` if `onePercent` is more than 8 levels higher: 3 and 20 give 12.
    p.black = std::max(dark, onePercent - 8);
    openShadows(histogram, tone.shadow, dark, p);
    return p;
}

struct MaskMeans {
    int64_t count = 0, fused = 0, wanted = 0;
};

MaskMeans meansUnderMask(Plane<const int16_t> fused, const AdaptiveTone& tone) {
    MaskMeans m;
    if (!tone.mask) return m;
    for (int y = 0; y < fused.height; ++y)
        for (int x = 0; x < fused.width; ++x) {
            if (!tone.mask.row(y)[x]) continue;
            ++m.count;
            m.fused += fused.row(y)[x];
            m.wanted += tone.masked.row(y)[x];
        }
    // The mean of the fused values drops its four extra bits here to compare with the 8-bit
    // `wanted`. With a count of 0 the caller goes by the median.
    if (m.count) m = {m.count, m.fused / m.count >> 4, m.wanted / m.count};
    return m;
}

float findGamma(const MaskMeans& under, int midtone, Points& p) {
    if (p.white <= p.black) return 1;
    // White ends up at least 240 levels above black, so the divisor in `place` stays positive.
    // adaptTone uses the moved points too.
    p.black = std::min(p.black, kMostBlack);
    p.white = std::max(p.white, 256);
    const auto place = [&](int64_t level) {
        return std::log(static_cast<float>(level - p.black) / static_cast<float>(p.white - p.black));
    };
    if (under.count) {
        const float g = place(under.fused) / std::log(static_cast<float>(under.wanted) / 255.0f);
        // A mean below the black point has no logarithm and gives NaN, hence a gamma of 1.
        // Infinite quotients end at the limits.
        return std::isnan(g) ? 1 : std::clamp(g, 0.5f, 3.0f);
    }
    const float t = place(p.median) / -0.79850775f;  // ln 0.45: the middle as eyes see it
    if (std::isnan(t)) return 1;
    // `midtone` acts as a percentage: t = 1.2 with a boost of 0.3 at 50 gives a gamma of 1.25.
    const float change = (p.boost + std::clamp(t, 0.8f, 1.2f) - 1) * static_cast<float>(midtone);
    return static_cast<float>(change * 0.01 + 1);
}

int addContrast(int level, double amount) {
    const int towards = level < 2048 ? -1 : 1, middle = level < 2048 ? 1024 : 3072;
    const int moved = level + towards * static_cast<int>(amount * (1024 - std::abs(level - middle)));
    return clampTo(moved, 0, 4095);
}

}  // namespace

void adaptTone(QcvParallelPool* pool, Plane<const int16_t> fused, const AdaptiveTone& tone,
               Plane<uint16_t> out) {
    const int64_t pixels = int64_t{fused.width} * fused.height;
    if (pixels < 1) return;
    const Histogram histogram(fused);
    Points p = findPoints(histogram, pixels, tone);
    const MaskMeans under = meansUnderMask(fused, tone);
    const float gamma = tone.midtone > 0 || under.count ? findGamma(under, tone.midtone, p) : 1;

    std::array<uint16_t, 4096> table;
    fillGammaTable(table.data(), 4096, gamma);
    // Adding 1 and taking it away rounds the amount as doubles near 1 are rounded. Since
    // addContrast truncates, simplifying this could change single levels.
    const double contrast = (tone.contrast * 0.005 + 1) - 1;
    for (uint16_t& v : table) v = static_cast<uint16_t>(addContrast(v, contrast));
    // Black is capped again because findGamma may have been skipped or have returned early. The
    // span is therefore at least 4095 - 256.
    const int black = 16 * std::min(p.black, kMostBlack), span = std::max(16 * p.white, 4095) - black;
    mapPixels(pool, out, fused, [&](int16_t v) {
        const int64_t level = int64_t{v - black} * 4095 / span;
        return table[static_cast<size_t>(clampTo<int64_t>(level, 0, 4095))];
    });
}

}  // namespace tov
