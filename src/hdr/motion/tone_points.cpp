/*
 * Turns a histogram into a tone table: findTonePoints marks the levels where equal shares of the
 * samples are met, matchTonePoints moves such levels to the heights of a curve, and drawToneCurve
 * joins the pairs with straight lines. Nothing is kept between calls. The KME functions at the end
 * hand their arguments on, except KME_ShiftSize, which counts on its own.
 */
#include "hdr/motion/tone_points.h"

#include <algorithm>

#include "tovalin/toolkit/hdr_motion.h"

namespace tov {

void findTonePoints(const uint32_t* histogram, uint32_t total, uint32_t n, uint32_t* points) {
    uint64_t sum = 0;
    uint32_t next = 0;  // level
    for (uint32_t k = 1; k <= n; ++k) {
        const uint64_t wanted = uint64_t{k} * total / n;
        // Read before the loop below, so the step in which the levels run out leaves its point
        // alone, and the steps after it write 255.
        const bool atEnd = next == 256;
        while (sum < wanted && next < 256) sum += histogram[next++];
        if (sum >= wanted || atEnd) points[k] = std::max(next, 1u) - 1;
    }
}

void matchTonePoints(const uint32_t* in, int n, bool keepFirst, uint32_t* out) {
    if (n < 1) return;
    const uint32_t first = in[0], last = in[n - 1], count = static_cast<uint32_t>(n);
    out[0] = keepFirst ? first / 2 : 0;
    out[n - 1] = (last + 4095) / 2;
    // In 1/65536. Inner points go from a gain of 1 towards this slope: with n = 17, levels from 0
    // to 2048 give 98272, and at i = 8 the gain is 80941, so 1000 becomes 1235.
    const uint32_t slope = (out[n - 1] << 16) / std::max(last - first, 1u);
    for (uint32_t i = 1; i + 1 < count; ++i)
        out[i] = (in[i] - first) * ((slope * i + 65536 * (count - i)) / count) >> 16;
    if (n > 1 && out[0] > out[1]) out[0] = out[1] / 2;
}

void drawToneCurve(const uint32_t* xs, const uint32_t* ys, int n, int shift, uint16_t* curve) {
    constexpr uint32_t kLevels = 4096;
    const auto end = [=](uint32_t x) { return std::min(x, kLevels); };
    for (int i = 0; i + 1 < n; ++i) {
        const int64_t rise = int64_t{ys[i + 1]} - ys[i], run = int64_t{xs[i + 1]} - xs[i];
        // Equal xs give an empty loop, so `run` isn't 0 where it divides.
        for (uint32_t x = xs[i]; x < end(xs[i + 1]); ++x)
            curve[x] = static_cast<uint16_t>((ys[i] + rise * (x - xs[i]) / run) << shift);
    }
    const uint32_t last = end(xs[kTonePoints - 1]);
    std::fill_n(curve, end(xs[0]), uint16_t{0});
    std::fill(curve + last, curve + kLevels, last ? curve[last - 1] : uint16_t{0});
}

int meanLevel(const uint32_t* histogram) {
    uint64_t sum = 0, count = 0;
    for (uint32_t i = 0; i < 256; ++i) {
        sum += uint64_t{i} * histogram[i];
        count += histogram[i];
    }
    return count ? static_cast<int>(sum / count) : 0;
}

}  // namespace tov

using namespace tov;

int32_t KME_ShiftSize(int32_t a, int32_t b, int32_t limit) {
    int halvings = 0;
    // A negative limit counts as 0, or a side of 0 would keep the loop going. 4000 by 3000 with a
    // limit of 1024 gives 2.
    for (int32_t side = std::max(a, b); side > std::max(limit, 0); side /= 2) ++halvings;
    return halvings;
}

uint32_t* KME_MatchPoints(uint32_t* out, const uint32_t* in, int32_t n, int32_t keepFirst) {
    matchTonePoints(in, n, keepFirst != 0, out);
    return out;
}

void KME_GetPointsFromHistogram(uint32_t* points, uint32_t n, const uint32_t* histogram, uint32_t total) {
    findTonePoints(histogram, total, n, points);
}

int32_t KME_GenerateAndSetCurve(uint16_t* curve, const uint32_t* xs, const uint32_t* ys, int32_t n,
                                int32_t shift) {
    drawToneCurve(xs, ys, n, shift, curve);
    return TOV_OK;
}
