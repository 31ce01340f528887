// The best of a pixel's costs, and how clearly it wins.
#pragma once

#include <algorithm>
#include <limits>
#include <type_traits>

#include "base/vec.h"
#include "engine/postproc/disparity.h"
#include "engine/postproc/subpixel.h"

namespace tov {

template <class T>
struct Winner {
    int index;  ///< of the smallest cost, the first among equals
    T best;
    T runnerUp;  ///< the smallest of all but the best and its two neighbours; the type's largest without any
};

/// Of 1 to kMostDisparities costs.
template <class T>
Winner<T> pickWinner(const T* costs, int count) {
    constexpr T kMost = std::numeric_limits<T>::max();
    constexpr int kLanes = 32 / sizeof(T);
    using Costs = Vec<T, kLanes>;
    using Index = std::make_unsigned_t<T>;
    using Indices = Vec<Index, kLanes>;
    T padded[kLanes];
    if (count < kLanes) {
        std::fill(std::copy_n(costs, count, padded), padded + kLanes, kMost);
        costs = padded;
        count = kLanes;
    }
    // The last lanes may come twice; that changes no minimum.
    const auto lowestOf = [&](auto start, auto&& lanes) __attribute__((always_inline)) {
        auto lowest = start;
        for (int i = 0; i < count; i += kLanes) lowest = vmin(lowest, lanes(std::min(i, count - kLanes)));
        return lowestLane(lowest);
    };
    const auto most = splat<Costs>(kMost);
    const auto none = splat<Indices>(std::numeric_limits<Index>::max());
    const auto indices = [](int i) __attribute__((always_inline)) {
        Indices all;
        for (int k = 0; k < kLanes; ++k) all[k] = static_cast<Index>(k);
        return all + static_cast<Index>(i);
    };
    const T best = lowestOf(most, [&](int i) { return load<Costs>(costs + i); });
    const int index =
        lowestOf(none, [&](int i) { return select(load<Costs>(costs + i) == best, indices(i), none); });
    const T runnerUp = lowestOf(most, [&](int i) {
        const Indices fromBefore = indices(i) - static_cast<Index>(index - 1);
        return select(fromBefore > 2, load<Costs>(costs + i), most);
    });
    return {index, best, runnerUp};
}

/// (runnerUp - best) / best with 14 fraction bits, at most 1; 0 where either cost is 0.
template <class T>
uint16_t uniquenessQ14(const Winner<T>& w) {
    if (w.best == 0 || w.runnerUp == 0) return 0;
    using Wide = std::conditional_t<sizeof(T) < 4, int32_t, int64_t>;  // no wider, as division takes long
    return static_cast<uint16_t>(std::min<Wide>((Wide{w.runnerUp} - w.best) * 16384 / w.best, 16384));
}

/// Refines a winner by its neighbours, mirrored at the ends of the range.
template <class T>
int winnerOffset(const T* costs, int count, int index) {
    if (count < 2) return 0;
    const T before = costs[index > 0 ? index - 1 : 1];
    const T after = costs[index < count - 1 ? index + 1 : count - 2];
    return subpixelOffset(before, costs[index], after);
}

}  // namespace tov
