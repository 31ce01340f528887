// Works out from matches how the two cameras really stand to each other, and how their pictures have to be
// warped for equal things to lie on equal rows.
#pragma once

#include "base/mat3.h"
#include "base/status.h"
#include "engine/postproc/point_match.h"
#include "mat/image_mat.h"

namespace tov {

/// Lead a point of each picture to its corrected place. Both are the identity when there is nothing to mend.
struct RectifyingPair {
    Mat3 main, aux;

    bool corrects() const { return !(main == Mat3{} && aux == Mat3{}); }
};

struct RectifyingFit {
    RectifyingPair homographies;
    /// How far matches are from equal rows, in pixels, as a root mean square.
    double rmsBefore = -1, rmsAfter = -1;
};

/// Fits the directions and focal lengths of both cameras and the centre of the auxiliary one to the matches,
/// in pixels, each drawn a little to where it should be. With `shared`, only the directions and one focal
/// length. `focal` is that of the main picture and needn't be exact.
Status estimateRectifyingHomographies(const PointMatch* matches, int count, MatSize frame, double focal,
                                      bool shared, RectifyingFit& result);

/// For calibrated cameras. outOfRange when the matches are still 5 pixels apart afterwards; the homographies
/// stay as they were then.
Status fitRectificationFull(const PointMatch* matches, int count, MatSize frame, double focal,
                            RectifyingFit& result);
/// For cameras of which little is known: the auxiliary picture may also be up to 8 % smaller or some percent
/// larger than the main one, and lie on other rows. rmsBefore is that of the best such change.
Status fitRectificationScaled(const PointMatch* matches, int count, MatSize frame, double focal,
                              RectifyingFit& result);

}  // namespace tov
