// The domain transform for images whose values may be negative, such as differences of two depth maps. No
// stage calls it.
#pragma once

#include "base/status.h"
#include "mat/image_mat.h"

namespace tov {

/// domainTransformSmooth for one channel of any type that 16 signed bits hold, and for any sigmaS / sigmaR
/// from 0 on, whose steps are rounded down. Means of up to 100 samples are rounded down. A failure leaves the
/// image untouched.
Status domainTransformSmoothS16(ImageMat& image, int iterations, float sigmaS, float sigmaR);

}  // namespace tov
