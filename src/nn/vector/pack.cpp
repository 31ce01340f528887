#include "nn/vector/pack.h"

#include <algorithm>
#include <cstddef>

namespace {

constexpr int kNarrow = 4;

template <class T>
void interleave(const T* source, T* target, int rows, int columns, int wide) {
    for (int r = 0, height; r < rows; r += height) {
        height = rows - r >= wide ? wide : kNarrow;
        for (int k = 0; k < columns; ++k) {
            for (int i = 0; i < height; ++i) {
                *target++ = r + i < rows ? source[static_cast<ptrdiff_t>(r + i) * columns + k] : T(0);
            }
        }
    }
}

}  // namespace

void mf_interleave_kernel_16(const float* source, float* target, int32_t rows, int32_t columns) {
    interleave(source, target, rows, columns, 16);
}
void mf_interleave_kernel_12(const float* source, float* target, int32_t rows, int32_t columns) {
    interleave(source, target, rows, columns, 12);
}
void mf_interleave_kernel_u8_8(const uint8_t* source, uint8_t* target, int32_t rows, int32_t columns) {
    interleave(source, target, rows, columns, 8);
}
void mf_interleave_kernel_u8(const uint8_t* source, uint8_t* target, int32_t rows, int32_t columns) {
    interleave(source, target, rows, columns, kNarrow);
}

void mf_KernelTrans(const float* source, float* target, int32_t rows, int32_t columns) {
    const int whole = rows / kNarrow * kNarrow, tiled = columns / kNarrow * kNarrow;
    const auto at = [&](int r, int k) { return source[static_cast<ptrdiff_t>(r) * columns + k]; };
    for (int r = 0; r < whole; r += kNarrow) {
        for (int k = 0; k < tiled; k += kNarrow) {
            for (int i = 0; i < kNarrow * kNarrow; ++i) *target++ = at(r + i / kNarrow, k + i % kNarrow);
        }
        for (int k = tiled; k < columns; ++k) {
            for (int i = 0; i < kNarrow; ++i) *target++ = at(r + i, k);
        }
    }
    std::copy_n(source + static_cast<ptrdiff_t>(whole) * columns,
                static_cast<ptrdiff_t>(rows - whole) * columns, target);
}
