/*
 * Turns the nine parameters of a camera pair into the matrices that the fit and the rectification
 * need. Each camera's matrix is a rotation times the inverse of its pixel matrix; fundamental
 * joins the two, and derivative repeats that product with one factor derived. rectHomographiesFull
 * takes the same camera matrices and leads their rays back to pixels of cameras without these
 * turns. A change to the order of rotations or to the meaning of a parameter therefore has to be
 * made in the derivatives too.
 */
#include "engine/selfcalib/stereo_model.h"

#include <cmath>
#include <numbers>

namespace tov {
namespace {

const double kLog3 = std::log(3.0);
// Taken between two rays, this gives z1 y2 - y1 z2, which is 0 when y / z is the same for both,
// that is, when they lie on equal rows.
constexpr Mat3 kAcrossBaseline = {{0, 0, 0, 0, 0, -1, 0, 1, 0}};

Mat3 aboutX(double t) { return {{1, 0, 0, 0, std::cos(t), -std::sin(t), 0, std::sin(t), std::cos(t)}}; }
Mat3 aboutY(double t) { return {{std::cos(t), 0, std::sin(t), 0, 1, 0, -std::sin(t), 0, std::cos(t)}}; }
Mat3 aboutZ(double t) { return {{std::cos(t), -std::sin(t), 0, std::sin(t), std::cos(t), 0, 0, 0, 1}}; }

Mat3 rotationYZ(double y, double z) { return aboutZ(z) * aboutY(y); }
// The rightmost factor acts first, hence x, y, z. The derivatives below rely on this order.
Mat3 rotationXYZ(double x, double y, double z) { return aboutZ(z) * aboutY(y) * aboutX(x); }
Mat3 mainRotation(const StereoModel::Parameters& p) {
    return rotationYZ(p[StereoModel::mainAboutY], p[StereoModel::mainAboutZ]);
}
Mat3 auxRotation(const StereoModel::Parameters& p) {
    return rotationXYZ(p[StereoModel::auxAboutX], p[StereoModel::auxAboutY], p[StereoModel::auxAboutZ]);
}

// A rotation's derivative is the rotation a quarter further on, without the axis itself.
constexpr double kQuarter = std::numbers::pi / 2;
// The 1 on the axis is constant, so its derivative is 0. For t = 0, aboutXDerived gives
// kAcrossBaseline, but for rounding.
Mat3 without(Mat3 rotation, int axis) {
    rotation(axis, axis) = 0;
    return rotation;
}
Mat3 aboutXDerived(double t) { return without(aboutX(t + kQuarter), 0); }
Mat3 aboutYDerived(double t) { return without(aboutY(t + kQuarter), 1); }
Mat3 aboutZDerived(double t) { return without(aboutZ(t + kQuarter), 2); }

/// The matrix with one element.
Mat3 single(int row, int column, double value) {
    // The inner braces make all nine elements 0; Mat3{} would be the identity.
    Mat3 m{{}};
    m(row, column) = value;
    return m;
}

// A common factor doesn't change where a homography leads. The last element must not be 0.
Mat3 normalised(Mat3 m) {
    const double last = m.m[8];
    for (double& v : m.m) v /= last;
    return m;
}

Vec3 mapPointHomography(const Mat3& h, double x, double y) {
    const Vec3 v = h * Vec3{x, y, 1};
    return {v[0] / v[2], v[1] / v[2], 1};
}

}  // namespace

// The exponent keeps the focal length positive whatever the fit tries. For 640 x 480, parameter 0
// means 1120 pixels and -1 means 373.
double StereoModel::focalLength(double parameter) const {
    return std::exp(kLog3 * parameter) * (width_ + height_);
}

StereoModel::Parameters StereoModel::aligned(double focal) const {
    // The inverse of focalLength; `focal` must be above 0 for the logarithm.
    const double parameter = std::log(focal / (width_ + height_)) / kLog3;
    return {0, 0, 0, 0, 0, parameter, parameter, 1, 1};
}

Mat3 StereoModel::fromPixels(double focalParameter, double centreX, double centreY) const {
    const double f = focalLength(focalParameter);
    // Subtracts the centre and divides by f. With width 640 and centreX 1 the centre is column
    // 320, which gives 0.
    return {{1 / f, 0, -centreX * width_ / (2 * f), 0, 1 / f, -centreY * height_ / (2 * f), 0, 0, 1}};
}

Mat3 StereoModel::mainCamera(const Parameters& p) const {
    return mainRotation(p) * fromPixels(p[mainFocal], 1, 1);
}
Mat3 StereoModel::auxCamera(const Parameters& p) const {
    return auxRotation(p) * fromPixels(p[auxFocal], p[auxCentreX], p[auxCentreY]);
}

Mat3 StereoModel::fundamental(const Parameters& p) const {
    return transposed(mainCamera(p)) * kAcrossBaseline * auxCamera(p);
}

// Each parameter belongs to one camera only, so by the product rule that camera's matrix is
// replaced by its derivative and the other one stays.
Mat3 StereoModel::derivative(const Parameters& p, int by) const {
    const Mat3 mainPixels = fromPixels(p[mainFocal], 1, 1);
    const Mat3 auxPixels = fromPixels(p[auxFocal], p[auxCentreX], p[auxCentreY]);
    const auto byFocal = [](const Mat3& pixels) {
        // 1 / f is a constant times 3^-parameter, so its derivative is -log 3 times itself. The
        // first two rows are proportional to 1 / f; the last is constant and becomes 0.
        return Mat3{{-kLog3, 0, 0, 0, -kLog3, 0, 0, 0, 0}} * pixels;
    };
    const auto ofMain = [&](const Mat3& camera) {
        return transposed(camera) * kAcrossBaseline * auxCamera(p);
    };
    const auto ofAux = [&](const Mat3& camera) {
        return transposed(mainCamera(p)) * kAcrossBaseline * camera;
    };
    const Mat3 auxX = aboutX(p[auxAboutX]), auxY = aboutY(p[auxAboutY]), auxZ = aboutZ(p[auxAboutZ]);
    const double half = 1 / (2 * focalLength(p[auxFocal]));
    switch (by) {
        case mainAboutY:
            return ofMain(aboutZ(p[mainAboutZ]) * aboutYDerived(p[mainAboutY]) * mainPixels);
        case mainAboutZ:
            return ofMain(aboutZDerived(p[mainAboutZ]) * aboutY(p[mainAboutY]) * mainPixels);
        case auxAboutX:
            return ofAux(auxZ * auxY * aboutXDerived(p[auxAboutX]) * auxPixels);
        case auxAboutY:
            return ofAux(auxZ * aboutYDerived(p[auxAboutY]) * auxX * auxPixels);
        case auxAboutZ:
            return ofAux(aboutZDerived(p[auxAboutZ]) * auxY * auxX * auxPixels);
        case mainFocal:
            return ofMain(mainRotation(p) * byFocal(mainPixels));
        case auxFocal:
            return ofAux(auxRotation(p) * byFocal(auxPixels));
        case auxCentreX:
            // Of the inverse pixel matrix only the element -centreX width / (2 f) contains this
            // parameter, so its derivative has a single element.
            return ofAux(auxRotation(p) * single(0, 2, -width_ * half));
        default:
            return ofAux(auxRotation(p) * single(1, 2, -height_ * half));
    }
}

RectifyingPair StereoModel::rectHomographiesFull(const Parameters& p) const {
    const double f = focalLength(p[mainFocal]), cx = width_ / 2, cy = height_ / 2;
    const auto toPixels = [&](double centreX) { return Mat3{{f, 0, centreX, 0, f, cy, 0, 0, 1}}; };

    // A common turn about the baseline brings the middle of the main picture back to its row.
    const Vec3 middle = mapPointHomography(toPixels(cx) * mainCamera(p), cx, cy);
    // Turning by this angle takes the middle ray's y to 0: 100 rows too low at f = 1000 makes
    // atan(0.1), about 5.7 degrees. Both cameras must get the same turn, or equal rows would part.
    const Mat3 common = aboutX(std::atan2(middle[1] - cy, f));
    const auto centred = [&](const Mat3& camera) {
        const Mat3 turned = common * camera;
        const double column = mapPointHomography(toPixels(cx) * turned, cx, cy)[0];
        // Moves the centre by as much as the middle went astray: with width 640 and the middle at
        // column 350, the centre becomes 290 and the middle returns to 320. Columns may shift
        // separately for each picture, since rows don't change.
        return normalised(toPixels(width_ - column) * turned);
    };
    return {centred(mainCamera(p)), centred(auxCamera(p))};
}

}  // namespace tov
