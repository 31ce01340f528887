// Edge-aware smoothing by the domain transform. Along each row, and then along each column, a sample moves to
// the position
//
//     c(i) = c(i - 1) + 1 + sigmaS / sigmaR |g(i) - g(i - 1)|
//
// with g the guide, and becomes the mean of the samples at positions from c - r up to, but not including,
// c + r. Steps in the guide push the two sides apart, so that no window reaches across. r is about
// sqrt(3) sigmaS for a single iteration; several iterations halve it each time.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// Smooths `image` in place, guided by itself as it comes in. Invalid, with the image untouched: sigmaS isn't
/// a whole multiple of sigmaR.
Status domainTransformSmooth(QcvParallelPool* pool, Plane<uint8_t> image, int iterations, float sigmaS,
                             float sigmaR);

/// Smooths `target` in place, guided by `guide`. Both have one channel and one size. With an 8-bit guide, a
/// target of 8 or 16 unsigned bits and a whole sigmaS / sigmaR every pass rounds to the target's type;
/// otherwise all run in single precision, and the result is truncated. Invalid: a negative sigmaS / sigmaR. A
/// failure leaves the target untouched.
Status domainTransformSmoothEx(QcvParallelPool* pool, const ImageMat& guide, ImageMat& target, int iterations,
                               float sigmaS, float sigmaR);

}  // namespace tov
