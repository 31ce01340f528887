// maskedJointBilateral for other guides: chroma as the camera delivers it, and packed colour. No stage calls
// them.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "engine/filters/joint_bilateral.h"
#include "tovalin/parallel.h"

namespace tov {

/// Takes 4:2:0 chroma and every `stride`-th row and column of the window. Where `mask` isn't 0, every value
/// is estimated anew. An odd last row or column without chroma takes that of its neighbour. Invalid: a stride
/// below 1.
Status maskedJointBilateralHalfChroma(QcvParallelPool* pool, Plane<const uint8_t> src,
                                      Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                                      Plane<const uint8_t> mask, Plane<uint8_t> dst, int window, int stride,
                                      const JointBilateralSigmas& sigmas);

/// Estimates anew where `labels` is `label`, up to the image's edges, about which it is mirrored. A sample d
/// pixels away, whose three channels differ by c in sum, weighs exp(-(d^2 + c^2) / (2 sigma^2)).
Status maskedJointBilateralRgb(Plane<const uint8_t> src, Plane<const Bgr> guide, Plane<const uint8_t> labels,
                               int label, Plane<uint8_t> dst, int window, float sigma);

}  // namespace tov
