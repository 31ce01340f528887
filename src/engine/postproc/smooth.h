// The matcher's names for what engine/mat/smooth.h does.
#pragma once

#include "engine/mat/smooth.h"

namespace tov {

inline Status boxMean3x3MT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return mean3x3Band(pool, src, dst);
}

}  // namespace tov
