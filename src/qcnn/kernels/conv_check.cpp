// What a convolution's sizes must fulfil before any of its loops may trust them.
#include <algorithm>

#include "qcnn/kernels/conv.h"
#include "qcnn/kernels/log.h"

namespace {

/// 64 bits: sizes come from a file, and their sums may not fit into 32.
int64_t extent(int kernel, int dilation) { return (int64_t{kernel} - 1) * dilation + 1; }

// One group takes any channel counts. More groups must divide both counts, and neither count may
// be smaller than the number of groups. Zero and negative group counts are refused before the
// remainders are taken, so there is no division by 0.
bool groupsFit(int groups, int in, int out) {
    if (groups == 1) return true;
    if (groups > out || groups < 2 || groups > in) {
        QCNN_LOG("iGroupNum: %d, channel_num: %d,  output_num: %d\n", groups, in, out);
        return false;
    }
    if (in % groups || out % groups) {
        QCNN_LOG("%d, %d \n", in % groups, out % groups);
        return false;
    }
    return true;
}

// Relies on the caller having checked that both strides are at least 1, because it divides by
// them.
bool windowFits(const QCNNCONVPARAM& p, const QCNNPAD& pad, const QCNNIMG& in, const QCNNIMG& out) {
    // Widening the first operand makes the whole sum 64-bit.
    const int64_t height = int64_t{pad.iPadTop} + in.iImgHgt + pad.iPadBottom;
    const int64_t width = int64_t{pad.iPadLeft} + in.iImgWth + pad.iPadRight;
    const int64_t kernelHeight = extent(p.iKnlHgt, p.iDilationHgt);
    const int64_t kernelWidth = extent(p.iKnlWth, p.iDilationWth);
    // The division drops a remainder: 224 rows with a border of 1 + 1, 3 taps and stride 2 give
    // 223 / 2 + 1 = 112, and the last row is left unused.
    const int64_t outHeight = (height - kernelHeight) / p.iStrideHgt + 1;
    const int64_t outWidth = (width - kernelWidth) / p.iStrideWth + 1;
    if (out.iImgHgt != outHeight || out.iImgWth != outWidth) {
        QCNN_LOG("iOutImgH: %d, iOutImgH_: %d, iOutImgW: %d, iOutImgW_: %d \n", out.iImgHgt,
                 static_cast<int>(outHeight), out.iImgWth, static_cast<int>(outWidth));
        return false;
    }
    if (p.iDilationHgt < 1 || p.iDilationWth < 1) {
        QCNN_LOG("iDilation_h: %d, iDilation_w: %d \n", p.iDilationHgt, p.iDilationWth);
        return false;
    }
    // The size comparison above can't replace this one, because division rounds towards 0. With 2
    // rows, 3 taps and stride 2, -1 / 2 + 1 is 1, so an output of one row would match although the
    // window doesn't fit.
    if (height < kernelHeight || width < kernelWidth) {
        QCNN_LOG("size_h_c: %d, size_h_p: %d, size_w_c: %d, size_w_p: %d   \n",
                 static_cast<int>(kernelHeight), static_cast<int>(height), static_cast<int>(kernelWidth),
                 static_cast<int>(width));
        return false;
    }
    // An even number of taps is taken only undilated: 2 taps with dilation 2 are refused, 3 taps
    // with dilation 2 pass.
    if ((p.iKnlHgt % 2 == 0 && p.iDilationHgt >= 2) || (p.iKnlWth % 2 == 0 && p.iDilationWth >= 2)) {
        QCNN_LOG("iDilation_h: %d, iDilation_w: %d, (k_height / 2): %d, (k_width  / 2): %d   \n",
                 p.iDilationHgt, p.iDilationWth, p.iKnlHgt % 2, p.iKnlWth % 2);
        return false;
    }
    return true;
}

}  // namespace

// The structs themselves must exist; null is tested only for the data in them. Missing data is
// reported before bad sizes, and the first failure ends the check.
uint32_t tovParamCheck_Sgl(const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias,
                           const QCNNCONVPARAM* param, const QCNNPAD* pad, const QCNNIMG* out) {
    if (!in->pfImgData || !kernel->pfMatData || !out->pfImgData) {
        QCNN_LOG(" %p %p %p ", in->pfImgData, kernel->pfMatData, out->pfImgData);
        return 2;
    }
    // Bias data may be null unless iBiasTerm is exactly 1.
    if (!bias->pfVectData && param->iBiasTerm == 1) {
        QCNN_LOG("bias: %p,  iBiasTerm: %d \n", bias->pfVectData, param->iBiasTerm);
        return 2;
    }
    if (in->iImgWth < 1 || in->iImgHgt < 1) {
        QCNN_LOG("width: %d,  height: %d\n", in->iImgWth, in->iImgHgt);
        return 4;
    }
    if (param->iKnlWth < 1 || param->iKnlHgt < 1) {
        QCNN_LOG("k_width: %d, k_height: %d \n", param->iKnlWth, param->iKnlHgt);
        return 4;
    }
    if (std::min({pad->iPadLeft, pad->iPadRight, pad->iPadTop, pad->iPadBottom}) < 0) {
        QCNN_LOG("pad_w_lft: %d, pad_w_rgt: %d, pad_h_top: %x, pad_h_dwn: %x  \n", pad->iPadLeft,
                 pad->iPadRight, pad->iPadTop, pad->iPadBottom);
        return 4;
    }
    if (out->iImgChnl < 1 || out->iImgHgt < 1 || out->iImgWth < 1) {
        QCNN_LOG("output_num: %d, iOutImgH: %d, iOutImgW: %x  \n", out->iImgChnl, out->iImgHgt, out->iImgWth);
        return 4;
    }
    if (param->iStrideWth < 1 || param->iStrideHgt < 1) {
        QCNN_LOG("stride_w: %d, stride_h: %d \n", param->iStrideWth, param->iStrideHgt);
        return 4;
    }
    // These come last since windowFits needs the positive strides established above. Bad groups
    // skip the window check.
    const bool fits =
        groupsFit(param->iGroup, in->iImgChnl, out->iImgChnl) && windowFits(*param, *pad, *in, *out);
    return fits ? 0 : 4;
}
