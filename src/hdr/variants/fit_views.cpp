// Tells which points three views of a scene agree on. Seen from afar, the six coordinates of a point in three
// views lie in a space of three dimensions, whatever the scene.
#include <algorithm>
#include <array>
#include <cmath>

#include "hdr/align/robust_fit.h"
#include "tovalin/toolkit/hdr_alignment.h"

using namespace tov;

namespace {

// Marks the points whose positions in three views fit one common space of up to three dimensions.
// ModelSearch draws four points, ViewRules turns them into a centre and axes at right angles, and
// a point agrees if little of it is left once its parts along the axes are removed. The best space
// goes straight into the mask, with no second solve over the agreeing points. This limit sizes the
// arrays on the stack, so the call needs no memory handle.
constexpr int kMostPoints = 128;
constexpr double kFarthest = 1.5;  // pixels

using Coordinates = std::array<double, 6>;

struct ViewMatch {
    std::array<float, 6> at;  // x and y in each view
};

/// The space through some points: one of it, and up to three directions at right angles.
struct ViewSpace {
    Coordinates centre{};
    std::array<Coordinates, 3> axes{};  // zeros: fewer dimensions
};

double dot(const Coordinates& a, const Coordinates& b) {
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += a[i] * b[i];
    return sum;
}

// The axis must have length 1 for this to remove the whole part along it. An axis of zeros changes
// nothing, so missing dimensions need no special case.
Coordinates without(Coordinates v, const Coordinates& axis) {
    const double along = dot(v, axis);
    for (size_t i = 0; i < v.size(); ++i) v[i] -= along * axis[i];
    return v;
}

Coordinates from(const Coordinates& centre, const ViewMatch& m) {
    Coordinates v;
    for (size_t i = 0; i < v.size(); ++i) v[i] = m.at[i] - centre[i];
    return v;
}

struct ViewRules {
    using Match = ViewMatch;
    using Model = ViewSpace;
    static constexpr size_t kSample = 4;
    static constexpr int kTries = 200;

    // A point is refused if it lines up with two sample points in even one view, since points on a
    // line span fewer directions.
    bool canJoin(std::span<const ViewMatch> sample, const ViewMatch& p) const {
        for (size_t view = 0; view < 6; view += 2) {
            const auto between = [view](const ViewMatch& a, const ViewMatch& b) {
                return Vec2f{b.at[view] - a.at[view], b.at[view + 1] - a.at[view + 1]};
            };
            for (size_t a = 0; a < sample.size(); ++a) {
                for (size_t b = a + 1; b < sample.size(); ++b) {
                    if (aligned(between(sample[a], p), between(sample[a], sample[b]))) return false;
                }
            }
        }
        return true;
    }

    /// False when all points are one.
    bool solve(std::span<const ViewMatch> sample, ViewSpace& space) const {
        space = {};
        for (const ViewMatch& m : sample) {
            // The factor 0.25 makes the centre the mean of exactly four points, so solve must not
            // be given a larger set.
            for (size_t i = 0; i < 6; ++i) space.centre[i] += 0.25 * m.at[i];
        }
        bool any = false;
        for (size_t i = 0; i < space.axes.size(); ++i) {
            // Three of the four points are enough: offsets from their mean add up to zero, so the
            // fourth holds no new direction.
            const Coordinates way = from(space.centre, sample[i]);
            Coordinates axis = way;
            for (int pass = 0; pass < 2; ++pass) {  // the second one removes what rounding left
                for (size_t j = 0; j < i; ++j) axis = without(axis, space.axes[j]);
            }
            const double length = std::sqrt(dot(axis, axis));
            // The limit is relative to the point's own distance from the centre. A point right on
            // the centre gives 0 <= 0 and is skipped as well, which leaves its axis at zeros.
            if (length <= 1e-12 * std::sqrt(dot(way, way))) continue;  // no new direction
            for (size_t j = 0; j < axis.size(); ++j) space.axes[i][j] = axis[j] / length;
            any = true;
        }
        return any;
    }

    bool explains(const ViewSpace& space, const ViewMatch& m) const {
        Coordinates beside = from(space.centre, m);
        for (const Coordinates& axis : space.axes) beside = without(beside, axis);
        // Each of the six coordinates is checked alone, so one bad view is enough to reject a
        // point.
        return std::all_of(beside.begin(), beside.end(), [](double d) { return std::fabs(d) < kFarthest; });
    }
    bool plausible(const ViewSpace&) const { return true; }
};

}  // namespace

int32_t KME_RansacAffine3D(const float* x1, const float* y1, const float* x2, const float* y2,
                           const float* x3, const float* y3, int32_t n, uint8_t* mask) {
    if (n < 1) return TOV_INVALID;
    // The mask is cleared before the number of points is checked, so it holds zeros even when
    // there are too few or too many.
    std::fill_n(mask, n, 0);
    if (n < 4 || n > kMostPoints) return TOV_INVALID;
    std::array<ViewMatch, kMostPoints> all;
    std::array<uint32_t, kMostPoints> order;
    const auto count = static_cast<size_t>(n);
    for (size_t i = 0; i < count; ++i) all[i] = {{x1[i], y1[i], x2[i], y2[i], x3[i], y3[i]}};

    const ViewRules rules;
    ModelSearch<ViewRules> search;
    const FitEnd end = search.run(rules, {all.data(), count}, {order.data(), count});
    // The mask is filled as soon as any points agree, even if there are too few of them for TOV_OK
    // below.
    for (size_t i = 0; search.agreeing > 0 && i < count; ++i) mask[i] = rules.explains(search.best, all[i]);
    if (end == FitEnd::noSample) return TOV_UNSUPPORTED;
    if (end == FitEnd::degenerate) return TOV_INVALID;
    // Of 50 points 10 must agree; up to 44 points the minimum of 8 applies.
    return search.agreeing >= std::max(static_cast<int>(0.2 * n), 8) ? TOV_OK : TOV_UNSUPPORTED;
}
