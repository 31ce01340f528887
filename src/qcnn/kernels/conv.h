// Convolutions by the names of their algorithms. The engine itself calls tov_conv_and_add_ and qcFullConv_.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

/// Whether the layer's sizes fit together: 0, 2 for missing data, 4.
QCNN_KERNEL(tovParamCheck_Sgl, const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias,
            const QCNNCONVPARAM* param, const QCNNPAD* pad, const QCNNIMG* out);

/// A layer of one group. The first three choose how they sum by the window's shape; with the other two,
/// every product is rounded before it is added, to the bias or, in the column form, to 0. `param->pfColBuf`
/// isn't used. All return 3 without memory, and 4 when `out` hasn't the size that the window makes.
#define QCNN_CONVOLUTION(name)                                                        \
    QCNN_KERNEL(name, const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias, \
                const QCNNCONVPARAM* param, const QCNNPAD* pad, const QCNNIMG* out)
QCNN_CONVOLUTION(tovConvInter_Sgl);
QCNN_CONVOLUTION(qcNcnnConvInter_Sgl);
QCNN_CONVOLUTION(qcQcnnConv1XX1Inter_Sgl);
QCNN_CONVOLUTION(qcConv_c_Sgl);
QCNN_CONVOLUTION(tov_conv_colgemm_inter_Sgl);
#undef QCNN_CONVOLUTION

/// One window each: k x k pixels, stride s, dilation d. `in` has its border already, `out` the right size.
/// Without memory the output stays as it was.
typedef void qcNcnnConvKernel_Sgl(const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias,
                                  int32_t biasTerm, const QCNNIMG* out);
TOV_API qcNcnnConvKernel_Sgl qcConv1x1s1_neon_Sgl, qcConv1x1s2_neon_Sgl, qcConv2x2s1_neon_Sgl,
    qcConv3x3s1_neon_Sgl, qcConv3x3s1d2_neon_Sgl, qcConv3x3s1d4_neon_Sgl, qcConv3x3s1d8_neon_Sgl,
    qcConv3x3s2_neon_Sgl, qcConv4x4s4_neon_Sgl, qcConv5x5s1_neon_Sgl, qcConv5x5s2_neon_Sgl,
    qcConv7x7s1_neon_Sgl, qcConv7x7s2_neon_Sgl, qcConv5x1s1_neon_Sgl;

/// The matrix whose product with the kernel is the convolution: a row for each channel and tap, a column for
/// each output pixel. Returns 0, 514 without data, 292 for a bad border.
QCNN_KERNELS(im2col_c_Sgl, im2col_neon_Sgl, const float* src, int32_t channels, int32_t height, int32_t width,
             int32_t srcPitch, int32_t kernelHeight, int32_t kernelWidth, int32_t strideY, int32_t strideX,
             const QCNNPAD* pad, int32_t dilationY, int32_t dilationX, float* dst);

/// Adds bias[c] to the pixels of plane c.
TOV_API void add_bias_Sgl(float* data, int32_t channels, int32_t width, int32_t height, int32_t pitch,
                          const float* bias);

/// Turns 3 x 3 kernels into the 8 x 8 ones, transposed, of a Winograd convolution with tiles of 6 x 6 output
/// pixels.
TOV_API void qcConv3x3s1_Winograd64_Transform_Kernel_Neon_Sgl(const QCNNMAT* src, int32_t inChannels,
                                                              int32_t outChannels, const QCNNMAT* dst);

TOV_C_END
