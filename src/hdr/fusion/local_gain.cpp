/*
 * Turns linear light into a map of logarithmic gains that evens out local contrast, and builds the
 * tables that turn such gains into multipliers. The light becomes logarithms, shifted by their
 * mean; a low pass then splits off the large forms, and the spread of what remains decides how
 * much each detail is strengthened or weakened. The KME functions run the same steps in the
 * caller's buffers, without a pool.
 */
#include "hdr/fusion/local_gain.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/fusion/low_pass.h"
#include "mat/image_mat.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr double kMiddle = 6761.438964354475;  ///< 1024 ln 737.28, the logarithm of middle brightness
constexpr int kNarrowest = 64;                 ///< added to every variance, so that flat places stay flat

/// Of all linear light up to 14 bits.
const std::array<int16_t, 16384>& logarithms() {
    static const auto table = [] {
        std::array<int16_t, 16384> t;
        // The 30 keeps the logarithm finite at 0: the entries run from 3482 to 9938, which fits 16
        // bits.
        for (size_t i = 0; i < t.size(); ++i)
            t[i] = static_cast<int16_t>(1024 * std::log(static_cast<double>(i) + 30));
        return t;
    }();
    return table;
}

template <class T>
void takeLogarithms(QcvParallelPool* pool, Plane<const T> light, Plane<int16_t> logs) {
    const auto& table = logarithms();
    mapPixels(pool, logs, light, [&](int v) { return table[static_cast<size_t>(clampTo(v, 0, 16383))]; });
    const int mean = statsOf(logs).mean;
    // Half of the distance to middle brightness stays: a mean of 5761 gives an offset of 5761 +
    // 1012, so that the shifted mean is -1012, while a mean of 6761 ends at -512.
    const int offset = mean + static_cast<int>((kMiddle - mean) * 0.5 + 512.0);
    mapPixels(pool, logs, logs, [=](int v) { return v - offset; });
}

/// The spread of the details around each pixel, 32 times its root, from 256 up.
Status measureSpread(QcvParallelPool* pool, Plane<const int16_t> logs, Plane<const int16_t> smooth,
                     Plane<int16_t> spread) {
    mapPixels(pool, spread, logs, smooth, [](int l, int s) {
        // Unsigned, the square can't overflow, as two 16-bit values differ by at most 65535. A
        // difference of -320 gives 102400 >> 10 = 100.
        const auto d = static_cast<uint32_t>(l - s);
        return std::min(d * d >> 10, 32767u);
    });
    TOV_TRY(lowPass(spread, spread));
    // The low pass has negative weights and can fall below 0, where the root has no value. A
    // variance of 0 gives 256, one of 100 about 410.
    mapPixels(pool, spread, spread, [](int v) { return std::sqrt(1024.0 * (std::max(v, 0) + kNarrowest)); });
    return Status::ok;
}

/// The filter keeps the mean by ratios, which say nothing next to a mean of 0.
Status smoothLogs(QcvParallelPool* pool, Plane<int16_t> logs, Plane<int16_t> smooth) {
    constexpr int kAside = 1024;
    if (std::abs(statsOf(logs).mean) >= 64) return lowPass(logs, smooth);
    // With a mean of 3, a level whose mean came out as 1 would be tripled; moved up, the factor is
    // only 1027 / 1025.
    mapPixels(pool, smooth, logs, [](int v) { return v + kAside; });
    TOV_TRY(lowPass(smooth, smooth));
    mapPixels(pool, smooth, smooth, [](int v) { return v - kAside; });
    return Status::ok;
}

