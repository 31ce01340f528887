// Mosaics at an eighth of their size.
#pragma once

#include "base/status.h"
#include "tovalin/hdr_tools.h"
#include "tovalin/parallel.h"

namespace tov {

/// Luma of a mosaic of 10 bits, as the eye sees it, in the first plane of `reduced` (0x604); the others are
/// grey. White is balanced so that the whole frame is grey. `black` is the value of no light.
void reduceMosaic(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& frame, int black, const uint8_t* gamma,
                  const KmeImageAOD& reduced);

}  // namespace tov
