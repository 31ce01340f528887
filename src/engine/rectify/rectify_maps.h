// Fills the context's rectification maps from the camera pair's parameters.
#pragma once

#include "calib/camera_model.h"
#include "engine/context/context.h"

namespace tov {

/// The sizes of the frames that requests will bring.
struct FrameSizes {
    ImageSize main, aux;
};

/// Builds all maps at the sizes that context.maps names, with the distortion that the settings choose. The
/// second camera's canvas may be larger than the main map; outOfRange when it is larger than any lens could
/// ask for. The maps are marked ready only when all stand.
Status genRectifyMaps(TovZvkContext& context, FrameSizes frames, const _tagRecCalibParam& cameras);

/// The same for frames at any angle: both cameras turn, and the maps have masks. `out` gives the scale. Finds
/// the quarter turn that the rectified frame is nearest to; outOfRange when none is near, when it contradicts
/// the baseline and when the maps are far larger than `out`.
Status genRectifyMapsDiagonal(TovZvkContext& context, FrameSizes frames, ImageSize out,
                              const _tagRecCalibParam& cameras, int imageDegree);

}  // namespace tov
