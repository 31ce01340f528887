// The best of a pixel's costs, and how clearly it wins.
#pragma once

#include <algorithm>
#include <limits>

#include "engine/postproc/subpixel.h"

namespace tov {

template <class T>
struct Winner {
    int index;  ///< of the smallest cost, the first among equals
    T best;
    T runnerUp;  ///< the smallest of all but the best and its two neighbours; the type's largest without any
};

template <class T>
Winner<T> pickWinner(const T* costs, int count) {
    T best = costs[0];
    for (int i = 1; i < count; ++i) best = std::min(best, costs[i]);
    int index = count;
    for (int i = 0; i < count; ++i) index = std::min(index, costs[i] == best ? i : count);
    T runnerUp = std::numeric_limits<T>::max();
    for (int i = 0; i < index - 1; ++i) runnerUp = std::min(runnerUp, costs[i]);
    for (int i = index + 2; i < count; ++i) runnerUp = std::min(runnerUp, costs[i]);
    return {index, best, runnerUp};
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
