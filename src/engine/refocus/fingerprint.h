// Tells whether a picture is still the one that something was made from, whoever owns its memory by now.
#pragma once

#include "tovalin/types.h"

namespace tov {

/// Reads every 32nd row: another photograph differs in all of them, if only by its noise.
uint64_t fingerprint(const __tag_PXFR_OFFSCREEN& picture);

}  // namespace tov
