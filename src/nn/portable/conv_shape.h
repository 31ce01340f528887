// What a convolution's record and weights say, for floats and integers alike.
#pragma once

#include <algorithm>

#include "base/numeric.h"
#include "nn/portable/border.h"
#include "tensor/maps.h"

namespace tov::nn::portable {

/// -1 for a kernel that is larger than the padded input.
inline int convolvedSize(int in, int begin, int end, int kernel, int dilation, int stride) {
    const int room = in + begin + end - 1 - dilation * (kernel - 1);
    return room < 0 ? -1 : div0(room, stride) + 1;
}

/// What the record and the weights say about a convolution. The kernel's size comes from the weights;
/// whatever else their tensor says, they lie map after map.
struct ConvShape {
    int groups, mapsIn, mapsOut;  ///< maps of one group
    Window window;
    Pads pads;

    template <class T>
    NetStatus read(const ConvOp& op, const TovN_Blob_Stru* weights, const Tensor<T>& in,
                   const Tensor<T>& out) {
        if (!weights || op.group == 0 || op.pad_mode > kPadReplicate) return NetStatus::invalid;
        groups = static_cast<int>(op.group);
        mapsIn = in.c / groups;
        mapsOut = out.c / groups;
        pads = {op.pad_top, op.pad_left, op.pad_bottom, op.pad_right};
        window.height = weights->dims[2];
        window.width = weights->dims[3];
        window.dilationY = static_cast<int>(op.dilation_h);
        window.dilationX = static_cast<int>(op.dilation_w);
        const int strideY = static_cast<int>(op.stride_h), strideX = static_cast<int>(op.stride_w);
        const bool fits =
            in.n == out.n && mapsIn * groups == in.c && mapsOut * groups == out.c &&
            int64_t{weights->dims[0]} * weights->dims[1] == int64_t{out.c} * mapsIn &&
            out.h == convolvedSize(in.h, pads.top, pads.bottom, window.height, window.dilationY, strideY) &&
            out.w == convolvedSize(in.w, pads.left, pads.right, window.width, window.dilationX, strideX);
        // A stride of 0 leaves one output, which any stride reaches.
        window.strideY = std::max(strideY, 1);
        window.strideX = std::max(strideX, 1);
        return fits ? NetStatus::ok : NetStatus::badShape;
    }
};

}  // namespace tov::nn::portable
