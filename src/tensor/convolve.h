// Convolutions of the network engines, on the calling thread.
#pragma once

#include "base/status.h"
#include "base/work_memory.h"
#include "tensor/lanes.h"
#include "tensor/maps.h"

namespace tov {

/// out[o] = bias[o] + the sum over the input maps i of o's group, and the taps of the window, of
/// weight[o][i][tap] times the pixel under the tap. The sum is formed in that order, taps row by row. There
/// is one exception: where products are fused and groups have a single input map, 5 x 5 windows go column by
/// column if they aren't dilated and move by one pixel, or by two, in both directions. Maps are divided among
/// `groups` evenly, in order. `bias` may be null. Input and output don't overlap.
///
/// The only failure is missing memory, which it takes from `memory`.
Status convolve(Maps<const float> in, const Window& window, int groups, const float* weights,
                const float* bias, Maps<float> out, Rounding rounding = Rounding::fused,
                MemorySource memory = nullptr);

/// The same for one group, and always row by row: a single input map isn't told from any other.
Status convolveGroup(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                     Maps<float> out, Rounding rounding = Rounding::fused, MemorySource memory = nullptr);

}  // namespace tov
