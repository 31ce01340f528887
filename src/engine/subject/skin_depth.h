// Skin in regions that the caller names, hands for example: it belongs to people, whatever else was found
// there.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Raises the person's mask where the colour is that of skin, and lowers it a little elsewhere in the
/// regions. A single region on the single face changes nothing.
void skinWeightSegMask(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma, Faces faces,
                       const RectListView& regions, Plane<uint8_t> mask);

/// Fills holes in the regions: skin takes their near levels, the rest the far ones. What is near without
/// being skin loses its weight.
Status skinRegionDisparityFix(QcvParallelPool* pool, Plane<const uint8_t> luma,
                              Plane<const ChromaPair> chroma, const RectListView& regions, Plane<uint8_t> map,
                              Plane<uint32_t> weights);

/// Puts thin far structures back that a median has removed from `map` in the regions.
Status regionThinDetailRestore(QcvParallelPool* pool, const RectListView& regions,
                               Plane<const uint8_t> before, Plane<uint8_t> map);

}  // namespace tov
