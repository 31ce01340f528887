/*
 * Turns measured light into stops, and stops into decisions: which frame is darkest, brightest or
 * in the middle, how far each block lies from a target, and how many shots to take. Gains become
 * stops through a table-based logarithm, which the block and histogram measurements then round to
 * twentieths. The block functions fit one after another: exposures, their minimum and maximum,
 * levels around a centre, and the smoothing of that level map. Results go to the caller's arrays
 * or into the context; nothing is remembered between calls.
 */
#include "hdr/shot/exposure.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/shot/statistics.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {

// With two frames the middle one is also the smallest, and a count other than two or three gives
// all roles to frame 0. Three equal values make frame 0 the largest, 1 the smallest and 2 the
// middle.
void orderByExposure(ShotExposures& exposures, const double* e, int count, bool lastIsReference) {
    const auto set = [&](int largest, int smallest, int middle) {
        exposures.evLargestIndex = largest;
        exposures.evSmallestIndex = smallest;
        exposures.evMiddleIndex = middle;
    };
    if (count == 2) return e[0] <= e[1] ? set(1, 0, 0) : set(0, 1, 1);
    if (count != 3) return set(0, 0, 0);
    if (e[0] < e[1]) {
        if (e[1] < e[2]) return set(2, 0, 1);
        // Matters only when frames 0 and 2 tie: with 4, 6, 4 frame 2 becomes the middle if
        // `lastIsReference`, otherwise it is the smallest and frame 0 the middle.
        const bool firstIsSmallest = lastIsReference ? e[2] >= e[0] : e[2] > e[0];
        return firstIsSmallest ? set(1, 0, 2) : set(1, 2, 0);
    }
    if (e[0] < e[2]) return set(2, 1, 0);
    return e[2] < e[1] ? set(0, 2, 1) : set(0, 1, 2);
}

double lightRatio(const ShotByRole& shot, HdrRole role, const uint16_t* light) {
    constexpr int kBlack = 16, kWhite = 235, kSteps = 32, kOctaves = 12;
    std::array<float, 256> steps;
    // At least 1, since the logarithm of 0 is infinite. Between levels 16 and 235 the light may
    // differ by a factor of 4096 at most, or the index into `counts` leaves the array.
    for (size_t v = 0; v < steps.size(); ++v) steps[v] = kSteps * std::log2(std::max<float>(light[v], 1));
    // The median: what has moved counts little, and so do places with some white in them.
    std::array<int, 2 * kSteps * kOctaves + 1> counts{};
    int all = 0;
    const Plane<const uint8_t> reference = shot.reduced(kReference), own = shot.reduced(role);
    for (int y = 0; y < own.height; ++y)
        for (int x = 0; x < own.width; ++x) {
            const uint8_t r = reference.row(y)[x], o = own.row(y)[x];
            // A clipped level no longer follows the light, so both frames must lie within the
            // limits.
            if (std::min(r, o) < kBlack || std::max(r, o) > kWhite) continue;
            ++counts[static_cast<size_t>(std::lround(steps[r] - steps[o]) + kSteps * kOctaves)];
            ++all;
        }
    int step = -kSteps * kOctaves;
    // Stops on the bin that holds the median: of 5 places, the third. Step 32 there means a ratio
    // of 2. With no places the goal is 0 and the loop ends at once.
    for (int below = 0; (below += counts[static_cast<size_t>(step + kSteps * kOctaves)]) < (all + 1) / 2;)
        ++step;
    return all > 0 ? std::exp2(static_cast<double>(step) / kSteps) : 1;
}

namespace {

// ---- stops ----

/// Rounded to a twentieth, and always a little up.
double roundStops(double stops) { return static_cast<int>(stops * 20 + 0.5) * 0.05; }
// The cast cuts towards zero, so positive stops go to the nearest twentieth but negative ones
// upwards: a gain of 0.5 is -1 stop, -19.5 before the cast, and comes out as -0.95.
double roundedStops(double gain) { return roundStops(KME_ConvertExposureValue(gain)); }

constexpr double kTarget = 880;  ///< linear light of a well exposed block

// ---- levels ----

constexpr int kCentre = 127;

/// The nearest of `levels` between `min` and `max`, where `centre` has a level of its own.
struct LevelScale {
    int centre, lowStep, highStep, last;

