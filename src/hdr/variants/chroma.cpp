// Colours of single rows, by the light of their pixels, and two ways to calm stretches in which a frame
// counts.
#include <algorithm>
#include <array>

#include "base/numeric.h"
#include "hdr/merge/rows.h"
#include "tovalin/toolkit/hdr_merge.h"

using namespace tov;

namespace {

constexpr int kGrey = 128;

/// Distances from grey, in 1/1024, for U and V.
struct Factors {
    int u, v;
};
// The large factors are exactly twice the small ones. Paired chroma uses the small set, planar and
// packed chroma the large one.
constexpr Factors kSmall = {289, 365}, kLarge = {578, 730};

// A factor of 256 changes nothing: 140 with 384 gives 128 + (12 * 384 >> 8) = 146. The result may
// leave the range of a byte, so callers clamp where factors can exceed 256.
int scaledColour(int c, int factor) { return kGrey + (((c - kGrey) * factor) >> 8); }

/// What a boost by the light of a pixel makes of the factors. Neutral: 256.
Factors boost(const int32_t* table, uint8_t luma, int shift, Factors f) {
    // Higher table entries boost less. With a shift of 8, an entry of 4096 gives 256 - 256 = 0 and
    // so the neutral factor; an entry of 0 gives 128, and a U factor of 578 then makes (128 * 578
    // >> 10) + 256 = 328.
    const int more = ((98304 - 128 * (table[luma] >> 4)) >> shift) - 256;
    return {((more * f.u) >> 10) + 256, ((more * f.v) >> 10) + 256};
}

// The pointers already stand at x0, which with x1 only sets the number of steps. The left pixel of
// each pair decides for both. `step` is 2 for paired chroma and 1 for planes.
void boostPlanes(int x0, int x1, const uint8_t* luma, uint8_t* u, uint8_t* v, int step, int shift,
                 const int32_t* table, Factors factors) {
    for (int x = x0; x < x1; x += 2, luma += 2, u += step, v += step) {
        const Factors f = boost(table, *luma, shift, factors);
        *u = clampU8(scaledColour(*u, f.u));
        *v = clampU8(scaledColour(*v, f.v));
    }
}

/// Calls change(u) and change(v) for the colours of four packed pixels at a time.
template <class ChangeU, class ChangeV>
void changePacked(uint8_t* row, const ChangeU& u, const ChangeV& v) {
    // U is at bytes 1 and 5, V two bytes later. Results are cut to a byte, so the functions must
    // return 0 to 255.
    for (int i : {1, 5}) {
        row[i] = static_cast<uint8_t>(u(row[i]));
        row[i + 2] = static_cast<uint8_t>(v(row[i + 2]));
    }
}
constexpr int kPackedGroup = 2 * kMergeGroup;

/// Where a stretch may grow to: no further than where frames overlap or the first line has nothing to give.
int grow(int from, int to, int step, const int16_t* a, const int16_t* b, const int16_t* c) {
    // The direction follows the sign of `step`. Going down, `to` itself is still tested; going up,
    // it is not.
    for (int x = from; step < 0 ? x >= to : x < to; x += step)
        if (b[x] + c[x] > 256 || a[x] < 8) return x;
    return to;
}

// Replaces low to high - 1 with a straight line between the values at both ends. It reads
// line[high] and divides by the length, so high must lie in the row and above low.
void ramp(const int16_t* line, uint16_t* out, int low, int high) {
    const auto at = [&](int x) { return int{static_cast<uint16_t>(line[x])}; };
    const int first = at(low);
    // In 1/65536: from 0 to 256 over 128 pixels the step is 131072, and pixel 64 gets 128.
    const int64_t step = int64_t{at(high) - first} * 65536 / (high - low);
    for (int i = 0; i < high - low; ++i) out[low + i] = static_cast<uint16_t>(first + (i * step >> 16));
}

struct Colour {
    int u, v;
};

/// Of a stretch in some rows of merged light.
Colour meanColour(const uint16_t* rows, int first, int end, int width, int count) {
    // Needs end > first and at least one row, or the division below fails; KME_RemoveColorNoise()
    // sees to both.
    int64_t u = 0, v = 0;
    for (int y = 0; y < count; ++y)
        for (int x = first; x < std::min(end, width - 3); x += kMergeGroup) {
            const uint16_t* const p = rows + int64_t{y} * 2 * width + 2 * x;
            u += p[1] + p[5];
            v += p[3] + p[7];
        }
    const int64_t samples = int64_t{end - first} * count;
    // Four pixels hold two samples of each colour, hence the factor 2: eight pixels with four
    // samples of 1000 give 2 * 4000 / 8 = 1000.
    return {static_cast<int>(2 * u / samples), static_cast<int>(2 * v / samples)};
}

/// Adds a colour to the pairs of a row, less and less of it towards the ends of the stretch. Never beyond
/// `width`.
void addColour(uint16_t* row, int first, int end, int width, Colour d) {
    // Both the length of a ramp and the full weight, which the shift by 6 takes out again. The
    // stretch must be longer than two ramps.
    constexpr int kRamp = 64;
    const auto add = [&](int x, int part) {
        if (x + 2 > width) return;
        uint16_t* const p = row + 2 * x;
        p[1] = static_cast<uint16_t>(clampTo(p[1] + ((part * d.u) >> 6), 0, 32767));
        p[3] = static_cast<uint16_t>(clampTo(p[3] + ((part * d.v) >> 6), 0, 32767));
    };
    int x = first;
    // Rises by group: both pairs get 0, then 4, up to 60.
    for (; x < first + kRamp; x += kMergeGroup)
        for (int pair : {0, 2}) add(x + pair, x - first);
    for (; x < end - kRamp; x += kMergeGroup)
        for (int pair : {0, 2}) add(x + pair, kRamp);
    // Falls by pair from where the middle part stopped: 64, 62, down to 2.
    for (int i = 0; i < kRamp; i += kMergeGroup)
        for (int pair : {0, 2}) add(x + i + pair, kRamp - i - pair);
}

}  // namespace

