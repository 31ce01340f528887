/*
 * Computes float convolutions in plain steps, one for any window and one for a window that covers
 * the image. The first turns its many arguments into a window description, checks that the output
 * size follows from the input, pads, stride and dilation, and only then hands over to the shared
 * convolution. The second is a dot product for each channel. Failures are reported through one
 * helper and come back as plain numbers.
 */
#include "nn/vector/conv_reference.h"

#include "nn/vector/op.h"
#include "tensor/convolve.h"

using namespace tov;
using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

constexpr const char* kName = "mf_TovN_Conv_C_FL";

uint32_t refused(Place place, const char* format, auto... arguments) {
    return static_cast<uint32_t>(fail(place, NetStatus::invalid, format, arguments...));
}

// The number of window positions along one side: 7 pixels, kernel 3, stride 2 and dilation 1 give
// (7 - 1 - 2) / 2 + 1 = 3. The input must be at least as long as the dilated kernel, since
// division rounds towards zero: 2 pixels would give -1 / 2 + 1 = 1 instead of none.
int reached(int in, int kernel, int stride, int dilation) {
    return (in - 1 - (kernel - 1) * dilation) / stride + 1;
}

}  // namespace

uint32_t mf_TovN_Conv_C_FL(const float* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                           int32_t inPlane, float* out, int32_t outChannels, int32_t outHeight,
                           int32_t outWidth, int32_t outPlane, const float* weights, const float* bias,
                           int32_t biasFlag, int32_t kernelHeight, int32_t kernelWidth, int32_t strideY,
                           int32_t strideX, int32_t dilationY, int32_t dilationX, int32_t padTop,
                           int32_t padLeft, int32_t padBottom, int32_t padRight, int32_t borderType,
                           float borderValue) {
    Window window{kernelHeight, kernelWidth, strideY, strideX, dilationY, dilationX};
    int height = inHeight, width = inWidth;
    // Without a positive pad the border type isn't looked at, so it may hold anything then.
    if (padTop > 0 || padLeft > 0 || padBottom > 0 || padRight > 0) {
        const Place border{"mf_TovN_MakeBorder3D_C_FL", 1};
        const auto closing = [] { return refused({kName, 2}, "%s", "Error: mf_TovN_MakeBorder3D_C_FL."); };
        if (borderType < 0 || borderType > 1) {
            refused(border, "Error: the padding type (%d).\n", borderType);
            return closing();
        }
        if (padTop < 0 || padLeft < 0 || padBottom < 0 || padRight < 0) {
            refused(border, "Error: Padding(Top, Left, Bottom, Right): %d %d %d %d\n", padTop, padLeft,
                    padBottom, padRight);
            return closing();
        }
        // Only the top and left pads go into the window, as they shift its start. The bottom and
        // right ones count in the size check alone.
        window.top = padTop;
        window.left = padLeft;
        window.outside = borderValue;
        window.repeatEdge = borderType == 1;
        height += padTop + padBottom;
        width += padLeft + padRight;
    }
    // The order matters: strides are tested before they divide, and the kernel's reach before
    // reached(), which needs an input that is long enough.
    if (strideY < 1 || strideX < 1 || height <= (kernelHeight - 1) * dilationY ||
        width <= (kernelWidth - 1) * dilationX ||
        reached(height, kernelHeight, strideY, dilationY) != outHeight ||
        reached(width, kernelWidth, strideX, dilationX) != outWidth) {
        return refused({kName, 3}, "%x \n", 2u);
    }
    const Status status =
        convolve({in, inChannels, inHeight, inWidth, inPlane, inWidth}, window, 1, weights,
                 biasFlag == 1 ? bias : nullptr, {out, outChannels, outHeight, outWidth, outPlane, outWidth},
                 Rounding::separate);
    if (status == Status::ok) return 0;
    return static_cast<uint32_t>(fail({kName, 4}, NetStatus::noMemory, "%x \n", 1u));
}

uint32_t mf_TovN_FullConv_C_FL(const float* in, int32_t channels, int32_t height, int32_t width, int32_t,
                               float* out, int32_t, int32_t, int32_t, int32_t, int32_t kernelHeight,
                               int32_t kernelWidth, const float* weights, const float* bias) {
    if (kernelHeight != height || kernelWidth != width) {
        return refused({"mf_TovN_FullConv_C_FL", 1},
                       "input size or kernel error iKnlSize_h: %d,  iInpImgHgt: %d, iKnlSize_w: %d, "
                       "iInpImgWth: %d \n",
                       kernelHeight, height, kernelWidth, width);
    }
    // Planes are taken as packed, whatever distance the caller passes, and one index serves input
    // and weights. The results lie side by side, and the bias is read for each channel, so it
    // can't be null.
    const ptrdiff_t plane = static_cast<ptrdiff_t>(height) * width;
    for (ptrdiff_t c = 0; c < channels; ++c) {
        float sum = 0;
        for (ptrdiff_t i = c * plane; i < (c + 1) * plane; ++i) sum += in[i] * weights[i];
        out[c] = sum + bias[c];
    }
    return 0;
}
