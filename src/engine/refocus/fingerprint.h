// Tells whether a picture is still the one that something was made from, whoever owns its memory by now.
#pragma once

#include "tovalin/parallel.h"
#include "tovalin/types.h"

namespace tov {

/// Of every pixel: a picture may have been edited in a few rows only.
uint64_t fingerprint(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& picture);

}  // namespace tov
