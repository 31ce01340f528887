/*
 * Computes penalties that grow out of a predicted disparity, and mixes such penalties into
 * matching costs. Both kernels tabulate penaltyAt by distance, find the index of each pixel's
 * prediction with centreOf and look up every disparity from there; the plain one also fades the
 * result towards the table's mean. disparityWeightPlain takes finished penalties and changes the
 * costs in place, so a second call would pull them further.
 */
#include "engine/variants/plain_weights.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/buf.h"
#include "engine/stereo/prior_guide.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// The index of the predicted disparity in a volume whose first one has the index `shift`.
int centreOf(int predicted, int count, int shift) {
    // Indices run against disparities: with count 64 and shift 0 a prediction of 10 has index 53,
    // one of 0 the last, 63. Clamping to shift and count - 1 keeps each distance shift + j -
    // centre within the tables, which have count entries.
    return std::clamp(count - 1 - predicted + shift, shift, count - 1);
}

}  // namespace

Status expWeightKernelBanded(QcvParallelPool* pool, Plane<const uint8_t> predicted, const int16_t* rows,
                             const int16_t* columns, int shift, const CostVolume<uint8_t>& penalties,
                             MatSize size) {
    const int count = penalties.dispCount;
    // std::clamp in centreOf needs shift to be at most count - 1.
    if (count < 1 || shift < 0 || shift >= count) return Status::invalid;
    const Buf<uint8_t> table = Buf<uint8_t>::alloc(count);
    if (!table) return Status::noMemory;
    // Rounded to the nearest, unlike the table of expWeightKernelPlain, which cuts fractions off.
    for (int k = 0; k < count; ++k) table[k] = static_cast<uint8_t>(penaltyAt(k) + 0.5f);
    forBands(pool, size.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < size.width; ++x) {
                const int centre = centreOf(predicted.at(columns[x], rows[y]), count, shift);
                uint8_t* const out = penalties.at(x, y);
                for (int j = 0; j < count; ++j) out[j] = table[std::abs(shift + j - centre)];
            }
        }
    });
    return Status::ok;
}

Status expWeightKernelPlain(Plane<const uint8_t> predicted, Plane<const int32_t> certainty, int rows,
                            int ofRows, int shift, const CostVolume<uint8_t>& penalties, int height) {
    const int count = penalties.dispCount;
    if (count < 1 || shift < 0 || shift >= count || ofRows < 1 || height < 1) return Status::invalid;
    const Buf<int> table = Buf<int>::alloc(count);
    if (!table) return Status::noMemory;
    float mean = 0;
    for (int k = 0; k < count; ++k) {
        table[k] = static_cast<int>(penaltyAt(k));
        mean += static_cast<float>(table[k]) / static_cast<float>(count);
    }
    for (int y = 0; y < predicted.height; ++y) {
        // Rounds by adding half the divisor: row 5 with 3 rows for 4 gives (30 + 4) / 8 = 4. Where
        // several rows meet in one, the last overwrites the others; where rows spread out, those
        // between stay unwritten.
        const int to = static_cast<int>((int64_t{2} * y * rows + ofRows) / (int64_t{2} * ofRows));
        for (int x = 0; x < predicted.width; ++x) {
            const int centre = centreOf(predicted.at(x, y), count, shift);
            const float certain = static_cast<float>(certainty.at(x, y)) / 16384;
            uint8_t* const out = penalties.at(x, std::min(to, height - 1));
            for (int j = 0; j < count; ++j) {
                const auto full = static_cast<float>(table[std::abs(shift + j - centre)]);
                // A certainty from 0 to 16384 stays between the mean and the full penalty: mean
                // 10, full 24 and certainty 8192 give 17.
                out[j] = static_cast<uint8_t>(mean + (full - mean) * certain + 0.5f);
            }
        }
    }
    return Status::ok;
}

void disparityWeightPlain(const CostVolume<uint8_t>& costs, const CostVolume<const uint8_t>& penalties,
                          Plane<const uint8_t> texture, const PriorView& prior) {
    for (int y = 0; y < texture.height; ++y) {
        for (int x = 0; x < texture.width; ++x) {
            const int u = prior.columns[x], v = prior.rows[y];
            if (texture.at(x, y) > 9 || prior.depth.at(u, v) == 0 || prior.excluded.at(u, v) != 0 ||
                prior.usable.at(u, v) < 255)
                continue;
            const double share = prior.weight.at(u, v) / 255.0;
            uint8_t* const cost = costs.at(x, y);
            const uint8_t* const penalty = penalties.at(x, y);
            for (int i = 0; i < costs.dispCount; ++i) {
                // Weight 0 leaves the cost as it is, even for a penalty of 0, since pow(0, 0) is
                // 1. Weight 51 is a share of 0.2, so cost 32 and penalty 1 give 16. The result
                // lies between the two and fits into 8 bits.
                const double mixed = std::pow(penalty[i], share) * std::pow(cost[i], 1 - share);
                cost[i] = static_cast<uint8_t>(mixed + 0.5);
            }
        }
    }
}

}  // namespace tov
