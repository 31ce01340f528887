#include "engine/selfcalib/rectify_fit.h"

#include <array>
#include <cmath>

#include "engine/selfcalib/stereo_model.h"

namespace tov {
namespace {

constexpr size_t kCount = StereoModel::parameterCount;
using Vector = StereoModel::Parameters;
using Square = std::array<Vector, kCount>;

/// What a parameter's squared distance from its start adds to the error: a hundredth costs as much as a match
/// that is 1 pixel off. It keeps apart what matches hardly tell apart, such as turning both cameras.
constexpr double kPrior = 1e4;
constexpr double kGoodSquare = 0.01;  ///< mean squared error, in pixels, that needn't get better
constexpr double kStandstill = 1e-4;  ///< relative
constexpr int kMostSteps = 300;
constexpr double kLargestResidual = 5;  ///< pixels

/// Solves a x = b for a symmetric, positive definite `a`: such a matrix needs no pivots.
Vector solve(Square a, Vector b) {
    for (size_t j = 0; j < kCount; ++j)
        for (size_t i = j + 1; i < kCount; ++i) {
            const double factor = a[i][j] / a[j][j];
            for (size_t k = j; k < kCount; ++k) a[i][k] -= factor * a[j][k];
            b[i] -= factor * b[j];
        }
    for (size_t i = kCount; i-- > 0;) {
        for (size_t j = i + 1; j < kCount; ++j) b[i] -= a[i][j] * b[j];
        b[i] /= a[i][i];
    }
    return b;
}

/// How far a match is from the geometry F: to first order, the distance by which its points have to move.
struct Sampson {
    Vec3 line, lineOther;  ///< in the main and in the other picture
    double value, slope;

    /// `turned` is the transpose of F.
    Sampson(const Mat3& f, const Mat3& turned, const PointMatch& m)
        : line(f * Vec3{m.x2, m.y2, 1}),
          lineOther(turned * Vec3{m.x1, m.y1, 1}),
          value(dot(line, {m.x1, m.y1, 1})),
          slope(std::sqrt(slopes(*this))) {}

    double distance() const { return value / slope; }
    double slopes(const Sampson& other) const {
        return line[0] * other.line[0] + line[1] * other.line[1] + lineOther[0] * other.lineOther[0] +
               lineOther[1] * other.lineOther[1];
    }
};

/// Levenberg's and Marquardt's method.
class Fit {
  public:
    Fit(const PointMatch* matches, int count, MatSize frame, double focal)
        : matches_(matches), count_(count), model_(frame), start_(model_.aligned(focal)), now_(start_) {}

    void run();
    double residual() const { return std::sqrt(error_ / count_); }
    RectifyingPair homographies() const {
        return now_ == start_ ? RectifyingPair{} : model_.homographies(now_);
    }

  private:
    double errorAt(const Vector& p) const;
    /// Finds the normal equations normal_ x = down_ around the current parameters.
    void linearise();
    Vector next(double damping) const;

    const PointMatch* matches_;
    int count_;
    StereoModel model_;
    Vector start_, now_;
    double error_ = 0;
    Square normal_;
    Vector down_;
};

double Fit::errorAt(const Vector& p) const {
    const Mat3 f = model_.fundamental(p), turned = transposed(f);
    double sum = 0;
    for (int i = 0; i < count_; ++i) {
        const double d = Sampson(f, turned, matches_[i]).distance();
        sum += d * d;
    }
    for (size_t k = 0; k < kCount; ++k) sum += kPrior * (p[k] - start_[k]) * (p[k] - start_[k]);
    return sum;
}

void Fit::linearise() {
    const Mat3 f = model_.fundamental(now_), turned = transposed(f);
    std::array<Mat3, kCount> by, byTurned;
    normal_ = {};
    for (size_t k = 0; k < kCount; ++k) {
        by[k] = model_.derivative(now_, static_cast<int>(k));
        byTurned[k] = transposed(by[k]);
        normal_[k][k] = kPrior;
        down_[k] = kPrior * (start_[k] - now_[k]);
    }
    for (int i = 0; i < count_; ++i) {
        const Sampson s(f, turned, matches_[i]);
        Vector row;
        for (size_t k = 0; k < kCount; ++k) {
            const Sampson d(by[k], byTurned[k], matches_[i]);
            row[k] = (d.value - s.value * s.slopes(d) / (s.slope * s.slope)) / s.slope;
        }
        for (size_t k = 0; k < kCount; ++k) {
            down_[k] -= row[k] * s.distance();
            for (size_t j = 0; j < kCount; ++j) normal_[k][j] += row[k] * row[j];
        }
    }
}

Vector Fit::next(double damping) const {
    Square damped = normal_;
    for (size_t k = 0; k < kCount; ++k) damped[k][k] *= 1 + damping;
    Vector p = solve(damped, down_);
    for (size_t k = 0; k < kCount; ++k) p[k] += now_[k];
    return p;
}

void Fit::run() {
    error_ = errorAt(now_);
    linearise();
    double damping = 0.001;
    for (int i = 0; i < kMostSteps && error_ > kGoodSquare * count_; ++i) {
        const Vector p = next(damping);
        const double error = errorAt(p);
        if (std::fabs(error - error_) <= kStandstill * error_) return;
        if (!(error < error_)) {
            damping *= 10;
            continue;
        }
        now_ = p;
        error_ = error;
        linearise();
        damping /= 10;
    }
}

}  // namespace

Status estimateRectifyingHomographies(const PointMatch* matches, int count, MatSize frame, double focal,
                                      RectifyingPair& result) {
    if (count < 1 || !(focal > 0)) return Status::invalid;
    Fit fit(matches, count, frame, focal);
    fit.run();
    if (!(fit.residual() <= kLargestResidual)) return Status::outOfRange;
    result = fit.homographies();
    return Status::ok;
}

}  // namespace tov
