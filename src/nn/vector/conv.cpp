/*
 * Runs the network's convolution operator on float or byte tensors. runConv picks one of two
 * exported functions by the input's type, and these build a convolution object over the operator's
 * record and run it once. Its run() reads Shape first, which checks the sizes and divides the maps
 * into groups, then weights and bias, as the weights are checked against the counts in Shape. The
 * work then takes one of three routes: a kernel from a table, a shortcut for large windows that
 * see the whole image, or a portable routine for the rest. Floats end with the activation.
 */
#include "nn/vector/conv.h"

#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "nn/portable/operators.h"
#include "nn/vector/conv_bytes.h"
#include "nn/vector/conv_float.h"
#include "nn/vector/conv_full.h"
#include "nn/vector/conv_reference.h"
#include "nn/vector/inner_product.h"
#include "nn/vector/relu.h"

namespace tov::nn::vector {
namespace {

constexpr const char *kFloatName = "mf_TovN_Conv_FLOAT_OpEnv_KnlSlide",
                     *kByteName = "mf_TovN_Conv_Quant_OpEnv_KnlSlide";
// 10 to 12 carry on from the numbers 1 to 9 of the fail() calls below.
constexpr ActivationLog kActivationLog{kFloatName, "Error", "convolution", 10, 11, 12};

NetStatus noMemory(const char* routine, const char* text) {
    return fail({routine, 1}, NetStatus::noMemory, "%s", text);
}

/// What the record says, and how its groups divide the maps.
struct Shape {
    int groups, mapsIn, mapsOut;  ///< maps of one group
    int64_t weights;              ///< of one group
    Window window;
    Mapping maps;
    bool coversImage;  ///< a large window that sees all of it, and no pads

    // Fills the struct from the record and refuses sizes that don't agree. `groups < 1` is tested
    // first, since the remainders after it would divide by zero.
    template <class T>
    NetStatus read(const char* routine, const ConvOp& op, const Tensor<T>& in, const Tensor<T>& out) {
        groups = static_cast<int>(op.group);
        if (groups < 1 || in.c % groups || out.c % groups) {
            return fail({routine, 2}, NetStatus::invalid, "[ERROR]: Group convolution error.");
        }
        // kEach needs one input map and one output map per group. 8 maps in, 16 out and 8 groups
        // are kMixed, with mapsIn 1 and mapsOut 2.
        maps = groups == in.c && groups == out.c ? kEach : kMixed;
        mapsIn = in.c / groups;
        mapsOut = out.c / groups;
        window = {static_cast<int>(op.kernel_h),
                  static_cast<int>(op.kernel_w),
                  static_cast<int>(op.stride_h),
                  static_cast<int>(op.stride_w),
                  static_cast<int>(op.dilation_h),
                  static_cast<int>(op.dilation_w),
                  op.pad_top,
                  op.pad_left};
        // The output must have just the size that the window gives. 224 rows with pads 1 and 1, 3
        // taps, stride 2 and dilation 1 leave room = 224 + 2 - 2 - 1 = 223, so out.h must be 223 /
        // 2 + 1 = 112.
        const bool fits =
            reaches(in.h, op.pad_top, op.pad_bottom, window.height, window.dilationY, window.strideY,
                    out.h) &&
            reaches(in.w, op.pad_left, op.pad_right, window.width, window.dilationX, window.strideX, out.w);
        if (!fits) return NetStatus::invalid;
        // Widened before the product, which could outgrow an int. 32 maps in and 64 out per group
        // with 3x3 windows make 18432 weights.
        weights = int64_t{mapsIn} * mapsOut * window.taps();
        constexpr int kLarge = 8;
        // Dilation needs no test, as reaches() has settled it: 8 taps on 8 rows without pads leave
        // room 0 with dilation 1, which is one place, but 8 - 14 - 1 = -7 with dilation 2, which
        // is refused. So the output is 1x1 whenever this is true.
        coversImage = window.height >= kLarge && window.width >= kLarge && window.height == in.h &&
                      window.width == in.w && !op.pad_top && !op.pad_left && !op.pad_bottom && !op.pad_right;
        return NetStatus::ok;
    }