    // Fixed point with 16 fractional bits. Each side of the centre has its own step width, so a
    // lopsided range still spreads over half the levels on either side.
    LevelScale(double min, double middle, double max, int levels)
        : centre(truncSat<int>(middle * 65536)), last(levels - 1) {
        const double half = std::max(levels / 2, 1);
        lowStep = truncSat<int>((middle - min) / half * 65536);
        highStep = truncSat<int>((max - middle) / half * 65536);
    }
    int operator()(double value) const {
        const int64_t d = int64_t{truncSat<int>(value * 65536)} - centre;
        const int64_t step = d >= 0 ? highStep : lowStep;
        // A side without extent has no width to divide by, so its values fall on the centre.
        if (step < 1) return kCentre;
        // Half a step is added before the division: 2.5 steps away count as 3.
        const int64_t away = (2 * std::abs(d) + step) / (2 * step);
        return static_cast<int>(d >= 0 ? std::min<int64_t>(kCentre + away, last)
                                       : std::max<int64_t>(kCentre - away, 0));
    }
};

/// Of a small map, weighted by KME_SELECT_KERNEL in both directions; outside the map nothing counts.
int smoothed(const uint8_t* src, int cols, int rows, int x, int y) {
    int64_t sum = 0, weights = 0;
    for (int j = std::max(y - 2, 0); j <= std::min(y + 2, rows - 1); ++j)
        for (int i = std::max(x - 2, 0); i <= std::min(x + 2, cols - 1); ++i) {
            const int64_t w = int64_t{KME_SELECT_KERNEL[j - y + 2]} * KME_SELECT_KERNEL[i - x + 2];
            sum += w * src[int64_t{j} * cols + i];
            weights += w;
        }
    // Dividing by the weights actually met keeps a flat map flat up to its corners.
    return static_cast<int>((2 * sum + weights) / (2 * weights));
}

constexpr double log2Of(double x) {  // for 1 to 2
    // Series of the inverse hyperbolic tangent. For x up to 2, z is at most 1/3, so each term is
    // less than a ninth of the one before and twenty of them are plenty for a double.
    const double z = (x - 1) / (x + 1);
    double term = z, sum = 0;
    for (int n = 1; n < 40; n += 2, term *= z * z) sum += term / n;
    return 2 * sum / 0.69314718055994530942;
}
constexpr double kernelEntry(int i) {
    return static_cast<double>(static_cast<int64_t>(log2Of(1 + i / 255.0) * 1e6 + 0.5)) / 1e6;
}

/// Whether the darkest pixels, a few left out, are brighter than black.
bool hasNoBlacks(const __tag_PXFR_OFFSCREEN& image, const uint32_t* histogram) {
    // Of a 1024 by 768 image, 192 pixels are left out. The answer decides between two shots and
    // three.
    return shadowLevel(histogram, int64_t{image.width} * image.height / 4096) > 4;
}

}  // namespace
}  // namespace tov

using namespace tov;

// Writes out the 256 calls that the initializer below needs; each argument is an expression, hence
// the parentheses.
#define TIMES4(i) kernelEntry(i), kernelEntry((i) + 1), kernelEntry((i) + 2), kernelEntry((i) + 3)
#define TIMES16(i) TIMES4(i), TIMES4((i) + 4), TIMES4((i) + 8), TIMES4((i) + 12)
#define TIMES64(i) TIMES16(i), TIMES16((i) + 16), TIMES16((i) + 32), TIMES16((i) + 48)
const double KME_EV_KERNEL[256] = {TIMES64(0), TIMES64(64), TIMES64(128), TIMES64(192)};
// The weights add up to 636, no power of two, so `smoothed` divides instead of shifting.
const int32_t KME_SELECT_KERNEL[5] = {35, 155, 256, 155, 35};

