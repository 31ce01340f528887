// Curves for hosts that tone pictures themselves.
#include <cmath>

#include "base/numeric.h"
#include "tovalin/toolkit/light_tools.h"

namespace KNS_FOR_BOKEH {

// Steps evenly between the sigmoids of `a` and `b`, undoes the sigmoid and divides by x: gains
// where 16384 is 1. `a` and `b` must differ, as b - a divides.
void kdlGetWISCurve(double a, double b, int64_t table[256]) {
    const double low = 1 / (std::exp(-a) + 1), high = 1 / (std::exp(-b) + 1);
    for (int k = 6; k < 256; ++k) {
        const double x = k / 255.0;
        const double logit = -std::log(1 / (low + (high - low) * x) - 1);
        table[k] = tov::truncSat<int64_t>((logit - a) / (b - a) * 16384 / x + 0.5);
    }
    // Near black the quotient is all rounding error: go over to no gain instead.
    const int64_t sum = table[6] + 16385, even = sum & ~int64_t{1};
    // Entries 1 to 5 lie on a line from 16384 to table[6]: 32768 there gives 19115, 21846, 24576,
    // 27307 and 30038.
    table[0] = 16384;
    table[3] = sum >> 1;
    table[1] = (table[3] + 32770) / 3;
    table[2] = (even + 16386) / 3;
    table[4] = (table[6] + even + 2) / 3;
    table[5] = (table[3] + 2 * table[6] + 2) / 3;
}

// A logarithmic curve that reaches 1 at x = m / 255, as a gain. log(1) is 0, so g = 1 gets its own
// branch.
void kdlMCurve(double g, double m, int64_t table[256]) {
    for (int k = 1; k < 256; ++k) {
        const double x = k / 255.0;
        table[k] = g == 1 ? 16384
                          : tov::truncSat<int64_t>(
                                1 / std::log(g) * std::log((g - 1) * x / (m / 255) + 1) * 16384 / x + 0.5);
    }
    // x = 0 cannot divide, so black borrows its neighbour's gain.
    table[0] = table[1];
}

// Works out 255 * (k / 255)^(1 / gamma): gamma 2 takes 64 to 127.
void kdlGetGammaTable(double gamma, uint8_t* table, int64_t count) {
    const double scale = std::pow(255.0, 1 / gamma) / 255;
    for (int64_t k = 0; k < count; ++k)
        table[k] = tov::clampU8(tov::truncSat<int>(std::pow(static_cast<double>(k), 1 / gamma) / scale));
}

}  // namespace KNS_FOR_BOKEH
