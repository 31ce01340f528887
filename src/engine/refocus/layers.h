// Brings the sharp source back over the blurred picture where it is in focus. Everything goes by one weight
// map that follows the blur levels, and along the subject its refined outline.
#pragma once

#include "engine/refocus/layer_passes.h"
#include "engine/refocus/refocus_object.h"
#include "engine/refocus/sharp_blend.h"

namespace tov {

/// `tables` when the picture was blurred twice. `jumpMask`, the mask of diffThresholdMaskMT, comes back a
/// pixel wider and without the refined subject.
Status renderBlurLayer(const RefocusObject& refocus, const LevelRange& range, const TwoPassTables* tables,
                       Plane<uint8_t> jumpMask, const LayerImages& images);
inline constexpr auto& renderBlurLayer3 = renderBlurLayer;  ///< with tables

/// The same by a plain ramp of the levels, and with weights of at least `least`, a map of any size.
Status renderBlurLayerAlt(const RefocusObject& refocus, const LevelRange& range, const TwoPassTables* tables,
                          Plane<const uint8_t> least, Plane<uint8_t> jumpMask, const LayerImages& images);
inline constexpr auto& renderBlurLayer3Alt = renderBlurLayerAlt;  ///< with tables

/// For a picture blurred at a quarter of its size: the weight map's edges are first laid onto those of the
/// picture. Other sizes take the way above.
Status renderBlurLayer2(const RefocusObject& refocus, const LevelRange& range, Plane<uint8_t> jumpMask,
                        const LayerImages& images);

}  // namespace tov
