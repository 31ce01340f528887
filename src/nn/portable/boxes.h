// The geometry of single-shot detectors.
#pragma once

#include <algorithm>
#include <cmath>
#include <iterator>

#include "nn/graph/ops.h"

namespace tov::nn::portable {

struct Box {
    float x0, y0, x1, y1;
};

inline float area(const Box& b) { return (b.x1 - b.x0) * (b.y1 - b.y0); }

/// Common area over covered area.
inline float overlap(const Box& a, const Box& b) {
    if (a.x0 > b.x1 || b.x0 > a.x1 || a.y0 > b.y1 || b.y0 > a.y1) return 0;
    const float common =
        (std::min(a.x1, b.x1) - std::max(a.x0, b.x0)) * (std::min(a.y1, b.y1) - std::max(a.y0, b.y0));
    return common / (area(a) + area(b) - common);
}

/// The prior box moved and stretched by what the network says.
inline Box decode(const float* prior, const float* variance, const float* offset) {
    const float w = prior[2] - prior[0], h = prior[3] - prior[1];
    const float x = (prior[0] + prior[2]) * 0.5f + w * variance[0] * offset[0];
    const float y = (prior[1] + prior[3]) * 0.5f + h * variance[1] * offset[1];
    const float halfW = w * std::exp(variance[2] * offset[2]) * 0.5f;
    const float halfH = h * std::exp(variance[3] * offset[3]) * 0.5f;
    return {x - halfW, y - halfH, x + halfW, y + halfH};
}

/// The proposals of one cell, in the order in which detectors were trained on them.
struct CellBoxes {
    const PriorboxOp& op;
    float imageW, imageH;
    float* to;

    /// `Real` is what its corners are computed in.
    template <class Real>
    void add(Real x, Real y, Real w, Real h) {
        for (const Real v :
             {(x - w / 2) / imageW, (y - h / 2) / imageH, (x + w / 2) / imageW, (y + h / 2) / imageH}) {
            const auto corner = static_cast<float>(v);
            *to++ = op.clip ? (corner > 0 ? std::min(corner, 1.0f) : 0) : corner;
        }
    }
    /// addStretched(x, y, side, ratio) adds a box of the square's area, `ratio` times as wide as high.
    template <class AddStretched>
    void all(float x, float y, AddStretched addStretched) {
        for (uint32_t k = 0; k < op.min_size_count; ++k) {
            const float side = op.min_sizes[k];
            add(x, y, side, side);
            if (op.max_size_count > 0) {
                const float between = std::sqrt(side * op.max_sizes[k]);
                add(x, y, between, between);
            }
            for (uint32_t i = 0; i < op.aspect_ratio_count; ++i) {
                if (isStretched(op.aspect_ratios[i])) addStretched(x, y, side, op.aspect_ratios[i]);
            }
        }
    }
    static bool isStretched(float ratio) { return std::abs(double{ratio} - 1) >= 1e-6; }
};

/// How many boxes the record's sizes and ratios make for a cell; -1 for a record that says more than it
/// holds.
inline int64_t boxesPerCell(const PriorboxOp& op) {
    const bool known = op.min_size_count <= std::size(op.min_sizes) &&
                       op.aspect_ratio_count <= std::size(op.aspect_ratios) &&
                       (op.max_size_count == 0 || op.max_size_count == op.min_size_count);
    if (!known) return -1;
    int64_t each = op.max_size_count > 0 ? 2 : 1;
    for (uint32_t i = 0; i < op.aspect_ratio_count; ++i) each += CellBoxes::isStretched(op.aspect_ratios[i]);
    return each * op.min_size_count;
}

}  // namespace tov::nn::portable
