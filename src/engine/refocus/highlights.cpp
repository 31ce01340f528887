#include "engine/refocus/highlights.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"
#include "engine/mat/map_pixels.h"
#include "engine/mat/scale.h"
#include "engine/refocus/layer_passes.h"
#include "engine/refocus/level_table.h"
#include "engine/refocus/scratch_maps.h"

namespace tov {
namespace {

/// The bright points of a picture and the kernel image that each of them becomes.
struct Spots {
    Plane<const uint8_t> gains;   // a spot has at least 2
    Plane<const uint8_t> levels;  // `levelScale` times as large
    int levelScale;
    std::array<uint8_t, 256> kernelOf;
    const KernelImages& kernels;

    int kernelAt(int x, int y) const { return kernelOf[levels.at(levelScale * x, levelScale * y)]; }
};

/// A row of a kernel image over a row of the picture.
struct KernelRow {
    int begin, end;        // columns of the picture
    const uint8_t* cells;  // one for each of them
};

/// Calls paint(spot x, spot y, y, row) for all rows of all spots' kernels, spots in reading order. Each band
/// paints its own rows only, whoever's spot they belong to, so it takes no memory of its own and shows no
/// seam.
template <class Paint>
void paintSpots(QcvParallelPool* pool, const Spots& spots, int firstKernel, Paint paint) {
    const int width = spots.gains.width, height = spots.gains.height, reach = spots.kernels.count;
    forBands(pool, height, bands(16, 16), [&](int first, int end, int) {
        for (int sy = std::max(first - reach, 0); sy < std::min(end + reach, height); ++sy) {
            const uint8_t* const gain = spots.gains.row(sy);
            for (int sx = 0; sx < width; ++sx) {
                if (gain[sx] < 2) continue;
                const int kernel = spots.kernelAt(sx, sy);
                if (kernel < firstKernel || kernel >= spots.kernels.count) continue;
                const Plane<uint8_t> image = spots.kernels[kernel];
                const int radius = image.width / 2;
                const int left = std::max(sx - radius, 0), right = std::min(sx + radius + 1, width);
                for (int y = std::max(sy - radius, first); y < std::min(sy + radius + 1, end); ++y)
                    paint(sx, sy, y, KernelRow{left, right, image.row(y - sy + radius) + left - sx + radius});
            }
        }
    });
}

/// How much a spot covers, 256 for all. Few levels mean a weak blur, whose small discs must stay visible.
int splatGain(const RefocusObject& r) {
    const int most = (r.settings.shineMode == 1 ? 28 : 56) >> (r.settings.bigBokeh ? 1 : 0);
    const int levels = std::min(most, r.kernelImages.count);
    const float x = 17.0f / static_cast<float>(levels);
    const float gain = levels <= 16 ? std::sqrt(x) : x * x;
    return r.highlightParam ? std::min(static_cast<int>(gain * 256.0f), 512) * 16 / r.highlightParam : 0;
}

/// coverage = how much of each pixel the spots hide.
Status coverSpots(const RefocusObject& r, const Spots& spots, Plane<uint8_t> coverage) {
    const int width = coverage.width;
    const Buf<uint16_t> memory = Buf<uint16_t>::zeroed(int64_t{width} * coverage.height);
    if (!memory) return Status::noMemory;
    const Plane<uint16_t> fine = memory.plane(width, coverage.height);
    const uint32_t gain = static_cast<uint32_t>(splatGain(r));
    paintSpots(r.pool, spots, 1, [&](int sx, int sy, int y, const KernelRow& row) {
        const uint32_t strength = spots.gains.at(sx, sy);
        uint16_t* const to = fine.row(y) + row.begin;
        for (int i = 0; i < row.end - row.begin; ++i) {
            // Later spots only fill what earlier ones left open.
            const uint32_t open = 255u - (to[i] >> 8);
            to[i] = static_cast<uint16_t>(to[i] + ((open * gain * ((row.cells[i] * strength) >> 7)) >> 10));
        }
    });
    mapPixels(r.pool, coverage, Plane<const uint16_t>(fine),
              [](uint16_t c) { return static_cast<uint8_t>(c >> 8); });
    return Status::ok;
}

/// Per pixel the number of spots whose kernel lies over it, and the sum of their values.
template <int Channels>
struct SpotSums {
    struct Cell {
        uint32_t count;
        int32_t sum[Channels];
    };
    Buf<Cell> cells;
    int width;

