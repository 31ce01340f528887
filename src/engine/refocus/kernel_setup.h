// The "SSMS" stage: prepares the blur kernels of one rendering.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// `levels`, at least 3 and at most 420 count, is the diameter of the strongest blur at working size. The
/// kernels are discs, lines, or have the shape of vyrBokehMask, by the effect mode; methods 1 and 2 also get
/// kernelImages. Unsupported: an effect that the refocus method doesn't know.
Status setupKernels(RefocusObject& refocus, int levels);

}  // namespace tov
