/*
 * Turns a calibration record into rectifying maps. The pair's pose gives each camera a rotation
 * and a projection; the inverse of their product leads from a map pixel back to a ray, and the
 * chosen lens says where that ray falls in the source image. What the main camera's inverse map
 * needs is stored in `found`, so a forward build has to come before an inverse one. Between calls
 * nothing else is kept.
 */
#include "calib/rectify.h"

#include <algorithm>
#include <cmath>

#include "calib/rotation.h"

namespace tov {
namespace {

using Mode = RectifyOptions::Mode;
using Lens = RectifyOptions::Lens;

struct Point {
    double x, y;
};

Mat3 projectionOf(double fx, double fy, Point centre) {
    return {{fx, 0, centre.x, 0, fy, centre.y, 0, 0, 1}};
}

// The width alone decides: 960 out of 1920 gives 0.5, and heights use the same factor, so another
// aspect ratio crops or adds rows instead of stretching the picture.
double scaleOf(const RectifyOptions& o) { return static_cast<double>(o.scaledSize().width) / o.in[0].width; }

/// Turns both cameras half way to each other, then both alike until the baseline lies along the image axis
/// that it is nearest to.
Rectification halfTurns(const Vec3& rotation, const Vec3& translation) {
    // For a relative rotation of 10 degrees this is 5 degrees back. The second camera takes it and
    // the main one its transpose, so they meet in the middle, and the translation is turned into
    // that shared frame.
    const Mat3 half = rotationFromVector(scaled(rotation, -0.5));
    const Vec3 t = half * translation;
    Rectification r;
    // A tie, and so a translation of 0 too, counts as vertical.
    r.verticalBaseline = !(std::fabs(t[0]) > std::fabs(t[1]));
    Vec3 axis{r.verticalBaseline ? 0.0 : 1.0, r.verticalBaseline ? 1.0 : 0.0, 0};
    // Facing the axis along the baseline keeps the turn small: (-60, 1, 0) needs about 1 degree,
    // where the positive x axis would need 179.
    if (dot(t, axis) < 0) axis = scaled(axis, -1);
    const Vec3 about = cross(t, axis);
    Mat3 align;
    // A baseline on the axis, or one of length 0, gives no direction to turn about and would
    // divide by 0.
    if (length(about) > 0) {
        // Rounding can push the cosine just past 1, where acos returns NaN.
        const double angle = std::acos(std::clamp(dot(t, axis) / length(t), -1.0, 1.0));
        align = rotationFromVector(scaled(about, angle / length(about)));
    }
    r.camera[0].rotation = align * transposed(half);
    r.camera[1].rotation = align * half;
    r.rollDegrees = vectorFromRotation(r.camera[1].rotation)[2] * 180 / kRectifyPi;
    return r;
}

/// The image's corners, undistorted and turned, in pixels from the axis.
std::array<Point, 4> turnedCorners(const CameraModel& c, const Mat3& rotation, ImageSize image, double fx,
                                   double fy) {
    const double right = image.width - 1, bottom = image.height - 1;
    // Clockwise from the top left; rotatedCanvas relies on this order to find the diagonals.
    std::array<Point, 4> corners{{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
    for (Point& corner : corners) {
        const Vec3 seen = c.rayOf(corner.x, corner.y);
        const Vec3 ray = rotation * Vec3{seen[0] + c.skew * seen[1], seen[1], 1};
        corner = {fx * ray[0] / ray[2], fy * ray[1] / ray[2]};
    }
    return corners;
}

/// The images that the intrinsics were measured on, before any crop.
ImageSize wholeImage(const CameraPair& pair, const RectifyOptions& o) {
    return pair.calibrated[0].width != 0 && !o.olderRules ? pair.calibrated[0] : o.in[0];
}

/// The principal point that brings the turned corners around the middle of the image.
Point centreOfCorners(const CameraPair& pair, const Rectification& r, const RectifyOptions& o, double fx,
                      double fy) {
    // By the older rules the longer fx decides, and the second camera wins a tie.
    const int which = !o.olderRules || pair.camera[0].fx > pair.camera[1].fx ? 0 : 1;
    const CameraModel camera = o.olderRules ? pair.camera[which] : pair.camera[which].radialOnly();
    const ImageSize image = which == 0 ? wholeImage(pair, o) : o.in[1];
    Point centre{(o.in[which].width - 1) * 0.5, (o.in[which].height - 1) * 0.5};
    for (const Point& c : turnedCorners(camera, r.camera[which].rotation, image, fx, fy)) {
        // Taking off a quarter of each corner subtracts their mean: corners that lie 20 pixels
        // right of the axis on average move a centre of 959.5 to 939.5.
        centre.x -= c.x / 4;
        centre.y -= c.y / 4;
    }
    return centre;
}

/// `image` is the one that `camera` refers to, not a larger one that it was cut from: the maps look a radius
/// up by the principal point's distance from this image's corner.
DistortionCurve lensCurve(const CameraModel& camera, const RectifyOptions& o, int which, ImageSize image) {
    const float* const table = o.tables[which];
    DistortionCurve curve{};
    if (o.lens == Lens::measuredOutside) {
        curve = curveOf(camera, std::hypot(image.width, image.height) / 2);
        if (!table) return curve;
        // The two cameras leave the polynomial at different radii, with one joint entry each.
        const size_t joint = which == 0 ? 9 : 8;
        curve[joint] = (curve[joint] + table[joint]) * 0.5f;
        // The main camera takes entry 10 from its table, the second one 9 and 10; averaging the
        // joint softens the step between the two sources.
        std::copy(table + joint + 1, table + 11, curve.begin() + joint + 1);
    } else if (table) {
        std::copy(table + 1, table + 11, curve.begin() + 1);
    }
    return curve;
}

void mapByLens(QcvParallelPool* pool, const MapView& view, Lens lens, const DistortionCurve& curve,
               const MapPlanes& map) {
    if (lens == Lens::polynomial) return mapByPolynomial(pool, view, map);
    if (lens == Lens::polynomialThenMeasured) return mapByPolynomialAndCurve(pool, view, curve, map);
    mapByCurve(pool, view, curve, map);
}

void describe(const CameraPair& pair, const Rectification& r, const RectifyOptions& o,
              _tagRecParameters& found) {
    const CameraModel& c = pair.camera[0];
    const Mat3& p = r.camera[0].projection;
    const double s = scaleOf(o);
    const auto put = [](float* to, std::initializer_list<double> values) {
        std::transform(values.begin(), values.end(), to, [](double v) { return static_cast<float>(v); });
    };
    // Intrinsics are stored at the output's scale. The distortion coefficients below stay as they
    // are, because they act on rays and not on pixels.
    put(found.camera, {s * c.fx, s * c.fy, s * c.cx, s * c.cy});
    put(found.projection, {p(0, 0), p(1, 1), p(0, 2), p(1, 2)});
    put(found.distortion, {c.k1, c.k2, c.k3, c.p1, c.p2, c.o1, c.o2, c.o3});
    const auto& m = r.camera[0].rotation.m;
    std::transform(m.begin(), m.end(), found.rotation, [](double v) { return static_cast<float>(v); });
    found.reserved1 = found.reserved2 = 0;
    const ImageSize size = o.olderRules ? o.map[0] : o.scaledSize();
    found.width = size.width;
    found.height = size.height;
    if (o.mode == Mode::mainStays || o.olderRules) return;
    found.verticalBaseline = r.verticalBaseline;
    found.rollDegrees = static_cast<float>(r.rollDegrees);
}

}  // namespace

Vec3 withoutNoise(Vec3 t, bool onlyWithDepth) {
    const auto small = [&](size_t i) { return std::fabs(t[i]) <= 0.05; };
    if (!onlyWithDepth) {
        for (size_t i = 0; i < 3; ++i) t[i] = small(i) ? 0 : t[i];
    } else if (const size_t across = small(0) ? 0 : 1; small(across) && small(2)) {
        // Checks the smaller-looking side axis together with the depth: (60, 0.03, 0.02) becomes
        // (60, 0, 0), but (60, 0.03, 0.4) stays whole, where the other rule would clear the 0.03.
        t[across] = t[2] = 0;
    }
    return t;
}

Rectification rectificationOf(const CameraPair& pair, const RectifyOptions& o) {
    const CameraModel &main = pair.camera[0], &second = pair.camera[1];
    const double s = scaleOf(o);
    double fx = main.fx, fy = main.fy;
    Point centre{main.cx, main.cy};
    Rectification r;
    if (o.mode == Mode::mainStays) {
        r.camera[1].rotation = rotationFromVector(scaled(pair.rotation, -1));
    } else {
        r = halfTurns(pair.rotation, withoutNoise(pair.translation, o.olderRules && o.mode == Mode::centred));
        if (o.olderRules) fx = std::max(fx, second.fx), fy = std::max(fy, second.fy);
    }
    if (o.mode == Mode::anyAngle) {
        const Point middle{(o.map[0].width - 1) * 0.5, (o.map[0].height - 1) * 0.5};
        r.camera[0].projection = r.camera[1].projection = projectionOf(s * fx, s * fy, middle);
        return r;
    }
    if (o.mode == Mode::centred) centre = centreOfCorners(pair, r, o, fx, fy);
    // A larger second map keeps the main image in its middle.
    const double margin = o.olderRules ? s : 1;
    // Half the size difference goes on either side, rounded towards 0: 201 extra columns give a dx
    // of 100.
    const int dx = (o.map[1].width - o.map[0].width) / 2, dy = (o.map[1].height - o.map[0].height) / 2;
    r.camera[0].projection = projectionOf(s * fx, s * fy, {s * centre.x, s * centre.y});
    r.camera[1].projection =
        projectionOf(s * fx, s * fy, {s * centre.x + margin * dx, s * centre.y + margin * dy});
    return r;
}

DistortionCurve curveFor(const CameraPair& pair, const RectifyOptions& o, int i) {
    return lensCurve(pair.camera[i], o, i, o.in[i]);
}

Status buildRectifyMaps(QcvParallelPool* pool, const float* record, const RectifyOptions& o,
                        const MapPlanes maps[2], _tagRecParameters& found) {
    for (const ImageSize& size : {o.in[0], o.in[1], o.map[0], o.map[1], o.scaledSize()}) {
        if (size.width < 1 || size.height < 1) return Status::invalid;
    }
    CameraPair pair(record);
    for (const CameraModel& c : pair.camera) {
        // Written as a negation so that NaN fails as well.
        if (!(c.fx > 0 && c.fy > 0 && std::isfinite(c.fx + c.fy))) return Status::invalid;
    }
    // Has to come before the rectification, which reads the principal points.
    pair.centreOn(o.in[0], o.in[1]);
    const Rectification r = rectificationOf(pair, o);
    for (int i = 0; i < 2; ++i) {
        // Just the pixels are skipped; the geometry and `found` are still worked out.
        if (!maps[i].x) continue;
        const MapView view{inverse(r.camera[i].projection * r.camera[i].rotation), pair.camera[i], o.in[i]};
        mapByLens(pool, view, o.lens, curveFor(pair, o, i), maps[i]);
    }
    // Comes last, so a refused record or size leaves `found` untouched.
    describe(pair, r, o, found);
    return Status::ok;
}

Status buildInverseMap(QcvParallelPool* pool, const _tagRecParameters& f, const RectifyOptions& o,
                       const MapPlanes& map) {
    const float *const c = f.camera, *const p = f.projection, *const d = f.distortion;
    if (!(c[0] > 0 && c[1] > 0 && p[0] > 0 && p[1] > 0)) return Status::invalid;
    const CameraModel camera{c[0], c[1], c[2], c[3], d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]};
    Mat3 rotation;
    std::copy_n(f.rotation, 9, rotation.m.begin());
    const Mat3 projection = projectionOf(p[0], p[1], {p[2], p[3]});
    const ImageSize frame{f.width, f.height};  // at any angle, the map is larger
    mapByLens(pool, {inverse(projection * rotation), camera, frame}, o.lens, lensCurve(camera, o, 0, frame),
              map);
    return Status::ok;
}

ImageSize rotatedCanvas(const float* record, ImageSize image) {
    const CameraPair pair(record);
    const CameraModel camera = pair.camera[0].radialOnly();
    const Mat3 turn = halfTurns(pair.rotation, withoutNoise(pair.translation)).camera[0].rotation;
    const std::array<Point, 4> c = turnedCorners(camera, turn, image, camera.fx, camera.fy);
    const auto side = [](double a, double b) {
        // Adds 3 percent and rounds down to a multiple of 8: 1000 becomes 1030, then 1024. The
        // result stays between 8 and 65528.
        const double length = std::max(a, b) * 1.03;
        return length > 8 ? static_cast<int>(std::min(length, 65528.0)) & ~7 : 8;
    };
    // Each side is the longer reach of the two diagonals. After a quarter turn one difference is
    // negative and the other gives the old height as the new width.
    return {side(c[2].x - c[0].x, c[1].x - c[3].x), side(c[2].y - c[0].y, c[3].y - c[1].y)};
}

}  // namespace tov
