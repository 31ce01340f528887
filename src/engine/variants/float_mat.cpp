/*
 * Copies, decomposes and multiplies matrices. Results are built in buffers of their own, so
 * running out of memory leaves the caller's matrices as they were. floatMatCopy has to come before
 * floatMatDecompose, as it makes the room for V and w that the decomposition fills.
 */
#include "engine/variants/float_mat.h"

#include <algorithm>
#include <cmath>

#include "calib/svd.h"

namespace tov {

Status floatMatCopy(FloatSvd& svd, const FloatMat& matrix) {
    const int64_t n = matrix.cols;
    FloatSvd copy{{matrix.rows, matrix.cols, Buf<float>::alloc(matrix.rows * n)},
                  {matrix.cols, matrix.cols, Buf<float>::zeroed(n * n)},
                  Buf<float>::zeroed(n)};
    if (!copy.a.data || !copy.v.data || !copy.w) return Status::noMemory;
    std::copy_n(matrix.data.data(), matrix.rows * n, copy.a.data.data());
    svd = std::move(copy);
    return Status::ok;
}

Status floatMatDecompose(FloatSvd& svd) {
    const int m = svd.a.rows, n = svd.a.cols, rows = std::max(m, n);
    if (!std::all_of(svd.a.data.begin(), svd.a.data.end(), [](float v) { return std::isfinite(v); }))
        return Status::failed;
    // Rows of 0 make a wide matrix square, and don't change the others of U.
    const Buf<float> a = Buf<float>::zeroed(int64_t{rows} * n), work = Buf<float>::alloc(n);
    if (!a || !work) return Status::noMemory;
    std::copy(svd.a.data.begin(), svd.a.data.end(), a.begin());
    decompose(a.data(), rows, n, svd.w.data(), svd.v.data.data(), work.data());
    // Only the first m rows go back. A 2 x 3 matrix was worked on as 3 x 3, and 6 of the 9 values
    // are its U.
    std::copy_n(a.data(), svd.a.data.size(), svd.a.data.data());
    // Turns V into V^T in place. With j below i, each pair is swapped just once.
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < i; ++j) std::swap(svd.v.at(i, j), svd.v.at(j, i));
    return Status::ok;
}

Status floatMatMul(FloatMat& out, const FloatMat& a, const FloatMat& b) {
    if (a.cols != b.rows) return Status::invalid;
    // Kept apart from `out`, which may be a factor that the loops still read.
    FloatMat product{a.rows, b.cols, Buf<float>::zeroed(int64_t{a.rows} * b.cols)};
    if (!product.data) return Status::noMemory;
    for (int i = 0; i < a.rows; ++i)
        for (int k = 0; k < a.cols; ++k)
            for (int j = 0; j < b.cols; ++j) product.at(i, j) += a.at(i, k) * b.at(k, j);
    out = std::move(product);
    return Status::ok;
}

}  // namespace tov
