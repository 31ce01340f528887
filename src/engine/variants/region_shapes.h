// Small work on the shapes that matching and feature search keep to: support arms, margins of masks, and
// surfaces without steps.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"

namespace tov {

/// Shortens each arm until the value at its end is within `threshold` of the pixel's own. Arms that meet a 0
/// on the way, or would vanish, stay as they are; so do those of pixels with value 0.
void armTrimByValue(const CrossArms& arms, Plane<const uint8_t> values, int threshold);

/// Clears margin + 1 pixels at both ends of what is set in every column, and then in every row: features too
/// near to the border of a valid region can't be followed.
void trimMaskEdges(Plane<uint8_t> mask, int margin);

/// Numbers the connected surfaces of a map from 1 on, in the order of their first pixels. Neighbours above,
/// below and beside belong together when they differ by `step` at most. Pixels that already have a label
/// other than 0 keep it and belong to no surface. `count` is that of the new ones.
Status regionLabelByStep(Plane<const uint8_t> map, int step, Plane<uint32_t> labels, uint32_t& count);

/// From the first to the last valid pixel of every row.
inline void rowValidSpans(QcvParallelPool* pool, Plane<const uint8_t> mask, RowSpan* spans) {
    maskRowSpans(pool, mask, spans);
}

}  // namespace tov
