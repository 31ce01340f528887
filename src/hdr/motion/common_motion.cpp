/*
 * Fits one motion of a whole frame to its matched corners. commonMotion hands them to a RANSAC
 * fit; if that reports too few, the shift that most matches share takes its place, and other
 * failures give no model. The model is then weighed against no motion at all, and gives way to a
 * default Perspective if it explains the matches hardly better.
 */
#include "hdr/motion/common_motion.h"

#include <algorithm>
#include <array>

#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {
namespace {

using Matches = std::span<const FrameMatch>;

double distance2(const Perspective& model, const FrameMatch& m) {
    const Perspective::Place at = model(m.x, m.y);
    return (at.x - m.toX) * (at.x - m.toX) + (at.y - m.toY) * (at.y - m.toY);
}
// The distance is squared, so this means within one pixel.
bool explains(const Perspective& model, const FrameMatch& m) { return distance2(model, m) <= 1; }

/// The mean shift of the matches that agree with their median; without a majority, none.
Perspective commonShift(Matches matches) {
    if (matches.empty()) return {};
    // Only the first matches.size() entries are set, so the median must not look further, and
    // there may be no more than kMostMatches.
    std::array<float, kMostMatches> x, y;
    for (size_t i = 0; i < matches.size(); ++i) {
        x[i] = matches[i].toX - matches[i].x;
        y[i] = matches[i].toY - matches[i].y;
    }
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
    // Exactly half isn't enough: of 6 matches, 4 have to agree.
    if (2 * agreeing <= matches.size()) return {};
    shift.tx /= static_cast<double>(agreeing);
    shift.ty /= static_cast<double>(agreeing);
    return shift;
}

/// Whether the model explains little more than its eight numbers make of the matches' errors. These aren't
/// all by chance: edges of what is burnt out lie elsewhere in each exposure.
bool isStill(Matches matches, const Perspective& model) {
    constexpr double kParameters = 8, kErrors = 20;
    // Each match brings two equations, and eight go to the model's numbers. Four matches leave
    // none to spare, which is raised to 1 below.
    double asFound = 0, asModelled = 0, spare = -kParameters;
    for (const FrameMatch& m : matches) {
        if (!explains(model, m)) continue;
        asFound += distance2({}, m);
        asModelled += distance2(model, m);
        spare += 2;
    }
    // Multiplied out to avoid dividing by an error of 0. With 20 matches explained, spare is 32;
    // if asModelled is 0.5, an asFound of up to 3 counts as still, as 2.5 * 32 = 80 = 20 * 8 *
    // 0.5. Without matches both sides are 0, which is still too.
    return (asFound - asModelled) * std::max(spare, 1.0) <= kErrors * kParameters * asModelled;
}

}  // namespace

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
    double linear[4], translation[2], projective[2];
    const int32_t result = ::KME_RansacPerspective(
        work.data(), width, height, at[0].data(), at[1].data(), at[2].data(), at[3].data(),
        static_cast<int32_t>(matches.size()), linear, translation, projective);
    if (result != kFound && result != kTooFew) return {};
    const Perspective model =
        result == kFound ? Perspective::from(linear, translation, projective) : commonShift(matches);
    return isStill(matches, model) ? Perspective() : model;
}

}  // namespace tov
