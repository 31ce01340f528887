// From which frame each place of the picture comes.
#pragma once

#include "hdr/many/context.h"

namespace tov {

/// The darkest frame where the reference is nearly white, the brightest where it is nearly black; neither
/// where it shows something else than the reference or nothing at all. Sets `deghostWeights`, and the
/// last of `ghostMasks` where only the reference counts.
Status weighFrames(KmeExpContext& context);

}  // namespace tov
