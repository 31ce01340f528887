/*
 * Computes transposed convolutions, in which each input pixel spreads over several output pixels,
 * for floats and 8-bit values. The operators read their settings into one description, check the
 * tensors and go through the batch image by image. An image is computed group by group, straight
 * into the output if that is the full result, otherwise into a buffer from which the padded part
 * is cut. The entry points for fixed kernels skip all this and pass their record straight on,
 * while the float operator finishes with its activation.
 */
#include "nn/vector/deconv.h"

#include <algorithm>

#include "nn/vector/deconv_kernels.h"
#include "nn/vector/images.h"
#include "nn/vector/relu.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// What is cut off the full result.
struct Pads {
    int top, left, bottom, right;
    // Cutting from the top or left shifts the result even where extra rows or columns bring the
    // size back to the full one, so sizes alone don't tell whether a cut is needed.
    bool any() const { return top > 0 || left > 0 || bottom > 0 || right > 0; }
};

/// Rows and columns that the output has beyond it.
struct Extra {
    // They come after the last row and column of the full result and hold no products.
    int rows = 0, columns = 0;
};

/// An operator without its tensors.
template <class T>
struct Deconvolution {
    // Kernel size, strides and dilations, in this order; the initialisers below rely on it.
    Spread spread;
    int groups;
    Pads pads;
    Extra extra;
    bool hasBias;
    const T* weights;
    // Floats for float maps and int32_t for bytes, so each reader has to cast it by the type of
    // the maps.
    const void* bias;
    // Of 8-bit ones:
    uint8_t inZero = 0, outZero = 0, weightZero = 0;
    int32_t multiplier = 0;
    uint32_t shift = 0;
};

TovN_DeConvParam_Stru recordOf(const Deconvolution<float>& d, const Tensor<const float>& in,
                               const Tensor<float>& out) {
    // Filled by position. The record has no row distances, so the rows of both tensors must be
    // packed.
    return {in.data,
            in.c,
            in.h,
            in.w,
            static_cast<int32_t>(in.plane),
            out.data,
            out.c,
            out.h,
            out.w,
            static_cast<int32_t>(out.plane),
            d.weights,
            static_cast<const float*>(d.bias),
            d.hasBias,
            nullptr};
}

TovN_DeConvQuantParam_Stru recordOf(const Deconvolution<uint8_t>& d, const Tensor<const uint8_t>& in,
                                    const Tensor<uint8_t>& out) {
    // Unlike the float record this one carries row distances, so rows may have gaps. The zero
    // points go in as weights, input, output, which isn't the order of the description's own
    // fields.
    return {in.data,
            in.c,
            in.h,
            in.w,
            static_cast<int32_t>(in.row),
            static_cast<int32_t>(in.plane),
            out.data,
            out.c,
            out.h,
            out.w,
            static_cast<int32_t>(out.row),
            static_cast<int32_t>(out.plane),
            d.hasBias,
            d.weights,
            static_cast<const int32_t*>(d.bias),
            d.weightZero,
            d.inZero,
            d.outZero,
            d.multiplier,
            d.shift,
            nullptr,
            nullptr};
}

/// `count` channels from `first` on.
template <class T>
Tensor<T> channels(Tensor<T> t, int first, int count) {
    // The tensor is a copy, so the caller's stays as it is. Only the start and the count change;
    // the plane distance remains, and the view may be written through.
    t.data = t.planeAt(0, first);
    t.c = count;
    return t;
}

/// The full result of one image, group by group.
template <class T>
NetStatus deconvolveGroups(const Deconvolution<T>& d, const Tensor<const T>& in, const Tensor<T>& full,
                           tov::MemorySource memory) {
    using Bias = std::conditional_t<sizeof(T) == 1, int32_t, float>;
    // Relies on the caller having checked that both counts divide by the groups and that there is
    // at least one.
    const int mapsIn = in.c / d.groups, mapsOut = full.c / d.groups;
    for (int g = 0; g < d.groups; ++g) {
        Deconvolution<T> group = d;
        // Each group has a kernel for every pair of its maps. With 6 maps in, 4 out, 2 groups and
        // 9 taps, a group has 3 in and 2 out, so the second one starts at weight 1 * 2 * 3 * 9 =
        // 54 and at bias 2.
        group.weights += ptrdiff_t{g} * mapsOut * mapsIn * d.spread.taps();
        if (d.hasBias) group.bias = static_cast<const Bias*>(d.bias) + g * mapsOut;
        NN_TRY(deconvolve(
            recordOf(group, channels(in, g * mapsIn, mapsIn), channels(full, g * mapsOut, mapsOut)), d.spread,
            memory));
    }
    return NetStatus::ok;
}

