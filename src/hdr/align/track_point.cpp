// Follows single points from one picture to another of the same brightness.
//
// On each level, from the smallest up, a window moves until the difference between the pictures no longer
// correlates with the gradients. A point is lost where the window has no structure to hold on to, where it
// moves by more than the radius, and within 3 pixels of the edges.
#include <cmath>

#include "base/numeric.h"
#include "hdr/align/corners.h"
#include "hdr/align/small_images.h"

namespace tov {
namespace {

constexpr int kMostRadius = 2000;  // sums over a row of the window fit 32 bits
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
    double count() const { return double{right - left + 1.0} * (bottom - top + 1); }
};

/// One level of both pictures, and the window's centre in the first one.
struct Level {
    Plane<const uint8_t> from, to;
    Plane<const int8_t> dx, dy;
    int x, y;
    int radius;

    /// Limits the window to pixels that exist in both pictures when the second window's centre is at
    /// (toX, toY); `more` is 1 when its right and lower neighbours are needed, too.
    Window window(int toX, int toY, int more) const {
        const int right = from.width - 1, bottom = from.height - 1;
        return {-std::min({radius, x, toX}), -std::min({radius, y, toY}),
                std::min({radius, right - x, right - more - toX}),
                std::min({radius, bottom - y, bottom - more - toY})};
    }
};

/// The matrix of the mean products of the gradients in the whole window.
struct Structure {
    double xx, xy, yy;

    explicit Structure(const Level& level) {
        const Window w = level.window(level.x, level.y, 0);
        int64_t sumXX = 0, sumXY = 0, sumYY = 0;
        for (int j = w.top; j <= w.bottom; ++j) {
            int rowXX = 0, rowXY = 0, rowYY = 0;
            const int8_t *const dx = level.dx.row(level.y + j) + level.x, *const dy =
                                                                              level.dy.row(level.y + j) +
                                                                              level.x;
            for (int i = w.left; i <= w.right; ++i) {
                rowXX += dx[i] * dx[i];
                rowXY += dx[i] * dy[i];
                rowYY += dy[i] * dy[i];
            }
            sumXX += rowXX;
            sumXY += rowXY;
            sumYY += rowYY;
        }
        const double n = w.count();
        xx = static_cast<double>(sumXX) / n;
        xy = static_cast<double>(sumXY) / n;
        yy = static_cast<double>(sumYY) / n;
    }

    double determinant() const { return xx * yy - xy * xy; }
    Step solve(double bx, double by) const {
        return {(yy * bx - xy * by) / determinant(), (xx * by - xy * bx) / determinant()};
    }
};

/// How the difference between the pictures goes with the gradients, in whole pixels.
Step mismatch(const Level& l, Shift shift) {
    const Window w = l.window(l.x + shift.x, l.y + shift.y, 0);
    int64_t bx = 0, by = 0;
    for (int j = w.top; j <= w.bottom; ++j) {
        int rowX = 0, rowY = 0;
        const uint8_t *const from = l.from.row(l.y + j) + l.x, *const to = l.to.row(l.y + shift.y + j) + l.x +
                                                                           shift.x;
        const int8_t *const dx = l.dx.row(l.y + j) + l.x, *const dy = l.dy.row(l.y + j) + l.x;
        for (int i = w.left; i <= w.right; ++i) {
            const int difference = from[i] - to[i];
            rowX += difference * dx[i];
            rowY += difference * dy[i];
        }
        bx += rowX;
        by += rowY;
    }
    const double n = w.count();
    return {static_cast<double>(bx) / n, static_cast<double>(by) / n};
}

/// The same for a shift in 1/16 pixel.
Step fineMismatch(const Level& l, Shift shift) {
    const int toX = l.x + (shift.x >> 4), toY = l.y + (shift.y >> 4);
    const int fx = shift.x & 15, fy = shift.y & 15;
    const Window w = l.window(toX, toY, 1);
    int64_t bx = 0, by = 0;
    for (int j = w.top; j <= w.bottom; ++j) {
        int rowX = 0, rowY = 0;
        const uint8_t *const from = l.from.row(l.y + j) + l.x, *const upper = l.to.row(toY + j) + toX,
                             *const lower = l.to.row(toY + j + 1) + toX;
        const int8_t *const dx = l.dx.row(l.y + j) + l.x, *const dy = l.dy.row(l.y + j) + l.x;
        for (int i = w.left; i <= w.right; ++i) {
            const int top = kSub * upper[i] + fx * (upper[i + 1] - upper[i]);
            const int bottom = kSub * lower[i] + fx * (lower[i + 1] - lower[i]);
            const int difference = kSub * from[i] - ((kSub * top + fy * (bottom - top) + 8) >> 4);
            rowX += difference * dx[i];
            rowY += difference * dy[i];
        }
        bx += rowX;
        by += rowY;
    }
    const double n = kSub * w.count();
    return {static_cast<double>(bx) / n, static_cast<double>(by) / n};
}

/// A point may end up far from where it began, or take a long step on one level, but not both.
bool strayed(Shift shift, Shift step, int radius) {
    return (step.x >= radius || step.y >= radius) && (shift.x >= radius || shift.y >= radius);
}

bool trackCoarse(const Level& level, const Structure& structure, Shift& shift) {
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
                                {std::abs(shift.x - start.x), std::abs(shift.y - start.y)}, level.radius);
}

