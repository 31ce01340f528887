/*
 * Separates the large forms of a plane from its details with a pyramid of halved planes. lowPass
 * halves the source until a side is 1 pixel, then walks back up, blending each coarse level,
 * doubled in size, into the next finer one and at last into the source. Halving rounds down, so
 * each level remembers its mean, and ratios to the source's mean make up for the loss. The finer
 * levels are overwritten on the way up, so their means and statistics have to be taken on the way
 * down.
 */
#include "hdr/fusion/low_pass.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/buf.h"
#include "base/independent.h"
#include "base/numeric.h"

namespace tov {
namespace {

// `plane` is a view into `pixels` and lives only as long as they do. `mean` is that of the halved
// pixels and isn't updated when blending overwrites them.
struct PyramidLevel {
    Buf<int16_t> pixels;
    Plane<int16_t> plane;
    double mean = 0;
};

int64_t sumOf(Plane<const int16_t> plane, int width, int height) {
    int64_t sum = 0;
    for (int y = 0; y < height; ++y) {
        const int16_t* const row = plane.row(y);
        // An int holds the sum of a row of up to 65535 columns; the total needs 64 bits.
        int rowSum = 0;
        for (int x = 0; x < width; ++x) rowSum += row[x];
        sum += rowSum;
    }
    return sum;
}

// Rounds down for a positive b, where / rounds towards 0: -7 by 2 gives -4.
int64_t floorDiv(int64_t a, int64_t b) { return a / b - (a % b < 0 ? 1 : 0); }

/// What the halves of an odd plane miss: the difference that its last row and column make to the mean. Close
/// to a mean of 0 the whole sum is made up for.
int missingLight(Plane<const int16_t> src) {
    const int width = src.width / 2 * 2, height = src.height / 2 * 2;
    if (width == src.width && height == src.height) return 0;
    const int64_t inner = sumOf(src, width, height), all = sumOf(src, src.width, src.height);
    const int64_t innerCount = int64_t{width} * height, count = int64_t{src.width} * src.height;
    const int64_t rest = all - inner;
    // This equals all / count - inner / innerCount. In a 3 x 3 plane with 10 in the even 2 x 2
    // part and 28 in the other five pixels it is (140 * 4 - 40 * 5) / 36 = 10, from 10 up to the
    // mean of 20. The even part must not be empty.
    const auto difference =
        static_cast<int64_t>((static_cast<double>(rest) * static_cast<double>(innerCount) -
                              static_cast<double>(inner) * static_cast<double>(count - innerCount)) /
                             (static_cast<double>(count) * static_cast<double>(innerCount)));
    if (std::abs(all / count) > 5) return static_cast<int>(difference);
    // Here the rest is spread over the even part, rounded away from 0, so that small sums don't
    // vanish: a rest of 3 over 4 pixels adds 1, one of -3 takes 1 away.
    return static_cast<int>(all >= 0 ? std::max(difference, -floorDiv(-rest, innerCount))
                                     : std::min(difference, floorDiv(rest, innerCount)));
}

Status makeLevel(Plane<const int16_t> src, PyramidLevel& level) {
    const int width = src.width / 2, height = src.height / 2;
    level.pixels = Buf<int16_t>::alloc(int64_t{width} * height);
    if (!level.pixels) return Status::noMemory;
    level.plane = level.pixels.plane(width, height);
    level.mean = halvePlane(src, level.plane);
    return Status::ok;
}

/// The factor that brings a level back to the source's mean, of which rounding has taken some.
double meanGain(double mean, double levelMean) { return levelMean == 0 ? 1 : mean / levelMean; }

/// The coarse plane, smoothed by 1 2 1 in both directions, with two more columns on either side. Row `height`
/// stands for everything below.
Buf<int16_t> smooth(Plane<const int16_t> coarse) {
    const int width = coarse.width, last = coarse.height - 1;
    // The extra columns and the extra row let blendDoubled read beyond the edges without testing
    // each pixel.
    Buf<int16_t> smoothed = Buf<int16_t>::alloc((int64_t{width} + 4) * (coarse.height + 1));
    const Buf<int16_t> spare = Buf<int16_t>::alloc(int64_t{width} + 2);
    if (!smoothed || !spare) return {};
    int16_t* const column = spare.data() + 1;
    // One row past the end, all three source rows are clamped to the last, so this row is smoothed
    // along its length only.
    for (int y = 0; y <= coarse.height; ++y) {
        const auto row = [=](int at) { return coarse.row(std::clamp(at, 0, last)); };
        const int16_t *const above = row(y - 1), *const middle = row(y), *const below = row(y + 1);
        for (int x = 0; x < width; ++x) {
            column[x] = static_cast<int16_t>((above[x] + 2 * middle[x] + below[x]) >> 2);
        }
        column[-1] = column[0];
        column[width] = column[width - 1];
        int16_t* const out = smoothed.data() + (int64_t{width} + 4) * y + 2;
        for (int x = 0; x < width; ++x) {
            out[x] = static_cast<int16_t>((column[x - 1] + 2 * column[x] + column[x + 1]) >> 2);
        }
        out[-2] = out[-1] = out[0];
        out[width] = out[width + 1] = out[width - 1];
    }
    return smoothed;
}

/// The value a quarter step from `near` towards `side`; the far ones lie behind either.
int quarterStep(int behindSide, int side, int near, int behindNear) {
    // The weights add up to 32, so flat areas keep their value. On a ramp of -32, 0, 32, 64 with
    // `near` at 0 the result is 256 >> 5 = 8, a quarter of the step. The negative weights can
    // overshoot the inputs.
    return (-behindSide + 9 * side + 25 * near - behindNear) >> 5;
}

}  // namespace

PlaneStats statsOf(Plane<const int16_t> plane) {
    PlaneStats s;
    // An empty plane has all zeros, and the divisions below never see a 0.
    if (plane.width < 1 || plane.height < 1) return s;
    s.low = s.high = plane.at(0, 0);
    int64_t sum = 0;
    for (int y = 0; y < plane.height; ++y) {
        const int16_t* const row = plane.row(y);
        int rowSum = 0, low = s.low, high = s.high;
        for (int x = 0; x < plane.width; ++x) {
            rowSum += row[x];
            low = std::min<int>(low, row[x]);
            high = std::max<int>(high, row[x]);
        }
        sum += rowSum / plane.width;
        s.low = low;
        s.high = high;
    }
    s.mean = static_cast<int>(sum / plane.height);
    return s;
}

double halvePlane(Plane<const int16_t> src, Plane<int16_t> half) {
    const int width = std::min(half.width, src.width / 2), height = half.height, offset = missingLight(src);
    int64_t total = 0;
    for (int y = 0; y < height; ++y) {
        const int16_t *const upper = src.row(2 * y), *const lower = src.row(2 * y + 1);
        int16_t* const out = half.row(y);
        int rowSum = 0;
        for (int x = 0; x < width; ++x) {
            // The shift rounds down, even below 0: 1, 2, 2, 2 give 7 >> 2 = 1. lowPass makes up
            // for this drift with the mean returned here.
            const int sum = upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1];
            rowSum += (sum >> 2) + offset;
            out[x] = static_cast<int16_t>((sum >> 2) + offset);
        }
        total += rowSum;
    }
    return static_cast<double>(total) / (double{1} * width * height);
}