  private:
    /// Whether windows have `wanted` places along a side. Numbers come from files, so their sums may be
    /// large.
    static bool reaches(int64_t size, int64_t before, int64_t after, int64_t taps, int64_t dilation,
                        int64_t stride, int64_t wanted) {
        // Negative room is refused by its own test, because division rounds towards zero: room -1
        // with stride 2 would give -1 / 2 + 1 = 1 place. `stride > 0` has to stand before the
        // division.
        const int64_t room = size + before + after - (taps - 1) * dilation - 1;
        return taps > 0 && stride > 0 && dilation > 0 && room >= 0 && room / stride + 1 == wanted;
    }
};

// Counts elements over all groups, not bytes. The blob may hold more than is needed; a null one
// fails.
bool holdsWeights(const TovN_Blob_Stru* blob, const Shape& s) {
    return blob &&
           int64_t{blob->dims[0]} * blob->dims[1] * blob->dims[2] * blob->dims[3] >= s.weights * s.groups;
}

// A view of `count` maps of batch `n`, without a copy. It takes over the tensor's pitches, so gaps
// between rows and planes are stepped over.
template <class T>
Maps<T> mapsOf(const Tensor<T>& t, int n, int first, int count) {
    return {t.planeAt(n, first), count, t.h, t.w, t.plane, t.row};
}

/// Constant weights, or the second input, whose planes are one window each.
struct Weights {
    // Points at the constant, at the second input or into `dense`, so this object must live as
    // long as the weights are read.
    const float* data = nullptr;
    Buf<float> dense;

    // Needs a Shape that has been read. run() has already refused more than two inputs.
    NetStatus read(TovN_Net_Stru* net, const ConvOp& op, const Shape& shape) {
        if (op.bottoms.count == 1) {
            data = constantData<float>(net, op);
            return data && holdsWeights(constant(net, op), shape) ? NetStatus::ok : NetStatus::invalid;
        }
        const auto given = tensor<float>(bottom(net, op, 1));
        if (given.c != 1)
            return fail({kFloatName, 3}, NetStatus::unsupported, "[ERROR] Unsupported Convolution.");
        if (!given || !holdsWeights(bottom(net, op, 1), shape)) return NetStatus::invalid;
        data = given.data;
        const ptrdiff_t size = given.row * given.h;
        // FloatConvolution::weights() steps by counts of weights, so planes must follow each other
        // without gaps. 3x3 windows with row pitch 3 whose planes lie 12 floats apart are copied
        // to lie 9 apart; without gaps the input is used in place.
        if (given.plane == size) return NetStatus::ok;
        dense = Buf<float>::alloc(size * given.n, scratch(net));
        if (!dense) return noMemory(kFloatName, "Error: Fast Malloc!");
        for (int n = 0; n < given.n; ++n) std::copy_n(given.planeAt(n, 0), size, dense.data() + n * size);
        data = dense.data();
        return NetStatus::ok;
    }
};

// Made for one run. It refers to the net and the record, and both must outlive it.
class FloatConvolution {
  public:
    FloatConvolution(TovN_Net_Stru* net, const ConvOp& op)
        : net_(net), op_(op), in_(tensor<float>(bottom(net, op))), out_(tensor<float>(top(net, op))) {}

    NetStatus run() {
        if (in_.n != out_.n) {
            return fail({kFloatName, 4}, NetStatus::invalid,
                        "Error: The batch size of input and output is not equal.");
        }
        if (op_.bottoms.count > 2) {
            return fail({kFloatName, 5}, NetStatus::invalid, "[ERROR] The number of input is wrong.");
        }
        // reaches() would count a negative pad as a smaller image, so these are refused before the
        // shape is read.
        if (op_.pad_top < 0 || op_.pad_left < 0 || op_.pad_bottom < 0 || op_.pad_right < 0) {
            return fail({kFloatName, 6}, NetStatus::invalid, "[ERROR] mf_TovN_MakeBorder3D_Neon_FL");
        }
        NN_TRY(shape_.read(kFloatName, op_, in_, out_));
        NN_TRY(weights_.read(net_, op_, shape_));
        if (op_.bias_term) {
            bias_ = constantData<float>(net_, op_, 1);
            if (!bias_) return NetStatus::invalid;
        }
        const FloatKernel* const kernel = floatKernel(op_, shape_.maps);
        for (int n = 0; n < in_.n; ++n) {
            // With kEach, a kernel or the whole-image route takes all maps in one call. Otherwise
            // there is one call per group, so 32 groups of one map make 32 calls of runAny() per
            // batch.
            const bool once = shape_.maps == kEach && (kernel || shape_.coversImage);
            for (int g = 0; g < (once ? 1 : shape_.groups); ++g) {
                // A kernel goes first, even if the window covers the image.
                NN_TRY(kernel               ? runKernel(*kernel, n, g)
                       : shape_.coversImage ? runWhole(n, g)
                                            : runAny(n, g));
            }
        }
        // Works on the finished output, so it has to wait for the last batch and group.
        return activate(net_, op_, op_.activation, out_, kActivationLog);
    }

  private:
    const float* weights(int g) const { return weights_.data + g * shape_.weights; }
    // Without a bias this stays null for all groups, which is how the routines see that there is
    // none.
    const float* bias(int g) const { return bias_ ? bias_ + g * shape_.mapsOut : nullptr; }
    const float* input(int n, int g) const { return in_.planeAt(n, g * shape_.mapsIn); }
    float* output(int n, int g) const { return out_.planeAt(n, g * shape_.mapsOut); }

