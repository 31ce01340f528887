// Made-up pictures and matches for the tests of the self-calibration.
#pragma once

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "base/mat3.h"
#include "base/plane.h"
#include "engine/postproc/point_match.h"
#include "support/scene/scene.h"

namespace tov::test {

/// A smooth texture without repetitions, defined between pixels too.
inline double textureAt(double x, double y) {
    double v = 128;
    for (int i = 1; i <= 8; ++i) {
        const double angle = 2.4 * i, wave = 0.02 * std::pow(1.6, i);
        v += 15 * std::sin(wave * (x * std::cos(angle) + y * std::sin(angle)) + i);
    }
    return v;
}

struct Picture {
    int width, height;
    std::vector<uint8_t> pixels;

    /// value(x, y) gives the pixels.
    template <class F>
    Picture(int w, int h, F value) : width(w), height(h) {
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x) pixels.push_back(static_cast<uint8_t>(std::lround(value(x, y))));
    }
    operator Plane<const uint8_t>() const { return {pixels.data(), width, height, width}; }
    operator Plane<uint8_t>() { return {pixels.data(), width, height, width}; }
};

/// Two equal cameras that show everything on equal rows, until one of them is changed.
inline scene::Rig alignedRig(int width, int height) {
    scene::Rig rig = scene::phoneRig(width, height);
    rig.main.k1 = rig.main.k2 = rig.main.k3 = 0;
    rig.aux = rig.main;
    rig.angles = rig.drift = {};
    rig.translation = {-20, 0, 0};
    return rig;
}

inline Plane<const uint8_t> luma(const scene::Frame& f) {
    return {f.image.planes[0], f.image.width, f.image.height, f.image.pitches[0]};
}

/// What two cameras 20 mm apart see of points at 0.5 to 4 m, in frames of 1000 x 750. `turn` leads from the
/// main camera's directions to those of the other one, whose focal length is `zoom` times as long.
inline std::vector<PointMatch> pointsSeenBy(const Mat3& turn, double zoom, int count) {
    constexpr double kFocal = 800;
    std::mt19937 random(3);
    const auto between = [&](double low, double high) {
        return low + (high - low) * (random() >> 8) / 0x1p24;
    };
    std::vector<PointMatch> matches;
    while (static_cast<int>(matches.size()) < count) {
        const double x = between(20, 980), y = between(20, 730), depth = 1 / between(1 / 4000.0, 1 / 500.0);
        const Vec3 p = turn * Vec3{(x - 500) / kFocal * depth - 20, (y - 375) / kFocal * depth, depth};
        const double f = kFocal * zoom / p[2];
        matches.push_back({static_cast<float>(x), static_cast<float>(y), static_cast<float>(500 + f * p[0]),
                           static_cast<float>(375 + f * p[1])});
    }
    return matches;
}

/// A turn about x, y and z, by small angles in degrees.
inline Mat3 turned(double x, double y, double z) {
    const double r = std::numbers::pi / 180;
    const double a = x * r, b = y * r, c = z * r;
    const Mat3 aboutX{{1, 0, 0, 0, std::cos(a), -std::sin(a), 0, std::sin(a), std::cos(a)}};
    const Mat3 aboutY{{std::cos(b), 0, std::sin(b), 0, 1, 0, -std::sin(b), 0, std::cos(b)}};
    const Mat3 aboutZ{{std::cos(c), -std::sin(c), 0, std::sin(c), std::cos(c), 0, 0, 0, 1}};
    return aboutX * aboutY * aboutZ;
}

}  // namespace tov::test
