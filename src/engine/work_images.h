// The "RSR" stage: brings a request's frames to the working size and the orientation in which all later
// stages run, and with a calibration also onto equal rows.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Fills the context's images from its request, turned clockwise by `degree`. The maps must be ready when
/// there is a calibration.
Status prepareWorkImages(TovZvkContext& context, int degree);

}  // namespace tov