/// What the output holds where the full result ends: no products, only the bias.
uint8_t emptyValue(const Deconvolution<uint8_t>& d, int c) {
    // The bias is in units of the sums, so it takes the same scale as they do. A bias of 40, a
    // scale of 0.25 and an output zero of 3 hand 10 + 0.5 + 3 = 13.5 to toByte.
    const float bias = d.hasBias ? static_cast<float>(static_cast<const int32_t*>(d.bias)[c]) : 0;
    return toByte(scaleOf(d.multiplier, d.shift) * bias + 0.5f + static_cast<float>(d.outZero));
}
float emptyValue(const Deconvolution<float>& d, int c) {
    return d.hasBias ? static_cast<const float*>(d.bias)[c] : 0;
}

/// The routine that checks sizes, by the type it works on.
template <class T>
constexpr const char* kReference = sizeof(T) == 1 ? "mf_TovN_DeConv_C_Qua" : "mf_TovN_DeConv_C_FL";

/// Computes one image. `scratch` has room for the full result, if there are pads; null takes it from
/// `memory`.
template <class T>
NetStatus deconvolveImage(const Deconvolution<T>& d, const Tensor<const T>& in, const Tensor<T>& out,
                          T* scratch, tov::MemorySource memory) {
    // This comes first because the split into groups divides by these counts and would otherwise
    // drop the maps left over.
    if (d.groups < 1 || in.c % d.groups != 0 || out.c % d.groups != 0) {
        // The message takes remainders too, so a count of zero must not reach it as a divisor.
        const int groups = std::max(d.groups, 1);
        return fail({kReference<T>, sizeof(T) == 1 ? 115 : 116}, NetStatus::invalid,
                    "InCh/group: %d, OutCh/group: %d\n", in.c % groups, out.c % groups);
    }
    const Spread& s = d.spread;
    // The full size is only worked out from positive sizes, strides and dilations.
    if (std::min({in.h, in.w, s.height, s.width, s.strideY, s.strideX, s.dilationY, s.dilationX}) < 1) {
        return NetStatus::invalid;
    }
    const int height = s.fullHeight(in.h), width = s.fullWidth(in.w);
    const Pads& pads = d.pads;
    // The output must be exactly what is left after the cut, plus the extra part: a full height of
    // 10 with pads of 1 and 1 and no extra rows asks for 8.
    if (out.h != height - pads.top - pads.bottom + d.extra.rows ||
        out.w != width - pads.left - pads.right + d.extra.columns) {
        return fail({kReference<T>, sizeof(T) == 1 ? 263 : 248}, NetStatus::invalid,
                    sizeof(T) == 1 ? "Error: mf_TovN_CutBorder3D_C_Qua in DeConv_C_Qua."
                                   : "Error: mf_TovN_CutBorder3D_C_FL in DeConv_C_FL.");
    }
    // The full result is the output, so it needs neither buffer nor copy. The pads are tested as
    // well: a top pad of 1 with one extra row gives the same height, but moved by a row.
    if (out.h == height && out.w == width && !pads.any()) return deconvolveGroups(d, in, out, memory);

    const ptrdiff_t plane = ptrdiff_t{height} * width;
    // Declared out here so that memory taken below lives until the rows are copied. It stays empty
    // if the caller brought a buffer, which must hold the full planes of all output channels.
    tov::Buf<T> own;
    if (!scratch) {
        own = tov::Buf<T>::alloc(plane * out.c, memory);
        if (!own) return NetStatus::noMemory;
        scratch = own.data();
    }
    const auto full = planesAt(scratch, out.c, height, width, width, plane);
    NN_TRY(deconvolveGroups(d, in, full, memory));
    // The columns that the full result still has to the right of the left pad, at most the
    // output's width. A full width of 5, a left pad of 1 and 2 extra columns give an output of 6,
    // of which 4 are copied and 2 filled. A pad beyond the full width leaves none.
    const int wide = std::clamp(width - pads.left, 0, out.w);
    forChannels(out, [&](int, int c) {
        for (int y = 0; y < out.h; ++y) {
            T* const to = &out.at(0, c, y, 0);
            // Rows below the full result copy nothing and are filled from end to end.
            const int count = pads.top + y < height ? wide : 0;
            // With nothing to copy the address falls back to the plane's start, so that none
            // beyond the buffer is formed.
            std::copy_n(&full.at(0, c, count ? pads.top + y : 0, count ? pads.left : 0), count, to);
            std::fill(to + count, to + out.w, emptyValue(d, c));
        }
    });
    return NetStatus::ok;
}

