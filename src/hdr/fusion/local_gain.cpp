#include "hdr/fusion/local_gain.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/numeric.h"
#include "engine/mat/image_mat.h"
#include "engine/mat/map_pixels.h"
#include "hdr/fusion/low_pass.h"

namespace tov {
namespace {

constexpr double kMiddle = 6761.438964354475;  ///< 1024 ln 737.28, the logarithm of middle brightness
constexpr int kNarrowest = 64;                 ///< added to every variance, so that flat places stay flat

/// A mean of means, each rounded towards 0.
int KME_ImageMean(Plane<const int16_t> plane) {
    int64_t sum = 0;
    for (int y = 0; y < plane.height; ++y) {
        int rowSum = 0;
        for (int x = 0; x < plane.width; ++x) rowSum += plane.at(x, y);
        sum += rowSum / plane.width;
    }
    return static_cast<int>(sum / plane.height);
}

void takeLogarithms(QcvParallelPool* pool, Plane<const uint16_t> light, Plane<int16_t> logs) {
    std::array<int16_t, 4096> table;
    for (size_t i = 0; i < table.size(); ++i) {
        table[i] = static_cast<int16_t>(1024 * std::log(static_cast<double>(i) + 30));
    }
    mapPixels(pool, logs, light, [&](uint16_t v) { return table[std::min<uint16_t>(v, 4095)]; });
    const int mean = KME_ImageMean(logs);
    const int offset = mean + static_cast<int>((kMiddle - mean) * 0.5 + 512.0);
    mapPixels(pool, logs, logs, [=](int v) { return v - offset; });
}

/// The spread of the details around each pixel, 32 times its root, from 256 up.
Status measureSpread(QcvParallelPool* pool, Plane<const int16_t> logs, Plane<const int16_t> smooth,
                     Plane<int16_t> spread) {
    mapPixels(pool, spread, logs, smooth, [](int l, int s) {
        const auto d = static_cast<uint32_t>(l - s);
        return std::min(d * d >> 10, 32767u);
    });
    TOV_TRY(KME_PyramidFilter(spread, spread));
    mapPixels(pool, spread, spread, [](int v) { return std::sqrt(1024.0 * (std::max(v, 0) + kNarrowest)); });
    return Status::ok;
}

}  // namespace

Status KME_GenerateRetinexLogGain(QcvParallelPool* pool, Plane<const uint16_t> light, Plane<int16_t> gain) {
    ImageMat logMat, smoothMat, spreadMat;
    for (ImageMat* m : {&logMat, &smoothMat, &spreadMat}) {
        if (!matTryCreate(*m, light.height, light.width, kS16)) return Status::noMemory;
    }
    const auto logs = logMat.plane<int16_t>(), smooth = smoothMat.plane<int16_t>(),
               spread = spreadMat.plane<int16_t>();
    takeLogarithms(pool, light, logs);
    TOV_TRY(KME_PyramidFilter(logs, smooth));
    TOV_TRY(measureSpread(pool, logs, smooth, spread));

    const int whole = static_cast<int>(1024 * std::sqrt(KME_ImageMean(spread) / 1024.0));
    mapPixels(pool, gain, Plane<const int16_t>(logs), Plane<const int16_t>(smooth),
              Plane<const int16_t>(spread), [=](int l, int s, int local) {
                  const int reciprocal = static_cast<int>(524288.0 / local);
                  const int64_t detail = ((l - s) * whole) >> 4;
                  return clampTo<int64_t>((detail * reciprocal >> 15) - l, -32768, 32767);
              });
    return Status::ok;
}

Buf<uint16_t> hdrFillLight(int64_t strength) {
    constexpr int kUnity = 1024, kMost = 65535;
    Buf<uint16_t> table = Buf<uint16_t>::alloc(65536);
    if (!table) return table;
    const double x = static_cast<double>(std::max<int64_t>(strength, 0)) * 1.33 * 0.02;
    const int top = std::min(truncSat<int>(std::exp(x) * kUnity), kMost);
    const double scale = 1 / (std::pow(x + 0.0625, 0.25) * 1024);
    table[0] = kUnity;
    int more = 0, less = 0;
    for (int i = 1; i < 32768; ++i) {
        if (more < top) {  // from there on the curve is flat
            const double e = std::exp(x * std::tanh(scale * i));
            more = std::min(truncSat<int>(e * kUnity + 0.5), kMost);
            less = truncSat<int>(kUnity / e + 0.5);
        }
        table[i] = static_cast<uint16_t>(more);
        table[65536 - i] = static_cast<uint16_t>(less);
    }
    table[32768] = table[32769];
    return table;
}

}  // namespace tov