    SpotSums(int w, int h) : cells(Buf<Cell>::zeroed(int64_t{w} * h)), width(w) {}
    explicit operator bool() const { return static_cast<bool>(cells); }
    Cell* row(int y) const { return cells.data() + int64_t{y} * width; }
};

/// White spots, or in the mean colour of the points that make them.
Status blendLuma(const RefocusObject& r, const Spots& spots, Plane<const uint8_t> coverage) {
    const auto out = r.blurLuma.plane();
    if (r.settings.enhanceColorSpotLevel == 0) {
        mapPixels(r.pool, out, Plane<const uint8_t>(out), coverage,
                  [](uint8_t y, uint8_t c) { return blendExactly(y, 255, c); });
        return Status::ok;
    }
    const SpotSums<1> sums(out.width, out.height);
    if (!sums) return Status::noMemory;
    paintSpots(r.pool, spots, 0, [&](int sx, int sy, int y, const KernelRow& row) {
        const int value = r.workLuma.row(sy)[sx];
        auto* const to = sums.row(y) + row.begin;
        for (int i = 0; i < row.end - row.begin; ++i) {
            if (!row.cells[i]) continue;
            ++to[i].count;
            to[i].sum[0] += value;
        }
    });
    forBands(r.pool, out.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y)
            for (int x = 0; x < out.width; ++x)
                if (const auto& cell = sums.row(y)[x]; cell.count)
                    out.at(x, y) = blendExactly(out.at(x, y), cell.sum[0] / static_cast<int>(cell.count),
                                                coverage.at(x, y));
    });
    return Status::ok;
}

/// Moves pale chroma away from gray, toward a distance of `bias` and at most by 1 + percent / 100.
class SaturationGain {
  public:
    SaturationGain(int percent, int bias) {
        const int most = (12800 + 128 * percent) / 100;
        for (int d = 1; d <= 128; ++d) gain_[d] = std::max(std::min(128 * bias / d, most), 128);
        gain_[0] = gain_[1];
    }
    ChromaPair operator()(ChromaPair p) const {
        const int v = p.v - 128, u = p.u - 128;
        const int gain = gain_[std::max(std::abs(v), std::abs(u))];
        return {clampU8(((v * gain) >> 7) + 128), clampU8(((u * gain) >> 7) + 128)};
    }

  private:
    int gain_[129];
};

Status blendChroma(const RefocusObject& r, const Spots& spots, Plane<const uint8_t> coverage) {
    const auto out = r.blurChroma.plane<ChromaPair>();
    const SpotSums<2> sums(out.width, out.height);
    if (!sums) return Status::noMemory;
    const int percent = r.settings.improveSpotSat;
    const SaturationGain saturate(percent, r.settings.improveSpotSatBias);
    paintSpots(r.pool, spots, 0, [&](int sx, int sy, int y, const KernelRow& row) {
        ChromaPair value = r.workChroma.row<ChromaPair>(sy)[sx];
        if (percent) value = saturate(value);
        auto* const to = sums.row(y) + row.begin;
        for (int i = 0; i < row.end - row.begin; ++i) {
            if (percent && !row.cells[i]) continue;
            ++to[i].count;
            to[i].sum[0] += value.v;
            to[i].sum[1] += value.u;
        }
    });
    forBands(r.pool, out.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y)
            for (int x = 0; x < out.width; ++x) {
                const auto& cell = sums.row(y)[x];
                if (!cell.count) continue;
                const int n = static_cast<int>(cell.count), c = coverage.at(x, y);
                ChromaPair& p = out.at(x, y);
                p = {blendExactly(p.v, cell.sum[0] / n, c), blendExactly(p.u, cell.sum[1] / n, c)};
            }
    });
    return Status::ok;
}

}  // namespace

Status renderHighlights(RefocusObject& r) {
    const int lumaKernels = r.kernelImages.count;
    const int chromaKernels = std::max(r.kernelImageLevels / 4, 1);
    const auto tableFor = [&](int kernels) {
        const float step = static_cast<float>(r.blurLevelMax - r.blurLevelMin) / static_cast<float>(kernels);
        return resampleTableQ14b(r.blurLevelMin, kernels - 1, step);
    };
    const ScratchMaps<1> work(r.blurLuma.cols, r.blurLuma.rows);
    const ScratchMaps<2> half(r.blurChroma.cols, r.blurChroma.rows);
    if (!work || !half) return Status::noMemory;
    const Plane<uint8_t> coverage = work.planes[0];
    const auto [halfGains, halfCoverage] = half.planes;
    const auto levels = r.blurLevelMap.plane<const uint8_t>(), gains = r.dsMaskA.plane<const uint8_t>();

    const Spots spots{gains, levels, 1, tableFor(lumaKernels), r.kernelImages};
    TOV_TRY(coverSpots(r, spots, coverage));
    TOV_TRY(blendLuma(r, spots, coverage));

    downscale2xAverage(r.pool, gains, halfGains);
    downscale2xAverage(r.pool, coverage, halfCoverage);
    return blendChroma(r, {halfGains, levels, 2, tableFor(chromaKernels), r.kernelImages}, halfCoverage);
}

}  // namespace tov
