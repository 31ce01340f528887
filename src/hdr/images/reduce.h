// Frames at an eighth of their size, where all decisions are made.
#pragma once

#include "base/status.h"
#include "tovalin/parallel.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {

inline constexpr int kReduction = 8;

/// A ninth in 1/2^20, cut off: nine equal samples give one less than their value.
inline constexpr uint32_t kNinth = 116508;

/// Y, U and V of a frame with chroma, from the pixel `first` on, as planes of `reduced`, which needs no more
/// than sides and planes. Each pixel stands for 8 x 8: in frames with 4:2:0 pairs and packed ones for the
/// rounded mean of every second column and row, in all others for that of columns and rows 0, 3 and 6, by
/// kNinth. Unsupported: a layout without chroma.
Status reduceFrame(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& frame,
                   const __tag_PXFR_OFFSCREEN& reduced, __tag_point first = {0, 0});

}  // namespace tov
