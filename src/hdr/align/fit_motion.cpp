#include "hdr/align/fit_motion.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <tuple>
#include <utility>

namespace tov {
namespace {

constexpr int kSample = 5;
constexpr int kMostTries = 1000;

double squaredError(const Perspective& model, const FrameMatch& m) {
    if (std::fabs(model.denominator(m.x, m.y)) < 1e-12) return 1e12;
    const Perspective::Place at = model.project(m.x, m.y);
    return (at.x - m.toX) * (at.x - m.toX) + (at.y - m.toY) * (at.y - m.toY);
}
bool explains(const Perspective& model, const FrameMatch& m) { return squaredError(model, m) <= 1; }

struct Vec {
    float x, y;
};
Vec between(const FrameMatch& a, const FrameMatch& b) { return {b.x - a.x, b.y - a.y}; }
Vec betweenFound(const FrameMatch& a, const FrameMatch& b) { return {b.toX - a.toX, b.toY - a.toY}; }

/// Within a degree of one line through a point, on either side of it.
bool aligned(Vec u, Vec v) {
    const double cross = double{u.y} * v.x - double{u.x} * v.y, dot = double{u.x} * v.x + double{u.y} * v.y;
    return std::fabs(cross) < std::fabs(dot) * 0.017444444444444446;
}

/// Draws five matches that are far apart and of which no three lie on a line, in neither frame.
class Sampler {
  public:
    Sampler(std::span<const FrameMatch> matches, double distance) : matches_(matches), distance_(distance) {
        std::iota(order_.begin(), order_.end(), size_t{0});
    }

    bool draw(std::array<FrameMatch, kSample>& sample) {
        size_t drawn = 0;
        for (size_t i = 0; i < matches_.size() && drawn < kSample; ++i) {
            std::swap(order_[i], order_[i + next() % (matches_.size() - i)]);
            const FrameMatch& candidate = matches_[order_[i]];
            if (fits(sample, drawn, candidate)) sample[drawn++] = candidate;
        }
        return drawn == kSample;
    }

  private:
    /// Multiply with carry; the low half counts as signed.
    uint32_t next() {
        const int64_t low = static_cast<int32_t>(static_cast<uint32_t>(state_));
        state_ = static_cast<uint64_t>(low) * 4164903690u + (state_ >> 32);
        return static_cast<uint32_t>(state_);
    }

    bool near(Vec v) const { return double{std::fabs(v.x) + std::fabs(v.y)} <= distance_; }

    bool fits(const std::array<FrameMatch, kSample>& sample, size_t drawn, const FrameMatch& p) const {
        for (size_t a = 0; a < drawn; ++a) {
            if (near(between(sample[a], p)) || near(betweenFound(sample[a], p))) return false;
        }
        for (size_t a = 0; a < drawn; ++a) {
            for (size_t b = a + 1; b < drawn; ++b) {
                if (aligned(between(sample[a], p), between(sample[a], sample[b])) ||
                    aligned(betweenFound(sample[a], p), betweenFound(sample[a], sample[b]))) {
                    return false;
                }
            }
        }
        return true;
    }

