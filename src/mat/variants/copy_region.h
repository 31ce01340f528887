// Copies the upper left part of a matrix, for frames that were padded to a size that a step needs.
#pragma once

#include <cstring>

#include "mat/image_mat.h"

namespace tov {

/// The first size.width bytes of the first size.height rows; both matrices hold as many.
inline void matCopyRegion(MatSize size, const ImageMat& src, ImageMat& dst) {
    for (int y = 0; y < size.height; ++y) {
        std::memcpy(dst.row(y), src.row(y), static_cast<size_t>(size.width));
    }
}

}  // namespace tov
