// The arithmetic of transposed convolutions, for any kernel.
#pragma once

#include "nn/vector/deconv.h"
#include "nn/vector/op.h"

namespace tov::nn::vector {

/// Input pixel (x, y) reaches output pixels (x strideX + i dilationX, y strideY + j dilationY) for i below
/// `width` and j below `height`.
struct Spread {
    int height, width;
    int strideY, strideX;
    int dilationY = 1, dilationX = 1;

    int taps() const { return height * width; }
    int fullHeight(int inHeight) const { return (inHeight - 1) * strideY + (height - 1) * dilationY + 1; }
    int fullWidth(int inWidth) const { return (inWidth - 1) * strideX + (width - 1) * dilationX + 1; }
    /// Each output pixel has one input pixel.
    bool tiles() const { return height == strideY && width == strideX && dilationY == 1 && dilationX == 1; }
};

/// The full result of one group: outputs are as large as the spread reaches, at least. Products are summed
/// over the input channels first, then the taps.
NetStatus deconvolve(const TovN_DeConvParam_Stru& p, const Spread& spread, MemorySource memory = nullptr);
NetStatus deconvolve(const TovN_DeConvQuantParam_Stru& p, const Spread& spread,
                     MemorySource memory = nullptr);

}  // namespace tov::nn::vector
