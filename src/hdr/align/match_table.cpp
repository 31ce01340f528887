#include "hdr/align/match_table.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/numeric.h"

namespace tov {
namespace {

/// The level at which each of `parts` equal parts of the pixels ends, after a 0. No two parts share a level
/// until both end at 255.
template <size_t parts>
std::array<int, parts + 1> quantiles(const HdrHistogram& histogram, int pixels) {
    std::array<int, parts + 1> levels{};
    int64_t sum = 0;
    int next = 0;
    for (size_t k = 1; k <= parts; ++k) {
        const int64_t wanted = static_cast<int64_t>(k) * pixels / static_cast<int64_t>(parts);
        int level = 255;
        while (next < 256) {
            sum += histogram[static_cast<size_t>(next++)];
            if (sum >= wanted) {
                level = next - 1;
                break;
            }
        }
        levels[k] = level;
    }
    return levels;
}

using Deciles = std::array<int, 11>;

/// Goes on below the darkest decile as steeply as above it. The slope of a decile that ends within the four
/// darkest levels isn't worth much; then the first higher one decides, with the mean of the slopes around it.
void liftShadows(const Deciles& dark, const Deciles& bright, HdrLevelTable& table) {
    if (bright[1] <= dark[1] || dark[2] <= dark[1]) return;
    size_t at = 1;
    int rise = bright[2] - bright[1], run = dark[2] - dark[1];
    if (dark[2] <= 3) {
        at = 3;
        while (at < 9 && dark[at] <= 3) ++at;
        const int below = dark[at] - dark[at - 1], above = dark[at + 1] - dark[at];
        rise = (bright[at] - bright[at - 1]) * above + (bright[at + 1] - bright[at]) * below;
        run = 2 * below * above;
        if (run == 0) return;  // both ended at 255
    }
    for (int x = 0; x < dark[at]; ++x) {
        table[static_cast<size_t>(x)] = clampU8(bright[at] - (dark[at] - x) * rise / run);
    }
}

/// Where the "bright" frame is the darker one in the highlights, the last decile below 240 leads on.
void bendHighlights(const Deciles& dark, const Deciles& bright, HdrLevelTable& table) {
    if (dark[10] < 240) return;
    size_t at = 9;
    while (at >= 2 && dark[at] >= 240) --at;
    if (at < 2 || bright[at] >= dark[at] || dark[at] <= dark[at - 1]) return;
    for (int x = dark[at]; x < dark[10]; ++x) {
        table[static_cast<size_t>(x)] =
            clampU8(bright[at] + (x - dark[at]) * (bright[at + 1] - bright[at]) / (dark[at + 1] - dark[at]));
    }
}

constexpr size_t kTerms = 5;
using Terms = std::array<double, kTerms>;

/// Solves m x = r by elimination, always with the largest entry that remains. False for a singular m.
bool solve(std::array<Terms, kTerms>& m, Terms& r, Terms& x) {
    std::array<size_t, kTerms> order{0, 1, 2, 3, 4};
    for (size_t step = 0; step < kTerms; ++step) {
        size_t row = step, col = step;
        for (size_t i = step; i < kTerms; ++i) {
            for (size_t j = step; j < kTerms; ++j) {
                if (std::fabs(m[i][j]) > std::fabs(m[row][col])) {
                    row = i;
                    col = j;
                }
            }
        }
        if (std::fabs(m[row][col]) < 1e-14) return false;
        std::swap(m[row], m[step]);
        std::swap(r[row], r[step]);
        for (Terms& line : m) std::swap(line[col], line[step]);
        std::swap(order[col], order[step]);
        for (size_t i = step + 1; i < kTerms; ++i) {
            const double factor = m[i][step] / m[step][step];
            for (size_t j = step; j < kTerms; ++j) m[i][j] -= factor * m[step][j];
            r[i] -= factor * r[step];
        }
    }
    for (size_t i = kTerms; i-- > 0;) {
        double rest = r[i];
        for (size_t j = i + 1; j < kTerms; ++j) rest -= m[i][j] * x[order[j]];
        x[order[i]] = rest / m[i][i];
    }
    return true;
}

}  // namespace

HdrLevelTable KME_GetMatchTableY(const HdrHistogram& dark, const HdrHistogram& bright, int pixels) {
    const Deciles from = quantiles<10>(dark, pixels), to = quantiles<10>(bright, pixels);
    HdrLevelTable table;
    table.fill(static_cast<uint8_t>(to[10]));
    for (size_t k = 0; k < 10; ++k) {
        for (int x = from[k]; x < from[k + 1]; ++x) {
            table[static_cast<size_t>(x)] =
                static_cast<uint8_t>(to[k] + (x - from[k]) * (to[k + 1] - to[k]) / (from[k + 1] - from[k]));
        }
    }
    liftShadows(from, to, table);
    bendHighlights(from, to, table);
    return table;
}

bool KME_GetMatchTableByHist(const HdrHistogram& dark, const HdrHistogram& bright, int pixels,
                             HdrLevelTable& table) {
    const auto from = quantiles<20>(dark, pixels), to = quantiles<20>(bright, pixels);
    std::array<Terms, kTerms> m{};
    Terms r{}, curve{};
    for (size_t k = 0; k < from.size(); ++k) {
        const double x = from[k] / 255.0, y = to[k] / 255.0;
        const Terms powers{1, x, x * x, x * x * x, x * x * x * x};
        for (size_t i = 0; i < kTerms; ++i) {
            for (size_t j = 0; j < kTerms; ++j) m[i][j] += powers[i] * powers[j];
            r[i] += y * powers[i];
        }
    }
    table.fill(0);
    if (!solve(m, r, curve)) return false;
    for (size_t i = 0; i < table.size(); ++i) {
        const double x = static_cast<double>(i) / 255;
        const double y = curve[0] + x * (curve[1] + x * (curve[2] + x * (curve[3] + x * curve[4])));
        table[i] = truncSat<uint8_t>(255 * y + 0.5);
    }
    return true;
}

HdrLevelTable matchBrightness(const HdrHistogram& dark, const HdrHistogram& bright, int pixels) {
    HdrLevelTable table = KME_GetMatchTableY(dark, bright, pixels), curve;
    if (!KME_GetMatchTableByHist(dark, bright, pixels, curve) ||
        !std::is_sorted(curve.begin(), curve.end())) {
        return table;
    }
    for (size_t k = 0; k < 128; ++k) {
        table[64 + k] = static_cast<uint8_t>((k * curve[64 + k] + (128 - k) * table[64 + k] + 64) >> 7);
    }
    std::copy(curve.begin() + 192, curve.end(), table.begin() + 192);
    return table;
}

}  // namespace tov
