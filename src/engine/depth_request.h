// A depth request whose people are looked for while the pair is prepared.
#pragma once

#include <functional>

#include "engine/context/context.h"
#include "tovalin/toolkit/engine.h"

namespace tov {

/// Fills the lists of faces and bodies in the main frame. Runs beside the first stages, on another thread.
/// Make it with std::ref: a function that captures much takes memory, and throws when there is none.
using FindPeople = std::function<void(DisparityInputInfo&)>;

/// TOVZVK_CalcDisparityMap, or _Diagonal when `anyAngle`. Without `find` the lists of `info` count.
int32_t calcDisparityMap(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                         const __tag_PXFR_OFFSCREEN* aux, const DisparityInputInfo* info, bool anyAngle,
                         const FindPeople& find = {});

/// What a request that fails leaves in place of the last depth: a flat one, so that the next picture isn't
/// blurred by another scene but comes back as it is. It has the size that `main` asks for; without a frame,
/// that of the request before.
void keepFlatDepth(TovZvkContext& context, const __tag_PXFR_OFFSCREEN* main);

}  // namespace tov