    // With kEach the views span all maps and `g` is 0; otherwise they hold the maps of group `g`.
    // Whatever failure convolve() returns is reported as missing memory.
    NetStatus runKernel(const FloatKernel& kernel, int n, int g) const {
        const bool each = shape_.maps == kEach;
        const int from = each ? in_.c : shape_.mapsIn, to = each ? out_.c : shape_.mapsOut;
        const Status status = convolve(kernel, {mapsOf(in_, n, g * from, from), shape_.window, weights(g),
                                                bias(g), mapsOf(out_, n, g * to, to), scratch(net_)});
        return status == Status::ok ? NetStatus::ok : noMemory(kFloatName, "Error: Fast Malloc!");
    }

    // The window has a single place, so an output map is one number. With kEach it comes from one
    // input map; otherwise the group is an inner product, in which 32 maps of 8x8 pixels give 2048
    // inputs to each output.
    NetStatus runWhole(int n, int g) const {
        const auto plane = [](const Tensor<float>& t) { return static_cast<int32_t>(t.plane); };
        if (shape_.maps == kEach) {
            const FloatConv all{input(n, 0),  in_.c,  in_.h,        in_.w,  plane(in_),
                                output(n, 0), out_.c, out_.h,       out_.w, plane(out_),
                                weights(0),   bias_,  bias_ ? 1 : 0};
            return static_cast<NetStatus>(
                mf_TovN_Conv_Full_Neon_FL(&all, shape_.window.height, shape_.window.width));
        }
        const auto status = static_cast<NetStatus>(mf_TovN_InnerProduct_Neon_FL(
            input(n, g), shape_.mapsIn, in_.h * in_.w, plane(in_), weights(g), bias(g), output(n, g),
            shape_.mapsOut, out_.h * out_.w, plane(out_)));
        return status == NetStatus::ok
                   ? status
                   : fail({kFloatName, 7}, status, "Error: mf_TovN_InnerProduct_Neon_FL.");
    }

    // One group by the portable routine. It gets all four pads, while kernels get top and left in
    // the window and find the other two from the output's size.
    NetStatus runAny(int n, int g) const {
        const Window& w = shape_.window;
        const auto status = static_cast<NetStatus>(mf_TovN_Conv_C_FL(
            input(n, g), shape_.mapsIn, in_.h, in_.w, static_cast<int32_t>(in_.plane), output(n, g),
            shape_.mapsOut, out_.h, out_.w, static_cast<int32_t>(out_.plane), weights(g), bias(g),
            bias_ ? 1 : 0, w.height, w.width, w.strideY, w.strideX, w.dilationY, w.dilationX, op_.pad_top,
            op_.pad_left, op_.pad_bottom, op_.pad_right, 0, 0));
        return status == NetStatus::ok ? status
                                       : fail({kFloatName, 8}, status, "Error: mf_TovN_Conv_C_FL in Conv.");
    }

    TovN_Net_Stru* net_;
    const ConvOp& op_;
    Tensor<float> in_, out_;
    Shape shape_{};
    Weights weights_;
    const float* bias_ = nullptr;
};

// The same routes for bytes, except that the weights must be a constant and no activation follows.
class ByteConvolution {
  public:
    ByteConvolution(TovN_Net_Stru* net, const ConvOp& op)
        : net_(net), op_(op), in_(tensor<uint8_t>(bottom(net, op))), out_(tensor<uint8_t>(top(net, op))) {}

    NetStatus run() {
        // runConv() goes by the input's type alone, so the output's is tested here, before bytes
        // are written to it.
        if (in_.n != out_.n || !holds<uint8_t>(top(net_, op_))) return NetStatus::invalid;
        NN_TRY(shape_.read(kByteName, op_, in_, out_));
        const TovN_Blob_Stru* const weights = constant(net_, op_);
        weights_ = constantData<uint8_t>(net_, op_);
        if (!weights_ || !holdsWeights(weights, shape_)) return NetStatus::invalid;
        weightZero_ = portable::zeroOf<uint8_t>(weights);
        if (op_.bias_term) {
            bias_ = constantData<int32_t>(net_, op_, 1);
            if (!bias_) return NetStatus::invalid;
        }
        // Has to follow shape_.read(), which sets the whole window anew. The kernels take pixels
        // as raw bytes, so a pad that stands for 0 must hold the input's zero point, say 128.
        shape_.window.outside = static_cast<float>(portable::zeroOf<uint8_t>(bottom(net_, op_)));
        const ByteKernel* const kernel = byteKernel(op_, shape_.maps);
        // runAny() does all batches and groups in one call, so it stays out of the loop. Windows
        // that cover the image go there too unless the maps are kEach.
        if (!kernel && !(shape_.coversImage && shape_.maps == kEach)) return runAny();
        for (int n = 0; n < in_.n; ++n) {
            NN_TRY(kernel ? runKernel(*kernel, n) : runWhole(n));
        }
        return NetStatus::ok;
    }

