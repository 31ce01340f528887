// Convolution of small square planes with 5 x 5 integer kernels.
#include <cstdint>

#include "tovalin/toolkit/filter.h"

namespace {

/// Products and column sums wrap in 32 bits; only the last three additions are wider.
template <int Size>
int32_t convolve5x5(const int32_t* src, int32_t* dst, const int32_t* kernel) {
    if (!src || !dst || !kernel) return -1;
    constexpr int outSize = Size - 4;
    for (int y = 0; y < outSize; ++y) {
        for (int x = 0; x < outSize; ++x) {
            const auto product = [&](int i, int j) {
                return static_cast<uint32_t>(src[(y + i) * Size + x + j]) *
                       static_cast<uint32_t>(kernel[5 * i + j]);
            };
            uint32_t column[4];
            for (int j = 0; j < 4; ++j) {
                column[j] = product(j, 4);  // the fifth column is spread over the other four
                for (int i = 0; i < 5; ++i) column[j] += product(i, j);
            }
            const int64_t sum = int64_t{static_cast<int32_t>(column[0] + column[1])} +
                                static_cast<int32_t>(column[2] + column[3]) +
                                static_cast<int32_t>(product(4, 4));
            int32_t& out = dst[y * outSize + x];
            out = static_cast<int32_t>(static_cast<uint32_t>(out) + static_cast<uint32_t>(sum >> 10));
        }
    }
    return 0;
}

}  // namespace

int32_t qcvConv_32_5_i32(const int32_t* src, int32_t* dst, const int32_t* kernel) {
    return convolve5x5<32>(src, dst, kernel);
}

int32_t qcvConv_14_5_i32(const int32_t* src, int32_t* dst, const int32_t* kernel) {
    return convolve5x5<14>(src, dst, kernel);
}
