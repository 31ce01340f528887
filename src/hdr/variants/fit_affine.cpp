// Fits that hosts use where a scene allows more, or less, than the perspective fit does.
#include <algorithm>

#include "hdr/align/fit_call.h"
#include "hdr/align/match_moments.h"

using namespace tov;

namespace {

// Fits a motion model to point matches of which some are wrong, once as an affine map and once as
// a rotation, scale and shift with perspective. Each set of rules tells ModelSearch how to pick a
// sample, solve it and judge a match. The fit functions run the search, then solve again over all
// matches the best model explains. The entry points pack the coordinates into the work buffer, and
// write the model out whatever the result is.
struct AffineRules {
    using Match = FrameMatch;
    using Model = Perspective;
    // Three matches already fix an affine map; five let the least squares even out some of their
    // noise.
    static constexpr size_t kSample = 5;
    static constexpr int kTries = kMostTries;

    Spacing spacing;

    bool canJoin(std::span<const FrameMatch> sample, const FrameMatch& m) const {
        return spacing.allows(sample, m);
    }
    bool solve(std::span<const FrameMatch> matches, Perspective& model) const {
        return MatchMoments(matches).SolveAffineLS(model);
    }
    bool explains(const Perspective& model, const FrameMatch& m) const {
        const Perspective::Place at = model.project(m.x, m.y);
        // The errors in x and y add up here, while SimilarRules takes the straight distance. A
        // match that is off by 0.6 both ways fails here with 1.2 but passes there with 0.72.
        return std::fabs(at.x - m.toX) + std::fabs(at.y - m.toY) <= 1;
    }
    bool plausible(const Perspective&) const { return true; }
};

// With fewer than four matches only the mean shift is put into the model, and the result is still
// TOV_INVALID. Callers may use the shift but must not take it for a fit.
int fitAffine(std::span<FrameMatch> matches, std::span<uint32_t> order, const AffineRules& rules,
              Perspective& model) {
    if (matches.size() < 4) {
        meanShift(matches, model.tx, model.ty);
        return TOV_INVALID;
    }
    ModelSearch<AffineRules> search;
    const FitEnd end = search.run(rules, matches, order);
    // The model is set before the checks below, so that a caller also gets the best attempt, or
    // the last one if all were degenerate, along with a failure.
    model = end == FitEnd::degenerate ? search.last : search.best;
    // A fifth of the matches must agree, but no fewer than 8: of 30 matches 8 are needed, of 100
    // it is 20.
    const int least = std::max(static_cast<int>(0.2 * static_cast<double>(matches.size())), 8);
    if (end != FitEnd::done || search.agreeing < least) return TOV_UNSUPPORTED;
    return rules.solve(keepExplained(rules, search.best, matches), model) ? TOV_OK : TOV_UNSUPPORTED;
}

struct SimilarRules {
    using Match = FrameMatch;
    using Model = SimilarPerspective;
    // Four matches give eight equations for the six unknowns g, h, k, s, tx and ty.
    static constexpr size_t kSample = 4;
    static constexpr int kTries = kMostTries;

    Spacing spacing;

    bool canJoin(std::span<const FrameMatch> sample, const FrameMatch& m) const {
        return spacing.allows(sample, m);
    }
    bool solve(std::span<const FrameMatch> matches, SimilarPerspective& model) const {
        return MatchMoments(matches).SolveSimilarPerspectiveLS(model);
    }
    bool explains(const SimilarPerspective& m, const FrameMatch& p) const {
        // The factors of x and y are fixed at 1, so the scale sits in the divisor. With g = h = s
        // = 0 and k = 0.5 the picture doubles in size.
        const double w = m.g * p.x + m.h * p.y + m.k;
        // Such a point would be mapped to infinity, so it is turned down before the division.
        if (std::fabs(w) < 1e-12) return false;
        const double dx = (p.x - m.s * p.y + m.tx) / w - p.toX, dy = (m.s * p.x + p.y + m.ty) / w - p.toY;
        return dx * dx + dy * dy <= 1;
    }
    bool plausible(const SimilarPerspective&) const { return true; }
};

// Returns 0 for success and its own negative codes otherwise, not the TOV codes of fitAffine.
int fitSimilar(std::span<FrameMatch> matches, std::span<uint32_t> order, const SimilarRules& rules,
               SimilarPerspective& model) {
    enum { kNothingFits = -1, kNoSample = -2, kDegenerate = -3 };
    ModelSearch<SimilarRules> search;
    const FitEnd end = search.run(rules, matches, order);
    model = end == FitEnd::degenerate ? search.last : search.best;
    if (end == FitEnd::noSample) return kNoSample;
    if (end == FitEnd::degenerate) return kDegenerate;
    if (search.agreeing == 0) return kNothingFits;
    // When a model explains no more than what it was made from, none is better than the last.
    const bool solved = search.agreeing < 5 ? rules.solve(search.sample, model)
                                            : rules.solve(keepExplained(rules, search.best, matches), model);
    // A final solve that fails counts as degenerate too, although the search itself found a model.
    return solved ? 0 : kDegenerate;
}

}  // namespace

// The caller provides the work buffer, which has to hold the matches and their order for n points.
// KME_RansacAffineH takes no such buffer and gets one from withFitRoom.
int32_t KME_RansacAffine(uint32_t* work, int32_t width, int32_t height, const float* x1, const float* y1,
                         const float* x2, const float* y2, int32_t n, double linear[4],
                         double translation[2]) {
    const FitRoom room(work, {x1, y1, x2, y2, n});
    Perspective model;
    const int result = fitAffine(room.matches, room.order, {Spacing(width, height)}, model);
    model.store(linear, translation, nullptr);
    return result;
}

int32_t KME_RansacAffineH(PlatMemHandle memory, int32_t width, int32_t height, const float* x1,
                          const float* y1, const float* x2, const float* y2, int32_t n, double linear[4],
                          double translation[2]) {
    const WorkMemory callers(memory);
    return withFitRoom(n, [&](uint32_t* work) {
        return KME_RansacAffine(work, width, height, x1, y1, x2, y2, n, linear, translation);
    });
}

int32_t KME_RansacSimilarPerspective(uint32_t* work, int32_t width, int32_t height, const float* x1,
                                     const float* y1, const float* x2, const float* y2, int32_t n,
                                     double model[4], double translation[2], double projective[2]) {
    const FitRoom room(work, {x1, y1, x2, y2, n});
    SimilarPerspective m;
    const int result = fitSimilar(room.matches, room.order, {Spacing(width, height)}, m);
    // The order g, h, k, s is what callers find in model, with the divisor's three terms first.
    const double values[] = {m.g, m.h, m.k, m.s};
    std::copy_n(values, 4, model);
    translation[0] = m.tx;
    translation[1] = m.ty;
    // The perspective terms are handed out a second time, but as zeros if the model was never
    // solved. The copies in model are not masked like this.
    projective[0] = m.solved ? m.g : 0;
    projective[1] = m.solved ? m.h : 0;
    return result;
}

int32_t KME_RansacSimilarPerspectiveH(PlatMemHandle memory, int32_t width, int32_t height, const float* x1,
                                      const float* y1, const float* x2, const float* y2, int32_t n,
                                      double model[4], double translation[2], double projective[2]) {
    const WorkMemory callers(memory);
    return withFitRoom(n, [&](uint32_t* work) {
        return KME_RansacSimilarPerspective(work, width, height, x1, y1, x2, y2, n, model, translation,
                                            projective);
    });
}
