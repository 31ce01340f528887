// The last stages of a refocus request: blur at working size, highlights, and the sharp source over it.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// By the refocus method. Needs the kernels and the level map of this rendering. Invalid: no source or
/// destination.
Status renderDefocus(RefocusObject& refocus);

}  // namespace tov
