// Layers whose every output sees a whole map: fully connected ones, and convolutions with a kernel of the
// input's size.
#include <algorithm>

#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"
#include "tensor/lanes.h"

namespace tov {
namespace {

/// Several sums side by side hide how long an addition takes.
float dot(const float* a, const float* b, int n) {
    constexpr int kSums = 4;
    Lanes sum[kSums] = {};
    int i = 0;
    // Takes only full rounds of four vectors. If a vector had 4 lanes, n = 35 would give two
    // rounds of 16 and leave 3 values for the scalar loop.
    for (; i + kSums * kLanes <= n; i += kSums * kLanes) {
        TOV_UNROLL for (int s = 0; s < kSums; ++s) {
            sum[s] = multiplyAdd<Rounding::fused>(load<Lanes>(a + i + s * kLanes),
                                                  load<Lanes>(b + i + s * kLanes), sum[s]);
        }
    }
    // Adding in this order can round differently from a plain left-to-right sum, so changing it
    // may change the last bits of results.
    const Lanes all = (sum[0] + sum[1]) + (sum[2] + sum[3]);
    float total = 0;
    for (int l = 0; l < kLanes; ++l) total += all[l];
    for (; i < n; ++i) total += a[i] * b[i];
    return total;
}

// Channels stay apart: each has its own kernel and yields one number, written to consecutive
// floats of `out`. With the kernel as large as the input there is just one window position, so any
// other size returns 100.
uint32_t convolveWhole(const QCNNIMG& in, const QCNNMAT& kernel, const QCNNVECT& bias,
                       const QCNNCONVPARAM& param, const QCNNIMG& out) {
    if (param.iKnlHgt != in.iImgHgt || param.iKnlWth != in.iImgWth) {
        QCNN_LOG(
            "input size or kernel error iKnlSize_h: %d,  iInpImgHgt: %d, iKnlSize_w: %d, iInpImgWth: %d \n",
            param.iKnlHgt, in.iImgHgt, param.iKnlWth, in.iImgWth);
        return 100;
    }
    for (int c = 0; c < in.iImgChnl; ++c) {
        // Kernels follow each other without gaps: for planes of 49 pixels, channel 2 starts at
        // weight 98.
        const float* const weights = kernel.pfMatData + static_cast<ptrdiff_t>(c) * pixelsOf(in);
        out.pfImgData[c] =
            dot(planeOf(in, c), weights, pixelsOf(in)) + (param.iBiasTerm == 1 ? bias.pfVectData[c] : 0);
    }
    return 0;
}

// F decides only whether a mismatch is logged, not the result. The bias length must match even
// when the layer adds no bias.
template <Form F>
bool fits(const QCNNIMG& in, const QCNNMAT& weights, const QCNNVECT& bias, const QCNNIMG& out) {
    constexpr bool kLogs = F == Form::vector;
    const int outputs = out.iImgWth;
    if (in.iImgDim == 2 || in.iImgDim == 3) {
        if (kLogs && outputs != bias.iVectLenth) {
            QCNN_LOG("iOutVecLen: %d, Bias_VectLenth: %d\n", outputs, bias.iVectLenth);
        }
        // All channels count as one long vector: 3 channels of 16 pixels and 10 outputs need a
        // matrix of 10 rows and 48 columns.
        return outputs == bias.iVectLenth && outputs == weights.iMatHgt &&
               int64_t{in.iImgChnl} * pixelsOf(in) == weights.iMatWth;
    }
    if (in.iImgDim == 1) {
        if (outputs == bias.iVectLenth && outputs == weights.iMatHgt && in.iImgWth == weights.iMatWth) {
            return true;
        }
        if (kLogs) {
            QCNN_LOG(
                "iOutVLen: %d, Bias_VectLenth: %d, iOutVLen: %d, Weight_MatHgt: %d, iInpVLen: %d, "
                "Weight_MatWth: %d\n",
                outputs, bias.iVectLenth, outputs, weights.iMatHgt, in.iImgWth, weights.iMatWth);
        }
        return false;
    }
    if (kLogs) QCNN_LOG("fc not supoorted \n");
    return false;
}

template <Form F>
uint32_t connectAll(const QCNNIMG& in, const QCNNMAT& weights, const QCNNVECT& bias, int biasTerm,
                    const QCNNIMG& out) {
    if (!fits<F>(in, weights, bias, out)) return 132;
    // Outputs start from the bias because the parts below add to them. On a mismatch nothing has
    // been written yet.
    for (int o = 0; o < out.iImgWth; ++o) out.pfImgData[o] = biasTerm == 1 ? bias.pfVectData[o] : 0;

    // Planes have gaps and weights don't, so inputs are put together first: as many as the cache keeps while
    // all outputs pass.
    constexpr int kPart = 1024;
    float part[kPart];
    // A one-dimensional input counts as a single plane, so c stays 0 below.
    const int plane = in.iImgDim == 1 ? weights.iMatWth : pixelsOf(in);
    for (int done = 0; done < weights.iMatWth;) {
        int n = 0;
        while (n < kPart && done + n < weights.iMatWth) {
            // A run ends with its plane or with the buffer. For planes of 600, the first part
            // takes 600 values of plane 0 and 424 of plane 1; the next begins with the remaining
            // 176. The size check guarantees that the matrix width ends with a plane.
            const int c = (done + n) / plane, i = (done + n) % plane, run = std::min(plane - i, kPart - n);
            std::copy_n(planeOf(in, c) + i, run, part + n);
            n += run;
        }
        for (int o = 0; o < out.iImgWth; ++o) {
            // `done` skips the columns of row o that earlier parts have used.
            out.pfImgData[o] +=
                dot(part, weights.pfMatData + static_cast<ptrdiff_t>(o) * weights.iMatWth + done, n);
        }
        done += n;
    }
    return 0;
}

}  // namespace
}  // namespace tov

uint32_t qcFullConv_c_Sgl(const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias,
                          const QCNNCONVPARAM* param, const QCNNPAD*, const QCNNIMG* out) {
    return tov::convolveWhole(*in, *kernel, *bias, *param, *out);
}
QCNN_ALSO(qcFullConv_neon_Sgl, qcFullConv_c_Sgl);

uint32_t qcFcInter_c_Sgl(const QCNNIMG* in, const QCNNMAT* weights, const QCNNVECT* bias, int32_t biasTerm,
                         const QCNNIMG* out) {
    return tov::connectAll<tov::Form::portable>(*in, *weights, *bias, biasTerm, *out);
}
// Computes the same as the portable form; it differs in logging why sizes don't fit.
uint32_t qcFcInter_neon_Sgl(const QCNNIMG* in, const QCNNMAT* weights, const QCNNVECT* bias, int32_t biasTerm,
                            const QCNNIMG* out) {
    return tov::connectAll<tov::Form::vector>(*in, *weights, *bias, biasTerm, *out);
}
