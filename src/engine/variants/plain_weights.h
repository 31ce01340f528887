// Other ways to draw matching costs to what a depth camera predicts, for comparison with PriorGuide, which
// the matcher uses: a penalty that fades with the prediction's certainty, and a geometric mean.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "mat/image_mat.h"

namespace tov {

/// The penalties that PriorGuide adds, to look at: those of pixel (x, y) come from the prediction at
/// (columns[x], rows[y]). `predicted` counts from the smallest disparity; `shift` is the index that the
/// volume's first disparity has. Invalid: a shift outside the volume.
Status expWeightKernelBanded(QcvParallelPool* pool, Plane<const uint8_t> predicted, const int16_t* rows,
                             const int16_t* columns, int shift, const CostVolume<uint8_t>& penalties,
                             MatSize size);

/// Penalties up to 24 for the distance from the predicted disparity. `predicted` counts from the smallest
/// disparity; certainty 16384 takes the penalty as it is, 0 the mean of all. Row y of the planes goes to row
/// y rows / ofRows of the penalties, rounded and at most the last of `height`. `shift` is the index that the
/// volume's first disparity has. Invalid: a shift outside the volume.
Status expWeightKernelPlain(Plane<const uint8_t> predicted, Plane<const int32_t> certainty, int rows,
                            int ofRows, int shift, const CostVolume<uint8_t>& penalties, int height);

/// A depth camera's planes at the frame's size, and the frame's row and column for each of the costs'.
struct PriorView {
    Plane<const uint8_t> depth;     ///< 0: none
    Plane<const uint8_t> weight;    ///< of the penalty, in 1/255
    Plane<const uint8_t> excluded;  ///< not 0: don't touch
    Plane<const uint8_t> usable;    ///< 255: may be used
    const int16_t* rows;
    const int16_t* columns;
};

/// cost = penalty^(w / 255) cost^(1 - w / 255), rounded, where the texture is 9 or less.
void disparityWeightPlain(const CostVolume<uint8_t>& costs, const CostVolume<const uint8_t>& penalties,
                          Plane<const uint8_t> texture, const PriorView& prior);

}  // namespace tov
