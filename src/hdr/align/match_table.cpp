/*
 * Builds tables that map the levels of one frame to those of another, from their histograms alone.
 * One way joins matching deciles and may bend the highlights; the other fits a fourth-degree
 * polynomial to finer quantiles. matchBrightness uses the deciles in the shadows, the polynomial
 * in the highlights and a blend between them. The exported functions work on plain arrays and keep
 * no state between calls.
 */
#include "hdr/align/match_table.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/numeric.h"
#include "hdr/align/deciles.h"
#include "tovalin/toolkit/hdr_alignment.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

/// Where the "bright" frame is the darker one in the highlights, the last decile below 240 leads on.
void bendHighlights(const Deciles& dark, const Deciles& bright, bool toIdentity, uint8_t* table) {
    if (dark[10] < 240) return;
    size_t at = 9;
    while (at >= 2 && dark[at] >= 240) --at;
    // Leaves the table alone unless the bright frame really is darker at this decile and the dark
    // one still rises towards it.
    if (at < 2 || bright[at] >= dark[at] || dark[at] <= dark[at - 1]) return;
    const int end = toIdentity ? dark[at + 1] : bright[at + 1];
    // The divisor can't be 0, as dark[at] is below 240 and dark[at + 1] isn't. With dark 230 and
    // 250, bright[at] 220 and end 250, level 240 becomes 220 + 10 * 30 / 20 = 235. Past dark[at +
    // 1] the line just goes on, hence the clamp.
    for (int x = dark[at]; x < dark[10]; ++x)
        table[x] = clampU8(bright[at] + (x - dark[at]) * (end - bright[at]) / (dark[at + 1] - dark[at]));
}

constexpr size_t kTerms = 5;
using Terms = std::array<double, kTerms>;

/// Solves m x = r by elimination, always with the largest entry that remains. False for a singular m.
bool solve(std::array<Terms, kTerms>& m, Terms& r, Terms& x) {
    // Column swaps change which unknown a column stands for; order remembers it, so that x comes
    // out in the original order.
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
        // Finished rows are swapped too, because the back substitution reads them.
        for (Terms& line : m) std::swap(line[col], line[step]);
        std::swap(order[col], order[step]);
        for (size_t i = step + 1; i < kTerms; ++i) {
            const double factor = m[i][step] / m[step][step];
            for (size_t j = step; j < kTerms; ++j) m[i][j] -= factor * m[step][j];
            r[i] -= factor * r[step];
        }
    }
    // From the last unknown up: each row needs only those already found. m and r are used up by
    // now.
    for (size_t i = kTerms; i-- > 0;) {
        double rest = r[i];
        for (size_t j = i + 1; j < kTerms; ++j) rest -= m[i][j] * x[order[j]];
        x[order[i]] = rest / m[i][i];
    }
    return true;
}

}  // namespace

bool KME_GetMatchTableByHist(const HdrHistogram& dark, const HdrHistogram& bright, int pixels,
                             HdrLevelTable& table) {
    const auto from = quantiles<20>(dark.data(), pixels), to = quantiles<20>(bright.data(), pixels);
    std::array<Terms, kTerms> m{};
    Terms r{}, curve{};
    for (size_t k = 0; k < from.size(); ++k) {
        // Levels are scaled to 0 to 1 so that the sums of powers up to the eighth stay of similar
        // size.
        const double x = from[k] / 255.0, y = to[k] / 255.0;
        const Terms powers{1, x, x * x, x * x * x, x * x * x * x};
        for (size_t i = 0; i < kTerms; ++i) {
            for (size_t j = 0; j < kTerms; ++j) m[i][j] += powers[i] * powers[j];
            r[i] += y * powers[i];
        }
    }
    // A failed fit leaves zeros, which the exported function hands on with TOV_OK.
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
    HdrLevelTable table, curve;
    KME_GetMatchTableY(table.data(), dark.data(), bright.data(), pixels, 0, 0);
    // A polynomial may dip between its points. If it falls anywhere, or can't be solved, the
    // decile table is used alone.
    if (!KME_GetMatchTableByHist(dark, bright, pixels, curve) ||
        !std::is_sorted(curve.begin(), curve.end())) {
        return table;
    }
    for (size_t k = 0; k < 128; ++k) {
        // The curve's weight grows from 0 at level 64 to 127/128 at 191, so there is no jump at
        // either end. At level 96, with 100 from the curve and 80 from the table, it gives (32 *
        // 100 + 96 * 80 + 64) >> 7 = 85.
        table[64 + k] = static_cast<uint8_t>((k * curve[64 + k] + (128 - k) * table[64 + k] + 64) >> 7);
    }
    std::copy(curve.begin() + 192, curve.end(), table.begin() + 192);
    return table;
}

