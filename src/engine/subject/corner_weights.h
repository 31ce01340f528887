// Depth is measured badly in the outer corners of wide pictures, where the lenses distort most.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Lets the solver fill those corners from nearer the middle: `weights`, how sure the matcher is of each
/// pixel, fall outside the circle around the middle that touches the two short sides, from all of a weight on
/// the circle down to 1. Only the two strips beyond the central square change.
///
/// With `onlySmallFaces` the corners have to matter: there are faces, and none is longer than 18 % of the
/// picture's long side.
void cornerDistortionSuppress(Faces faces, bool onlySmallFaces, Plane<uint32_t> weights);

/// The same for small faces only, from a smaller circle on, a third of the way down to the corner, and
/// all around it.
void cornerDistortionSuppressWide(Faces faces, Plane<uint32_t> weights);

}  // namespace tov
