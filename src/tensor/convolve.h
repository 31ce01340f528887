// Convolutions of the network engines, on the calling thread.
#pragma once

#include "base/status.h"
#include "tensor/maps.h"

namespace tov {

/// out[o] = bias[o] + the sum over the input maps i of o's group, and the taps of the window, of
/// weight[o][i][tap] times the pixel under the tap. The sum is formed in that order, each step fused. Maps
/// are divided among `groups` evenly, in order. `bias` may be null. Input and output don't overlap, and each
/// row of the output fits into what `window` makes of the input.
///
/// The only failure is missing memory.
Status convolve(Maps<const float> in, const Window& window, int groups, const float* weights,
                const float* bias, Maps<float> out);

}  // namespace tov
