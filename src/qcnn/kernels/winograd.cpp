// Kernels for a convolution that no layer uses yet; callers may prepare them.
#include "qcnn/kernels/conv.h"

namespace {

// Turns 3x3 kernels into 8x8 tiles for Winograd convolution by multiplying each kernel k from both
// sides with the 8x3 matrix G below. Entry (i, j) of a tile is entry (j, i) of G k G^T, so the
// product lies transposed.
constexpr float kTransform[8][3] = {{1, 0, 0},
                                    {-2.0f / 9, -2.0f / 9, -2.0f / 9},
                                    {-2.0f / 9, 2.0f / 9, -2.0f / 9},
                                    {1.0f / 90, 1.0f / 45, 2.0f / 45},
                                    {1.0f / 90, -1.0f / 45, 2.0f / 45},
                                    {1.0f / 45, 1.0f / 90, 1.0f / 180},
                                    {1.0f / 45, -1.0f / 90, 1.0f / 180},
                                    {0, 0, 1}};

float dot3(const float* a, const float* b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

}  // namespace

void qcConv3x3s1_Winograd64_Transform_Kernel_Neon_Sgl(const QCNNMAT* src, int32_t inChannels,
                                                      int32_t outChannels, const QCNNMAT* dst) {
    const float* kernel = src->pfMatData;
    float* tile = dst->pfMatData;
    // Kernels and tiles are packed without gaps: 2 input and 3 output channels read 54 floats and
    // write 384.
    for (int64_t k = int64_t{inChannels} * outChannels; k > 0; --k, kernel += 9, tile += 64) {
        for (int i = 0; i < 8; ++i) {
            float rows[3];
            for (int r = 0; r < 3; ++r) rows[r] = dot3(kTransform[i], kernel + 3 * r);
            for (int j = 0; j < 8; ++j) tile[8 * i + j] = dot3(rows, kTransform[j]);
        }
    }
}