/// What the record says for floats and bytes alike.
template <class T>
Deconvolution<T> read(TovN_Net_Stru* net, const DeConvOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    Deconvolution<T> d{};
    // The operator stores unsigned numbers; they become signed here so that later checks and
    // differences work on plain ints.
    d.spread = {static_cast<int>(op.kernel_h),   static_cast<int>(op.kernel_w),
                static_cast<int>(op.stride_h),   static_cast<int>(op.stride_w),
                static_cast<int>(op.dilation_h), static_cast<int>(op.dilation_w)};
    d.groups = static_cast<int>(op.group);
    d.pads = {op.pad_top, op.pad_left, op.pad_bottom, op.pad_right};
    // Entries 0 and 2 add rows, 1 and 3 columns. Only their sums are kept, so all of the extra
    // part ends up at the bottom and right.
    d.extra = {op.output_pad[0] + op.output_pad[2], op.output_pad[1] + op.output_pad[3]};
    d.hasBias = op.bias_term != 0;
    // The number of kernels: each group joins only its own maps, so 8 in, 4 out and 2 groups make
    // 2 * 4 * 2 = 16, the same as 8 * 4 / 2. The group count isn't checked yet, hence the lower
    // bound of 1, and the product is 64-bit as it may be large.
    const int64_t mapPairs = int64_t{in->dims[1]} * out->dims[1] / std::max(d.groups, 1);
    d.weights = constantData<T>(net, op, 0, mapPairs * d.spread.taps());
    // Stored without its type; the byte operator reads it as int32_t later.
    d.bias = constantData<float>(net, op, 1);
    return d;
}

template <class T>
NetStatus deconvolveAll(TovN_Net_Stru* net, const DeConvOp& op, const Deconvolution<T>& d,
                        const Tensor<T>& in, const Tensor<T>& out) {
    // What one group would need for all maps. The stored count is multiplied by the groups below
    // instead of dividing this, so no remainder gets lost.
    const int64_t weights = int64_t{in.c} * out.c * op.kernel_h * op.kernel_w;
    // The tensors come first, as the other conditions mean little without them. A missing bias is
    // fine only where the operator says it has none, and negative pads are refused because they
    // would start the copy before the full result.
    const bool fits = in && out && in.n == out.n && d.weights && (d.bias || !d.hasBias) &&
                      view(constant(net, op)).count() * std::max(d.groups, 1) >= weights &&
                      std::min({d.pads.top, d.pads.left, d.pads.bottom, d.pads.right}) >= 0;
    // An empty batch on both sides counts as done even where other conditions fail.
    if (!fits) return out.n == 0 && in.n == 0 ? NetStatus::ok : NetStatus::invalid;
    for (int n = 0; n < out.n; ++n) {
        // Each image becomes a view of its own with a batch of one, as the steps below always
        // address image 0.
        const Tensor<const T> from = planesAt<const T>(in.planeAt(n, 0), in.c, in.h, in.w, in.row, in.plane);
        const Tensor<T> to = planesAt(out.planeAt(n, 0), out.c, out.h, out.w, out.row, out.plane);
        // No buffer is handed over, so a cut takes one from the network's scratch memory for each
        // image.
        const NetStatus status = deconvolveImage<T>(d, from, to, nullptr, scratch(net));
        if constexpr (sizeof(T) == 1) {
            NN_TRY(trace(status, {"mf_TovN_DeConv_Quant_OpEnv_KnlSlide", 1231},
                         "[ERROR] mf_TovN_DeConv_C_Qua."));
        } else {
            NN_TRY(
                trace(status, {"mf_TovN_DeConv_FLOAT_OpEnv_KnlSlide", 619}, "Error: mf_TovN_DeConv_C_FL."));
        }
    }
    return NetStatus::ok;
}

// Swaps the order of input and output maps within each group and leaves the kernels themselves as
// they are. With 3 maps in, 2 out and 9 taps, the kernel for input 1 and output 0 is read at (1 *
// 2 + 0) * 9 = 18 and written at 9. The target is filled from front to back, so it must not
// overlap the source.
template <class T>
void reorder(const T* from, T* to, int groups, int mapsOut, int mapsIn, int taps) {
    for (int g = 0; g < groups; ++g) {
        for (int o = 0; o < mapsOut; ++o) {
            for (int i = 0; i < mapsIn; ++i, to += taps) {
                std::copy_n(from + (ptrdiff_t{g} * mapsIn * mapsOut + i * mapsOut + o) * taps, taps, to);
            }
        }
    }
}

}  // namespace

