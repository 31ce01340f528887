/*
 * Rescales values by three rules: by the maximum and then the sum over a pixel's channels, by the
 * length of the vector that these channels form, or by a fixed mean and factor for each channel.
 * The functions ending in _run take the operator from the net and pass it on to the one that does
 * the work. For the first two rules they check the element type before that and accept floats
 * only; the third also takes bytes and always writes floats.
 */
#include "nn/vector/normalize.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

// Three passes over the channels of each item: find the maxima, divide by them and drop small
// shares, divide by the sum of what is left. With epsilon 0 and threshold 0.3, the channels 2, 4,
// 1 give the shares 0.5, 1, 0.25; the last becomes 0, the sum is 1.5, and the results are 1/3,
// 2/3, 0. Both buffers need room for height * width floats and are filled anew for each item.
NetStatus mf_TovN_MaxSelectNormCommon_Neon_FL(TovN_Net_Stru* net, const TovN_Op_Stru* header, float* maxima,
                                              float* sums) {
    const auto& op = *static_cast<const MaxSelectNormOp*>(header);
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    if (!in || !out || !sameStorage(in, out)) return NetStatus::invalid;
    const ptrdiff_t pixels = ptrdiff_t{in.h} * in.w;
    for (int n = 0; n < out.n; ++n) {
        // Not 0, since all channels of a pixel may be negative: the maximum of -3 and -1 has to be
        // -1.
        std::fill_n(maxima, pixels, std::numeric_limits<float>::lowest());
        std::fill_n(sums, pixels, 0.0f);
        for (int c = 0; c < out.c; ++c) {
            const float* const from = in.planeAt(n, c);
            for (ptrdiff_t i = 0; i < pixels; ++i) maxima[i] = maxima[i] > from[i] ? maxima[i] : from[i];
        }
        for (int c = 0; c < out.c; ++c) {
            const float* const from = in.planeAt(n, c);
            float* const to = out.planeAt(n, c);
            for (ptrdiff_t i = 0; i < pixels; ++i) {
                const float share = from[i] / (op.epsilon + maxima[i]);
                to[i] = share <= op.threshold ? 0 : share;
                sums[i] += to[i];
            }
        }
        for (int c = 0; c < out.c; ++c) {
            float* const to = out.planeAt(n, c);
            // If all shares of a pixel were dropped, its sum is 0, and a positive epsilon keeps
            // the result at 0 instead of 0 / 0.
            for (ptrdiff_t i = 0; i < pixels; ++i) to[i] /= op.epsilon + sums[i];
        }
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_MaxSelectNorm_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_MaxSelectNorm_OpEnv_Neon_run";
    const auto& op = *at<MaxSelectNormOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    if (holds<uint8_t>(in)) {
        return fail({kName, 234}, NetStatus::unsupported, "[ERROR] Unsupported Data Type(U8)");
    }
    if (!holds<float>(in)) return fail({kName, 259}, NetStatus::unsupported, "Error: Unsupported Data Type.");
    const int64_t pixels = int64_t{in->dims[2]} * in->dims[3];
    // The first half is for the maxima, the second for the sums.
    const auto memory = tov::Buf<float>::alloc(2 * pixels, scratch(net));
    if (!memory) return NetStatus::noMemory;
    return mf_TovN_MaxSelectNormCommon_Neon_FL(net, &op, memory.data(), memory.data() + pixels);
}

NetStatus mf_TovN_NormalizeNN_Neon_FL(const TovN_NormalizeNNParam_Stru* p) {
    if (p->inChannels != p->outChannels || p->inHeight != p->outHeight || p->inWidth != p->outWidth) {
        return NetStatus::invalid;
    }
    // Working in strips lets the factors live in a small array on the stack, whatever the size of
    // the image. 600 pixels are done as 256, 256 and 88.
    constexpr int kStrip = 256;
    const int pixels = p->inHeight * p->inWidth;
    for (int c = 0; c < p->inChannels; ++c) {
        // The gap is what the plane has beyond its pixels: 15 pixels in a plane of 16 leave one
        // float to clear. A plane must not be smaller than height * width.
        std::fill_n(p->in + ptrdiff_t{c} * p->inPlane + pixels, p->inPlane - pixels, 0.0f);
        std::fill_n(p->out + ptrdiff_t{c} * p->outPlane + pixels, p->outPlane - pixels, 0.0f);
    }
    for (int first = 0; first < pixels; first += kStrip) {
        const int count = std::min(kStrip, pixels - first);
        float factor[kStrip];
        // The sum of squares starts at epsilon, so a positive one keeps the root above 0 for
        // pixels whose channels are all 0.
        std::fill_n(factor, count, p->epsilon);
        for (int c = 0; c < p->inChannels; ++c) {
            const float* const in = p->in + ptrdiff_t{c} * p->inPlane + first;
            for (int i = 0; i < count; ++i) factor[i] += in[i] * in[i];
        }
        for (int i = 0; i < count; ++i) {
            // Root and quotient are taken in double and rounded to float once at the end. Channels
            // 3 and 4 with epsilon 0 and scale 1 give 1 / 5, and so the results 0.6 and 0.8.
            factor[i] = static_cast<float>(1 / std::sqrt(double{factor[i]}) * double{*p->scale});
        }
        // Outputs are written only after the squares of the whole strip are summed, so writing
        // over the input would not disturb its factors.
        for (int c = 0; c < p->inChannels; ++c) {
            const float* const in = p->in + ptrdiff_t{c} * p->inPlane + first;
            float* const out = p->out + ptrdiff_t{c} * p->outPlane + first;
            for (int i = 0; i < count; ++i) out[i] = in[i] * factor[i];
        }
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_NormalizeNN_OpEnv_Neon_FL(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_NormalizeNN_OpEnv_Neon_FL";
    const auto& op = *at<NormalizeNNOp>(net, offset);
    const TovN_Blob_Stru* const blob = bottom(net, op);
    const auto in = tensor<float>(blob), out = tensor<float>(top(net, op));
    if (!holds<float>(blob)) {
        return fail({kName, 205}, NetStatus::invalid, "[ERROR] The data type is wrong in NormalizeNN.");
    }
    // The kernel knows just this case, the Euclidean length across channels.
    if (op.across_channels != 1 || op.p != 2) {
        return fail({kName, 218}, NetStatus::unsupported, "[ERROR] Unsupported param in NormalizeNN.");
    }
    // Comes before the test of the tensors, so that an empty batch counts as success.
    if (in.n < 1) return NetStatus::ok;
    if (!in || !out || in.n != out.n) return NetStatus::invalid;
    const float one = 1;
    for (int n = 0; n < in.n; ++n) {
        // Filled by position in the order of the fields. The input pointer isn't const because the
        // kernel clears the gaps there too.
        const TovN_NormalizeNNParam_Stru p{
            in.planeAt(n, 0),  in.c,  in.h,  in.w,  static_cast<int32_t>(in.plane),
            out.planeAt(n, 0), out.c, out.h, out.w, static_cast<int32_t>(out.plane),
            op.epsilon,        &one};
        NN_TRY(trace(mf_TovN_NormalizeNN_Neon_FL(&p), {kName, 248}, "[ERROR] mf_TovN_NormalizeNN_Neon_FL."));
    }
    return NetStatus::ok;
}

// Bytes are reported as unsupported, but types other than bytes and floats as invalid, so callers
// can tell the two apart.
NetStatus mf_TovN_NormalizeNN_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_NormalizeNN_OpEnv_Neon_run";
    const TovN_Blob_Stru* const in = bottom(net, *at<NormalizeNNOp>(net, offset));
    if (holds<uint8_t>(in)) {
        return fail({kName, 302}, NetStatus::unsupported,
                    "[ERROR] Unsuported Data Type (U8) in NormalizeNN.");
    }
    if (!holds<float>(in)) {
        return fail({kName, 307}, NetStatus::invalid, "[ERROR] The data type is wrong in NormalizeNN.");
    }
    return trace(mf_TovN_NormalizeNN_OpEnv_Neon_FL(net, openv, offset), {kName, 295},
                 "[ERROR] mf_TovN_NormalizeNN_OpEnv_Neon_FL.");
}

NetStatus mf_TovN_Mean_Normal_FLOAT_Neon_OpEnv_KnlSlide(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Mean_Normal_FLOAT_Neon_OpEnv_KnlSlide";
    const auto& op = *at<NormalizeOp>(net, offset);
    const TovN_Blob_Stru* const inBlob = bottom(net, op);
    const auto out = tensor<float>(top(net, op));
    const bool floats = holds<float>(inBlob);
    if (!floats && !holds<uint8_t>(inBlob)) {
        return fail({kName, 183}, NetStatus::invalid, "[ERROR] Data Type.");
    }
    // Generic in the input, so one loop serves floats and bytes.
    const auto normalize = [&](const auto& in) {
        // The record holds a fixed number of means, which limits the channels; scale is read with
        // the same index.
        const bool fits =
            in && out && portable::sameSize(in, out) && out.c <= static_cast<int>(std::size(op.mean));
        if (!fits) return NetStatus::invalid;
        forChannels(out, [&](int n, int c) {
            const float mean = op.mean[c], scale = op.scale[c];
            // Goes row by row because rows of bytes are padded and those of floats are not, so one
            // running index would not suit both.
            for (int y = 0; y < out.h; ++y) {
                const auto* const from = &in.at(n, c, y, 0);
                float* const to = &out.at(n, c, y, 0);
                // The mean is in units of the input and comes off first: 130 with mean 128 and
                // scale 0.5 gives 1.
                for (int x = 0; x < out.w; ++x) to[x] = scale * (static_cast<float>(from[x]) - mean);
            }
        });
        return NetStatus::ok;
    };
    return floats ? normalize(tensor<float>(inBlob)) : normalize(tensor<uint8_t>(inBlob));
}

NetStatus mf_TovN_Normalize_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    return trace(mf_TovN_Mean_Normal_FLOAT_Neon_OpEnv_KnlSlide(net, openv, offset),
                 {"mf_TovN_Normalize_OpEnv_Neon_run", 378},
                 "[ERROR] mf_TovN_Mean_Normal_FLOAT_Neon_OpEnv_KnlSlide.");
}
