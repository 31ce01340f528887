/*
 * Fits one perspective motion to point matches of which some may be wrong. PerspectiveRules tells
 * ModelSearch how to solve, test and accept a model; fitPerspective runs that search, demands
 * enough agreement and fits again to the matches that the winner explains. The exported calls
 * bring memory and arguments to it. It reorders its matches, so they hand it copies.
 */
#include "hdr/align/fit_motion.h"

#include <algorithm>
#include <array>

#include "hdr/align/fit_call.h"
#include "hdr/align/match_moments.h"

namespace tov {
namespace {

/// Looks at scale and shear at the frame's corners, as numerators of the derivatives over the squared
/// denominators there.
bool RansacPerspectiveIsPlausible(const Perspective& m, double width, double height) {
    constexpr double kLeastDenominator = 0.05, kLeastScale = 0.95, kMostShear = 4 * 3.14 / 180;
    const double right = 1 - m.g * width, bottom = 1 - m.h * height, corner = 1 - m.g * width - m.h * height;
    // The denominator is linear in x and y and is 1 at the top left, so being positive at the
    // other three corners keeps it positive all over the frame.
    if (bottom * corner <= kLeastDenominator || right <= kLeastDenominator || bottom <= kLeastDenominator ||
        right * corner <= kLeastDenominator) {
        return false;
    }
    const auto scaled = [](double value, double unit) {
        return value > kLeastScale * unit && value < unit / kLeastScale;
    };
    const auto sheared = [](double across, double along) { return std::fabs(across) > kMostShear * along; };

    const double xx = m.a + m.g * m.tx, yy = m.d + m.h * m.ty;  // top left
    const double xy = m.b + m.h * m.tx, yx = m.c + m.g * m.ty;
    const double lowXX = m.a * bottom + m.g * (m.tx + m.b * height);  // bottom left
    const double lowYX = m.c * bottom + m.g * (m.ty + m.d * height);
    const double farYY = m.d * right + m.h * (m.ty + m.c * width);  // top right
    const double farXY = m.b * right + m.h * (m.a * width + m.tx);
    if (xx <= 0 || yy <= 0 || farYY <= 0 || lowXX <= 0) return false;
    if (sheared(xy, yy) || sheared(yx, xx) || sheared(farXY, lowXX) || sheared(lowYX, lowXX)) return false;
    // Each quotient is the stretch of one whole edge: yy / bottom of the left, xx / right of the
    // top, farYY / (right * corner) of the right, lowXX / (bottom * corner) of the bottom. With
    // bottom = 1, a yy of 0.96 passes and 0.94 fails.
    return scaled(yy, bottom) && scaled(xx, right) && scaled(farYY, right * corner) &&
           scaled(lowXX, bottom * corner);
}

struct PerspectiveRules {
    using Match = FrameMatch;
    using Model = Perspective;
    // Eight unknowns at two equations a match need four; the fifth makes each sample a
    // least-squares fit.
    static constexpr size_t kSample = 5;
    static constexpr int kTries = kMostTries;

    int width, height;
    // Built from the two members above, which must stay declared before it.
    Spacing spacing{width, height};

    bool canJoin(std::span<const FrameMatch> sample, const FrameMatch& m) const {
        return spacing.allows(sample, m);
    }
    bool solve(std::span<const FrameMatch> matches, Perspective& model) const {
        return MatchMoments(matches).SolvePerspectiveLS(model);
    }
    bool explains(const Perspective& model, const FrameMatch& m) const {
        if (std::fabs(model.denominator(m.x, m.y)) < 1e-12) return false;
        const Perspective::Place at = model.project(m.x, m.y);
        return (at.x - m.toX) * (at.x - m.toX) + (at.y - m.toY) * (at.y - m.toY) <= 1;
    }
    bool plausible(const Perspective& model) const {
        return RansacPerspectiveIsPlausible(model, width, height);
    }
};

// Zero is success. kNoSample stands for a search in which no match agreed; a search that ends
// without a sample gives kTooFew.
enum { kNoSample = -1, kTooFew = -2, kDegenerate = -3 };

/// The result of KME_RansacPerspective. Reorders the matches.
int fitPerspective(std::span<FrameMatch> matches, std::span<uint32_t> order, int width, int height,
                   Perspective& model) {
    model = {};
    const PerspectiveRules rules{width, height};
    if (matches.size() < rules.kSample) {
        meanShift(matches, model.tx, model.ty);
        return kTooFew;
    }
    ModelSearch<PerspectiveRules> search;
    const FitEnd end = search.run(rules, matches, order);
    model = end == FitEnd::degenerate ? search.last : search.best;
    if (end == FitEnd::noSample) return kTooFew;
    if (end == FitEnd::degenerate) return kDegenerate;
    if (search.agreeing == 0) return kNoSample;
    const int count = static_cast<int>(matches.size());
    // The limit must be exceeded: 7 of 20 matches are enough, but 21 need 8 and 60 need 21.
    if (search.agreeing <= (count > 20 ? count / 3 : 6)) {
        model = {};
        return kTooFew;
    }
    // The refined model replaces the search's only when plausible, yet the result depends on
    // solved alone: 0 can come with the unrefined best.
    Perspective refined;
    const bool solved = rules.solve(keepExplained(rules, search.best, matches), refined);
    if (rules.plausible(refined)) model = refined;
    return solved ? 0 : kDegenerate;
}

}  // namespace

// Matches after the first kMostMatches are ignored. Any failure gives an empty result, so the mean
// shift isn't seen here.
std::optional<Perspective> KME_RansacPerspective(std::span<const FrameMatch> matches, int width, int height) {
    std::array<FrameMatch, kMostMatches> copy;
    std::array<uint32_t, kMostMatches> order;
    const size_t count = std::min(matches.size(), kMostMatches);
    std::copy_n(matches.begin(), count, copy.begin());
    Perspective model;
    if (fitPerspective({copy.data(), count}, {order.data(), count}, width, height, model) != 0) return {};
    return model;
}

}  // namespace tov

using namespace tov;

int32_t KME_RansacPerspective(uint32_t* work, int32_t width, int32_t height, const float* x1, const float* y1,
                              const float* x2, const float* y2, int32_t n, double linear[4],
                              double translation[2], double projective[2]) {
    // With n below 1 the room stays empty and the result is kTooFew with a zero shift. The outputs
    // are written whatever the result.
    const FitRoom room(work, {x1, y1, x2, y2, n});
    Perspective model;
    const int result = fitPerspective(room.matches, room.order, width, height, model);
    model.store(linear, translation, projective);
    return result;
}

int32_t KME_RansacPerspectiveH(PlatMemHandle memory, int32_t width, int32_t height, const float* x1,
                               const float* y1, const float* x2, const float* y2, int32_t n, double linear[4],
                               double translation[2], double projective[2]) {
    // Lives until withFitRoom has returned. If the allocation there fails, the fit isn't run and
    // the outputs stay untouched.
    const WorkMemory callers(memory);
    return withFitRoom(n, [&](uint32_t* work) {
        return KME_RansacPerspective(work, width, height, x1, y1, x2, y2, n, linear, translation, projective);
    });
}
