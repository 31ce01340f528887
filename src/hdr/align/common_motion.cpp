/*
 * Reduces matched corners to one motion of the whole frame, with as few fitted numbers as the
 * matches allow. commonMotion has a perspective fitted and hands it to simplestMotion, which
 * derives a turn and a shift from the same matches and steps down from one model to the next while
 * the errors hardly grow. Which matches count for a model is decided by the same one-pixel limit
 * throughout.
 */
#include "hdr/align/common_motion.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {
namespace {

using Matches = std::span<const FrameMatch>;

double distance2(const Perspective& model, const FrameMatch& m) {
    const Perspective::Place at = model(m.x, m.y);
    return (at.x - m.toX) * (at.x - m.toX) + (at.y - m.toY) * (at.y - m.toY);
}
// Compares squares, so the limit is one pixel: an error of (0.6, 0.7) gives 0.85 and passes, (0.8,
// 0.7) gives 1.13 and doesn't.
bool explains(const Perspective& model, const FrameMatch& m) { return distance2(model, m) <= 1; }

/// The mean shift of the matches that agree with their median; without a majority, none.
Perspective commonShift(Matches matches) {
    if (matches.empty()) return {};
    // Room for kMostMatches shifts, which the list must not exceed. Only the first matches.size()
    // places are filled.
    std::array<float, kMostMatches> x, y;
    for (size_t i = 0; i < matches.size(); ++i) {
        x[i] = matches[i].toX - matches[i].x;
        y[i] = matches[i].toY - matches[i].y;
    }
    // Reorders its array, so x[i] and y[i] no longer belong together afterwards; the sums below
    // therefore read the matches again. Of an even number it takes the upper middle one, such as
    // index 2 of 4.
    const auto median = [&](std::array<float, kMostMatches>& all) {
        const auto middle = all.begin() + static_cast<int64_t>(matches.size() / 2);
        std::nth_element(all.begin(), middle, all.begin() + static_cast<int64_t>(matches.size()));
        return *middle;
    };
    const Perspective guess = {.tx = median(x), .ty = median(y)};
    Perspective shift = {.tx = 0, .ty = 0};
    size_t agreeing = 0;
    for (const FrameMatch& m : matches) {
        if (!explains(guess, m)) continue;
        shift.tx += double{m.toX} - m.x;
        shift.ty += double{m.toY} - m.y;
        ++agreeing;
    }
    // Exactly half isn't enough: 5 of 10 give no shift, 6 of 10 do. Past this line `agreeing` is
    // at least 1, so the divisions are defined.
    if (2 * agreeing <= matches.size()) return {};
    shift.tx /= static_cast<double>(agreeing);
    shift.ty /= static_cast<double>(agreeing);
    return shift;
}

/// The turn and shift that fit the matches which `model` explains.
Perspective commonTurn(Matches matches, const Perspective& model) {
    // Least squares in closed form: first the centres of both point sets, then the sums of dot
    // products (`along`) and cross products (`across`) of the places relative to them.
    double count = 0, x = 0, y = 0, toX = 0, toY = 0, along = 0, across = 0;
    for (const FrameMatch& m : matches) {
        if (!explains(model, m)) continue;
        ++count, x += m.x, y += m.y, toX += m.toX, toY += m.toY;
    }
    if (count < 1) return {};
    x /= count, y /= count, toX /= count, toY /= count;
    for (const FrameMatch& m : matches) {
        if (!explains(model, m)) continue;
        along += (m.x - x) * (m.toX - toX) + (m.y - y) * (m.toY - toY);
        across += (m.x - x) * (m.toY - toY) - (m.y - y) * (m.toX - toX);
    }
    // Dividing by the length leaves only the angle, so the model never enlarges: sums of 30 and 40
    // give a cosine of 0.6 and a sine of 0.8. The shift then takes one centre onto the other.
    const double length = std::max(std::hypot(along, across), 1e-9), c = along / length, s = across / length;
    return {.a = c, .b = -s, .c = s, .d = c, .tx = toX - c * x + s * y, .ty = toY - s * x - c * y};
}

/// A motion, and how many numbers of it were fitted to the matches.
struct Fit {
    Perspective motion;
    int numbers = 0;
};

/// Whether `fit` explains little more of the matches than `simpler` does: no more than its further numbers
/// make of their errors. These aren't all by chance: edges of what is burnt out lie elsewhere in each
/// exposure.
bool isNoBetter(Matches matches, const Fit& fit, const Fit& simpler) {
    constexpr double kErrors = 20;
    // Each explained match brings two coordinates, and each fitted number uses one up: 10 matches
    // and 8 numbers leave 12.
    double before = 0, after = 0, spare = -fit.numbers;
    for (const FrameMatch& m : matches) {
        if (!explains(fit.motion, m)) continue;
        before += distance2(simpler.motion, m);
        after += distance2(fit.motion, m);
        spare += 2;
    }
    // Compares the gain per further number with the remaining error per spare coordinate,
    // multiplied out so that an error of 0 needs no division. With 12 spare, 5 further numbers and
    // an `after` of 1.2, `before` may reach 11.2. If `fit` explains no match, both sides are 0 and
    // the simpler model wins.
    return (before - after) * std::max(spare, 1.0) <= kErrors * (fit.numbers - simpler.numbers) * after;
}

}  // namespace

Perspective simplestMotion(Matches matches, const std::optional<Perspective>& perspective) {
    // From most numbers to none; the empty last entry is no motion, and gives the shift something
    // to be compared with.
    std::array<Fit, 4> fits = {{{}, {}, {commonShift(matches), 2}, {}}};
    if (perspective) {
        fits[0] = {*perspective, 8};
        fits[1] = {commonTurn(matches, *perspective), 3};
    }
    // The first model that clearly beats its simpler neighbour is taken, provided that it also
    // beats no motion at all. Without a perspective only the shift is tried.
    for (size_t i = perspective ? 0 : 2; i < 3; ++i)
        if (!isNoBetter(matches, fits[i], fits[i + 1]))
            return isNoBetter(matches, fits[i], {}) ? Perspective() : fits[i].motion;
    return {};
}

std::optional<Perspective> commonMotion(Matches matches, int width, int height) {
    constexpr int kFound = 0, kTooFew = -2;
    std::array<std::array<float, kMostMatches>, 4> at{};
    for (size_t i = 0; i < matches.size(); ++i) {
        at[0][i] = matches[i].x;
        at[1][i] = matches[i].y;
        at[2][i] = matches[i].toX;
        at[3][i] = matches[i].toY;
    }
    std::array<uint32_t, 5 * kMostMatches> work;
    // Read only after kFound.
    double linear[4], translation[2], projective[2];
    const int32_t result = ::KME_RansacPerspective(
        work.data(), width, height, at[0].data(), at[1].data(), at[2].data(), at[3].data(),
        static_cast<int32_t>(matches.size()), linear, translation, projective);
    if (result == kFound) return simplestMotion(matches, Perspective::from(linear, translation, projective));
    // Too few matches for a perspective may still share a shift; any other failure gives no
    // motion.
    if (result == kTooFew) return simplestMotion(matches, {});
    return {};
}

}  // namespace tov
