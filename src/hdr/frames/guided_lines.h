// The HDR stages' guided filter: in every window, the linear function of the guide that fits the input best.
//
//     a = cov(I, p) / (var(I) + eps),   b = mean(p) - a mean(I)
//
// over (2 radius + 1)^2 pixels, with the picture mirrored at its edges. Its a and b, averaged over the same
// window, can be kept and applied to a larger guide. Unlike engine/filters/guided_filter.h it works on whole
// numbers, and gives the lines out.
#pragma once

#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

struct GuidedWindow {
    int radius;  ///< up to 90
    double eps;  ///< squared levels
};

/// mean(a) I + mean(b), as kU8 of the guide's size. `guide` and `input` are kU8; `output` may be the input.
Status GuidedFilter1D_HH(QcvParallelPool* pool, const ImageMat& guide, const ImageMat& input,
                         GuidedWindow window, ImageMat& output);

/// mean(a) in 1/1024 and mean(b) in 1/8 levels, both kS16.
Status GuidedFilter1D_AB_HH(QcvParallelPool* pool, const ImageMat& guide, const ImageMat& input,
                            GuidedWindow window, ImageMat& slope, ImageMat& offset);

/// The same with edge pixels repeated instead of mirrored, for what may have more than 8 bits: 0 to 510.
/// Output and input may be one. Hosts get this filter from KME_GuidedFilter1DS16, which averages a and b
/// within eight bands of rows, and so differs near the bands' edges.
Status guideValues(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const int16_t> input,
                   GuidedWindow window, Plane<int16_t> output);
Status guideValues(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const uint8_t> input,
                   GuidedWindow window, Plane<uint8_t> output);

/// mean(a) and mean(b), both in 1/1024.
Status guideLines(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const int16_t> input,
                  GuidedWindow window, Plane<int16_t> slope, Plane<int32_t> offset);

}  // namespace tov
