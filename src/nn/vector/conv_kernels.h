// The convolutions that have a version of their own, float and 8-bit: what calls them, and which one serves
// an operator. classes.def lists operators, conv_kernels.def lists these.
//
// One call computes one group of one image, or all maps where each of them is its own group. Pads are part of
// the input already, with the rows and columns that the outputs see. No activation is applied.
#pragma once

#include "nn/graph/ops.h"
#include "tensor/maps.h"
#include "tovalin/export.h"

namespace tov::nn::vector {

/// Rows lie close together, planes a multiple of 4 floats apart. The 1x1 kernels read the input's height and
/// width, the others the input's width and the output's sides.
struct FloatConv {
    const float* input;
    int32_t inputChannels, inputHeight, inputWidth, inputPlane;
    float* output;
    int32_t outputChannels, outputHeight, outputWidth, outputPlane;
    const float* weights;  ///< output channel, input channel, row, column
    const float* bias;     ///< one for each output channel, read if the flag is 1
    int32_t biasFlag;
};

/// Rows are a multiple of 8 bytes apart. In their gaps the output holds anything afterwards.
struct ByteConv {
    const uint8_t* input;
    int32_t inputChannels, inputHeight, inputWidth, inputRow, inputPlane;
    uint8_t* output;
    int32_t outputChannels, outputHeight, outputWidth, outputRow, outputPlane;
    int32_t biasFlag;
    const uint8_t* weights;
    const int32_t* bias;  ///< read unless the flag is 0
    uint8_t weightZero, outputZero;
    int32_t multiplier, shift;
    int32_t* scratch;  ///< unused
};

/// Which maps an output map sees: those of its group, or one.
enum Mapping { kMixed, kEach };

/// The kernel for an operator among a list of them, null if there is none. They have one stride and one
/// dilation for both directions.
template <class Kernel, size_t kCount>
const Kernel* findKernel(const Kernel (&kernels)[kCount], const ConvOp& op, Mapping maps) {
    for (const Kernel& k : kernels) {
        const auto height = static_cast<uint32_t>(k.height), width = static_cast<uint32_t>(k.width),
                   stride = static_cast<uint32_t>(k.stride), dilation = static_cast<uint32_t>(k.dilation);
        if (k.maps == maps && height == op.kernel_h && width == op.kernel_w && stride == op.stride_h &&
            stride == op.stride_w && dilation == op.dilation_h && dilation == op.dilation_w) {
            return &k;
        }
    }
    return nullptr;
}

}  // namespace tov::nn::vector

TOV_C_BEGIN

/// 0, or 1 if memory is missing.
#define FLOAT_KERNEL(function, ...) TOV_API uint32_t function(const tov::nn::vector::FloatConv* conv);
#define BYTE_KERNEL(function, ...) TOV_API uint32_t function(const tov::nn::vector::ByteConv* conv);
#include "nn/vector/conv_kernels.def"
#undef FLOAT_KERNEL
#undef BYTE_KERNEL

TOV_C_END
