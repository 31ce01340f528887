#include "engine/refocus/noise.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "engine/filters/median.h"
#include "engine/filters/resample.h"
#include "engine/mat/box_filter.h"
#include "engine/mat/smooth.h"
#include "engine/refocus/scratch_maps.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kNoGrain = 128;

/// Runs change(x, y) for the pixels of `out` that are blurred or near a depth edge, or for all.
template <class Change>
void forGrainyPixels(const RefocusObject& r, Plane<uint8_t> out, bool everywhere, Change change) {
    const int lowest = r.blurLevelMin <= 2 ? 1 : 2;
    forBands(r.pool, out.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t *const level = r.blurLevelMap.row(y / 2), *const edge = r.depthEdgeMap.row(y / 2);
            for (int x = 0; x < out.width; ++x)
                if (everywhere || level[x / 2] >= lowest || edge[x / 2]) change(x, y);
        }
    });
}

/// Adds the source's residual, its difference to the local mean, where that is small enough to be noise.
Status addDetail(const RefocusObject& r, Plane<const uint8_t> source, Plane<uint8_t> out) {
    const int threshold = r.settings.addNoiseThreshold, radius = r.settings.addNoiseRadius;
    if (threshold < 1 || radius < 1) return Status::ok;
    const ScratchMaps<1> maps(out.width, out.height);
    if (!maps) return Status::noMemory;
    const Plane<uint8_t> mean = maps.planes[0];
    TOV_TRY(boxFilter(r.pool, source, mean, radius));
    forGrainyPixels(r, out, false, [&](int x, int y) {
        const int residual = source.at(x, y) - mean.at(x, y);
        if (std::abs(residual) <= threshold) out.at(x, y) = clampU8(out.at(x, y) + residual);
    });
    return Status::ok;
}

/// Grain values, normally distributed around kNoGrain: any entry is as likely as the others.
class GrainTable {
  public:
    explicit GrainTable(float sigma) {
        const int reach = static_cast<int>(3 * sigma + 0.5f);
        const auto below = [&](double x) { return 0.5 * std::erfc(-x / sigma * std::sqrt(0.5)); };
        for (int i = -reach; i <= reach; ++i) {
            const int share = static_cast<int>((below(i + 0.5) - below(i - 0.5)) * kEntries + 0.5);
            for (int k = 0; k < share && count_ < kRoom; ++k)
                values_[count_++] = static_cast<uint8_t>(kNoGrain + i);
        }
    }
    /// `random` is uniform.
    uint8_t operator()(uint32_t random) const { return values_[uint64_t{random} * count_ >> 32]; }
    bool empty() const { return count_ == 0; }

  private:
    static constexpr int kEntries = 2250, kRoom = kEntries + 128;
    uint8_t values_[kRoom];
    uint32_t count_ = 0;
};

/// A small generator; every row has its own, so that the grain doesn't depend on who draws it.
class Random {
  public:
    explicit Random(uint32_t seed) : state_((uint64_t{seed} + 1) * 0x9E3779B97F4A7C15) {}
    uint32_t operator()() {
        state_ = (state_ & 0xFFFFFFFF) * 4164903690 + (state_ >> 32);
        return static_cast<uint32_t>(state_);
    }

  private:
    uint64_t state_;
};

Status addGrain(const RefocusObject& r, Plane<const uint8_t> source, Plane<uint8_t> out) {
    const float sigma = r.settings.randomNoiseIntensity, rejected = r.settings.randomNoiseThreshold;
    if (!(rejected >= 0 && rejected < 1 && sigma > 0 && sigma <= 20)) return Status::ok;
    const GrainTable table(sigma);
    if (table.empty()) return Status::ok;
    const bool fine = r.settings.shineMode == 1;
    const int scale = fine ? 1 : 2;
    const ScratchMaps<2> drawn(out.width / scale, out.height / scale);
    const ScratchMaps<1> full(out.width, out.height);
    if (!drawn || !full) return Status::noMemory;
    const auto [raw, shaped] = drawn.planes;
    const Plane<uint8_t> grain = full.planes[0];

    const auto limit = static_cast<uint32_t>(rejected * 4294967040.0f);
    const Plane<uint8_t> field = raw;
    forBands(r.pool, field.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            // The same picture always gets the same grain.
            Random random(static_cast<uint32_t>(y) * 256 + source.at(0, scale * y));
            for (int x = 0; x < field.width; ++x)
                field.at(x, y) = random() >= limit ? table(random()) : uint8_t{kNoGrain};
        }
    });
    Plane<uint8_t> shape = shaped;
    switch (r.settings.randomNoiseSelector) {
        case 1:
            u8NeighbourPassMT2(r.pool, raw, shaped);
            break;
        case 2:
            u8NeighbourPassMT(r.pool, raw, shaped);
            break;
        case 3:
            TOV_TRY(blur3Tap(r.pool, raw, shaped));
            break;
        default:
            shape = raw;
    }
    if (fine)
        resample1xU8(r.pool, shape, grain, kNoGrain);
    else
        resample2xU8(r.pool, shape, grain, kNoGrain);
    forGrainyPixels(r, out, r.settings.noiseFullImage,
                    [&](int x, int y) { out.at(x, y) = clampU8(out.at(x, y) + grain.at(x, y) - kNoGrain); });
    return Status::ok;
}

}  // namespace

void addNoise(const RefocusObject& r, Plane<const uint8_t> source, Plane<uint8_t> out) {
    if (out.width != 2 * r.blurLevelMap.cols || out.height != 2 * r.blurLevelMap.rows) return;
    // A picture without grain is better than none.
    if (r.settings.addNoiseMode == 1) (void)addDetail(r, source, out);
    if (r.settings.addNoiseMode == 2) (void)addGrain(r, source, out);
}

}  // namespace tov