    std::span<const FrameMatch> matches_;
    std::array<size_t, kMostMatches> order_;
    double distance_;
    uint64_t state_ = ~uint64_t{0};
};

/// Least squares over the model multiplied out by its denominator,
///     a x + b y + tx + g x X + h y X = X  and  c x + d y + ty + g x Y + h y Y = Y.
/// With centred coordinates, everything but g and h drops out of the normal equations as a regression on x
/// and y. Nothing when the points lie on a line.
class LeastSquares {
  public:
    explicit LeastSquares(std::span<const FrameMatch> matches) {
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

    std::optional<Perspective> solve() const {
        if (std::fabs(determinant_) <= 1e-12) return {};
        Perspective model;
        const double gg = rest(kXToX, kXToX) + rest(kXToY, kXToY),
                     gh = rest(kXToX, kYToX) + rest(kXToY, kYToY),
                     hh = rest(kYToX, kYToX) + rest(kYToY, kYToY);
        const double g = rest(kXToX, kToX) + rest(kXToY, kToY), h = rest(kYToX, kToX) + rest(kYToY, kToY);
        const double determinant = gg * hh - gh * gh;
        if (std::fabs(determinant) >= 1e-12) {
            model.g = (hh * g - gh * h) / determinant;
            model.h = (gg * h - gh * g) / determinant;
        }
        const auto row = [&](Term to, Term xTo, Term yTo, double& a, double& b, double& t) {
            const auto left = [&](Term z) {
                return cov_[z][to] - model.g * cov_[z][xTo] - model.h * cov_[z][yTo];
            };
            std::tie(a, b) = regress(left(kX), left(kY));
            t = mean_[to] - model.g * mean_[xTo] - model.h * mean_[yTo] - a * mean_[kX] - b * mean_[kY];
        };
        row(kToX, kXToX, kYToX, model.a, model.b, model.tx);
        row(kToY, kXToY, kYToY, model.c, model.d, model.ty);
        return model;
    }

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

    std::array<double, kTerms> mean_{};
    std::array<std::array<double, kTerms>, kTerms> cov_{};
    double determinant_ = 0;
};

/// Looks at scale and shear at the frame's corners, as numerators of the derivatives over the squared
/// denominators there.
bool RansacPerspectiveIsPlausible(const Perspective& m, double width, double height) {
    constexpr double kLeastDenominator = 0.05, kLeastScale = 0.95, kMostShear = 4 * 3.14 / 180;
    const double right = 1 - m.g * width, bottom = 1 - m.h * height, corner = 1 - m.g * width - m.h * height;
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
    return scaled(yy, bottom) && scaled(xx, right) && scaled(farYY, right * corner) &&
           scaled(lowXX, bottom * corner);
}

/// How many tries find a sample without a wrong match with a probability of 99 %, when `agreeing` of `count`
/// matches are right. The ratio counts in steps of 1/200.
int triesFor(int agreeing, int count) {
    const int step = static_cast<int>(static_cast<double>(agreeing) / count * 200 + 0.5);
    if (step < 69) return kMostTries;
    if (step >= 200) return 0;
    return static_cast<int>(std::log(0.01) / std::log(1 - std::pow(step / 200.0, kSample)));
}

}  // namespace

std::optional<Perspective> KME_RansacPerspective(std::span<const FrameMatch> matches, int width, int height) {
    if (matches.size() < kSample) return {};
    matches = matches.first(std::min(matches.size(), kMostMatches));
    const int count = static_cast<int>(matches.size()), side = std::min(width, height);
    Sampler sampler(matches, side > 79 ? side / 16 : 4);
    Perspective best;
    int most = 0;
    for (int i = 0, limit = kMostTries; i < limit && most < count; ++i) {
        std::array<FrameMatch, kSample> sample;
        if (!sampler.draw(sample)) return {};
        const std::optional<Perspective> model = LeastSquares(sample).solve();
        if (!model) return {};
        const int agreeing = static_cast<int>(std::count_if(
            matches.begin(), matches.end(), [&](const FrameMatch& m) { return explains(*model, m); }));
        if (agreeing <= most || !RansacPerspectiveIsPlausible(*model, width, height)) continue;
        best = *model;
        most = agreeing;
        limit = triesFor(most, count);
    }
    if (most <= (count > 20 ? count / 3 : 6)) return {};
    std::array<FrameMatch, kMostMatches> right;
    const auto end = std::copy_if(matches.begin(), matches.end(), right.begin(),
                                  [&](const FrameMatch& m) { return explains(best, m); });
    const std::optional<Perspective> refined = LeastSquares({right.begin(), end}).solve();
    return refined && !RansacPerspectiveIsPlausible(*refined, width, height) ? best : refined;
}

}  // namespace tov
