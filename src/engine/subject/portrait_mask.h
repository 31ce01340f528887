// Brings the network's mask into the working image, and draws it along the picture's edges.
#pragma once

#include "engine/subject/portrait_input.h"

namespace tov {

/// The mask in the working image, 0 outside `rect`, which the images' turn has moved there. `head` is where
/// the first face's head points now.
Status segMaskToDisparityFrame(QcvParallelPool* pool, const ImageMat& netMask, Head head,
                               const __tag_rect& rect, Plane<uint8_t> mask, ImageMat& turned);

/// Sharpens the mask by the picture. Where the network was sure it stays so.
Status refineSegMaskGuided(QcvParallelPool* pool, Plane<const Bgr> colour, Plane<uint8_t> mask);
/// The same, but outlines and gaps in the regions stay as the network drew them.
Status refineSegMaskGuidedRegions(QcvParallelPool* pool, Plane<const Bgr> colour, const RectListView& regions,
                                  Plane<uint8_t> mask);

/// Undoes a clockwise turn of the mask and of its rectangle in an image of size `turned`.
Status rotateResultBack(QcvParallelPool* pool, int degree, MatSize turned, ImageMat& mask, __tag_rect& rect);

/// Writes people into the luma that the solver follows: brighter than the rest. The only face's own person
/// isn't lifted.
Status faceGuidedPass(Plane<const uint8_t> person, Faces faces, Plane<uint8_t> luma);

}  // namespace tov