Status blendDoubled(Plane<const int16_t> coarse, Plane<const int16_t> fineIn, Plane<int16_t> fineOut,
                    double coarseWeight, double fineWeight) {
    // Shares are in 1/256: weights of 0.1 and 0.9 become 26 and 230, which add up to 256 again.
    const int coarseShare = truncSat<int>(coarseWeight * 256 + 0.5);
    const int fineShare = truncSat<int>(fineWeight * 256 + 0.5);
    const int64_t padded = int64_t{coarse.width} + 4;
    const Buf<int16_t> smoothed = smooth(coarse), spare = Buf<int16_t>::alloc(padded);
    if (!smoothed || !spare) return Status::noMemory;
    const auto rowOf = [&](int y) { return smoothed.data() + padded * std::clamp(y, 0, coarse.height); };
    const int doubled = std::min(fineIn.width, 2 * coarse.width);

    for (int y = 0; y < fineIn.height; ++y) {
        // Each coarse row covers two fine ones, whose centres lie a quarter step above and below
        // its own. Row 5 has k = 2 and leans towards row 3; row 4 leans towards row 1.
        const int k = y / 2, towards = y % 2 ? 1 : -1;
        const int16_t *const behindSide = rowOf(k + 2 * towards), *const side = rowOf(k + towards),
                             *const near = rowOf(k), *const behindNear = rowOf(k - towards);
        int16_t* const mixed = spare.data();
        for (int x = 0; x < padded; ++x) {
            mixed[x] = static_cast<int16_t>(quarterStep(behindSide[x], side[x], near[x], behindNear[x]));
        }
        const int16_t* const in = fineIn.row(y);
        int16_t* const out = fineOut.row(y);
        TOV_INDEPENDENT
        for (int x = 0; x < doubled; ++x) {
            // The 2 skips the left padding. v[-2] and v[2] stay within the padded row, from its
            // first to its last entry.
            const int16_t* const v = mixed + 2 + x / 2;
            const int between =
                x % 2 ? quarterStep(v[2], v[1], v[0], v[-1]) : quarterStep(v[-2], v[-1], v[0], v[1]);
            // Input and output may be one plane, since a pixel reads only its own place in `in`.
            out[x] = static_cast<int16_t>((between * coarseShare + in[x] * fineShare) >> 8);
        }
        // An odd last column has no coarse pixel of its own and repeats its neighbour.
        for (int x = doubled; x < fineIn.width; ++x) out[x] = out[doubled - 1];
    }
    return Status::ok;
}