void KME_UpgradeNormalUVDataNV21(int32_t x0, int32_t x1, const uint8_t* luma, uint8_t* chroma, int32_t shift,
                                 const int32_t* table) {
    // NV21 stores V first, so U is the second byte.
    boostPlanes(x0, x1, luma, chroma + 1, chroma, 2, shift, table, kSmall);
}
void KME_UpgradeNormalUVDataNV12(int32_t x0, int32_t x1, const uint8_t* luma, uint8_t* chroma, int32_t shift,
                                 const int32_t* table) {
    boostPlanes(x0, x1, luma, chroma, chroma + 1, 2, shift, table, kSmall);
}
void KME_UpgradeNormalUVDataI422H(int32_t x0, int32_t x1, const uint8_t* luma, uint8_t* u, uint8_t* v,
                                  int32_t shift, const int32_t* table) {
    boostPlanes(x0, x1, luma, u, v, 1, shift, table, kLarge);
}
// Same work as for I422H: within a row both have one U and one V for two pixels, and the choice of
// rows is the caller's.
void KME_UpgradeNormalUVDataI420(int32_t x0, int32_t x1, const uint8_t* luma, uint8_t* u, uint8_t* v,
                                 int32_t shift, const int32_t* table) {
    boostPlanes(x0, x1, luma, u, v, 1, shift, table, kLarge);
}

// The first pixel of a group sets the factors for all four. A group that begins before x1 is
// changed as a whole, so the row must hold it completely.
void KME_UpgradeNormalUVData(int32_t x0, int32_t x1, uint8_t* row, int32_t shift, const int32_t* table) {
    for (int x = x0; x < x1; x += kMergeGroup, row += kPackedGroup) {
        const Factors f = boost(table, *row, shift, kLarge);
        changePacked(
            row, [&](int u) { return clampU8(scaledColour(u, f.u)); },
            [&](int v) { return clampU8(scaledColour(v, f.v)); });
    }
}
void KME_EnhanceUVDataYUYV422(int32_t x0, int32_t x1, uint8_t* row) {
    for (int x = x0; x < x1; x += kMergeGroup, row += kPackedGroup) {
        if (*row > 128) continue;
        // Darker pixels gain more: luma 0 doubles the colour, 64 makes it 1.5 times as strong, and
        // 128 gives 256, so there is no jump at the limit.
        const auto change = [f = 512 - 2 * *row](int c) { return clampU8(scaledColour(c, f)); };
        changePacked(row, change, change);
    }
}
void KME_ReduceUVDataYUYV422(int32_t x0, int32_t x1, uint8_t* row, int32_t shift, const int32_t* table) {
    for (int x = x0; x < x1; x += kMergeGroup, row += kPackedGroup) {
        // The counterpart of boost(): with a shift of 8, an entry of 4096 leaves colours alone,
        // and 0 gives a `less` of 128 and a U factor of 256 - 72 = 184.
        const int less = 256 - ((32768 + 128 * (table[*row] >> 4)) >> shift);
        const Factors f = {256 - ((less * kLarge.u) >> 10), 256 - ((less * kLarge.v) >> 10)};
        // No clamp is needed while the factors stay within 0 to 256, since colours then only move
        // towards grey.
        changePacked(
            row, [&](int u) { return scaledColour(u, f.u); }, [&](int v) { return scaledColour(v, f.v); });
    }
}
void KME_AdjustUVDataYUYV422(int32_t x0, int32_t x1, uint8_t* row, int32_t du, int32_t dv) {
    for (int x = x0; x < x1; x += kMergeGroup, row += kPackedGroup)
        changePacked(
            row, [=](int u) { return clampU8(u + du); }, [=](int v) { return clampU8(v + dv); });
}