Status gainOfLogs(QcvParallelPool* pool, Plane<int16_t> logs, Plane<int16_t> gain) {
    ImageMat smoothMat, spreadMat;
    for (ImageMat* m : {&smoothMat, &spreadMat}) {
        if (!matTryCreate(*m, logs.height, logs.width, kS16)) return Status::noMemory;
    }
    const auto smooth = smoothMat.plane<int16_t>(), spread = spreadMat.plane<int16_t>();
    TOV_TRY(smoothLogs(pool, logs, smooth));
    TOV_TRY(measureSpread(pool, logs, smooth, spread));

    const int whole = static_cast<int>(1024 * std::sqrt(statsOf(spread).mean / 1024.0));
    mapPixels(pool, gain, Plane<const int16_t>(logs), Plane<const int16_t>(smooth),
              Plane<const int16_t>(spread), [=](int l, int s, int local) {
                  // With a spread of 256 everywhere, whole is 512 and reciprocal 2048: a detail of
                  // 100 becomes 3200, then 3200 * 2048 >> 15 = 200. No spread is below 256, so
                  // this can't divide by 0. The product below can exceed 32 bits.
                  const int reciprocal = static_cast<int>(524288.0 / local);
                  const int64_t detail = ((l - s) * whole) >> 4;
                  return clampTo<int64_t>((detail * reciprocal >> 15) - l, -32768, 32767);
              });
    return Status::ok;
}

}  // namespace

Status hdrLogGain(QcvParallelPool* pool, Plane<const uint16_t> light, Plane<int16_t> gain) {
    ImageMat logs;
    if (!matTryCreate(logs, light.height, light.width, kS16)) return Status::noMemory;
    takeLogarithms(pool, light, logs.plane<int16_t>());
    return gainOfLogs(pool, logs.plane<int16_t>(), gain);
}

Buf<uint16_t> hdrFillLight(int64_t strength) {
    Buf<uint16_t> table = Buf<uint16_t>::alloc(65536);
    if (table)
        KME_GenerateFillLighrGainLUT(table.data(),
                                     static_cast<int32_t>(clampTo<int64_t>(strength, 0, INT32_MAX)), 1024);
    return table;
}

}  // namespace tov

using namespace tov;

int32_t KME_GenerateRetinexLogGain(PlatMemHandle memory, void*, int16_t* lum, int32_t width, int32_t height,
                                   int16_t* gain) {
    const WorkMemory callers(memory);
    if (!lum || !gain || width < 1 || height < 1) return TOV_INVALID;
    const ptrdiff_t pitch = ptrdiff_t{width} * ptrdiff_t{sizeof(int16_t)};
    // The logarithms replace the caller's light in lum. Rows follow each other without padding.
    const Plane<int16_t> logs = {lum, width, height, pitch};
    takeLogarithms(nullptr, Plane<const int16_t>(logs), logs);
    return code(gainOfLogs(nullptr, logs, {gain, width, height, pitch}));
}

void KME_GenerateFillLighrGainLUT(uint16_t* table, int32_t strength, int32_t unity) {
    constexpr int kMost = 65535;
    if (!table) return;
    const double x = static_cast<double>(std::max(strength, 0)) * 1.33 * 0.02;
    const int top = std::min(truncSat<int>(std::exp(x) * unity), kMost);
    // The 1/16 keeps the root above 0: at strength 0 the scale is 1/512 and every entry becomes
    // unity.
    const double scale = 1 / (std::pow(x + 0.0625, 0.25) * 1024);
    table[0] = static_cast<uint16_t>(unity);
    int more = 0, less = 0;
    for (int i = 1; i < 32768; ++i) {
        if (more < top) {  // from there on the curve is flat
            const double e = std::exp(x * std::tanh(scale * i));
            // Strength 50 and unity 1024 give x = 1.33; at i = 1024 e is about 2.627, so more is
            // 2690 and less, for the gain -1024, is 390.
            more = std::min(truncSat<int>(e * unity + 0.5), kMost);
            less = truncSat<int>(unity / e + 0.5);
        }
        table[i] = static_cast<uint16_t>(more);
        table[65536 - i] = static_cast<uint16_t>(less);
    }
    // The loop leaves out this entry, which belongs to the gain -32768.
    table[32768] = table[32769];
}
void KME_GenerateFillLighrGainLUTForBayer(uint16_t* table, int32_t strength, int32_t unity) {
    KME_GenerateFillLighrGainLUT(table, strength, unity);
}
int32_t KME_TonemapGainLUT_test(PlatMemHandle, uint16_t* table, int32_t strength) {
    KME_GenerateFillLighrGainLUT(table, strength, 1024);
    return TOV_OK;
}
