// The "SSMS" stage: prepares the blur kernels of one rendering.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// `levels`, at least 3 and at most 420 count, is the diameter of the strongest blur at working size. Runs
/// those of the functions below that the refocus method and the effect ask for. Unsupported: an effect that
/// the method doesn't know.
Status setupKernels(RefocusObject& refocus, int levels);

// Its parts; `levels` is 3 to 420 here.

// The kernels that the blur gathers over: discs, the smaller discs of method 2, the shape of vyrBokehMask, or
// lines.
Status setupScaleMapsStandard(RefocusObject& refocus, int levels);
Status setupScaleMapsStandardAlt(RefocusObject& refocus, int levels);
Status setupScaleMapsMode4(RefocusObject& refocus, int levels);
Status setupScaleMapsMode2(RefocusObject& refocus, int levels);

// The kernel images by which methods 1 and 2 paint highlights: the shape of vyrBokehMask, or lines.
Status setupScaleMapsShared(RefocusObject& refocus, int levels);
Status setupScaleMapsMode2Tail(RefocusObject& refocus, int levels);

}  // namespace tov