/// Whole pixels of a distance in 1/16; a negative one is rounded up.
int wholePixels(int sub) { return sub >= 0 ? sub >> 4 : -(sub >> 4); }

bool trackFine(const Level& level, const Structure& structure, Shift& shift) {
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
    return inside() &&
           !strayed({wholePixels(shift.x), wholePixels(shift.y)},
                    {wholePixels(shift.x - start.x), wholePixels(shift.y - start.y)}, level.radius);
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

}  // namespace tov

using namespace tov;

KmeGradientTensor CalcGradientTensor(const KmeImageS8* dx, const KmeImageS8* dy, int32_t x, int32_t y,
                                     int32_t radius) {
    const Plane<const int8_t> alongX = planeOf(*dx), alongY{dy->data, dx->width, dx->height, dx->pitch};
    // Only the size of the pictures counts.
    const Plane<const uint8_t> size{nullptr, dx->width, dx->height, 0};
    const Structure s({size, size, alongX, alongY, x, y, clampTo(radius, 0, kMostRadius)});
    return {s.xx, s.xy, s.xy, s.yy};
}

int32_t TrackGrayPoint(KmeImageU8* const* refLevels, KmeImageS8* const* dxLevels, KmeImageS8* const* dyLevels,
                       KmeImageU8* const* newLevels, int32_t levelCount, int32_t radius, float* outX,
                       float* outY, const uint8_t* refDescriptor, uint8_t* newDescriptor, int32_t* det,
                       float x, float y) {
    const int x0 = truncSat<int>(std::round(x)), y0 = truncSat<int>(std::round(y));
    const auto level = [&](int l) {
        return Level{planeOf(*refLevels[l]),
                     planeOf(*newLevels[l]),
                     planeOf(*dxLevels[l]),
                     planeOf(*dyLevels[l]),
                     x0 >> l,
                     y0 >> l,
                     clampTo(radius, 0, kMostRadius)};
    };
    const auto hasStructure = [&](const Structure& s) {
        if (det) *det = truncSat<int32_t>(std::fabs(s.determinant()));
        return std::fabs(s.determinant()) >= kLeastDeterminant;
    };
    *outX = x;
    *outY = y;
    if (det) *det = 0;
    if (!trackable(level(0))) return -1;
    Shift shift;
    for (int l = levelCount - 1; l >= 1; --l) {
        shift = {2 * shift.x, 2 * shift.y};
        const Structure structure(level(l));
        if (!hasStructure(structure) || !trackCoarse(level(l), structure, shift)) return -1;
    }
    shift = {2 * kSub * shift.x, 2 * kSub * shift.y};
    const Structure structure(level(0));
    if (!hasStructure(structure) || !trackFine(level(0), structure, shift)) return -1;

    *outX = x + static_cast<float>(shift.x) / kSub;
    *outY = y + static_cast<float>(shift.y) / kSub;
    if (!refDescriptor || !newDescriptor) return 0;
    const KmeImageU8& picture = *newLevels[0];
    return KME_GetHammingDist(
        refDescriptor, KME_ExtractBriefDescriptor(picture.data, picture.pitch, picture.width, picture.height,
                                                  x0 + (shift.x >> 4), y0 + (shift.y >> 4), newDescriptor));
}

int32_t KME_GrayOpticalFlow(KmeImageU8* const* refLevels, KmeImageS8* const* dxLevels,
                            KmeImageS8* const* dyLevels, KmeImageU8* const* newLevels, int32_t levelCount,
                            int32_t radius, const float* xs, const float* ys, int32_t count, float* outX,
                            float* outY, int32_t* results, const uint8_t* refDescriptors,
                            uint8_t* newDescriptors) {
    const bool describe = refDescriptors && newDescriptors;
    int32_t found = 0;
    for (int32_t i = 0; i < count; ++i) {
        results[i] =
            TrackGrayPoint(refLevels, dxLevels, dyLevels, newLevels, levelCount, radius, outX + i, outY + i,
                           describe ? refDescriptors + ptrdiff_t{32} * i : nullptr,
                           describe ? newDescriptors + ptrdiff_t{32} * i : nullptr, nullptr, xs[i], ys[i]);
        found += results[i] >= 0;
    }
    return found;
}
