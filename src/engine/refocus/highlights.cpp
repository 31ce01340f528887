#include "engine/refocus/highlights.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"
#include "engine/refocus/layer_passes.h"
#include "engine/refocus/level_table.h"
#include "engine/refocus/spots.h"
#include "mat/map_pixels.h"
#include "mat/scale.h"
#include "mat/scratch_maps.h"

namespace tov {
namespace {

/// How much a spot covers, 256 for all. Few levels mean a weak blur, whose small discs must stay visible.
int splatGain(const RefocusObject& r) {
    const int most = (r.settings.shineMode == 1 ? 28 : 56) >> (r.settings.bigBokeh ? 1 : 0);
    const int levels = std::min(most, r.kernelImages.count);
    const float x = 17.0f / static_cast<float>(levels);
    const float gain = levels <= 16 ? std::sqrt(x) : x * x;
    return r.highlightParam ? std::min(static_cast<int>(gain * 256.0f), 512) * 16 / r.highlightParam : 0;
}

/// Lays a row of a kernel image over a row of coverage, 65280 for all. Later spots only fill what earlier
/// ones left open:
///
///     coverage += (255 - coverage / 256) gain ((image strength) / 128) / 1024
void coverRow(uint16_t* __restrict coverage, const uint8_t* __restrict image, int count, uint16_t gain,
              uint16_t strength) {
    // All in 16 bits, twice as many at a time: the product of the last two factors may need one more.
    const auto high = [](uint16_t a, uint16_t b) { return static_cast<uint16_t>(uint32_t{a} * b >> 16); };
    for (int i = 0; i < count; ++i) {
        const auto open = static_cast<uint16_t>((255 - (coverage[i] >> 8)) << 6);
        const auto weight = static_cast<uint16_t>(static_cast<uint16_t>(image[i] * strength) >> 7);
        const auto whole = static_cast<uint16_t>(open * high(gain, weight));
        const uint16_t rest = high(open, static_cast<uint16_t>(gain * weight));
        coverage[i] = static_cast<uint16_t>(coverage[i] + whole + rest);
    }
}

/// coverage = how much of each pixel the spots hide. Those with the smallest kernel are as good as sharp.
Status coverSpots(const RefocusObject& r, const Spots& spots, Plane<uint8_t> coverage) {
    const KernelImages& images = r.kernelImages;
    const auto gain = static_cast<uint16_t>(splatGain(r));
    return paintSpots<uint16_t>(
        r.pool, spots, KernelImages::radius(images.count),
        [&](const Spot& s, int y, uint16_t* cells) {
            if (s.kernel == 0) return;
            const Plane<uint8_t> image = images[s.kernel];
            constexpr int kMultiple = KernelImages::kRowMultiple;
            const int count = (image.width + kMultiple - 1) / kMultiple * kMultiple;
            coverRow(cells, image.row(y), count, gain, s.gain);
        },
        [&](int y, const uint16_t* cells) {
            for (int x = 0; x < coverage.width; ++x) coverage.at(x, y) = static_cast<uint8_t>(cells[x] >> 8);
        });
}

/// Blends each pixel with the mean colour of the spots that cover it. Without outlines, spots are squares.
template <int Channels>
Status blendSpots(QcvParallelPool* pool, const Spots& spots, const Outlines* outlines, int reach,
                  Plane<const uint8_t> coverage, Plane<std::array<uint8_t, Channels>> out) {
    // A number of spots and the sum of their colours, as the difference from the pixel to the left: a spot
    // of any size changes two cells in each of its rows.
    using Step = std::array<int32_t, Channels + 1>;
    return paintSpots<Step>(
        pool, spots, reach,
        [&](const Spot& s, int y, Step* cells) {
            int sign = 1;
            const int16_t square[] = {0, static_cast<int16_t>(2 * KernelImages::radius(s.kernel) + 1)};
            for (const int16_t x : outlines ? outlines->row(s.kernel, y) : std::span<const int16_t>(square)) {
                cells[x][Channels] += sign;
                for (int c = 0; c < Channels; ++c) cells[x][c] += sign * s.colour[c];
                sign = -sign;
            }
        },
        [&](int y, const Step* cells) {
            Step sum{};
            for (int x = -reach; x < out.width; ++x) {
                for (int c = 0; c <= Channels; ++c) sum[c] += cells[x][c];
                if (x < 0 || sum[Channels] == 0) continue;
                for (int c = 0; c < Channels; ++c) {
                    uint8_t& p = out.at(x, y)[c];
                    p = blendExactly(p, sum[c] / sum[Channels], coverage.at(x, y));
                }
            }
        });
}

/// Moves pale chroma away from gray, toward a distance of `bias` and at most by 1 + percent / 100.
class SpotSaturationGain {
  public:
    SpotSaturationGain(int percent, int bias) {
        const int most = percent ? (12800 + 128 * percent) / 100 : 128;
        const int wanted = 128 * std::max(bias, 0);  // hosts may send any negative bias
        for (int d = 1; d <= 128; ++d) gain_[d] = std::max(std::min(wanted / d, most), 128);
        gain_[0] = gain_[1];
    }
    std::array<uint8_t, 2> operator()(ChromaPair p) const {
        const int v = p.v - 128, u = p.u - 128;
        const int gain = gain_[std::max(std::abs(v), std::abs(u))];
        return {clampU8(((v * gain) >> 7) + 128), clampU8(((u * gain) >> 7) + 128)};
    }

