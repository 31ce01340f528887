/*
 * Works on 3 x 3 matrices by way of Mat3 and inverts 2 x 2 ones by hand. Each function checks its
 * sources, reads them into locals and creates the destination after that, so a result may take the
 * place of its source.
 */
#include "mat/variants/small_transforms.h"

#include <algorithm>

#include "base/mat3.h"

namespace tov {
namespace {

bool isSquare(const ImageMat& a, int side) {
    return a.data && a.rows == side && a.cols == side && matSameType(a.type, kF64);
}

Mat3 load(const ImageMat& a) {
    Mat3 m;
    for (int y = 0; y < 3; ++y) std::copy_n(a.row<double>(y), 3, &m(y, 0));
    return m;
}

Status store(const Mat3& m, ImageMat& dst) {
    if (!matTryCreate(dst, 3, 3, kF64)) return Status::noMemory;
    for (int y = 0; y < 3; ++y) std::copy_n(&m.m[static_cast<size_t>(3 * y)], 3, dst.row<double>(y));
    return Status::ok;
}

}  // namespace

Status mat3x3Identity(ImageMat& dst) { return store({}, dst); }

Status mat3x3Multiply(const ImageMat& a, const ImageMat& b, ImageMat& dst) {
    return isSquare(a, 3) && isSquare(b, 3) ? store(load(a) * load(b), dst) : Status::invalid;
}

Status mat3x3Invert(const ImageMat& a, ImageMat& dst) {
    return isSquare(a, 3) ? store(inverse(load(a)), dst) : Status::invalid;
}

Status mat2x2Invert(const ImageMat& a, ImageMat& dst) {
    if (!isSquare(a, 2)) return Status::invalid;
    const double p = a.row<double>(0)[0], q = a.row<double>(0)[1];
    const double r = a.row<double>(1)[0], s = a.row<double>(1)[1];
    // For rows 2 1 and 4 3, det = 2 and f = 0.5, which gives rows 1.5 -0.5 and -2 1. The limit is
    // absolute: diagonal 1e-9, 1e-9 has det 1e-18 and counts as singular.
    const double det = p * s - q * r, f = std::fabs(det) > DBL_EPSILON ? 1 / det : 1;
    if (!matTryCreate(dst, 2, 2, kF64)) return Status::noMemory;
    dst.row<double>(0)[0] = s * f, dst.row<double>(0)[1] = -q * f;
    dst.row<double>(1)[0] = -r * f, dst.row<double>(1)[1] = p * f;
    return Status::ok;
}

}  // namespace tov
