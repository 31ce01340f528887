// 2 x 2 and 3 x 3 transforms that are kept as matrices of doubles. Code of its own uses Mat3, see
// base/mat3.h.
//
// Sources of another size or type are invalid and leave the result alone. A result takes the size it needs
// and may be one of its sources.
#pragma once

#include "mat/image_mat.h"

namespace tov {

Status mat3x3Identity(ImageMat& dst);
Status mat3x3Multiply(const ImageMat& a, const ImageMat& b, ImageMat& dst);

/// A singular matrix gives its adjugate, without the division.
Status mat2x2Invert(const ImageMat& a, ImageMat& dst);
Status mat3x3Invert(const ImageMat& a, ImageMat& dst);

}  // namespace tov
