/*
 * Gathers counts or extremes over a region of a map and reports them, or replaces disparities by
 * codes where counts or given limits speak against them. Parallel passes that gather give every
 * band of rows results of its own and merge them afterwards, so bands share nothing they write.
 * Values below 16 minDisp are codes, which the disparity statistics leave out and the filters
 * leave alone.
 */
#include "engine/postproc/histogram.h"

#include <algorithm>
#include <limits>

#include "base/numeric.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

constexpr int kBins = 256;

/// The share of `total` that counts as rare, rounded.
uint32_t rareBelow(uint32_t total, float fraction) {
    // The added half turns truncation into rounding: 1 % of 370 is 3.7, and 4.2 becomes 4. An
    // empty map gives 0, and no unsigned count is below that.
    return truncSat<uint32_t>(static_cast<float>(total) * fraction + 0.5f);
}

template <class T, class Body>
void forPixels(Plane<T> map, const Region& region, int first, int end, Body&& body) {
    for (int y = first; y < end; ++y) {
        T* const row = map.row(y);
        const Range span = region.span(y);
        for (int x = span.begin; x < span.end; ++x) body(row[x]);
    }
}

}  // namespace

void disparityHistogramFilter(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                              int minDisp, int low, int high, float fraction) {
    // The shift rounds down for negative values too: with minDisp -16, -250 becomes -16 and falls
    // into bin 0. Codes can give negative bins, so a caller has to exclude or clamp them.
    const auto bin = [&](int value) { return std::min((value >> 4) - minDisp, kBins - 1); };
    const WorkBands rows = splitRowsByWork(region);
    uint32_t counts[WorkBands::kMost][kBins] = {};
    forBands(pool, region.height, rows, [&](int first, int end, int band) {
        forPixels(disparity, region, first, end, [&](int value) { ++counts[band][std::max(bin(value), 0)]; });
    });
    // Bin 0 holds the smallest disparity and all codes; neither counts.
    uint32_t sums[kBins] = {}, total = 0;
    for (const uint32_t* count : counts) {
        for (int i = 1; i < kBins; ++i) {
            sums[i] += count[i];
            total += count[i];
        }
    }
    uint32_t nearby[kBins] = {};
    // Both end bins keep 0, so a disparity there that is outside the limits is rare whenever
    // `rare` is above 0.
    for (int i = 1; i < kBins - 1; ++i) nearby[i] = sums[i - 1] + sums[i] + sums[i + 1];

    const uint32_t rare = rareBelow(total, fraction);
    const int16_t code = invalidCode(minDisp, Invalid::outOfRange);
    forBands(pool, region.height, rows, [&](int first, int end, int) {
        forPixels(disparity, region, first, end, [&](int16_t& value) {
            const bool outside = value >= 16 * minDisp && (value < low || value > high);
            // `outside` is tested first because it is false for codes, whose bin could be
            // negative.
            if (outside && nearby[bin(value)] < rare) value = code;
        });
    });
}

void disparityClusterFilter(DisparityMap16 disparity, const Region& region, int minDisp, int dispCount,
                            float fraction) {
    const auto bin = [&](int value) {
        const int offset = value - 16 * minDisp;
        // Rounds to the nearest bin: with 64 disparities, offset 512 gives (130560 + 512) / 1024 =
        // 128, and the last offset, 1023, gives 255.
        return std::min(div0(255 * offset + 8 * dispCount, 16 * dispCount), kBins - 1);
    };
    uint32_t counts[kBins] = {}, total = 0;
    forPixels(disparity, region, 0, region.height, [&](int value) {
        if (value < 16 * minDisp) return;
        ++counts[bin(value)];
        ++total;
    });
    const uint32_t rare = rareBelow(total, fraction);
    // Empties each unbroken run of used bins that is too small. With counts 0, 5, 3, 0, 90 and
    // `rare` 9, the run of 8 is cleared and the 90 stay. At an unused bin the run has no length,
    // and the last line steps over it.
    for (int i = 0; i < kBins;) {
        const int begin = i;
        uint32_t size = 0;
        while (i < kBins && counts[i] != 0) size += counts[i++];
        if (size < rare) std::fill(counts + begin, counts + i, 0u);
        if (i == begin) ++i;
    }
    const int16_t code = invalidCode(minDisp, Invalid::smallCluster);
    forPixels(disparity, region, 0, region.height, [&](int16_t& value) {
        // Every disparity was counted in its bin, so a bin that is empty now belonged to a cleared
        // run.
        if (value >= 16 * minDisp && counts[bin(value)] == 0) value = code;
    });
}

void invalidateOutOfRangeMT(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                            int minDisp, int low, int high) {
    const int16_t code = invalidCode(minDisp, Invalid::outOfRange);
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        forPixels(disparity, region, first, end, [&](int16_t& value) {
            const bool outside = value >= 16 * minDisp && (value < low || value > high);
            value = outside ? code : value;
        });
    });
}

void disparityMinMax(QcvParallelPool* pool, Plane<const int16_t> disparity, const Region& region, int minDisp,
                     int* min, int* max) {
    constexpr int16_t kMost = std::numeric_limits<int16_t>::max(),
                      kLeast = std::numeric_limits<int16_t>::min();
    const WorkBands rows = splitRowsByWork(region);
    int16_t smallest[WorkBands::kMost], largest[WorkBands::kMost];
    std::fill_n(smallest, rows.count, kMost);
    std::fill_n(largest, rows.count, kLeast);
    const int lowest = 16 * minDisp;
    forBands(pool, region.height, rows, [&](int first, int end, int band) {
        int16_t least = kMost, most = kLeast;
        forPixels(disparity, region, first, end, [&](int16_t value) {
            least = std::min(least, value >= lowest ? value : kMost);
            most = std::max(most, value >= lowest ? value : kLeast);
        });
        smallest[band] = least;
        largest[band] = most;
    });
    *min = *std::min_element(smallest, smallest + rows.count);
    *max = *std::max_element(largest, largest + rows.count);
}

void nonzeroPercentilesU8(QcvParallelPool* pool, Plane<const uint8_t> levels, const Region& region,
                          int perMille, int* low, int* high) {
    const WorkBands rows = splitRowsByWork(region);
    uint32_t bandCounts[WorkBands::kMost][kBins] = {}, counts[kBins] = {};
    forBands(pool, region.height, rows, [&](int first, int end, int band) {
        forPixels(levels, region, first, end, [&](uint8_t level) { ++bandCounts[band][level]; });
    });
    // Level 0 is left out here, so `total` counts nonzero levels alone.
    for (const uint32_t* const count : bandCounts)
        for (int i = 1; i < kBins; ++i) counts[i] += count[i];
    int64_t total = 0;
    for (const uint32_t count : counts) total += count;
    const int64_t skipped = (total * perMille + 500) / 1000;

    // Each walk stops at the first level that brings the sum above `skipped`: with 10 to skip, 4
    // pixels at level 3 and 7 at level 5 make `low` 5. Without counts the sum stays 0, and the
    // walks run to 255 and 0.
    int64_t sum = 0;
    *low = 0;
    while (*low < kBins - 1 && (sum += counts[*low]) <= skipped) ++*low;
    sum = 0;
    *high = kBins - 1;
    while (*high > 0 && (sum += counts[*high]) <= skipped) --*high;
}

}  // namespace tov
