// Two cameras as the self-calibration sees them.
//
// A camera's matrix M = R K^-1 leads from its pixels to rays, with both cameras turned so that the line
// between them is the x axis. Rays to the same place then lie in one plane with that axis:
//
//     (x1, y1, 1) F (x2, y2, 1)^T = 0,  F = Mmain^T E Maux,  E v = (1, 0, 0) x v
//
// Turning both cameras about the axis changes nothing, so the main one isn't.
#pragma once

#include <array>

#include "base/mat3.h"
#include "engine/selfcalib/rectify_fit.h"
#include "mat/image_mat.h"

namespace tov {

class StereoModel {
  public:
    enum Parameter {
        mainAboutY,  ///< angles in radians, applied in the order x, y, z
        mainAboutZ,
        auxAboutX,
        auxAboutY,
        auxAboutZ,
        mainFocal,  ///< a focal length is 3^parameter (width + height)
        auxFocal,
        auxCentreX,  ///< 1 is the middle of the picture
        auxCentreY,
        parameterCount
    };
    using Parameters = std::array<double, parameterCount>;
    /// All parameters of two cameras with one focal length, the sixth, and with both centres in the middle.
    static Parameters fromShared(const Parameters& p) {
        return {p[0], p[1], p[2], p[3], p[4], p[5], p[5], 1, 1};
    }

    explicit StereoModel(MatSize frame) : width_(frame.width), height_(frame.height) {}

    /// Cameras that stand as they should.
    Parameters aligned(double focal) const;
    Mat3 fundamental(const Parameters& p) const;
    /// Of F by one parameter.
    Mat3 derivative(const Parameters& p, int by) const;
    /// Brings both pictures to what cameras without these turns, both with the main one's focal length, would
    /// have seen. Each picture's middle stays in its column, that of the main one also in its row.
    RectifyingPair rectHomographiesFull(const Parameters& p) const;
    RectifyingPair rectHomographiesShared(const Parameters& p) const {
        return rectHomographiesFull(fromShared(p));
    }

  private:
    double focalLength(double parameter) const;
    Mat3 fromPixels(double focalParameter, double centreX, double centreY) const;
    Mat3 mainCamera(const Parameters& p) const;
    Mat3 auxCamera(const Parameters& p) const;

    double width_, height_;
};

}  // namespace tov
