#include "hdr/align/track_point.h"

#include <cmath>

namespace tov {
namespace {

constexpr int kRadius = 10;
constexpr int kMostSteps = 10;
constexpr double kLeastDeterminant = 108;
constexpr int kLeastStrength = 6;
constexpr int kSub = 16;  // positions per pixel on the lowest level

struct Shift {
    int x = 0, y = 0;
};
struct Step {
    double x, y;
    bool below(double limit) const { return std::fabs(x) < limit && std::fabs(y) < limit; }
};

/// Offsets from the window's centre, ends included.
struct Window {
    int left, top, right, bottom;
    int count() const { return (right - left + 1) * (bottom - top + 1); }
};

/// One level of both pictures, and the window's centre in the first one.
struct Level {
    Plane<const uint8_t> from, to;
    Plane<const int8_t> dx, dy;
    int x, y;

    /// Limits the window to pixels that exist in both pictures when the second window's centre is at
    /// (toX, toY); `more` is 1 when its right and lower neighbours are needed, too.
    Window window(int toX, int toY, int more) const {
        const int right = from.width - 1, bottom = from.height - 1;
        return {-std::min({kRadius, x, toX}), -std::min({kRadius, y, toY}),
                std::min({kRadius, right - x, right - more - toX}),
                std::min({kRadius, bottom - y, bottom - more - toY})};
    }
};

/// The matrix of the mean products of the gradients in the whole window.
struct Structure {
    double xx, xy, yy;

    explicit Structure(const Level& level) {
        const Window w = level.window(level.x, level.y, 0);
        int sumXX = 0, sumXY = 0, sumYY = 0;
        for (int j = w.top; j <= w.bottom; ++j) {
            const int8_t *const dx = level.dx.row(level.y + j) + level.x, *const dy =
                                                                              level.dy.row(level.y + j) +
                                                                              level.x;
            for (int i = w.left; i <= w.right; ++i) {
                sumXX += dx[i] * dx[i];
                sumXY += dx[i] * dy[i];
                sumYY += dy[i] * dy[i];
            }
        }
        const double n = w.count();
        xx = sumXX / n;
        xy = sumXY / n;
        yy = sumYY / n;
    }

