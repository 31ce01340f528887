/*
 * Multiplies one vector of inputs by a matrix of weights, four rows at a time and the last ones
 * singly. The kernel reads the inputs as one run without gaps, so planes that lie apart are first
 * packed into a buffer. Results go straight to their places in the output's planes, whose gaps
 * stay untouched.
 */
#include "nn/vector/inner_product.h"

#include <algorithm>

#include "base/buf.h"
#include "nn/vector/op.h"
#include "tensor/lanes.h"

namespace tov::nn::vector {
namespace {

constexpr int kRows = 4, kBlock = 8;

// Adding in pairs fixes the order of the additions, and with it the rounding of the result.
float total(f32x4 v) { return (v[0] + v[1]) + (v[2] + v[3]); }

/// M outputs, the first of them `out(0)`. Whole blocks are summed in four lanes, what is left of the row one
/// by one.
template <int M, Rounding R, class Out>
void multiplyRows(const float* in, int64_t size, const float* weights, const float* bias, Out out) {
    // With a size of 13 this is 8: the lanes take values 0 to 7, and the last five are added
    // singly, though four of them would fill another vector.
    const int64_t whole = size / kBlock * kBlock;
    f32x4 sum[M] = {};
    for (int64_t i = 0; i < whole; i += 4) {
        const f32x4 x = load<f32x4>(in + i);
        TOV_UNROLL for (int m = 0; m < M; ++m) {
            sum[m] = multiplyAdd<R>(x, load<f32x4>(weights + m * size + i), sum[m]);
        }
    }
    for (int m = 0; m < M; ++m) {
        float rest = bias ? bias[m] : 0;
        for (int64_t i = whole; i < size; ++i) rest += in[i] * weights[m * size + i];
        out(m) = rest + total(sum[m]);
    }
}

}  // namespace
}  // namespace tov::nn::vector

using namespace tov;
using namespace tov::nn::vector;

uint32_t mf_TovN_InnerProduct_Neon_FL(const float* in, int32_t inChannels, int32_t inSize, int32_t inPitch,
                                      const float* weights, const float* bias, float* out,
                                      int32_t outChannels, int32_t outSize, int32_t outPitch) {
    const int64_t size = int64_t{inChannels} * inSize, count = int64_t{outChannels} * outSize;
    Buf<float> dense;
    if (inChannels > 1 && inPitch != inSize) {
        dense = Buf<float>::alloc(size);
        if (!dense) {
            return static_cast<uint32_t>(fail({"mf_TovN_InnerProduct_Neon_FL", 94}, nn::NetStatus::invalid,
                                              "[ERROR] malloc fail in FC."));
        }
        for (int64_t c = 0; c < inChannels; ++c) {
            std::copy_n(in + c * inPitch, inSize, dense.data() + c * inSize);
        }
        in = dense.data();
    }
    for (int64_t j = 0; j < count;) {
        // Worked out for each output, since a block of four may cross into the next plane. With
        // outSize 3 and outPitch 4, output 4 goes to 4 / 3 * 4 + 4 % 3 = 5.
        const auto place = [&](int m) -> float& {
            return out[(j + m) / outSize * outPitch + (j + m) % outSize];
        };
        const float* const rows = weights + j * size;
        const float* const added = bias ? bias + j : nullptr;
        if (count - j >= kRows) {
            multiplyRows<kRows, Rounding::fused>(in, size, rows, added, place);
            j += kRows;
        } else {
            multiplyRows<1, Rounding::separate>(in, size, rows, added, place);
            ++j;
        }
    }
    return 0;
}
