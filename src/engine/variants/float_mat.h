// Small matrices of any shape, and what they are made of.
#pragma once

#include "base/buf.h"
#include "base/status.h"

namespace tov {

/// By rows.
struct FloatMat {
    int rows = 0, cols = 0;
    Buf<float> data;

    float& at(int row, int column) const { return data[int64_t{row} * cols + column]; }
};

/// A = U diag(w) V^T for m x n, w descending. Before the decomposition `a` holds A.
struct FloatSvd {
    FloatMat a;    ///< U, m x n
    FloatMat v;    ///< V^T, n x n: its last rows span what A leads to 0
    Buf<float> w;  ///< n values
};

Status floatMatCopy(FloatSvd& svd, const FloatMat& matrix);
/// There may be fewer rows than columns. `failed`, with the matrix left alone, for values that aren't finite:
/// their singular values never settle.
Status floatMatDecompose(FloatSvd& svd);
/// `out` may be one of the factors. Invalid when their sides don't fit.
Status floatMatMul(FloatMat& out, const FloatMat& a, const FloatMat& b);

}  // namespace tov
