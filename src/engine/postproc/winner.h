// The best of a pixel's costs, and how clearly it wins.
#pragma once

#include <algorithm>
#include <limits>

#include "base/numeric.h"
#include "engine/postproc/subpixel.h"

namespace tov {

template <class T>
struct Winner {
    int index;  ///< of the smallest cost, the first among equals
    T best;
    T runnerUp;  ///< the smallest of all but the best and its two neighbours; the type's largest without any
};

inline constexpr int kMostCosts = 256;

/// At most kMostCosts of them.
template <class T>
Winner<T> pickWinner(const T* costs, int count) {
    constexpr T kMost = std::numeric_limits<T>::max();
    T all[kMostCosts + 2];
    T* const copy = all + 1;  // with room for the neighbours of the first and the last
    std::copy_n(costs, count, copy);
    const auto smallest = [&] {
        T least = kMost;
        for (int i = 0; i < count; ++i) least = std::min(least, copy[i]);
        return least;
    };
    const T best = smallest();
    const auto index = static_cast<int>(std::find(copy, copy + count, best) - copy);
    copy[index - 1] = copy[index] = copy[index + 1] = kMost;
    return {index, best, smallest()};
}

/// (runnerUp - best) / best with 14 fraction bits, at most 1; 0 where either cost is 0.
template <class T>
uint16_t uniquenessQ14(const Winner<T>& w) {
    if (w.best == 0 || w.runnerUp == 0) return 0;
    return static_cast<uint16_t>(std::min<int64_t>((int64_t{w.runnerUp} - w.best) * 16384 / w.best, 16384));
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
