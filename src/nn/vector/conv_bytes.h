// 8-bit convolutions with a kernel of their own, on maps whose pads aren't there yet.
//
// A byte times a weight's distance from its zero fits into 17 bits, so floats hold 256 of these products
// exactly, in any order. That lets the fast float convolutions do the work.
#pragma once

#include "base/status.h"
#include "base/work_memory.h"
#include "nn/vector/conv_kernels.h"

namespace tov::nn::vector {

struct ByteLayer {
    Maps<const uint8_t> in;
    Window window;  ///< outside are bytes, too
    const uint8_t* weights;
    uint8_t weightZero;
    const int32_t* bias;  ///< may be null
    float scale;          ///< of the sums, as scaleOf() gives it
    uint8_t outZero;
    Maps<uint8_t> out;
    MemorySource memory = nullptr;
};

struct ByteKernel;

/// The kernel for an operator, null if there is none.
const ByteKernel* byteKernel(const ConvOp& op, Mapping maps);

/// The only failure is missing memory.
Status convolve(const ByteKernel& kernel, const ByteLayer& layer);

}  // namespace tov::nn::vector