  private:
    // Loops over the groups itself, unlike the float version. `to` can serve as the step of the
    // bias because it equals mapsOut wherever `g` gets above 0.
    NetStatus runKernel(const ByteKernel& kernel, int n) const {
        const bool each = shape_.maps == kEach;
        const int from = each ? in_.c : shape_.mapsIn, to = each ? out_.c : shape_.mapsOut;
        for (int g = 0; g < (each ? 1 : shape_.groups); ++g) {
            const ByteLayer layer{mapsOf(in_, n, g * from, from),
                                  shape_.window,
                                  weights_ + g * shape_.weights,
                                  weightZero_,
                                  bias_ ? bias_ + g * to : nullptr,
                                  scaleOf(op_.multiplier, op_.shift),
                                  zeroOut(),
                                  mapsOf(out_, n, g * to, to),
                                  scratch(net_)};
            if (convolve(kernel, layer) != Status::ok) return noMemory(kByteName, "Fast Malloc Error!");
        }
        return NetStatus::ok;
    }

    NetStatus runWhole(int n) const {
        ByteConv all{};
        all.input = in_.planeAt(n, 0);
        all.inputHeight = in_.h, all.inputWidth = in_.w;
        all.inputRow = static_cast<int32_t>(in_.row), all.inputPlane = static_cast<int32_t>(in_.plane);
        all.output = out_.planeAt(n, 0);
        all.outputChannels = out_.c, all.outputPlane = static_cast<int32_t>(out_.plane);
        all.weights = weights_, all.weightZero = weightZero_;
        all.bias = bias_, all.biasFlag = bias_ ? 1 : 0;
        all.outputZero = zeroOut(), all.multiplier = op_.multiplier, all.shift = op_.shift;
        convolveWhole(all);
        return NetStatus::ok;
    }

    /// The portable operator, whose pads hold what stands for 0.
    NetStatus runAny() const {
        // Changed in a copy, so that the net's record stays as it is for later runs.
        ConvOp op = op_;
        op.pad_mode = 0;
        op.pad_value = 0;
        const uint8_t zero = static_cast<uint8_t>(shape_.window.outside);
        // Only the first byte in memory is set, after the whole value was cleared. `outside` came
        // from a byte, so casting it back loses nothing.
        std::memcpy(&op.pad_value, &zero, sizeof zero);
        const NetStatus status = portable::convQuant(net_, op);
        return status == NetStatus::noMemory ? noMemory(kByteName, "[ERROR] Fail to Malloc") : status;
    }

    uint8_t zeroOut() const { return static_cast<uint8_t>(portable::zeroOf<uint8_t>(top(net_, op_))); }

    TovN_Net_Stru* net_;
    const ConvOp& op_;
    Tensor<uint8_t> in_, out_;
    Shape shape_{};
    const uint8_t* weights_ = nullptr;
    uint8_t weightZero_ = 0;
    const int32_t* bias_ = nullptr;
};

// Logs a failure under number 9 on top of what the failed step logged, as some steps return
// `invalid` without a message. The object is a temporary that lives until run() has returned.
template <class Convolution>
NetStatus runOn(const char* routine, TovN_Net_Stru* net, uint32_t offset) {
    const NetStatus status = Convolution(net, *at<ConvOp>(net, offset)).run();
    return status == NetStatus::ok ? status : fail({routine, 9}, status, "[ERROR] %s", routine);
}

}  // namespace

// tensor<uint8_t>() only tests here that both tensors are usable, whatever their type. The type is
// looked at after that.
NetStatus runConv(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<ConvOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    if (!tensor<uint8_t>(in) || !tensor<uint8_t>(top(net, op))) return NetStatus::invalid;
    if (holds<float>(in)) return mf_TovN_Conv_FLOAT_OpEnv_KnlSlide(net, offset);
    if (holds<uint8_t>(in)) return mf_TovN_Conv_Quant_OpEnv_KnlSlide(net, offset);
    return fail({"mf_TovN_Conv_OpEnv_Neon_run", 1}, NetStatus::unsupported, "Error: Unsupported Data Type.");
}

}  // namespace tov::nn::vector

using namespace tov::nn;
using namespace tov::nn::vector;

// Expects a float input, which runConv() has made sure of when it calls.
NetStatus mf_TovN_Conv_FLOAT_OpEnv_KnlSlide(TovN_Net_Stru* net, uint32_t op) {
    return runOn<FloatConvolution>(kFloatName, net, op);
}
NetStatus mf_TovN_Conv_Quant_OpEnv_KnlSlide(TovN_Net_Stru* net, uint32_t op) {
    return runOn<ByteConvolution>(kByteName, net, op);
}
