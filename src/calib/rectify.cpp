#include "calib/rectify.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "calib/maps.h"
#include "calib/rotation.h"

namespace tov {
namespace {

Mat3 projectionOf(double fx, double fy, double cx, double cy) { return {{fx, 0, cx, 0, fy, cy, 0, 0, 1}}; }

struct HalfTurns {
    Mat3 first, second;
    bool vertical;
    double roll;
};

/// Turns both cameras half way to each other, then both alike until the baseline lies along the image axis
/// that it is nearest to.
HalfTurns halfTurns(const CameraPair& pair) {
    const Mat3 half = rotationFromVector(scaled(pair.rotation, -0.5));
    const Vec3 t = half * pair.translation;
    const bool vertical = !(std::fabs(t[0]) > std::fabs(t[1]));
    Vec3 axis{vertical ? 0.0 : 1.0, vertical ? 1.0 : 0.0, 0};
    if (dot(t, axis) < 0) axis = scaled(axis, -1);
    const Vec3 about = cross(t, axis);
    Mat3 align;
    if (length(about) > 0) {
        const double angle = std::acos(std::clamp(dot(t, axis) / length(t), -1.0, 1.0));
        align = rotationFromVector(scaled(about, angle / length(about)));
    }
    HalfTurns r{align * transposed(half), align * half, vertical, 0};
    r.roll = vectorFromRotation(r.second)[2] * 180 / std::numbers::pi;
    return r;
}

struct Point {
    double x, y;
};

/// The image's corners, undistorted and turned, in pixels from the axis.
std::array<Point, 4> turnedCorners(const CameraModel& camera, const Mat3& rotation, ImageSize image) {
    const double right = image.width - 1, bottom = image.height - 1;
    std::array<Point, 4> corners{{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
    for (Point& c : corners) {
        const auto [u, v] = camera.undistorted(c.x, c.y);
        const Vec3 ray = rotation * Vec3{(u - camera.cx) / camera.fx, (v - camera.cy) / camera.fy, 1};
        c = {camera.fx * ray[0] / ray[2], camera.fy * ray[1] / ray[2]};
    }
    return corners;
}

double scaleOf(const RectifyOptions& o) {
    return o.out.width == o.in[0].width ? 1 : static_cast<double>(o.out.width) / o.in[0].width;
}

/// How a camera's map undoes its lens.
Status buildMap(const Mat3& toRay, const CameraModel& camera, const RectifyOptions& o, int which,
                ImageSize source, const MapPlanes& map) {
    if (!o.useTables) {
        fillMap(toRay, camera, source, map, [camera](double r2) { return camera.radial(r2); });
        return Status::ok;
    }
    const float* const measured = o.tables[which];
    DistortionCurve curve{};
    if ((o.complete || o.polynomialFirst) && measured) {
        std::copy_n(measured + 1, 10, curve.begin() + 1);
    } else if (!o.polynomialFirst) {
        curve = curveOf(camera, std::hypot(source.width, source.height) / 2);
        curve[10] = 0;
        if (measured) {
            // The polynomial is trusted near the centre; the two cameras leave it at different radii.
            curve[10] = measured[10];
            if (which == 1) curve[9] = measured[9];
            float& joint = curve[which == 0 ? 9 : 8];
            joint = (joint + measured[which == 0 ? 9 : 8]) * 0.5f;
        }
    }
    const CurveLookup lookup(curve, camera);
    if (o.polynomialFirst) {
        fillMapPolynomialFirst(toRay, camera, source, map, lookup);
    } else {
        fillMap(toRay, camera, source, map,
                [lookup, f2 = camera.fx * camera.fx](double r2) { return lookup(r2 * f2); });
    }
    return Status::ok;
}

}  // namespace

Rectification rectify(const CameraPair& pair, const RectifyOptions& o) {
    const CameraModel& main = pair.camera[0];
    const double s = scaleOf(o), fx = s * main.fx, fy = s * main.fy;
    // A larger second map keeps the main image in its middle.
    const int dx = (o.map[1].width - o.map[0].width) / 2, dy = (o.map[1].height - o.map[0].height) / 2;
    Rectification r;
    if (o.mode == RectifyOptions::Mode::mainStays) {
        r.camera[1].rotation = rotationFromVector(scaled(pair.rotation, -1));
        r.camera[0].projection = projectionOf(fx, fy, s * main.cx, s * main.cy);
        r.camera[1].projection = projectionOf(fx, fy, s * main.cx + dx, s * main.cy + dy);
        return r;
    }
    const HalfTurns turns = halfTurns(pair);
    r.camera[0].rotation = turns.first;
    r.camera[1].rotation = turns.second;
    r.verticalBaseline = turns.vertical;
    r.rollDegrees = turns.roll;
    if (o.mode == RectifyOptions::Mode::anyAngle) {
        const Mat3 middle = projectionOf(fx, fy, (o.map[0].width - 1) * 0.5, (o.map[0].height - 1) * 0.5);
        r.camera[0].projection = r.camera[1].projection = middle;
        return r;
    }
    const ImageSize whole = pair.calibrated[0].width ? pair.calibrated[0] : o.in[0];
    double mx = 0, my = 0;
    for (const Point& c : turnedCorners(main, turns.first, whole)) {
        mx += c.x / 4;
        my += c.y / 4;
    }
    const double cx = s * ((o.in[0].width - 1) * 0.5 - mx), cy = s * ((o.in[0].height - 1) * 0.5 - my);
    r.camera[0].projection = projectionOf(fx, fy, cx, cy);
    r.camera[1].projection = projectionOf(fx, fy, cx + dx, cy + dy);
    return r;
}

Status buildRectifyMaps(const _tagRecCalibParam& record, const RectifyOptions& o, const MapPlanes maps[2],
                        _tagRecParameters& found) {
    CameraPair pair(record);
    pair.centreOn(o.in[0], o.in[1]);
    const Rectification r = rectify(pair, o);
    for (int i = 0; i < 2; ++i) {
        const Mat3 toRay = inverse(r.camera[i].projection * r.camera[i].rotation);
        TOV_TRY(buildMap(toRay, pair.camera[i], o, i, o.in[i], maps[i]));
    }

    const CameraModel& c = pair.camera[0];
    const Mat3& p = r.camera[0].projection;
    const double s = scaleOf(o);
    const auto put = [](float* to, std::initializer_list<double> values) {
        std::transform(values.begin(), values.end(), to, [](double v) { return static_cast<float>(v); });
    };
    put(found.camera, {s * c.fx, s * c.fy, s * c.cx, s * c.cy});
    put(found.projection, {p(0, 0), p(1, 1), p(0, 2), p(1, 2)});
    put(found.distortion, {c.k1, c.k2, c.k3, c.p1, c.p2, c.o1, c.o2, c.o3});
    std::transform(r.camera[0].rotation.m.begin(), r.camera[0].rotation.m.end(), found.rotation,
                   [](double v) { return static_cast<float>(v); });
    found.reserved1 = found.reserved2 = 0;
    found.width = o.out.width;
    found.height = o.out.height;
    if (o.mode != RectifyOptions::Mode::mainStays) {
        found.verticalBaseline = r.verticalBaseline;
        found.rollDegrees = static_cast<float>(r.rollDegrees);
    }
    return Status::ok;
}

Status buildInverseMap(const _tagRecParameters& f, const RectifyOptions& distortion, const MapPlanes& map) {
    const float* const d = f.distortion;
    const CameraModel camera{f.camera[0], f.camera[1], f.camera[2], f.camera[3], d[0], d[1],
                             d[2],        d[3],        d[4],        d[5],        d[6], d[7]};
    Mat3 rotation;
    std::copy_n(f.rotation, 9, rotation.m.begin());
    const Mat3 projection = projectionOf(f.projection[0], f.projection[1], f.projection[2], f.projection[3]);
    return buildMap(inverse(projection * rotation), camera, distortion, 0, {map.x.width, map.x.height}, map);
}

ImageSize rotatedCanvas(const _tagRecCalibParam& record, ImageSize image) {
    const CameraPair pair(record);
    const std::array<Point, 4> c = turnedCorners(pair.camera[0], halfTurns(pair).first, image);
    const auto side = [](double a, double b) {
        return static_cast<int>(std::clamp(std::max(a, b) * 1.03, 8.0, 65528.0)) & ~7;
    };
    return {side(c[2].x - c[0].x, c[1].x - c[3].x), side(c[2].y - c[0].y, c[3].y - c[1].y)};
}

}  // namespace tov
