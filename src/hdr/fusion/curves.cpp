/*
 * Applies the brightness and contrast settings to the fused luma in place, through a table for the
 * levels 0 to 1023. Brightness comes first, so the contrast curve works on levels already lifted.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/fusion/luma_steps.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

constexpr int kLevels = 1024;

// Settings of 100 and -100 give the exponents 2.4 and 1 / 2.4, which undo each other but for
// rounding and the toe.
int brighten(int level, int64_t by) {
    const double amount = 0.014 * static_cast<double>(clampTo<int64_t>(by, -100, 100));
    if (amount == 0) return level;
    return hdrLiftedLevel(level, kLevels - 1, amount > 0 ? 1 + amount : 1 / (1 - amount));
}

/// An S around the middle that moves a quarter and three quarters the most.
int addContrast(int level, int64_t contrast) {
    if (contrast < 1) return level;
    const double most = (1 + 0.005 * static_cast<double>(std::min<int64_t>(contrast, 100))) - 1;
    return level < 512 ? level - static_cast<int>(most * (256 - std::abs(level - 256)))
                       : level + static_cast<int>(most * (256 - std::abs(level - 768)));
}

}  // namespace

// The power acts on the distance from `top`, so a gamma above 1 brightens: 512 of 1023 becomes 830
// at 2.4. Near the top a straight line that meets the curve at kToe replaces it.
int hdrLiftedLevel(int level, int top, double gamma) {
    constexpr double kToe = 0.018;
    const double v = static_cast<double>(top - level) / (top + 1);
    const double curved = v > kToe ? std::pow(v, gamma) : v * (std::pow(kToe, gamma) / kToe);
    return top - std::min(top, static_cast<int>(top * curved + 0.5));
}

void hdrApplyCurves(const HdrFrames& run, HdrFusion& fusion) {
    std::array<int16_t, kLevels> table;
    for (int i = 0; i < kLevels; ++i) {
        const int level = addContrast(brighten(i, run.param.lBrightness), run.param.lCurveContrast);
        table[static_cast<size_t>(i)] = static_cast<int16_t>(level);
    }
    const Plane<int16_t> luma = fusion.fusedLuma16.plane<int16_t>();
    // Values outside the table take its first or last entry.
    mapPixels(run.pool, luma, luma,
              [&](int v) { return table[static_cast<size_t>(clampTo(v, 0, kLevels - 1))]; });
}

}  // namespace tov
