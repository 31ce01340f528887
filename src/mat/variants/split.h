// Takes interleaved 8-bit channels apart, for code that works on one channel at a time.
#pragma once

#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// `planes` are two or three matrices of one channel that already have the size of `src`.
void matSplit2(const ImageMat& src, ImageMat planes[2]);
void matSplit3(const ImageMat& src, ImageMat planes[3]);

/// The two bytes of every pair into planes of the same size.
void deinterleavePlanes(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<uint8_t> first,
                        Plane<uint8_t> second);

}  // namespace tov
