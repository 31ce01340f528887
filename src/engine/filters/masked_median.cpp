#include "engine/filters/masked_median.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/filters/sliding_median.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// The first position from `x` on where the mask isn't 0, or `end`. Masks are mostly empty.
int nextSelected(const uint8_t* mask, int x, int end) {
    uint64_t eight = 0;
    for (; x + 8 <= end; x += 8) {
        std::memcpy(&eight, mask + x, sizeof eight);
        if (eight != 0) break;
    }
    while (x < end && mask[x] == 0) ++x;
    return x;
}

/// Calls write(x, y) for the pixels that `mask`, reduced by 2^shift, selects among the columns [left, right)
/// and the rows that are `radius` away from the border.
template <class Write>
void forSelected(Plane<const uint8_t> mask, int shift, int first, int end, int left, int right, Write write) {
    const int maskEnd = (right + (1 << shift) - 1) >> shift;
    for (int y = first; y < end; ++y) {
        const uint8_t* const row = mask.row(y >> shift);
        for (int i = left >> shift; (i = nextSelected(row, i, maskEnd)) < maskEnd; ++i) {
            const int stop = std::min((i + 1) << shift, right);
            for (int x = std::max(i << shift, left); x < stop; ++x) write(x, y);
        }
    }
}

/// Runs body(first, end) in bands over the rows whose windows lie inside the image.
template <class Body>
void forInnerRows(QcvParallelPool* pool, int height, int radius, int count, Body&& body) {
    forBands(pool, height, bands(count, count),
             [&](int first, int end, int) { body(std::max(first, radius), std::min(end, height - radius)); });
}

struct Sample {
    int32_t dx, dy;
    float weight;
};

/// The tables of maskedJointBilateral.
struct JointWeights {
    float luma[256];
    float chroma[511];  ///< by the sum of both differences
    Buf<Sample> samples;

    static float factor(float sigma) { return -0.5f / (sigma * sigma); }
    static float gauss(float factor, int squaredDistance) {
        return std::exp(factor * static_cast<float>(squaredDistance));
    }

    Status fill(PlatMemHandle mem, int reach, const JointBilateralSigmas& sigmas) {
        const int64_t side = int64_t{reach} + 1;
        samples = Buf<Sample>::alloc(side * side, mem);
        if (!samples) return Status::noMemory;
        for (int i = 0; i < 256; ++i) luma[i] = gauss(factor(sigmas.luma), i * i);
        for (int i = 0; i < 511; ++i) chroma[i] = gauss(factor(sigmas.chroma), i * i);
        Sample* next = samples.data();
        for (int dy = -reach; dy <= reach; dy += 2) {
            for (int dx = -reach; dx <= reach; dx += 2) {
                *next++ = {dx, dy, gauss(factor(sigmas.spatial), dx * dx + dy * dy)};
            }
        }
        return Status::ok;
    }
};

/// Weights by value. Only few values occur in a window, so the ones that do are marked.
struct WeightHistogram {
    float weights[256] = {};
    uint64_t occurs[4] = {};
    float total = 0;

    void add(uint8_t value, float weight) {
        weights[value] += weight;
        occurs[value / 64] |= uint64_t{1} << value % 64;
        total += weight;
    }

    /// The first value whose weight and that of all below it exceed half of the total.
    uint8_t median() const {
        const float half = total * 0.5f;
        float sum = 0;
        for (int word = 0; word < 4; ++word) {
            for (uint64_t left = occurs[word]; left != 0; left &= left - 1) {
                const int value = 64 * word + std::countr_zero(left);
                sum += weights[value];
                if (sum > half) return static_cast<uint8_t>(value);
            }
        }
        return 0;
    }
};

}  // namespace

void maskedMedian(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                  Plane<const uint8_t> mask, int radius) {
    forInnerRows(pool, src.height, radius, 16, [&](int first, int end) {
        SlidingMedian median(src, radius);
        forSelected(mask, 0, first, end, radius, src.width - radius,
                    [&](int x, int y) { dst.at(x, y) = median.at(x, y); });
    });
}

void maskedMedianHalfRes(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                         Plane<const uint8_t> mask, int radius) {
    const int left = roundUp(radius, 2);
    const int right = std::min(roundUp(src.width - left, 2), src.width - radius);
    forInnerRows(pool, src.height, radius, 16, [&](int first, int end) {
        SlidingMedian median(src, radius);
        forSelected(mask, 1, first, end, left, right, [&](int x, int y) {
            const int m = mask.at(x >> 1, y >> 1), weight = m + (m >> 7);
            dst.at(x, y) =
                static_cast<uint8_t>(((256 - weight) * dst.at(x, y) + weight * median.at(x, y) + 128) >> 8);
        });
    });
}

Status maskedJointBilateral(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> src,
                            Plane<const uint8_t> luma, Plane<const uint8_t> chroma, Plane<const uint8_t> mask,
                            Plane<uint8_t> dst, int window, int threshold,
                            const JointBilateralSigmas& sigmas) {
    const int reach = window / 2;
    JointWeights weights;
    TOV_TRY(weights.fill(mem, reach, sigmas));

    const auto estimate = [&](int x, int y) {
        const int l = luma.at(x, y), u = chroma.at(2 * x, y), v = chroma.at(2 * x + 1, y);
        WeightHistogram histogram;
        for (const Sample& s : weights.samples) {
            const int sx = x + s.dx, sy = y + s.dy;
            const uint8_t* const uv = &chroma.at(2 * sx, sy);
            const float weight = weights.luma[std::abs(luma.at(sx, sy) - l)] *
                                 weights.chroma[std::abs(uv[0] - u) + std::abs(uv[1] - v)] * s.weight;
            histogram.add(src.at(sx, sy), weight);
        }
        return histogram.median();
    };
    forInnerRows(pool, src.height, reach, 8, [&](int first, int end) {
        forSelected(mask, 0, first, end, reach, src.width - reach, [&](int x, int y) {
            if (src.at(x, y) > threshold) dst.at(x, y) = estimate(x, y);
        });
    });
    return Status::ok;
}

}  // namespace tov
