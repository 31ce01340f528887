// The last stages of a refocus request: blur at working size, highlights, and the sharp source over it.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

// One for each refocus method: neither 1 nor 2, 1, and 2, which blurs twice. Each needs the kernels and the
// level map of this rendering. Invalid: no source or destination.
Status renderDefocusDefault(RefocusObject& refocus);
Status renderDefocusDS(RefocusObject& refocus);
Status renderDefocusTP(RefocusObject& refocus);

}  // namespace tov
