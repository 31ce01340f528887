#include "hdr/align/match_moments.h"

#include <cmath>
#include <tuple>

namespace tov {
namespace {

constexpr double kSingular = 1e-12;

/// Solves a x + b y = r, b x + c y = s; zeros when that has no single solution.
std::pair<double, double> solvePair(double a, double b, double c, double r, double s) {
    const double determinant = a * c - b * b;
    if (std::fabs(determinant) < kSingular) return {0, 0};
    return {(c * r - b * s) / determinant, (a * s - b * r) / determinant};
}

}  // namespace

MatchMoments::MatchMoments(std::span<const FrameMatch> matches) {
    const double n = static_cast<double>(matches.size());
    for (const FrameMatch& m : matches) {
        const auto q = terms(m);
        for (size_t i = 0; i < kTerms; ++i) mean_[i] += q[i] / n;
    }
    for (const FrameMatch& m : matches) {
        auto q = terms(m);
        for (size_t i = 0; i < kTerms; ++i) q[i] -= mean_[i];
        for (size_t i = 0; i < kTerms; ++i) {
            for (size_t j = 0; j < kTerms; ++j) cov_[i][j] += q[i] * q[j] / n;
        }
    }
    determinant_ = cov_[kX][kX] * cov_[kY][kY] - cov_[kX][kY] * cov_[kX][kY];
}

void MatchMoments::solveLinear(Perspective& model) const {
    const auto row = [&](Term to, Term xTo, Term yTo, double& a, double& b, double& t) {
        const auto left = [&](Term z) {
            return cov_[z][to] - model.g * cov_[z][xTo] - model.h * cov_[z][yTo];
        };
        std::tie(a, b) = regress(left(kX), left(kY));
        t = mean_[to] - model.g * mean_[xTo] - model.h * mean_[yTo] - a * mean_[kX] - b * mean_[kY];
    };
    row(kToX, kXToX, kYToX, model.a, model.b, model.tx);
    row(kToY, kXToY, kYToY, model.c, model.d, model.ty);
}

bool MatchMoments::SolveAffineLS(Perspective& model) const {
    model = {};
    std::tie(model.tx, model.ty) = shift();
    if (std::fabs(determinant_) <= kSingular) return false;
    solveLinear(model);
    return true;
}

/// The model multiplied out by its denominator,
///     a x + b y + tx + g x X + h y X = X  and  c x + d y + ty + g x Y + h y Y = Y.
/// With centred coordinates, everything but g and h drops out of the normal equations as a regression on x
/// and y.
bool MatchMoments::SolvePerspectiveLS(Perspective& model) const {
    model = {};
    std::tie(model.tx, model.ty) = shift();
    if (std::fabs(determinant_) <= kSingular) return false;
    const double gg = rest(kXToX, kXToX) + rest(kXToY, kXToY), gh = rest(kXToX, kYToX) + rest(kXToY, kYToY),
                 hh = rest(kYToX, kYToX) + rest(kYToY, kYToY);
    const double g = rest(kXToX, kToX) + rest(kXToY, kToY), h = rest(kYToX, kToX) + rest(kYToY, kToY);
    std::tie(model.g, model.h) = solvePair(gg, gh, hh, g, h);
    solveLinear(model);
    return true;
}

/// Here it is g x X + h y X + k X + s y - tx = x  and  g x Y + h y Y + k Y - s x - ty = y. Centred, k and s
/// drop out first.
bool MatchMoments::SolveSimilarPerspectiveLS(SimilarPerspective& model) const {
    model = {};
    std::tie(model.tx, model.ty) = shift();
    struct Column {  // of one unknown in both equations
        Term first, second;
        double sign = 1;  // in the second one
    };
    constexpr Column g{kXToX, kXToY}, h{kYToX, kYToY}, k{kToX, kToY}, s{kY, kX, -1}, right{kX, kY};
    const auto with = [this](Column a, Column b) {
        return cov_[a.first][b.first] + a.sign * b.sign * cov_[a.second][b.second];
    };
    const double kk = with(k, k), ks = with(k, s), ss = with(s, s), determinant = kk * ss - ks * ks;
    if (std::fabs(determinant) <= kSingular) return false;
    const auto explained = [&](double withK, double withS) {
        return std::pair{(ss * withK - ks * withS) / determinant, (kk * withS - ks * withK) / determinant};
    };
    const auto left = [&](Column a, Column b) {
        const auto [byK, byS] = explained(with(k, b), with(s, b));
        return with(a, b) - with(a, k) * byK - with(a, s) * byS;
    };
    std::tie(model.g, model.h) =
        solvePair(left(g, g), left(g, h), left(h, h), left(g, right), left(h, right));
    const auto withKnown = [&](Column a) {
        return with(a, right) - model.g * with(a, g) - model.h * with(a, h);
    };
    std::tie(model.k, model.s) = explained(withKnown(k), withKnown(s));
    model.tx = model.g * mean_[kXToX] + model.h * mean_[kYToX] + model.k * mean_[kToX] + model.s * mean_[kY] -
               mean_[kX];
    model.ty = model.g * mean_[kXToY] + model.h * mean_[kYToY] + model.k * mean_[kToY] - model.s * mean_[kX] -
               mean_[kY];
    model.solved = true;
    return true;
}

}  // namespace tov
