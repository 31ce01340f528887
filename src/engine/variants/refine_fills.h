// bilateralRefineImage with other ways to fill the map's holes before it is smoothed. No stage selects them;
// the light form of the refinement stage uses the second.
//
// Each returns invalid without a solver or for planes of another size than its picture.
#pragma once

#include "engine/solver/bilateral_solver.h"

namespace tov {

/// The mean of the nearest values above, below, left and right of a pixel, each up to 48 pixels away. Without
/// any, the middle of the map's range.
Status bilateralRefineImageSearchFill(QcvParallelPool* pool, const BilateralSolver* solver,
                                      Plane<const uint32_t> weights, Plane<uint8_t> map);

/// The same from values of which the matcher was sure; where none is near, what bilateralRefineImageGridFill2
/// takes.
Status bilateralRefineImageGridFill(QcvParallelPool* pool, const BilateralSolver* solver,
                                    Plane<const uint32_t> weights, Plane<uint8_t> map);

/// The weighted mean of the values that share the pixel's vertex or one linked to it. Without any, the middle
/// of the map's range.
Status bilateralRefineImageGridFill2(QcvParallelPool* pool, const BilateralSolver* solver,
                                     Plane<const uint32_t> weights, Plane<uint8_t> map);

}  // namespace tov
