// What the exported fits have in common: their arguments, and the working memory that callers bring.
#pragma once

#include <cstdint>
#include <span>

#include "base/buf.h"
#include "hdr/align/robust_fit.h"
#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {

/// Points of two frames, as hosts hand them over.
struct PointLists {
    const float *x1, *y1, *x2, *y2;
    int32_t count;
};

/// 5 `count` words: an order for the shuffle, then the matches.
struct FitRoom {
    std::span<uint32_t> order;
    std::span<FrameMatch> matches;

    FitRoom(uint32_t* work, const PointLists& points) {
        if (points.count < 1) return;
        const auto count = static_cast<size_t>(points.count);
        order = {work, count};
        matches = {reinterpret_cast<FrameMatch*>(work + count), count};
        for (size_t i = 0; i < count; ++i)
            matches[i] = {points.x1[i], points.y1[i], points.x2[i], points.y2[i]};
    }
};

/// Runs a fit with memory for its work.
template <class Fit>
int32_t withFitRoom(int32_t count, const Fit& fit) {
    const Buf<uint32_t> work = Buf<uint32_t>::alloc(int64_t{5} * std::max(count, 1));
    return work ? fit(work.data()) : TOV_NO_MEMORY;
}

/// The mean shift of too few points for a model.
inline void meanShift(std::span<const FrameMatch> matches, double& x, double& y) {
    x = y = 0;
    for (const FrameMatch& m : matches) {
        x += static_cast<double>(m.toX - m.x);
        y += static_cast<double>(m.toY - m.y);
    }
    const double count = static_cast<double>(std::max(matches.size(), size_t{1}));
    x /= count;
    y /= count;
}

}  // namespace tov
