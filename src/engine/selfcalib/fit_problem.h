// Fits the model of two cameras to matches, by Levenberg's and Marquardt's method. The error is the sum of
// the matches' squared distances from the model's geometry.
#pragma once

#include <array>

#include "engine/postproc/point_match.h"
#include "engine/selfcalib/stereo_model.h"
#include "mat/image_mat.h"

namespace tov {

struct FitProblem {
    /// Six parameters rather than nine: the cameras have one focal length, and both centres are in the
    /// middle.
    bool shared;
    const PointMatch* matches;
    int count;
    StereoModel model;
    StereoModel::Parameters start, now;  ///< the first six, or all

    FitProblem(const PointMatch* matches, int count, MatSize frame, double focal, bool shared = false);

    int size() const { return shared ? 6 : StereoModel::parameterCount; }
    /// What the model takes.
    StereoModel::Parameters full(const StereoModel::Parameters& p) const;
    /// All nine are drawn to where they start.
    double error(const StereoModel::Parameters& p) const;
};

/// Root mean square distances, in pixels.
struct FitResidual {
    double before, after;
};

/// Moves problem.now. With nine parameters; with six, none of which turns a camera by more than 0.2 or
/// changes the focal length's exponent by more than a tenth; and with nine, where the angles stay within
/// `bound` of their start. Angles are in radians.
FitResidual lmFitFull(FitProblem& problem);
FitResidual lmFitShared(FitProblem& problem);
FitResidual lmFitFullBounded(FitProblem& problem, double bound);

/// matrix x = down gives the step to where the error would be smallest if the model were linear.
struct NormalEquations {
    using Vector = StereoModel::Parameters;

    std::array<Vector, StereoModel::parameterCount> matrix;
    Vector down;
    int size;
    std::array<int, StereoModel::parameterCount> kept;  ///< the parameter of each row
};

NormalEquations linearise(const FitProblem& problem);
/// Takes out the parameters that hardly move anything.
void pruneWeakParameters(NormalEquations& equations);

}  // namespace tov
