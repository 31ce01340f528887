// What becomes of chroma when its pixel gets another luma.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

/// The luma that chroma is scaled for when its pixel goes from `from` to `to`: less than `to` between them,
/// since full scaling makes lit shadows gaudy.
constexpr int chromaLuma(int from, int to) {
    to = std::min(to, 5 * from >> 1);
    if (4 * to < from) to = from >> 2;
    if (to < from) return to < 64 ? ((from + 64 - to) * to + 32) >> 6 : from;
    if (to < 32) return from;
    const int share = std::min(to - 32, 128);
    return ((128 - share) * from + share * to + 64) >> 7;
}

/// Nearly grey pixels stay so: there it is mostly noise that would grow.
inline int calmChroma(int d, int scaled) { return ((8 - std::abs(d)) * d + std::abs(d) * scaled + 4) >> 3; }

/// Scales the chroma of every pixel for a luma that has gone from `from` to `to`.
void adjustChroma(QcvParallelPool* pool, Plane<uint8_t> u, Plane<uint8_t> v, Plane<const uint8_t> from,
                  Plane<const uint8_t> to);

}  // namespace tov