// Each of these fixes the kernel's height and width and both strides, and leaves dilation and
// memory at their defaults. Groups and pads are handled in deconvolveImage, which they don't pass
// through, so the record must describe one group and its full result.
NetStatus mf_TovN_DeConv2x2s2_Neon_FL(const TovN_DeConvParam_Stru* p) { return deconvolve(*p, {2, 2, 2, 2}); }
NetStatus mf_TovN_DeConv3x3s1_Neon_FL_64(const TovN_DeConvParam_Stru* p) {
    return deconvolve(*p, {3, 3, 1, 1});
}
NetStatus mf_TovN_DeConv3x3s2_Neon_FL(const TovN_DeConvParam_Stru* p) { return deconvolve(*p, {3, 3, 2, 2}); }
NetStatus mf_TovN_DeConv4x4s1_Neon_FL(const TovN_DeConvParam_Stru* p) { return deconvolve(*p, {4, 4, 1, 1}); }
NetStatus mf_TovN_DeConv4x4s2_Neon_FL(const TovN_DeConvParam_Stru* p) { return deconvolve(*p, {4, 4, 2, 2}); }
NetStatus mf_TovN_DeConv4x4s4_Neon_FL(const TovN_DeConvParam_Stru* p) { return deconvolve(*p, {4, 4, 4, 4}); }
NetStatus mf_TovN_DeConv8x8s8_Neon_FL(const TovN_DeConvParam_Stru* p) { return deconvolve(*p, {8, 8, 8, 8}); }

// The byte counterparts follow the same scheme; here the record also brings row distances, zero
// points and the scale.
NetStatus mf_TovN_DeConv2x2s2_Neon_Quant(const TovN_DeConvQuantParam_Stru* p) {
    return deconvolve(*p, {2, 2, 2, 2});
}
NetStatus mf_TovN_DeConv3x3s1_Neon_Quant(const TovN_DeConvQuantParam_Stru* p) {
    return deconvolve(*p, {3, 3, 1, 1});
}
NetStatus mf_TovN_DeConv3x3s2_Neon_Quant(const TovN_DeConvQuantParam_Stru* p) {
    return deconvolve(*p, {3, 3, 2, 2});
}
NetStatus mf_TovN_DeConv4x4s1_Neon_Quant(const TovN_DeConvQuantParam_Stru* p) {
    return deconvolve(*p, {4, 4, 1, 1});
}
NetStatus mf_TovN_DeConv4x4s2_Neon_Quant(const TovN_DeConvQuantParam_Stru* p) {
    return deconvolve(*p, {4, 4, 2, 2});
}
NetStatus mf_TovN_DeConv4x4s4_Neon_Quant(const TovN_DeConvQuantParam_Stru* p) {
    return deconvolve(*p, {4, 4, 4, 4});
}

NetStatus mf_TovN_DeConv_C_FL(const float* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                              int32_t inPlane, float* out, int32_t outChannels, int32_t outHeight,
                              int32_t outWidth, int32_t outPlane, int32_t kernelH, int32_t kernelW,
                              int32_t dilationH, int32_t dilationW, int32_t strideH, int32_t strideW,
                              int32_t groups, int32_t hasBias, const float* weights, const float* bias,
                              int32_t top, int32_t left, int32_t bottom, int32_t right, float* scratch) {
    // The arguments name dilations before strides, the description wants strides first, so they
    // change places here. No extra rows or columns can be asked for.
    const Deconvolution<float> d{{kernelH, kernelW, strideH, strideW, dilationH, dilationW},
                                 groups,
                                 {top, left, bottom, right},
                                 {},
                                 hasBias != 0,
                                 weights,
                                 bias};
    // Rows are packed on both sides, so widths serve as row distances. A null `scratch` is
    // allowed; the buffer then comes from the default memory source.
    return deconvolveImage<float>(d, planesAt(in, inChannels, inHeight, inWidth, inWidth, inPlane),
                                  planesAt(out, outChannels, outHeight, outWidth, outWidth, outPlane),
                                  scratch, nullptr);
}

