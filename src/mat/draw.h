// Draws lines, rectangles and circles one pixel wide, or fills them. What lies outside the matrix is left
// out.
#pragma once

#include "mat/image_mat.h"

namespace tov {

void drawLine(ImageMat& mat, __tag_point from, __tag_point to, const MatScalar& colour);
void drawRectangle(ImageMat& mat, MatRect rect, const MatScalar& colour, bool fill);

/// Radius 0 draws nothing.
void drawCircle(ImageMat& mat, __tag_point centre, int radius, const MatScalar& colour, bool fill);

}  // namespace tov
