// What becomes of frames that don't go together.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Lets the merge show one frame as it was taken, with more tone: the brightest, unless most of it is white.
/// Clears `fallbackCode`.
Status showOneFrame(KmeExpContext& c);

}  // namespace tov
