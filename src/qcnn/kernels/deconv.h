// Deconvolutions by the names of their parts. The engine itself calls qcDeconv_c_Sgl and tovDeConvInter_neon.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

/// A layer of one group.
QCNN_KERNEL(qcDeconv_neon_Sgl, const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias,
            const QCNNPAD* pad, const QCNNDECONVPARAM* param, const QCNNIMG* out);

/// k x k pixels, stride s, no border: `out` has s (side - 1) + k rows and columns. Return 0, or 531 without
/// memory.
#define QCNN_FIXED(name, ...)                                                                           \
    QCNN_KERNEL(name, const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias, int32_t biasTerm, \
                const QCNNIMG* out __VA_OPT__(, ) __VA_ARGS__)
QCNN_FIXED(qcDeConv2x2S2_Sgl);
QCNN_FIXED(qcDeConv3x3S1_Sgl);
QCNN_FIXED(qcDeConv3x3S2_Sgl);
QCNN_FIXED(qcDeConv4x4S1_Sgl);
QCNN_FIXED(qcDeConv4x4S2_Sgl);
QCNN_FIXED(qcDeConv4x4S4_Sgl);
/// Each channel is its own group.
QCNN_FIXED(qcDeConv4x4S2_dp, int32_t channels);
#undef QCNN_FIXED

/// r = a b, row-major: m x k times k x n. Every product is rounded before it is added, in the order of k.
TOV_API void sgemm_neon_Sgl(const float* a, const float* b, float* r, int32_t m, int32_t k, int32_t n);

/// Adds up a matrix with a row for each channel and tap, and a column for each input pixel, to `channels`
/// planes without gaps.
TOV_API void col2im_c_Sgl(const float* columns, int32_t channels, int32_t height, int32_t width,
                          int32_t kernelHeight, int32_t kernelWidth, int32_t padTop, int32_t padBottom,
                          int32_t padLeft, int32_t padRight, int32_t strideY, int32_t strideX, float* dst);

/// Copies kernels to dst[group][p][q], with flag 1 from src[group][q][p]. Returns 0, or 531 without data.
QCNN_KERNEL(qcDeconvWeight_caffe2qcnn_Sgl, const float* src, float* dst, int32_t groups, int32_t a, int32_t b,
            int32_t kernelHeight, int32_t kernelWidth, int32_t flag);

TOV_C_END