// Widens each listed stretch, replaces the three lines there by straight ramps and writes the new
// ends back to `positions`. Outside the stretches the output lines aren't touched.
void KME_BlendingImage_LowExposureNoise(int32_t y, int32_t width, const int16_t* lineA, const int16_t* lineB,
                                        const int16_t* lineC, uint16_t* outA, uint16_t* outB, uint16_t* outC,
                                        int32_t stride, int32_t, uint16_t* positions,
                                        const uint16_t* counts) {
    constexpr int kReach = 128, kMargin = 32;
    // One list of positions serves 32 rows, centred on multiples of 32: rows 0 to 15 use list 0,
    // rows 16 to 47 list 1.
    const int row = (y + 16) >> 5;
    uint16_t* const at = positions + int64_t{row} * stride;
    // The first and last entries are no stretches; pairs begin at 1. With 6 entries they are (1,
    // 2) and (3, 4).
    for (int k = 1; counts[row] >= 3 && k < counts[row] - 1; k += 2) {
        const int low = grow(at[k], std::max(at[k] - kReach, 0), -kMergeGroup, lineA, lineB, lineC);
        const int most = std::min(at[k + 1] + kReach, width - kMargin);
        // Near the right edge the stretch shrinks instead: with a width of 1000 and an end at 980,
        // the end becomes 968.
        const int high = most > at[k + 1] ? grow(at[k + 1], most, kMergeGroup, lineA, lineB, lineC) : most;
        if (high > low) {
            // All three share the same ends, so their sum runs straight too, apart from rounding.
            ramp(lineA, outA, low, high);
            ramp(lineB, outB, low, high);
            ramp(lineC, outC, low, high);
        }
        // A later call for the same 32 rows starts from these wider ends.
        at[k] = static_cast<uint16_t>(low);
        at[k + 1] = static_cast<uint16_t>(std::max(high, 0));
    }
}

// Shifts the colours of rowsA towards the mean of rowsB within each listed stretch. Rows lie 2 *
// width values apart; `stride` belongs to the positions only.
int32_t KME_RemoveColorNoise(int32_t, int32_t, int32_t y, uint16_t* rowsA, const uint16_t* rowsB,
                             const uint16_t* positions, const uint16_t* counts, int32_t width, int32_t,
                             int32_t, int32_t stride, int32_t rowCount) {
    constexpr int kShort = 128;
    const int row = (y + 16) >> 5;
    const uint16_t* const at = positions + int64_t{row} * stride;
    for (int k = 1; counts[row] >= 3 && k < counts[row] - 1; k += 2) {
        const int first = at[k], end = at[k + 1];
        // Up to 128 pixels the two ramps of 64 in addColour() would leave no middle or overlap, so
        // such stretches stay as they are.
        if (end - first <= kShort || rowCount < 1) continue;
        // Both means are taken before any row changes, so every row gets the same shift.
        const Colour own = meanColour(rowsA, first, end, width, rowCount),
                     other = meanColour(rowsB, first, end, width, rowCount);
        for (int i = 0; i < rowCount; ++i)
            addColour(rowsA + int64_t{i} * 2 * width, first, end, width, {other.u - own.u, other.v - own.v});
    }
    return TOV_OK;
}
