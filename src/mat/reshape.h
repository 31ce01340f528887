// For operations whose result has another shape than their source.
#pragma once

#include <utility>

#include "mat/image_mat.h"

namespace tov {

/// Has fill(from, to), which returns a Status, write `to`, a matrix of rows x cols elements of the type of
/// `src` that shares no pixels with it, and gives the result to `dst`. That may be `src`, and keeps its
/// pixels' place when it already has the right size and type: other headers may show them.
template <class Fill>
Status matReshape(const ImageMat& src, ImageMat& dst, int rows, int cols, Fill fill) {
    const ImageMat from = src;
    const bool fits = dst.data && dst.rows == rows && dst.cols == cols && matSameType(dst.type, from.type);
    const bool direct = fits && dst.data != from.data;
    ImageMat to;
    if (direct) to = dst;
    if (!matTryCreate(to, rows, cols, from.type)) return Status::noMemory;
    TOV_TRY(fill(from, to));
    if (direct) return Status::ok;
    if (fits) return matCopyTo(to, dst);
    dst = std::move(to);
    return Status::ok;
}

}  // namespace tov
