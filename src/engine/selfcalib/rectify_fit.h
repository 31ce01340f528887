// Works out from matches how the two cameras really stand to each other, and how their pictures have to be
// warped for equal things to lie on equal rows.
#pragma once

#include "base/mat3.h"
#include "base/status.h"
#include "engine/mat/image_mat.h"
#include "engine/postproc/chain.h"

namespace tov {

/// Lead a point of each picture to its corrected place. Both are the identity when there is nothing to mend.
struct RectifyingPair {
    Mat3 main, aux;

    bool corrects() const { return !(main == Mat3{} && aux == Mat3{}); }
};

/// Fits the directions and focal lengths of both cameras and the centre of the auxiliary one to the matches,
/// in pixels, each drawn a little to where it should be. `focal` is that of the main picture and needn't be
/// exact. outOfRange when the matches are still 5 pixels apart afterwards.
Status estimateRectifyingHomographies(const PointMatch* matches, int count, MatSize frame, double focal,
                                      RectifyingPair& result);

}  // namespace tov
