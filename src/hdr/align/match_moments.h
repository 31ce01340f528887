// Least squares over matches. Every model here, multiplied out by its denominator, is linear in the same
// eight terms; their means and covariances are all that a solution needs.
#pragma once

#include <array>
#include <span>
#include <utility>

#include "hdr/align/perspective.h"
#include "hdr/align/robust_fit.h"

namespace tov {

/// Maps (x, y) to ((x - s y + tx) / w, (s x + y + ty) / w) with w = g x + h y + k: a turn, a scale and a
/// tilt.
struct SimilarPerspective {
    double g = 1, h = 0, k = 0, s = 1;  // what failed fits leave
    double tx = 0, ty = 0;
    bool solved = false;
};

class MatchMoments {
  public:
    explicit MatchMoments(std::span<const FrameMatch> matches);

    /// Each is false, and leaves the mean shift, for points on a line or in one place.
    bool SolvePerspectiveLS(Perspective& model) const;
    bool SolveAffineLS(Perspective& model) const;  ///< g and h stay 0
    bool SolveSimilarPerspectiveLS(SimilarPerspective& model) const;

    std::pair<double, double> shift() const { return {mean_[kToX] - mean_[kX], mean_[kToY] - mean_[kY]}; }

  private:
    enum Term : size_t { kX, kY, kToX, kToY, kXToX, kYToX, kXToY, kYToY, kTerms };

    static std::array<double, kTerms> terms(const FrameMatch& m) {
        const double x = m.x, y = m.y, toX = m.toX, toY = m.toY;
        return {x, y, toX, toY, x * toX, y * toX, x * toY, y * toY};
    }
    /// The slopes along x and y of something with these covariances.
    std::pair<double, double> regress(double withX, double withY) const {
        return {(cov_[kY][kY] * withX - cov_[kX][kY] * withY) / determinant_,
                (cov_[kX][kX] * withY - cov_[kX][kY] * withX) / determinant_};
    }
    /// The covariance of what x and y leave unexplained of two terms.
    double rest(Term a, Term b) const {
        const auto [x, y] = regress(cov_[kX][b], cov_[kY][b]);
        return cov_[a][b] - cov_[kX][a] * x - cov_[kY][a] * y;
    }
    /// What is linear in x and y, when g and h are known.
    void solveLinear(Perspective& model) const;

    std::array<double, kTerms> mean_{};
    std::array<std::array<double, kTerms>, kTerms> cov_{};
    double determinant_ = 0;  ///< of the covariances of x and y
};

}  // namespace tov