  private:
    int gain_[129];
};

/// Picture of the kernel for each blur level.
std::array<uint8_t, 256> kernelTable(const RefocusObject& r, int steps) {
    const float step = static_cast<float>(r.blurLevelMax - r.blurLevelMin) / static_cast<float>(steps);
    return resampleTableQ14b(r.maxBlurLevelByte, r.blurLevelMin, std::min(steps, r.kernelImages.count - 1),
                             step);
}

/// Lightens the luma under the spots, to their own brightness with enhanceColorSpotLevel. `coverage` says how
/// much of each pixel they hide.
Status highlightSplatMT(RefocusObject& r, const Outlines& outlines, Plane<uint8_t> coverage) {
    const auto levels = r.blurLevelMap.plane<const uint8_t>(), gains = r.lightGains.plane<const uint8_t>();
    const auto luma = r.workLuma.plane<const uint8_t>();
    const auto table = kernelTable(r, r.kernelImages.count);
    Spots spots;
    TOV_TRY(spots.find(r.pool, gains, [&](int x, int y) {
        return Spot{x, table[levels.at(x, y)], gains.at(x, y), {luma.at(x, y), 0}};
    }));
    TOV_TRY(coverSpots(r, spots, coverage));
    if (r.settings.enhanceColorSpotLevel)
        return blendSpots<1>(r.pool, spots, &outlines, KernelImages::radius(r.kernelImages.count), coverage,
                             r.blurLuma.plane<std::array<uint8_t, 1>>());
    mapPixels(r.pool, r.blurLuma.plane(), r.blurLuma.plane<const uint8_t>(), Plane<const uint8_t>(coverage),
              [](uint8_t y, uint8_t c) { return blendExactly(y, 255, c); });
    return Status::ok;
}

/// Gives the chroma under the spots their colour; `gains` and `coverage` have its size.
Status highlightChromaSplatMT(RefocusObject& r, const Outlines& outlines, Plane<const uint8_t> gains,
                              Plane<const uint8_t> coverage) {
    const int steps = std::max(r.kernelImageLevels / 4, 1);
    const auto levels = r.blurLevelMap.plane<const uint8_t>();
    const auto chroma = r.workChroma.plane<const ChromaPair>();
    const auto table = kernelTable(r, steps);
    const SpotSaturationGain spotSaturationGain(r.settings.improveSpotSat, r.settings.improveSpotSatBias);
    Spots spots;
    TOV_TRY(spots.find(r.pool, gains, [&](int x, int y) {
        const int level = levels.at(2 * x, 2 * y);
        return Spot{x, table[level], gains.at(x, y), spotSaturationGain(chroma.at(x, y))};
    }));
    // The coverage gives the shape. Only strengthened colours must keep to it: they would tint their corners.
    return blendSpots<2>(r.pool, spots, r.settings.improveSpotSat ? &outlines : nullptr,
                         KernelImages::radius(steps), coverage, r.blurChroma.plane<std::array<uint8_t, 2>>());
}

}  // namespace

Status renderHighlights(RefocusObject& r) {
    const ScratchMaps<1> work(r.blurLuma.cols, r.blurLuma.rows);
    const ScratchMaps<2> half(r.blurChroma.cols, r.blurChroma.rows);
    Outlines outlines;
    if (!work || !half) return Status::noMemory;
    TOV_TRY(outlines.trace(r.kernelImages));
    const Plane<uint8_t> coverage = work.planes[0];
    const auto [halfGains, halfCoverage] = half.planes;
    TOV_TRY(highlightSplatMT(r, outlines, coverage));
    downscale2xAverage(r.pool, r.lightGains.plane(), halfGains);
    downscale2xAverage(r.pool, coverage, halfCoverage);
    return highlightChromaSplatMT(r, outlines, halfGains, halfCoverage);
}

}  // namespace tov