Status lowPass(Plane<const int16_t> src, Plane<int16_t> dst, PlaneStats* stats) {
    if (std::min(src.width, src.height) < 2) {
        copyPlane(src, dst);
        return Status::ok;
    }
    // Taken before anything is written, as `dst` may be `src`.
    const double mean = static_cast<double>(sumOf(src, src.width, src.height)) /
                        (static_cast<double>(src.width) * src.height);
    std::array<PyramidLevel, 32> levels;
    int count = 0;
    for (Plane<const int16_t> finest = src; std::min(finest.width, finest.height) >= 2; ++count) {
        TOV_TRY(makeLevel(finest, levels[count]));
        // src.width >> count is the width of the plane just halved. At 1000 columns this picks
        // count 2, where 250 columns became 125. `stats` stays untouched if a low plane ends the
        // pyramid earlier.
        if (stats && src.width >> count <= 401 && (count == 0 || src.width >> (count - 1) > 401))
            *stats = statsOf(levels[count].plane);
        finest = levels[count].plane;
    }

    const PyramidLevel& coarsest = levels[count - 1];
    const double gain = meanGain(mean, coarsest.mean);
    // Everything above builds on this level, so its mean is put right first.
    for (int16_t& v : coarsest.pixels) v = truncSat<int16_t>(v * gain + 0.5);
    double share = 0.9;
    // A source of 1000 x 750 has 9 levels, so the share falls eight times, from 0.9 to about 0.03
    // for the source. With a single level the loop is skipped and the source keeps 90 %.
    for (int l = count - 1; l > 0; --l, share *= 0.65) {
        const PyramidLevel& fine = levels[l - 1];
        const double fineShare = share * meanGain(mean, fine.mean);
        TOV_TRY(blendDoubled(levels[l].plane, fine.plane, fine.plane, 1 - share, fineShare));
    }
    return blendDoubled(levels[0].plane, src, dst, 1 - share, share);
}

}  // namespace tov