    double determinant() const { return xx * yy - xy * xy; }
    Step solve(double bx, double by) const {
        return {(yy * bx - xy * by) / determinant(), (xx * by - xy * bx) / determinant()};
    }
};

/// How the difference between the pictures goes with the gradients, in whole pixels.
Step mismatch(const Level& l, Shift shift) {
    const Window w = l.window(l.x + shift.x, l.y + shift.y, 0);
    int bx = 0, by = 0;
    for (int j = w.top; j <= w.bottom; ++j) {
        const uint8_t *const from = l.from.row(l.y + j) + l.x, *const to = l.to.row(l.y + shift.y + j) + l.x +
                                                                           shift.x;
        const int8_t *const dx = l.dx.row(l.y + j) + l.x, *const dy = l.dy.row(l.y + j) + l.x;
        for (int i = w.left; i <= w.right; ++i) {
            const int difference = from[i] - to[i];
            bx += difference * dx[i];
            by += difference * dy[i];
        }
    }
    const double n = w.count();
    return {bx / n, by / n};
}

/// The same for a shift in 1/16 pixel.
Step fineMismatch(const Level& l, Shift shift) {
    const int toX = l.x + (shift.x >> 4), toY = l.y + (shift.y >> 4);
    const int fx = shift.x & 15, fy = shift.y & 15;
    const Window w = l.window(toX, toY, 1);
    int bx = 0, by = 0;
    for (int j = w.top; j <= w.bottom; ++j) {
        const uint8_t *const from = l.from.row(l.y + j) + l.x, *const upper = l.to.row(toY + j) + toX,
                             *const lower = l.to.row(toY + j + 1) + toX;
        const int8_t *const dx = l.dx.row(l.y + j) + l.x, *const dy = l.dy.row(l.y + j) + l.x;
        for (int i = w.left; i <= w.right; ++i) {
            const int top = kSub * upper[i] + fx * (upper[i + 1] - upper[i]);
            const int bottom = kSub * lower[i] + fx * (lower[i + 1] - lower[i]);
            const int difference = kSub * from[i] - ((kSub * top + fy * (bottom - top) + 8) >> 4);
            bx += difference * dx[i];
            by += difference * dy[i];
        }
    }
    const double n = kSub * static_cast<double>(w.count());
    return {bx / n, by / n};
}

/// A point may end up far from where it began, or take a long step on one level, but not both.
bool strayed(Shift shift, Shift step) {
    return (step.x >= kRadius || step.y >= kRadius) && (shift.x >= kRadius || shift.y >= kRadius);
}

bool trackCoarse(const Level& level, Shift& shift) {
    const Structure structure(level);
    if (std::fabs(structure.determinant()) < kLeastDeterminant) return false;
    const Shift start = shift;
    const auto inside = [&] {
        const int x = level.x + shift.x, y = level.y + shift.y;
        return x >= 1 && x <= level.to.width - 2 && y >= 1 && y <= level.to.height - 1;
    };
    for (int i = 0; i < kMostSteps; ++i) {
        const Step b = mismatch(level, shift), step = structure.solve(b.x, b.y);
        shift.x = static_cast<int>(std::lround(shift.x + step.x));
        shift.y = static_cast<int>(std::lround(shift.y + step.y));
        if (step.below(0.4) || !inside()) break;
    }
    return inside() && !strayed({std::abs(shift.x), std::abs(shift.y)},
                                {std::abs(shift.x - start.x), std::abs(shift.y - start.y)});
}

/// Whole pixels of a distance in 1/16; a negative one is rounded up.
int wholePixels(int sub) { return sub >= 0 ? sub >> 4 : -(sub >> 4); }

bool trackFine(const Level& level, Shift& shift) {
    const Structure structure(level);
    if (std::fabs(structure.determinant()) < kLeastDeterminant) return false;
    const Shift start = shift;
    const auto inside = [&] {
        const int x = level.x * kSub + shift.x, y = level.y * kSub + shift.y;
        return x >= 3 * kSub && x >> 4 <= level.to.width - 4 && y >= 3 * kSub &&
               y >> 4 <= level.to.height - 3;
    };
    for (int i = 0; i < kMostSteps; ++i) {
        const Step b = fineMismatch(level, shift), step = structure.solve(b.x, b.y);
        shift.x += static_cast<int>(kSub * step.x + 0.5);
        shift.y += static_cast<int>(kSub * step.y + 0.5);
        if (step.below(0.04) || !inside()) break;
    }
    return inside() && !strayed({wholePixels(shift.x), wholePixels(shift.y)},
                                {wholePixels(shift.x - start.x), wholePixels(shift.y - start.y)});
}

/// Whether this place of the full picture is far enough from the edges and holds a corner at all.
bool trackable(const Level& level) {
    if (level.x < 2 || level.y < 2 || level.x > level.from.width - 3 || level.y > level.from.height - 2) {
        return false;
    }
    const Structure s(level);
    return cornerStrength(static_cast<int>(s.xx), static_cast<int>(s.xy), static_cast<int>(s.yy)) >=
           kLeastStrength;
}

}  // namespace

TrackedPoint TrackGrayPoint(const Pyramid& from, const GradientPyramid& gradients, const Pyramid& to, float x,
                            float y) {
    const int x0 = static_cast<int>(std::lround(x)), y0 = static_cast<int>(std::lround(y));
    const TrackedPoint lost{x, y, x0, y0, false};
    const auto level = [&](int l) {
        const size_t i = static_cast<size_t>(l);
        return Level{from[l], to[l],  gradients.dx[i].plane<int8_t>(), gradients.dy[i].plane<int8_t>(),
                     x0 >> l, y0 >> l};
    };
    if (!trackable(level(0))) return lost;
    Shift shift;
    for (int l = from.count - 1; l >= 1; --l) {
        shift = {2 * shift.x, 2 * shift.y};
        if (!trackCoarse(level(l), shift)) return lost;
    }
    shift = {2 * kSub * shift.x, 2 * kSub * shift.y};
    if (!trackFine(level(0), shift)) return lost;
    return {x + static_cast<float>(shift.x) / kSub, y + static_cast<float>(shift.y) / kSub,
            x0 + (shift.x >> 4), y0 + (shift.y >> 4), true};
}

}  // namespace tov
