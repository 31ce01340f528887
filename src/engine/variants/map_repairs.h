// Small repairs of a depth map and of the matcher's weights, for callers that put a refinement of their own
// together; no stage calls them.
#pragma once

#include "engine/variants/level_regions.h"
#include "mat/image_mat.h"

namespace tov {

/// Levels wide flat regions, more than three times as wide as high, whose size is above area.least and at
/// most area.most: the map takes a high level of what surrounds them. They are where `mask` is above 252.
Status fillWideRegionsFromSurround(Plane<const uint8_t> mask, AreaRange area, Plane<uint8_t> map);

/// Fills holes, pixels of value 0, with the mean of those pixels in a disc `window` wide whose colour differs
/// by less than `threshold` in each channel; in well-lit places without three of them, with the mean of the
/// others. Elsewhere the higher of both counts, each a little lowered. `colour` is kU8C3 of the map's size.
/// Invalid: another size or type, or a window that reaches further than the map.
Status fillHolesByColourDisc(QcvParallelPool* pool, const ImageMat& colour, int window, int threshold,
                             ImageMat& map);

/// inverted = 255 - value and, below the threshold, mark = 255. Where the map is 0, both stay. Does the rows
/// that it is given.
void invertAndMarkBelowBand(Plane<const uint8_t> map, int threshold, Plane<uint8_t> inverted,
                            Plane<uint8_t> mark);

/// What adjustMatchWeightsBand goes by; planes of one size.
struct WeightEvidence {
    Plane<const uint8_t> known1, known2;  ///< where both are 0, `offer` may replace the map ...
    Plane<const uint8_t> offer;
    int offerAbove;                     ///< ... if it is above this
    Plane<const uint8_t> upper, lower;  ///< else the weight loses a fifth where upper - lower > gap
    int gap;
    Plane<const uint8_t> doubted, spared;  ///< the weight is halved where the first is 255 and the second 0
};
/// Does the rows that it is given.
void adjustMatchWeightsBand(const WeightEvidence& evidence, Plane<uint32_t> weights, Plane<uint8_t> map);

}  // namespace tov