NetStatus mf_TovN_DeConv_C_Qua(const uint8_t* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                               int32_t inRow, int32_t inPlane, uint8_t* out, int32_t outChannels,
                               int32_t outHeight, int32_t outWidth, int32_t outRow, int32_t outPlane,
                               int32_t kernelH, int32_t kernelW, int32_t dilationH, int32_t dilationW,
                               int32_t strideH, int32_t strideW, int32_t groups, int32_t hasBias,
                               const uint8_t* weights, const int32_t* bias, int32_t top, int32_t left,
                               int32_t bottom, int32_t right, uint8_t inZero, uint8_t outZero,
                               uint8_t weightZero, uint32_t shift, int32_t multiplier) {
    // Besides strides and dilations, shift and multiplier change places as well: the arguments end
    // with the multiplier, the description with the shift.
    const Deconvolution<uint8_t> d{{kernelH, kernelW, strideH, strideW, dilationH, dilationW},
                                   groups,
                                   {top, left, bottom, right},
                                   {},
                                   hasBias != 0,
                                   weights,
                                   bias,
                                   inZero,
                                   outZero,
                                   weightZero,
                                   multiplier,
                                   shift};
    // There is no argument for a buffer, so a cut allocates its own and can fail for lack of
    // memory.
    return deconvolveImage<uint8_t>(d, planesAt(in, inChannels, inHeight, inWidth, inRow, inPlane),
                                    planesAt(out, outChannels, outHeight, outWidth, outRow, outPlane),
                                    nullptr, nullptr);
}

NetStatus mf_TovN_DeconvWeight_caffe2qcnn(const float* from, float* to, int32_t groups, int32_t outChannels,
                                          int32_t inChannels, int32_t kernelH, int32_t kernelW) {
    // Nothing is checked, so both arrays must hold groups * outChannels * inChannels kernels. The
    // status is always ok.
    reorder(from, to, groups, outChannels, inChannels, kernelH * kernelW);
    return NetStatus::ok;
}

void mf_TovN_DeconvWeight_caffe2qcnn_Quant(const uint8_t* from, uint8_t* to, int32_t groups,
                                           int32_t outChannels, int32_t inChannels, int32_t kernelH,
                                           int32_t kernelW) {
    reorder(from, to, groups, outChannels, inChannels, kernelH * kernelW);
}

NetStatus mf_TovN_DeConv_FLOAT_OpEnv_KnlSlide(TovN_Net_Stru* net, uint32_t offset) {
    const auto& op = *at<DeConvOp>(net, offset);
    const auto out = tensor<float>(top(net, op));
    NN_TRY(deconvolveAll(net, op, read<float>(net, op), tensor<float>(bottom(net, op)), out));
    // Runs in place on the finished output, and only if the deconvolution succeeded.
    return activate(net, op, op.activation, out,
                    {"mf_TovN_DeConv_FLOAT_OpEnv_KnlSlide", "Error", "deconvolution", 946, 974, 981});
}

NetStatus mf_TovN_DeConv_Quant_OpEnv_KnlSlide(TovN_Net_Stru* net, uint32_t offset) {
    const auto& op = *at<DeConvOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    auto d = read<uint8_t>(net, op);
    // Zero points belong to the blobs, not to the operator, so they are added after the common
    // part is read.
    d.inZero = static_cast<uint8_t>(in->zero_point);
    d.outZero = out ? static_cast<uint8_t>(out->zero_point) : 0;
    // The constant is only looked into where weights were found; without them deconvolveAll
    // refuses the operator anyway, unless the batch is empty.
    d.weightZero = d.weights ? static_cast<uint8_t>(constant(net, op)->zero_point) : 0;
    // One multiplier and one shift serve all channels.
    d.multiplier = op.multiplier;
    d.shift = op.shift;
    return deconvolveAll(net, op, d, tensor<uint8_t>(in), tensor<uint8_t>(out));
}

NetStatus mf_TovN_DeConv_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_DeConv_OpEnv_Neon_run";
    // The input's type alone chooses the path; weights and output are then read to match it.
    const TovN_Blob_Stru* const in = bottom(net, *at<DeConvOp>(net, offset));
    if (holds<float>(in)) {
        return trace(mf_TovN_DeConv_FLOAT_OpEnv_KnlSlide(net, offset), {kName, 1647},
                     "Error: mf_TovN_DeConv_FLOAT_OpEnv_KnlSlide.");
    }
    if (holds<uint8_t>(in)) {
        return trace(mf_TovN_DeConv_Quant_OpEnv_KnlSlide(net, offset), {kName, 1622},
                     "Error: mf_TovN_DeConv_Quant_OpEnv_KnlSlide.");
    }
    return fail({kName, 1655}, NetStatus::unsupported, "Error: Unsupported data element type.");
}
