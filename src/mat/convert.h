// Changes what a matrix holds or how it lies: depth, transposition, mirror images.
#pragma once

#include "mat/image_mat.h"

namespace tov {

/// dst = src * alpha + beta in the depth of `type`, which has as many channels as `src`. Integers truncate
/// toward zero and saturate. Without pixels in `src`, nothing happens.
Status matConvertTo(const ImageMat& src, ImageMat& dst, uint32_t type, double alpha = 1, double beta = 0);

/// Exchanges rows and columns into a matrix of that size and of the same type, which for a square may be
/// `src`. A single row or column goes unchanged into one with as many columns. Invalid, and `dst` as it was,
/// for others.
Status matTranspose(const ImageMat& src, ImageMat& dst);

/// Mirrors into a matrix of the same size and type, which may be `src`: code 0 top to bottom, 1 left to
/// right, -1 both.
Status matFlip(const ImageMat& src, ImageMat& dst, int code);
Status matFlipHoriz(const ImageMat& src, ImageMat& dst);  ///< code 1

}  // namespace tov
