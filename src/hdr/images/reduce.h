// Frames at an eighth of their size, where all decisions are made.
#pragma once

#include "base/status.h"
#include "tovalin/parallel.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {

inline constexpr int kReduction = 8;

/// Y, U and V of a frame with chroma, as planes of `reduced` (0x604). Each pixel is the rounded mean of every
/// second column and row of its 8 x 8 pixels. Unsupported: a layout without chroma.
Status reduceFrame(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& frame, const KmeImageAOD& reduced);

}  // namespace tov
