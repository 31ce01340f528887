#include "engine/refocus/noise.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "engine/filters/median.h"
#include "engine/filters/resample.h"
#include "engine/refocus/noise_tables.h"
#include "imgproc/parallel/bands.h"
#include "mat/box_filter.h"
#include "mat/scratch_maps.h"
#include "mat/smooth.h"

namespace tov {
namespace {

constexpr int kNoGrain = 128;

/// out += noise(x, y) for the pixels that are blurred or near a depth edge, or for all.
template <class Noise>
void addToBlurred(const RefocusObject& r, Plane<uint8_t> out, bool everywhere, Noise noise) {
    const int lowest = everywhere ? 0 : r.blurLevelMin <= 2 ? 1 : 2;
    constexpr int kChunk = 256;
    forBands(r.pool, out.height, bands(8), [&](int first, int end, int) {
        uint8_t chosen[kChunk];
        for (int y = first; y < end; ++y)
            for (int x = 0; x < out.width; x += kChunk) {
                const int count = std::min(kChunk, out.width - x);
                const uint8_t* const level = r.blurLevelMap.row(y / 2) + x / 2;
                const uint8_t* const edge = r.depthEdgeMap.row(y / 2) + x / 2;
                uint8_t* const to = out.row(y) + x;
                for (int i = 0; i < count / 2; ++i)
                    chosen[2 * i] = chosen[2 * i + 1] = (level[i] >= lowest) | (edge[i] != 0);
                for (int i = 0; i < count; ++i) {
                    const int sum = to[i] + noise(x + i, y);
                    to[i] = chosen[i] ? clampU8(sum) : to[i];
                }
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
    addToBlurred(r, out, false, [=](int x, int y) {
        const int residual = source.at(x, y) - mean.at(x, y);
        return std::abs(residual) <= threshold ? residual : 0;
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
    /// For an entry of noiseIndexTable.
    uint8_t operator()(uint16_t random) const {
        const float at = static_cast<float>(count_) / 4096 * static_cast<float>(random) + 0.5f;
        return values_[std::min(static_cast<int>(at), count_ - 1)];
    }
    bool empty() const { return count_ == 0; }

  private:
    static constexpr int kEntries = 2250, kRoom = kEntries + 128;
    uint8_t values_[kRoom];
    int count_ = 0;
};

/// Multiplies with carry: the next number is in the lower half of the state, the carry in the upper one.
class NoiseRandom {
  public:
    explicit NoiseRandom(uint32_t seed) : state_(seed ? seed : UINT32_MAX) {}
    uint32_t operator()() {
        state_ = (state_ & UINT32_MAX) * 4164903690 + (state_ >> 32);
        return static_cast<uint32_t>(state_);
    }

  private:
    uint64_t state_;
};

/// entry(n) for every number of a table, and the first ones once more, so that it serves rows of any width.
template <class Number, size_t Size, class Entry>
Buf<uint8_t> rollOut(const std::array<Number, Size>& numbers, int width, Entry entry) {
    Buf<uint8_t> entries = Buf<uint8_t>::alloc(int64_t{Size} + width);
    for (int64_t i = 0; i < entries.size(); ++i) entries[i] = entry(numbers[static_cast<size_t>(i) % Size]);
    return entries;
}

/// Where a row begins in it. Wide rows leave few places before the repetition, and rows that are alike make
/// stripes: these begin anywhere.
uint32_t placeIn(const Buf<uint8_t>& entries, int width, uint32_t random) {
    const int64_t size = entries.size() - width, places = size - width;
    return random % static_cast<uint32_t>(places < size / 8 ? size : places);
}

/// Where `mask` is 255; it is 0 elsewhere.
void takeGrain(const uint8_t* grain, const uint8_t* mask, int width, uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x)
        out[x] = static_cast<uint8_t>(kNoGrain + ((grain[x] - kNoGrain) & mask[x]));
}

/// Fills `field` with grain; the share `rejected` of its pixels gets none. The same picture always gets the
/// same grain.
Status drawGrain(QcvParallelPool* pool, const GrainTable& table, float rejected, Plane<const uint8_t> source,
                 Plane<uint8_t> field) {
    const int width = field.width, limit = static_cast<int>(rejected * 32767 + 0.5f);
    const Buf<uint8_t> accepted =
        rollOut(noiseAcceptTable(), width, [=](int n) { return n > limit ? 255 : 0; });
    const Buf<uint8_t> grain = rollOut(noiseIndexTable(), width, table);
    if (!accepted || !grain) return Status::noMemory;

    const int scale = source.height / field.height;
    forBands(pool, field.height, bands(8), [&](int first, int end, int) {
        NoiseRandom random(source.at(0, scale * first));
        for (int y = first; y < end; ++y) {
            const uint8_t* const s = source.row(scale * y);
            const uint8_t* const from = grain.data() + placeIn(grain, width, NoiseRandom(random() + s[0])());
            const uint8_t* const mask =
                accepted.data() + placeIn(accepted, width, NoiseRandom(random() + s[1])());
            takeGrain(from, mask, width, field.row(y));
        }
    });
    return Status::ok;
}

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

    TOV_TRY(drawGrain(r.pool, table, rejected, source, raw));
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
    addToBlurred(r, out, r.settings.noiseFullImageFlag,
                 [=](int x, int y) { return grain.at(x, y) - kNoGrain; });
    return Status::ok;
}

}  // namespace

void addNoiseMT(const RefocusObject& r, Plane<const uint8_t> source, Plane<uint8_t> out) {
    if (out.width != 2 * r.blurLevelMap.cols || out.height != 2 * r.blurLevelMap.rows) return;
    // A picture without grain is better than none.
    if (r.settings.addNoiseMode == 1) (void)addDetail(r, source, out);
    if (r.settings.addNoiseMode == 2) (void)addGrain(r, source, out);
}

}  // namespace tov