// Splits off whole stops and looks up the rest. A gain of 6 is 2 stops and a remainder of 1.5,
// entry 128, together about 2.587. Gains are limited to 4 stops either way, and a NaN counts as no
// change.
double KME_ConvertExposureValue(double gain) {
    const double r = std::isnan(gain) ? 1 : std::clamp(gain, 0.0625, 16.0), m = r >= 1 ? r : 1 / r;
    const int whole = m >= 8 ? 3 : m >= 4 ? 2 : m >= 2 ? 1 : 0;
    // At the limit of 16 the remainder is 2, which gives entry 255, the last one.
    const double stops = whole + KME_EV_KERNEL[static_cast<int>((m / (1 << whole) - 1) * 255 + 0.5)];
    return r >= 1 ? stops : -stops;
}

int32_t KME_CalEvIndexByExposure(KmeExpContext* context, const double* values, int32_t count) {
    if (!context || !values) return TOV_INVALID;
    // fuseSmall reads this as a bit and clears the premask that goes with the brightest frame.
    if (count == 2) context->ghosts.twoFrameMarker = 2;
    orderByExposure(context->exposures, values, count, false);
    return TOV_OK;
}
int32_t KME_CalSelectImageByExposure(KmeExpContext* context, const double* values, int32_t count) {
    if (!context || !values) return TOV_INVALID;
    orderByExposure(context->exposures, values, count, true);
    return TOV_OK;
}

// `gray` holds up to three maps of cols * rows, one after the other: levels, targets, and targets
// for blocks at or above 880. With a positive mode only the first is read. A block of 439 then
// gives 880 / 440, one stop.
int32_t KME_CalExposure(const KmeExpContext* context, const int32_t* gray, double* evs, double* whole,
                        int32_t cols, int32_t rows, int32_t mode) {
    const int64_t count = int64_t{cols} * rows;
    int64_t sum = 0;
    for (int64_t i = 0; i < count; ++i) {
        const int g = gray[i];
        sum += g;
        double target = kTarget;
        if (mode <= 0) {
            if (context->matching.targetRuleFlag == 0) target = std::min<double>(gray[count + i], kTarget);
            if (g >= kTarget) target = gray[2 * count + i];
        }
        evs[i] = roundedStops(target / (g + 1.0));
    }
    *whole = roundedStops(kTarget / (static_cast<double>(div0(sum, count)) + 1));
    return TOV_OK;
}

int32_t KME_CalExposureByMaxvalue(const uint32_t* grayHist, double* ev, int32_t a, int32_t b) {
    // Half a percent of a * b. Below 200 this is 0 and the walk down from 4095 ends on its first
    // bin.
    const int64_t many = int64_t{a} * b / 200;
    int64_t sum = 0;
    int bright = 4095;
    while (bright > 0 && (sum += grayHist[bright]) < many) --bright;
    *ev = roundedStops(28665.0 / ((bright + 1) * 8));
    return TOV_OK;
}

int32_t KME_CalMinMaxExposure(const double* values, int32_t n, double* min, double* max) {
    *min = 4;
    *max = -4;
    // The limits start crossed, so without values they come back as 4 and -4.
    for (int i = 0; i < n; ++i) {
        *min = std::min(*min, values[i]);
        *max = std::max(*max, values[i]);
    }
    return TOV_OK;
}

