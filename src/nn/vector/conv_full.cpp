/*
 * Computes convolutions of maps that don't mix, with a window as large as the image, so that each
 * map gives one dot product of its pixels and its weights. The float routine refuses a window of
 * another size, the byte one takes the window from the image itself. Both find weights packed map
 * after map and step through input and output by their plane distances.
 */
#include "nn/vector/conv_full.h"

#include <algorithm>

#include "base/vec.h"
#include "nn/vector/op.h"

using namespace tov;
using namespace tov::nn::vector;

uint32_t mf_TovN_Conv_Full_Neon_FL(const FloatConv* conv, int32_t kernelHeight, int32_t kernelWidth) {
    const FloatConv& c = *conv;
    if (kernelHeight != c.inputHeight || kernelWidth != c.inputWidth) {
        return static_cast<uint32_t>(fail(
            {"mf_TovN_Conv_Full_Neon_FL", 1}, nn::NetStatus::invalid,
            "input size or kernel error iKnlSize_h: %d,  iInpImgHgt: %d, iKnlSize_w: %d, iInpImgWth: %d \n",
            kernelHeight, c.inputHeight, kernelWidth, c.inputWidth));
    }
    const ptrdiff_t size = static_cast<ptrdiff_t>(kernelHeight) * kernelWidth;
    for (ptrdiff_t o = 0; o < c.outputChannels; ++o) {
        const float* const in = c.input + o * c.inputPlane;
        const float* const weights = c.weights + o * size;
        const float bias = c.biasFlag == 1 ? c.bias[o] : 0;
        f32x4 sums{};
        ptrdiff_t i = 0;
        // Four running sums, added from the first lane to the last, then the bias, then what is
        // left over; another order would round differently. A 7x7 window gives 12 vectors for 48
        // values and leaves one to the scalar loop.
        for (; i + 4 <= size; i += 4) sums += load<f32x4>(in + i) * load<f32x4>(weights + i);
        float sum = ((sums[0] + sums[1]) + sums[2]) + sums[3] + bias;
        for (; i < size; ++i) sum += in[i] * weights[i];
        float* const out = c.output + o * c.outputPlane;
        // This covers the first value too, so the sum has to be stored after it.
        std::fill_n(out, c.outputPlane, bias);
        out[0] = sum;
    }
    return 0;
}

void nn::vector::convolveWhole(const ByteConv& c) {
    const float scale = scaleOf(c.multiplier, static_cast<uint32_t>(c.shift));
    const ptrdiff_t size = static_cast<ptrdiff_t>(c.inputHeight) * c.inputWidth;
    for (ptrdiff_t o = 0; o < c.outputChannels; ++o) {
        const uint8_t* const in = c.input + o * c.inputPlane;
        const uint8_t* const weights = c.weights + o * size;
        // Products reach 255 * 255, so 32 bits could overflow after some 33000 pixels.
        int64_t sum = 0;
        for (int y = 0; y < c.inputHeight; ++y) {
            for (int x = 0; x < c.inputWidth; ++x) {
                sum += (weights[y * c.inputWidth + x] - c.weightZero) *
                       in[static_cast<ptrdiff_t>(y) * c.inputRow + x];
            }
        }
        const int32_t bias = c.biasFlag ? c.bias[o] : 0;
        const auto offset = static_cast<float>(c.outputZero + 0.5 + double{static_cast<float>(bias) * scale});
        c.output[o * c.outputPlane] = toByte(static_cast<float>(sum) * scale + offset);
    }
}
