// Convolutions that never mix maps.
#pragma once

#include "base/status.h"
#include "base/work_memory.h"
#include "tensor/maps.h"

namespace tov {

/// convolve() for as many groups as input maps: each of them has out.count / in.count output maps.
Status convolveEach(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                    Maps<float> out, MemorySource memory = nullptr);

}  // namespace tov