int32_t KME_SelectExposure(const double* values, uint8_t* levels, int32_t n, int32_t count, double* ladder,
                           double min, double centre, double max) {
    const LevelScale scale(min, centre, max, count);
    for (int i = 0; i < n; ++i) levels[i] = static_cast<uint8_t>(scale(values[i]));
    // The ladder has 2 * half + 1 entries, one more than an even `count`. With 5 levels, -1, 0 and
    // 3 give -1, -0.5, 0, 1.5, 3. Its middle matches level 127 only for a count of 254 or 255.
    const int half = std::max(count / 2, 0);
    for (int k = -half; k <= half; ++k)
        ladder[half + k] = centre + (k == 0 ? 0 : (k < 0 ? centre - min : max - centre) * k / half);
    return TOV_OK;
}

int32_t KME_SmoothSelect(PlatMemHandle, const uint8_t* src, uint8_t* dst, int32_t cols, int32_t rows,
                         double) {
    // `dst` must not be `src`: neighbours are still read after a cell is written.
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < cols; ++x)
            dst[int64_t{y} * cols + x] = static_cast<uint8_t>(smoothed(src, cols, rows, x, y));
    return TOV_OK;
}

void KME_ShrinkShadowRegion(const uint8_t* src, uint8_t* dst, int32_t cols, int32_t rows, int32_t pitch,
                            int32_t radius, int32_t threshold, int32_t) {
    if (!src || !dst) return;
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < cols; ++x) {
            const int64_t at = int64_t{y} * pitch + x;
            const int v = src[at];
            dst[at] = static_cast<uint8_t>(v);
            if (v < threshold || radius < 0) continue;
            int nearest = 128, calmest = 0, alike = 0;
            for (int j = std::max(y - radius, 0); j <= std::min(y + radius, rows - 1); ++j)
                for (int i = std::max(x - radius, 0); i <= std::min(x + radius, cols - 1); ++i) {
                    const int n = src[int64_t{j} * pitch + i], d = std::abs(n - 128);
                    if (d < nearest) {
                        nearest = d;
                        calmest = n;
                    }
                    alike += n > v - 32;
                }
            // A pixel changes only if few around it are as bright and none is near 128. A 250
            // among eight 170s becomes 170: the nearest distance is 42, and only the pixel itself
            // is above 218.
            if (nearest >= 33 && nearest < 128 && alike <= 6 && calmest > 128)
                dst[at] = static_cast<uint8_t>(calmest);
        }
}

int32_t KME_GetImageEVShotInfo(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, KmeEvShotInfo* info,
                               int32_t* shotCount) {
    if (!image || !info || !shotCount) return TOV_INVALID;
    uint32_t histogram[256];
    KME_CalHistogram(memory, image, histogram);
    int32_t bright = 0, dark = 0;
    KME_CalHighlightShadowPercent(image, histogram, &bright, &dark);
    // The limits below keep the second value under this one and the third, if used, above it.
    // Bright 20 and dark 40 give 3, -3 and 6.
    const int shadows = dark < 30 ? 2 : 3;
    const bool two = hasNoBlacks(*image, histogram);
    *shotCount = two ? 2 : 3;
    *info = {shadows, -std::max(std::min(bright / 4 - 2, 6), 1 - shadows),
             two ? 0 : std::max(std::min(dark / 10 + 2, 6), shadows + 1)};
    return TOV_OK;
}

int32_t KME_GetImageEVShotInfoWithRange(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                                        int32_t minStep, int32_t maxStep, int32_t scale, KmeEvShotInfo* info,
                                        int32_t* shotCount) {
    // The signs of the two limits ensure that both leave room for a step of at least 1.
    if (!image || !info || !shotCount || minStep >= 0 || maxStep < 1 || scale < 1) return TOV_INVALID;
    uint32_t histogram[256];
    KME_CalHistogram(memory, image, histogram);
    int32_t bright = 0, dark = 0;
    KME_CalHighlightShadowPercent(image, histogram, &bright, &dark);
    const bool two = hasNoBlacks(*image, histogram);
    *shotCount = two ? 2 : 3;
    *info = {0, -std::max(std::min(bright * scale / 6, -minStep), 1),
             two ? 0 : std::max(std::min(dark * scale / 30 + scale / 3, maxStep), 1)};
    return TOV_OK;
}
