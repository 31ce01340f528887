// The weights and the weighted median of joint bilateral filters.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "base/buf.h"
#include "base/plane.h"
#include "base/status.h"
#include "engine/filters/joint_bilateral.h"

namespace tov {

/// A place in the window, and its weight by distance.
struct JointSample {
    int32_t dx, dy;
    float weight;
};

inline float gauss(float sigma, int squaredDistance) {
    return std::exp(-0.5f / (sigma * sigma) * static_cast<float>(squaredDistance));
}

/// Every `stride`-th row and column up to `reach` away; without memory, nothing.
inline Buf<JointSample> sampleWindow(int reach, int stride, float sigma) {
    const int64_t side = 2 * int64_t{reach} / stride + 1;
    Buf<JointSample> samples = Buf<JointSample>::alloc(side * side);
    if (!samples) return samples;
    JointSample* next = samples.data();
    for (int dy = -reach; dy <= reach; dy += stride) {
        for (int dx = -reach; dx <= reach; dx += stride) *next++ = {dx, dy, gauss(sigma, dx * dx + dy * dy)};
    }
    return samples;
}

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

/// Weighs by a luma and a chroma plane.
struct JointWeights {
    float luma[256];
    float chroma[511];  ///< by the sum of both differences
    Buf<JointSample> samples;

    Status fill(int reach, int stride, const JointBilateralSigmas& sigmas) {
        samples = sampleWindow(reach, stride, sigmas.spatial);
        if (!samples) return Status::noMemory;
        for (int i = 0; i < 256; ++i) luma[i] = gauss(sigmas.luma, i * i);
        for (int i = 0; i < 511; ++i) chroma[i] = gauss(sigmas.chroma, i * i);
        return Status::ok;
    }

    /// pairAt(x, y) is the pixel's chroma.
    template <class PairAt>
    uint8_t median(Plane<const uint8_t> src, Plane<const uint8_t> lumas, PairAt&& pairAt, int x,
                   int y) const {
        const int l = lumas.at(x, y);
        const ChromaPair c = pairAt(x, y);
        WeightHistogram histogram;
        for (const JointSample& s : samples) {
            const int sx = x + s.dx, sy = y + s.dy;
            const ChromaPair p = pairAt(sx, sy);
            const float weight = luma[std::abs(lumas.at(sx, sy) - l)] *
                                 chroma[std::abs(p.v - c.v) + std::abs(p.u - c.u)] * s.weight;
            histogram.add(src.at(sx, sy), weight);
        }
        return histogram.median();
    }
};

}  // namespace tov
