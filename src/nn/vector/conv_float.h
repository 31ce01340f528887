// Float convolutions with a kernel of their own, on maps whose pads aren't there yet.
#pragma once

#include "base/status.h"
#include "base/work_memory.h"
#include "nn/vector/conv_kernels.h"

namespace tov::nn::vector {

/// One group, or all maps where each of them is its own.
struct FloatLayer {
    Maps<const float> in;
    Window window;
    const float *weights, *bias;  ///< the bias may be null
    Maps<float> out;
    MemorySource memory = nullptr;
};

struct FloatKernel;

/// The kernel for an operator, null if there is none.
const FloatKernel* floatKernel(const ConvOp& op, Mapping maps);

/// The only failure is missing memory.
Status convolve(const FloatKernel& kernel, const FloatLayer& layer);
/// For any window, with sums as kernels for large ones have them.
Status convolveWindows(const FloatLayer& layer);

}  // namespace tov::nn::vector
