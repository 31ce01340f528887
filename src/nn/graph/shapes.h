// Shape rules: the size of an operator's output, from its inputs and its record. They run in the order of the
// operators, so that inputs always have theirs. Some write what they work out into the record, for the run.
//
// op_classes.def says how many tensors each operator has; rules don't see other counts.
#pragma once

#include "base/numeric.h"
#include "nn/graph/log.h"
#include "nn/graph/ops.h"

namespace tov::nn::shapes {

/// Sizes are worked out in 64 bits. One that a tensor can't have becomes -1, which the engine refuses before
/// anything runs.
constexpr int32_t size(int64_t v) { return v >= -1 && v <= INT32_MAX ? static_cast<int32_t>(v) : -1; }

/// Record fields without a sign hold small numbers; beyond 2^31 they count as negative.
constexpr int64_t number(uint32_t v) { return static_cast<int32_t>(v); }

inline void set(TovN_Blob_Stru* blob, int64_t n, int64_t c, int64_t h, int64_t w) {
    const int64_t dims[] = {n, c, h, w};
    for (int i = 0; i < 4; ++i) blob->dims[i] = size(dims[i]);
}

/// The first `axes` sizes, if both tensors are there.
inline void copyDims(const TovN_Blob_Stru* from, TovN_Blob_Stru* to, int axes) {
    if (!from || !to) return;
    for (int i = 0; i < axes; ++i) to->dims[i] = from->dims[i];
}

inline NetStatus refuse(const char* message, NetStatus status) {
    logMessage("%s\n", message);
    return status;
}

template <int kAxes, class Op>
NetStatus sameSize(TovN_Net_Stru* net, Op& op) {
    copyDims(bottom(net, op), top(net, op), kAxes);
    return NetStatus::ok;
}
template <class Op>
NetStatus samePlanes(TovN_Net_Stru* net, Op& op) {
    return sameSize<4>(net, op);
}
template <class Op>
NetStatus sameVolume(TovN_Net_Stru* net, Op& op) {
    return sameSize<5>(net, op);
}
/// The output keeps the size that the graph stores.
template <class Op>
NetStatus storedShape(TovN_Net_Stru*, Op&) {
    return NetStatus::ok;
}
template <int kChannels, class Op>
NetStatus withChannels(TovN_Net_Stru* net, Op& op) {
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], kChannels, in[2], in[3]);
    return NetStatus::ok;
}
/// The record gives height and width.
template <class Op>
NetStatus sizedShape(TovN_Net_Stru* net, Op& op) {
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], in[1], op.out_h, op.out_w);
    return NetStatus::ok;
}

// shapes_window.cpp: operators with a window that moves over the planes
NetStatus convShape(TovN_Net_Stru* net, ConvOp& op);
NetStatus deconvShape(TovN_Net_Stru* net, DeConvOp& op);
NetStatus conv3dShape(TovN_Net_Stru* net, Conv3dOp& op);
NetStatus poolingShape(TovN_Net_Stru* net, PoolingOp& op);
NetStatus pooling3dShape(TovN_Net_Stru* net, Pooling3DOp& op);
NetStatus unpoolingShape(TovN_Net_Stru* net, UnpoolingOp& op);

// shapes_planes.cpp: operators that resize, cut or rearrange planes
NetStatus upsampleShape(TovN_Net_Stru* net, UpsampleOp& op);
NetStatus upsample3dShape(TovN_Net_Stru* net, Upsample3dOp& op);
NetStatus resizeBilinearShape(TovN_Net_Stru* net, ResizeBilinearOp& op);
NetStatus resizeNearestShape(TovN_Net_Stru* net, ResizeNearestOp& op);
NetStatus padShape(TovN_Net_Stru* net, PadOp& op);
NetStatus makerBorderShape(TovN_Net_Stru* net, MakerBorderOp& op);
NetStatus cropShape(TovN_Net_Stru* net, CropOp& op);
NetStatus cropResizeShape(TovN_Net_Stru* net, CropResizeOp& op);
NetStatus cropResizeToRgbShape(TovN_Net_Stru* net, CropResizeToRGBOp& op);
NetStatus depthToSpaceShape(TovN_Net_Stru* net, DepthToSpaceOp& op);
NetStatus spaceToDepthShape(TovN_Net_Stru* net, SpaceToDepthOp& op);
NetStatus batchToSpaceShape(TovN_Net_Stru* net, BatchToSpaceOp& op);
NetStatus spaceToBatchShape(TovN_Net_Stru* net, SpaceToBatchOp& op);
NetStatus bilateralSliceShape(TovN_Net_Stru* net, BilateralSliceOp& op);
NetStatus nv21ToRgbShape(TovN_Net_Stru* net, NV21ToRGBOp& op);
NetStatus yuyvToRgbShape(TovN_Net_Stru* net, ColorOp& op);
NetStatus rgbToYuyvShape(TovN_Net_Stru* net, ColorOp& op);

// shapes_layout.cpp: operators that turn, split, join or reduce whole tensors
NetStatus inputShape(TovN_Net_Stru* net, InputOp& op);
NetStatus outputShape(TovN_Net_Stru* net, OutputOp& op);
NetStatus flattenShape(TovN_Net_Stru* net, FlattenOp& op);
NetStatus squeezeShape(TovN_Net_Stru* net, SqueezeOp& op);
NetStatus reshapeShape(TovN_Net_Stru* net, ReshapeOp& op);
NetStatus permuteShape(TovN_Net_Stru* net, PermuteOp& op);
NetStatus transposeShape(TovN_Net_Stru* net, TransposeOp& op);
NetStatus tileShape(TovN_Net_Stru* net, TileOp& op);
NetStatus concatShape(TovN_Net_Stru* net, ConcatOp& op);
NetStatus shuffChannelConcatShape(TovN_Net_Stru* net, ShuffChannelConcatOp& op);
NetStatus eltwiseShape(TovN_Net_Stru* net, EltwiseOp& op);
NetStatus sliceShape(TovN_Net_Stru* net, SliceOp& op);
NetStatus strideSliceShape(TovN_Net_Stru* net, StrideSliceOp& op);
NetStatus axpyShape(TovN_Net_Stru* net, AxpyOp& op);
NetStatus constExpandShape(TovN_Net_Stru* net, ConstExpandOp& op);

// shapes_dense.cpp: reductions, products of matrices, detection
NetStatus softmaxShape(TovN_Net_Stru* net, SoftmaxOp& op);
NetStatus meanShape(TovN_Net_Stru* net, MeanOp& op);
NetStatus reductionShape(TovN_Net_Stru* net, ReductionOp& op);
NetStatus innerProductShape(TovN_Net_Stru* net, InnerProductOp& op);
NetStatus matMulShape(TovN_Net_Stru* net, MatMulOp& op);
NetStatus lstmShape(TovN_Net_Stru* net, LSTMOp& op);
NetStatus priorboxShape(TovN_Net_Stru* net, PriorboxOp& op);
NetStatus detectionOutputShape(TovN_Net_Stru* net, DetectionOutputOp& op);

}  // namespace tov::nn::shapes
