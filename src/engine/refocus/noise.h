// Puts grain back into areas that the blur has smoothed, which look too clean beside the sharp ones.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// By addNoiseMode: 0 nothing, 1 the fine detail of the source, 2 random grain. Only where the picture is
/// blurred, or all over with noiseFullImageFlag. Does nothing unless `out` has twice the working size.
void addNoiseMT(const RefocusObject& refocus, Plane<const uint8_t> source, Plane<uint8_t> out);

}  // namespace tov
