/*
 * Runs dense layers for an operator of a network: the element type of the input picks the float or
 * the byte path, and other types are skipped. Both paths check that tensors and constants fit
 * together, then take the batch one image at a time with the same weights. The float path hands
 * each image to mf_TovN_InnerProduct_Neon_FL and calls the activation once the whole batch is
 * written. The byte path first packs images whose rows have gaps, since its dot products read the
 * input as one run of bytes, then turns each sum into an output level.
 */
#include "nn/vector/dense.h"

#include <algorithm>

#include "nn/graph/move.h"
#include "nn/vector/images.h"
#include "nn/vector/inner_product.h"
#include "nn/vector/relu.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// The dot product of values minus their zero points. Short sums fit 32 bits.
int64_t multiplyBytes(const uint8_t* a, int zeroA, const uint8_t* b, int zeroB, ptrdiff_t length) {
    // With zero points from 0 to 255, differences lie within -255 to 255 and fit 16 bits. A
    // product is then at most 65025 in size, and 16384 of them reach at most 1065369600, about
    // half of what int32_t holds. A longer block could overflow, so each block's sum moves to the
    // 64-bit total.
    constexpr ptrdiff_t kShort = 1 << 14;
    int64_t total = 0;
    for (ptrdiff_t first = 0; first < length; first += kShort) {
        const ptrdiff_t end = std::min(first + kShort, length);
        int32_t sum = 0;
        for (ptrdiff_t i = first; i < end; ++i) {
            sum += static_cast<int16_t>(a[i] - zeroA) * static_cast<int16_t>(b[i] - zeroB);
        }
        total += sum;
    }
    return total;
}

uint8_t outputOf(const uint8_t* in, const uint8_t* weights, const int32_t* bias, int32_t length,
                 int32_t inZero, int32_t weightZero, float scale, float offset) {
    const int64_t sum = multiplyBytes(in, inZero, weights, weightZero, length);
    // The bias is in units of the sum and takes the same scale, while `offset` is already in
    // output levels. For a sum of 1000, a bias of 200, a scale of 0.01 and an offset of 128.5,
    // toByte gets 10 + 130.5 = 140.5.
    const float constant = bias ? offset + static_cast<float>(*bias) * scale : offset;
    return toByte(static_cast<float>(sum) * scale + constant);
}

/// Image n without gaps: in place if it has none, else copied to `memory`.
const uint8_t* denseImage(const Tensor<uint8_t>& t, int n, uint8_t* memory) {
    // An image of a single row has no next row, so its pitch doesn't matter.
    if (t.row == t.w || t.c * t.h == 1) return t.planeAt(n, 0);
    // Needs room for c * h * w bytes in `memory`. Rows are counted through all channels: with h =
    // 4, i = 6 is row 2 of channel 1 and lands at 6 * w.
    for (int i = 0; i < t.c * t.h; ++i) {
        std::copy_n(&t.at(n, i / t.h, i % t.h, 0), t.w, memory + ptrdiff_t{i} * t.w);
    }
    return memory;
}

/// Whether an operator's tensors and constants are there, and fit together.
template <class T>
bool fits(TovN_Net_Stru* net, const InnerProductOp& op, const Tensor<T>& in, const Tensor<T>& out) {
    const TovN_Blob_Stru* const weights = constant(net, op);
    // Every output has a weight of its own for each input element, so an image of 8 channels of 2
    // x 2 and 10 outputs need 320 weights. A bias is demanded only if the operator has one.
    return in && out && in.n == out.n && weights && (op.bias_term == 0 || constant(net, op, 1)) &&
           view(weights).count() == int64_t{in.c} * in.h * in.w * out.c * out.h * out.w;
}

}  // namespace

void mf_TovN_InnerProduct_Quant4Rows_Neon(uint8_t* out, const uint8_t* in, const uint8_t* weights,
                                          const int32_t* bias, int32_t length, int32_t inZero,
                                          int32_t weightZero, float scale, float offset) {
    for (int r = 0; r < 4; ++r) {
        // A null bias is passed on as null for each row, because outputOf takes any other pointer
        // for a bias to read.
        out[r] = outputOf(in, weights + ptrdiff_t{r} * length, bias ? bias + r : nullptr, length, inZero,
                          weightZero, scale, offset);
    }
}

