// Fills the strips beside near objects that the other camera can't see.
#pragma once

#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// Looks along every row for runs without disparities (16 minDisp and below) whose length is what the step of
/// disparity across them hides: about `factor` pixels per whole pixel of disparity. Their Invalid::hidden
/// pixels get the disparity to their left, which is the background, and `markValue` in `mark`; a run at the
/// start of a row gets the one to its right, and 2048. Other pixels and marks stay.
void fillInvalidRunsMT(QcvParallelPool* pool, DisparityMap16 disparity, Plane<uint16_t> mark,
                       const Region& region, int minDisp, uint16_t markValue, float factor);
inline constexpr auto& fillInvalidRunsMT2 = fillInvalidRunsMT;  ///< of a region with spans

}  // namespace tov
