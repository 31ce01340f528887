// The portable operators. One with Quant in its name works on 8- or 16-bit integers, the others on floats;
// where a template says Numbers, both are one function.
#pragma once

#include "nn/portable/operator.h"

namespace tov::nn::portable {

// Declares the functions that carry out a network's operators on dense tensors, each taking its
// settings from the record it is given. All but runInput() and runOutput() fit as the argument of
// run(), which deduces the record type from the second parameter, checks the first input and
// output for memory and swaps tensors with gaps for dense copies before the call. A direct call
// skips these steps, so the caller must then see to them. A template needs its arguments spelled
// out, as in run<reshape<kFloats>>, because each instance is a function of its own.
enum Numbers { kFloats, kIntegers };

// conv.cpp, conv3d.cpp, deconv.cpp
NetStatus conv(TovN_Net_Stru* net, ConvOp& op);
NetStatus convQuant(TovN_Net_Stru* net, ConvOp& op);
NetStatus conv3d(TovN_Net_Stru* net, Conv3dOp& op);
NetStatus deconv(TovN_Net_Stru* net, DeConvOp& op);
NetStatus deconvQuant(TovN_Net_Stru* net, DeConvOp& op);

// boundary.cpp: of type Run, since one end of them isn't a tensor
NetStatus runInput(TovN_Net_Stru* net, uint32_t openv, uint32_t op);
// Takes the record's offset, as an instance of run() does, and not a reference to it. It therefore
// can't be the argument of run() and gets neither its memory check nor its packing.
NetStatus runOutput(TovN_Net_Stru* net, uint32_t openv, uint32_t op);

// activations.cpp
NetStatus relu(TovN_Net_Stru* net, ReLUOp& op);
NetStatus reluQuant(TovN_Net_Stru* net, ReLUOp& op);
NetStatus relu6(TovN_Net_Stru* net, ReLU6Op& op);
NetStatus sigmoid(TovN_Net_Stru* net, SigmoidOp& op);
NetStatus sigmoidQuant(TovN_Net_Stru* net, SigmoidOp& op);
NetStatus tanh(TovN_Net_Stru* net, TanhOp& op);
NetStatus tanhQuant(TovN_Net_Stru* net, TanhOp& op);
NetStatus prelu(TovN_Net_Stru* net, PreluOp& op);
NetStatus preluQuant(TovN_Net_Stru* net, PreluOp& op);
NetStatus softPlus(TovN_Net_Stru* net, SoftPlusOp& op);
NetStatus math(TovN_Net_Stru* net, MathOp& op);
NetStatus clamp(TovN_Net_Stru* net, ClampOp& op);
NetStatus hardSwish(TovN_Net_Stru* net, HardSwishOp& op);
NetStatus hardSwishQuant(TovN_Net_Stru* net, HardSwishOp& op);
NetStatus gman(TovN_Net_Stru* net, GmanOp& op);
NetStatus mul(TovN_Net_Stru* net, MulOp& op);

// combine.cpp
NetStatus eltwise(TovN_Net_Stru* net, EltwiseOp& op);
NetStatus eltwiseQuant(TovN_Net_Stru* net, EltwiseOp& op);
NetStatus axpy(TovN_Net_Stru* net, AxpyOp& op);
NetStatus axpyQuant(TovN_Net_Stru* net, AxpyOp& op);
NetStatus equalSelect(TovN_Net_Stru* net, EqualSelectOp& op);

// rearrange.cpp
template <Numbers kNumbers, class Op>  ///< Dropout, Flatten, Squeeze
NetStatus passOn(TovN_Net_Stru* net, Op& op);
// For a tensor of the other kind of numbers this returns kSkipped, which equals ok, so a wrong
// kNumbers shows up as an output that never changes and not as an error.
template <Numbers kNumbers>
NetStatus reshape(TovN_Net_Stru* net, ReshapeOp& op);
template <Numbers kNumbers>
NetStatus permute(TovN_Net_Stru* net, PermuteOp& op);
// Has no test of the element type, hence no kSkipped either; it refuses a permutation whose fifth
// entry isn't 0.
NetStatus transpose(TovN_Net_Stru* net, TransposeOp& op);
// Unlike reshape(), permute() and slice(), this reports a tensor of the other kind of numbers as
// invalid.
template <Numbers kNumbers>
NetStatus crop(TovN_Net_Stru* net, CropOp& op);
template <Numbers kNumbers>
NetStatus slice(TovN_Net_Stru* net, SliceOp& op);
NetStatus strideSlice(TovN_Net_Stru* net, StrideSliceOp& op);
NetStatus concat(TovN_Net_Stru* net, ConcatOp& op);
// Where concat() skips an output that isn't float, this answers invalid unless the first input and
// the output hold integers of the same type.
NetStatus concatQuant(TovN_Net_Stru* net, ConcatOp& op);
// Works on 8- and 16-bit integers although its name has no Quant; an output of another type is
// skipped.
NetStatus merge(TovN_Net_Stru* net, MergeOp& op);
NetStatus constExpand(TovN_Net_Stru* net, ConstExpandOp& op);
NetStatus tile(TovN_Net_Stru* net, TileOp& op);
// May write to its record: if that names no sections yet, the run stores them there for later
// runs. The record must be writable.
NetStatus shuffChannel(TovN_Net_Stru* net, ShuffChannelOp& op);
NetStatus shuffChannelQuant(TovN_Net_Stru* net, ShuffChannelOp& op);
NetStatus shuffChannelConcat(TovN_Net_Stru* net, ShuffChannelConcatOp& op);
NetStatus shuffChannelConcatQuant(TovN_Net_Stru* net, ShuffChannelConcatOp& op);
NetStatus depthToSpace(TovN_Net_Stru* net, DepthToSpaceOp& op);
NetStatus spaceToDepth(TovN_Net_Stru* net, SpaceToDepthOp& op);
NetStatus batchToSpace(TovN_Net_Stru* net, BatchToSpaceOp& op);
NetStatus spaceToBatch(TovN_Net_Stru* net, SpaceToBatchOp& op);
// Gives invalid, not kSkipped, for the other kind of numbers, and for a border mode other than 0.
template <Numbers kNumbers>
NetStatus makerBorder(TovN_Net_Stru* net, MakerBorderOp& op);

// resize.cpp, crop_resize.cpp
NetStatus resizeBilinear(TovN_Net_Stru* net, ResizeBilinearOp& op);
NetStatus resizeBilinearQuant(TovN_Net_Stru* net, ResizeBilinearOp& op);
NetStatus resizeNearest(TovN_Net_Stru* net, ResizeNearestOp& op);
NetStatus resizeNearestQuant(TovN_Net_Stru* net, ResizeNearestOp& op);
NetStatus upsample(TovN_Net_Stru* net, UpsampleOp& op);
NetStatus upsampleQuant(TovN_Net_Stru* net, UpsampleOp& op);
NetStatus upsample3d(TovN_Net_Stru* net, Upsample3dOp& op);
NetStatus cropResize(TovN_Net_Stru* net, CropResizeOp& op);
NetStatus cropRotateResize(TovN_Net_Stru* net, CropRotateResizeOp& op);

// pooling.cpp
NetStatus pooling(TovN_Net_Stru* net, PoolingOp& op);
// Doesn't rescale, so the results mean the same as the input only if both tensors share scale and
// zero point.
NetStatus poolingQuant(TovN_Net_Stru* net, PoolingOp& op);
NetStatus pooling3d(TovN_Net_Stru* net, Pooling3DOp& op);
// The second input holds places in the form that pooling() and pooling3d() write to their second
// output.
NetStatus unpooling(TovN_Net_Stru* net, UnpoolingOp& op);

// reduce.cpp
NetStatus softmax(TovN_Net_Stru* net, SoftmaxOp& op);
NetStatus softmaxQuant(TovN_Net_Stru* net, SoftmaxOp& op);
NetStatus reduction(TovN_Net_Stru* net, ReductionOp& op);
NetStatus mean(TovN_Net_Stru* net, MeanOp& op);

// normalize.cpp, scale.cpp
NetStatus instanceNorm(TovN_Net_Stru* net, InstanceNormOp& op);
NetStatus instanceNormQuant(TovN_Net_Stru* net, InstanceNormOp& op);
NetStatus groupNorm(TovN_Net_Stru* net, GroupNormOp& op);
NetStatus lrn(TovN_Net_Stru* net, LRNOp& op);
NetStatus normalize(TovN_Net_Stru* net, NormalizeOp& op);
NetStatus unnormalize(TovN_Net_Stru* net, UnnormalizeOp& op);
NetStatus normalizeNN(TovN_Net_Stru* net, NormalizeNNOp& op);
NetStatus normalizeNNQuant(TovN_Net_Stru* net, NormalizeNNOp& op);
NetStatus maxSelectNorm(TovN_Net_Stru* net, MaxSelectNormOp& op);
NetStatus scale(TovN_Net_Stru* net, ScaleOp& op);
NetStatus scaleQuant(TovN_Net_Stru* net, ScaleOp& op);

// dense.cpp
NetStatus innerProduct(TovN_Net_Stru* net, InnerProductOp& op);
NetStatus innerProductQuant(TovN_Net_Stru* net, InnerProductOp& op);
NetStatus matMul(TovN_Net_Stru* net, MatMulOp& op);
NetStatus lstm(TovN_Net_Stru* net, LSTMOp& op);

// convert.cpp
NetStatus quantize(TovN_Net_Stru* net, QuantizeOp& op);
NetStatus dequant(TovN_Net_Stru* net, DequantOp& op);
NetStatus fakeQuant(TovN_Net_Stru* net, FakeQuantOp& op);
NetStatus dataTypeConvert(TovN_Net_Stru* net, DataTypeConvertOp& op);

// color.cpp
enum class YuvLayout { nv21, nv12, i420, yv12, yuv422p, yuyv };
NetStatus nv21ToRgb(TovN_Net_Stru* net, NV21ToRGBOp& op);
NetStatus nv21ToRgbQuant(TovN_Net_Stru* net, NV21ToRGBOp& op);
NetStatus rgbToNv21(TovN_Net_Stru* net, NV21ToRGBOp& op);
NetStatus rgbToNv21Quant(TovN_Net_Stru* net, NV21ToRGBOp& op);
// The layout is a template argument, so each YuvLayout gives a separate function over the same
// record type.
template <YuvLayout kLayout>
NetStatus yuvToRgb(TovN_Net_Stru* net, ColorOp& op);
template <YuvLayout kLayout>
NetStatus rgbToYuv(TovN_Net_Stru* net, ColorOp& op);
template <YuvLayout kLayout>
NetStatus cropResizeToRgb(TovN_Net_Stru* net, CropResizeToRGBOp& op);

// detection.cpp
NetStatus priorbox(TovN_Net_Stru* net, PriorboxOp& op);
NetStatus detectionOutput(TovN_Net_Stru* net, DetectionOutputOp& op);

// select.cpp
NetStatus channelMaxSelect(TovN_Net_Stru* net, TovChannelMaxSelectOp& op);
NetStatus channelMaxSelectQuant(TovN_Net_Stru* net, TovChannelMaxSelectOp& op);
NetStatus bilateralSlice(TovN_Net_Stru* net, BilateralSliceOp& op);

}  // namespace tov::nn::portable