NetStatus mf_TovN_InnerProduct_Neon_Quant(const TovN_InnerProductQuantParam_Stru* p) {
    const int length = p->inChannels * p->inHeight * p->inWidth;
    const float scale = scaleOf(p->multiplier, static_cast<uint32_t>(p->shift));
    const int32_t* const bias = p->hasBias ? p->bias : nullptr;
    // Here j numbers the outputs without gaps and picks the weights and the bias, while the place
    // in `out` follows outRow. With an outWidth of 3, row 2 and x = 1 use weight row 7 and write
    // out[2 * outRow + 1]. Channels are expected to follow each other every outHeight rows.
    for (int row = 0, j = 0; row < p->outChannels * p->outHeight; ++row) {
        for (int x = 0; x < p->outWidth; ++x, ++j) {
            p->out[ptrdiff_t{row} * p->outRow + x] =
                outputOf(p->in, p->weights + ptrdiff_t{j} * length, bias ? bias + j : nullptr, length,
                         p->inZero, p->weightZero, scale, static_cast<float>(p->outZero) + 0.5f);
        }
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_InnerProduct_Float_OpEnv_Neon(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_InnerProduct_Float_OpEnv_Neon";
    const auto& op = *at<InnerProductOp>(net, offset);
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    if (!fits(net, op, in, out)) return NetStatus::invalid;
    const int64_t outputs = int64_t{out.c} * out.h * out.w;
    const float* const weights = constantData<float>(net, op, 0, outputs * in.c * in.h * in.w);
    const float* const bias = op.bias_term != 0 ? constantData<float>(net, op, 1, outputs) : nullptr;
    // A null bias is an error only if the operator asks for one; otherwise it is passed on to mean
    // none.
    if (!weights || (op.bias_term != 0 && !bias)) return NetStatus::invalid;
    for (int n = 0; n < out.n; ++n) {
        // Height and width are merged into one length, so an image is handed over as channels of h
        // * w elements, with the plane distance between them.
        const auto status = static_cast<NetStatus>(mf_TovN_InnerProduct_Neon_FL(
            in.planeAt(n, 0), in.c, in.h * in.w, static_cast<int32_t>(in.plane), weights, bias,
            out.planeAt(n, 0), out.c, out.h * out.w, static_cast<int32_t>(out.plane)));
        NN_TRY(trace(status, {kName, 766}, "[ERROR] mf_TovN_InnerProduct_Neon_FL."));
    }
    return activate(net, op, op.activation, out, {kName, "Error", "InnerProduct", 799, 827, 833});
}

NetStatus mf_TovN_InnerProduct_Quant_OpEnv_Neon(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_InnerProduct_Quant_OpEnv_Neon";
    const auto& op = *at<InnerProductOp>(net, offset);
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    // The dispatcher below looks at the type of the input alone, so that of the output is checked
    // here before bytes are written to it.
    if (!holds<uint8_t>(outBlob) || !fits(net, op, in, out)) return NetStatus::invalid;
    // One buffer serves the whole batch, as each image is multiplied before the next one is
    // packed. Its size is also the number of weights per output, used below to get the length of
    // the weights.
    const auto packed = tov::Buf<uint8_t>::alloc(int64_t{in.c} * in.h * in.w, scratch(net));
    if (!packed) return fail({kName, 375}, NetStatus::noMemory, "[ERROR] Failed to Malloc.");
    const bool hasBias = op.bias_term != 0;
    const int64_t outputs = int64_t{out.c} * out.h * out.w;
    const uint8_t* const weights = constantData<uint8_t>(net, op, 0, outputs * packed.size());
    const int32_t* const bias = hasBias ? constantData<int32_t>(net, op, 1, outputs) : nullptr;
    if (!weights || (hasBias && !bias)) return NetStatus::invalid;
    for (int n = 0; n < out.n; ++n) {
        // The input width is given as the row pitch too, since denseImage leaves no gaps between
        // rows. The output is written in place and keeps its own pitch.
        const TovN_InnerProductQuantParam_Stru p{denseImage(in, n, packed.data()),
                                                 out.planeAt(n, 0),
                                                 weights,
                                                 static_cast<uint8_t>(inBlob->zero_point),
                                                 static_cast<uint8_t>(outBlob->zero_point),
                                                 static_cast<uint8_t>(constant(net, op)->zero_point),
                                                 in.c,
                                                 in.h,
                                                 in.w,
                                                 in.w,
                                                 out.c,
                                                 out.h,
                                                 out.w,
                                                 static_cast<int32_t>(out.row),
                                                 hasBias,
                                                 bias,
                                                 op.multiplier,
                                                 static_cast<int32_t>(op.shift)};
        NN_TRY(mf_TovN_InnerProduct_Neon_Quant(&p));
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_InnerProduct_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_InnerProduct_OpEnv_Neon_run";
    const TovN_Blob_Stru* const in = bottom(net, *at<InnerProductOp>(net, offset));
    if (holds<float>(in)) {
        return trace(mf_TovN_InnerProduct_Float_OpEnv_Neon(net, openv, offset), {kName, 914},
                     "[ERROR] mf_TovN_InnerProduct_Float_OpEnv_Neon");
    }
    // Inputs that are neither floats nor bytes return kSkipped without touching the output.
    if (!holds<uint8_t>(in)) return kSkipped;
    return trace(mf_TovN_InnerProduct_Quant_OpEnv_Neon(net, openv, offset), {kName, 894},
                 "[ERROR] mf_TovN_InnerProduct_Quant_OpEnv_Neon");
}