// Finds the highest dark level with more pixels at or above it than the bright frame has from 240
// up. With 100 of those, and 60 dark pixels at 255 and 50 at 254, it is 254. Returns 0 when the
// dark frame never has more.
int findHighlightLevel(const HdrHistogram& dark, const HdrHistogram& bright) {
    uint64_t white = 0, sum = 0;
    for (size_t i = 240; i < 256; ++i) white += bright[i];
    for (size_t i = 256; i-- > 0;) {
        sum += dark[i];
        if (sum > white) return static_cast<int>(i);
    }
    return 0;
}

}  // namespace tov

using namespace tov;

int32_t KME_GetMatchTableByHist(uint8_t* table, const uint32_t* srcHist, const uint32_t* refHist,
                                int32_t pixelCount) {
    HdrHistogram from, to;
    HdrLevelTable curve;
    std::copy_n(srcHist, from.size(), from.begin());
    std::copy_n(refHist, to.size(), to.begin());
    tov::KME_GetMatchTableByHist(from, to, pixelCount, curve);
    std::copy(curve.begin(), curve.end(), table);
    return TOV_OK;
}

// Keeps the slope between neighbouring points within 1/4 to 4, changing both arrays of 11 in
// place. Mode 2 holds the top point and works down, other modes hold the bottom one and work up.
// Each step builds on the point just corrected: from 10, 10 to 20, 70 the rise of 60 is cut to 40,
// so ref becomes 50.
int32_t KME_CorrectCurveY(int32_t* src, int32_t* ref, int32_t mode) {
    if (mode == 2) {
        for (int k = 10; k >= 1; --k) {
            const int run = src[k] - src[k - 1], rise = ref[k] - ref[k - 1];
            if (rise > 4 * run) {
                ref[k - 1] = run == 0 ? ref[k] - 1 : ref[k] - 4 * run;
            } else if (run > 4 * rise) {
                src[k - 1] = src[k] - 4 * rise;
            }
        }
        return TOV_OK;
    }
    for (int k = 1; k <= 10; ++k) {
        const int run = src[k] - src[k - 1], rise = ref[k] - ref[k - 1];
        if (rise > 4 * run) {
            ref[k] = ref[k - 1] + 4 * run;
        } else if (run > 4 * rise) {
            src[k] = src[k - 1] + 4 * rise;
        }
    }
    return TOV_OK;
}

int32_t KME_GetMatchTableY(uint8_t* table, const uint32_t* srcHist, const uint32_t* refHist,
                           int32_t pixelCount, int32_t curveMode, int32_t brightToIdentity) {
    Deciles from = quantiles<10>(srcHist, pixelCount), to = quantiles<10>(refHist, pixelCount);
    if (curveMode > 0) {
        // Must come before the correction, which starts from point 10 in this mode. With to[9] =
        // 200, a to[10] of 250 becomes 201.
        if (curveMode == 2 && from[9] >= 254 && to[10] >= 224) to[10] = std::min(to[9] + 1, 255);
        KME_CorrectCurveY(from.data(), to.data(), curveMode);
        for (Deciles* d : {&from, &to})
            for (int32_t& level : *d) level = clampTo(level, 0, 255);
    }
    matchDeciles(from, to, table);
    // Overwrites part of what matchDeciles wrote, so it has to come second.
    bendHighlights(from, to, brightToIdentity != 0, table);
    return TOV_OK;
}
