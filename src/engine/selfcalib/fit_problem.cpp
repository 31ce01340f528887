#include "engine/selfcalib/fit_problem.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace tov {
namespace {

using Vector = NormalEquations::Vector;

/// What a parameter's squared distance from its start adds to the error: a hundredth costs as much as a match
/// that is 1 pixel off. It keeps apart what matches hardly tell apart, such as turning both cameras.
constexpr double kPrior = 1e4;
constexpr double kGoodSquare = 0.01;  ///< mean squared error, in pixels, that needn't get better
constexpr double kStandstill = 1e-4;  ///< relative
constexpr int kMostSteps = 300;
constexpr size_t kAngles = 5;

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

/// Of F by one of the problem's parameters.
Mat3 derivative(const FitProblem& problem, const Vector& full, size_t by) {
    Mat3 d = problem.model.derivative(full, static_cast<int>(by));
    if (!problem.shared || by != StereoModel::mainFocal) return d;
    const Mat3 other = problem.model.derivative(full, StereoModel::auxFocal);
    for (size_t i = 0; i < 9; ++i) d.m[i] += other.m[i];
    return d;
}

/// Leaves U in the matrix, and L below its diagonal of ones. The matrix is symmetric and positive definite:
/// it needs no pivots.
void luDecompose(NormalEquations& e) {
    const auto n = static_cast<size_t>(e.size);
    auto& a = e.matrix;
    for (size_t j = 0; j < n; ++j)
        for (size_t i = j + 1; i < n; ++i) {
            a[i][j] /= a[j][j];
            for (size_t k = j + 1; k < n; ++k) a[i][k] -= a[i][j] * a[j][k];
        }
}

Vector luSolve(const NormalEquations& e) {
    const auto n = static_cast<size_t>(e.size);
    const auto& a = e.matrix;
    Vector b = e.down;
    for (size_t i = 0; i < n; ++i)
        for (size_t j = 0; j < i; ++j) b[i] -= a[i][j] * b[j];
    for (size_t i = n; i-- > 0;) {
        for (size_t j = i + 1; j < n; ++j) b[i] -= a[i][j] * b[j];
        b[i] /= a[i][i];
    }
    return b;
}

Vector next(const Vector& now, NormalEquations e, double damping) {
    for (size_t k = 0; k < static_cast<size_t>(e.size); ++k) e.matrix[k][k] *= 1 + damping;
    luDecompose(e);
    const Vector step = luSolve(e);
    Vector p = now;
    for (size_t k = 0; k < static_cast<size_t>(e.size); ++k) p[static_cast<size_t>(e.kept[k])] += step[k];
    return p;
}

double product(const Vector& a, const Vector& b) {
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += a[i] * b[i];
    return sum;
}

Vector times(const NormalEquations& e, const Vector& v) {
    Vector result;
    for (size_t i = 0; i < v.size(); ++i) result[i] = product(e.matrix[i], v);
    return result;
}

/// Follows one gradient of the linear model from the step `s`, along the walls of the box where it meets
/// them, to the lowest point. `room` is how far each angle is from its lower and upper wall for a step of 0.
void slide(const NormalEquations& e, const std::array<std::array<double, 2>, kAngles>& room, Vector& s) {
    constexpr double kNever = std::numeric_limits<double>::max();
    Vector direction = times(e, s);
    std::array<double, kAngles> wall;
    for (size_t i = 0; i < direction.size(); ++i) direction[i] = e.down[i] - direction[i];
    for (size_t i = 0; i < kAngles; ++i) {
        const double left = direction[i] < 0 ? room[i][0] + s[i] : room[i][1] - s[i];
        wall[i] = direction[i] == 0 ? kNever : std::max(left, 0.0) / std::fabs(direction[i]);
    }
    for (double way = 0;;) {
        double end = kNever;
        for (size_t i = 0; i < kAngles; ++i) {
            if (wall[i] <= way)
                direction[i] = 0;
            else
                end = std::min(end, wall[i]);
        }
        const double first = product(times(e, s), direction) - product(e.down, direction);
        const double second = product(times(e, direction), direction);
        if (!(first < 0 && second > 0)) return;
        const double step = std::min(-first / second, end - way);
        for (size_t i = 0; i < s.size(); ++i) s[i] += step * direction[i];
        if (step < end - way) return;
        way = end;
    }
}

/// The best point within the box that a few gradients lead to, with its error.
Vector boxedProjectedStep(const FitProblem& problem, const NormalEquations& e, double bound, double& error) {
    std::array<std::array<double, 2>, kAngles> room;
    for (size_t i = 0; i < kAngles; ++i) {
        const double moved = problem.now[i] - problem.start[i];
        room[i] = {bound + moved, bound - moved};
    }
    Vector best = problem.now, step{};
    for (int pass = 0; pass < 5; ++pass) {
        slide(e, room, step);
        Vector p = problem.now;
        for (size_t i = 0; i < p.size(); ++i) p[i] += step[i];
        const double reached = problem.error(p);
        if (!(reached < error)) break;
        best = p;
        error = reached;
    }
    return best;
}

bool plausible(const FitProblem& problem, const Vector& p) {
    const double start = problem.start[StereoModel::mainFocal];
    return std::all_of(p.begin(), p.begin() + kAngles, [](double v) { return std::fabs(v) <= 0.2; }) &&
           std::fabs(p[StereoModel::mainFocal] - start) <= 0.1 * std::fabs(start);
}

/// `bound` is null for a fit without a box.
FitResidual lmFit(FitProblem& problem, const double* bound) {
    const auto leavesBox = [&](const Vector& p) {
        for (size_t i = 0; i < kAngles; ++i)
            if (std::fabs(p[i] - problem.start[i]) > *bound) return true;
        return false;
    };
    const int count = problem.count;
    double error = problem.error(problem.now), damping = 0.001;
    const double before = std::sqrt(error / count);
    NormalEquations equations = linearise(problem);
    // Along the walls of a box, single steps may be tiny.
    int standstills = bound ? 3 : 1;
    for (int i = 0; i < kMostSteps && error > kGoodSquare * count; ++i) {
        Vector p = next(problem.now, equations, damping);
        if (problem.shared && !plausible(problem, p)) {
            damping *= 10;
            continue;
        }
        double reached = problem.error(p);
        if (bound && leavesBox(p)) {
            reached = error;
            p = boxedProjectedStep(problem, equations, *bound, reached);
        }
        if (std::fabs(reached - error) <= kStandstill * error && --standstills == 0) break;
        if (!(reached <= error)) {
            damping *= 10;
            continue;
        }
        problem.now = p;
        error = reached;
        equations = linearise(problem);
        damping /= 10;
    }
    return {before, std::sqrt(error / count)};
}

/// The sum of the matches' squared residuals. It is all the error that six parameters have.
double rectResidualsShared(const FitProblem& problem, const Vector& p) {
    const Mat3 f = problem.model.fundamental(problem.full(p)), turned = transposed(f);
    double sum = 0;
    for (int i = 0; i < problem.count; ++i) {
        const double d = Sampson(f, turned, problem.matches[i]).distance();
        sum += d * d;
    }
    return sum;
}

/// The same with a residual for each of the nine parameters.
double rectResidualsFull(const FitProblem& problem, const Vector& p) {
    double sum = rectResidualsShared(problem, p);
    for (size_t k = 0; k < p.size(); ++k) {
        const double moved = p[k] - problem.start[k];
        sum += kPrior * moved * moved;
    }
    return sum;
}

/// Adds what the matches' residuals and their derivatives contribute to the equations.
void rectJacobianShared(const FitProblem& problem, NormalEquations& e) {
    const auto n = static_cast<size_t>(e.size);
    const Vector now = problem.full(problem.now);
    const Mat3 f = problem.model.fundamental(now), turned = transposed(f);
    std::array<Mat3, StereoModel::parameterCount> by, byTurned;
    for (size_t k = 0; k < n; ++k) {
        by[k] = derivative(problem, now, k);
        byTurned[k] = transposed(by[k]);
    }
    for (int i = 0; i < problem.count; ++i) {
        const Sampson s(f, turned, problem.matches[i]);
        Vector row{};
        for (size_t k = 0; k < n; ++k) {
            const Sampson d(by[k], byTurned[k], problem.matches[i]);
            row[k] = (d.value - s.value * s.slopes(d) / (s.slope * s.slope)) / s.slope;
        }
        // Over all nine: the compiler makes vectors of a fixed number.
        for (size_t k = 0; k < row.size(); ++k) {
            e.down[k] -= row[k] * s.distance();
            for (size_t j = 0; j < row.size(); ++j) e.matrix[k][j] += row[k] * row[j];
        }
    }
}

/// The same with those of the parameters.
void rectJacobianFull(const FitProblem& problem, NormalEquations& e) {
    for (size_t k = 0; k < e.matrix.size(); ++k) {
        e.matrix[k][k] += kPrior;
        e.down[k] += kPrior * (problem.start[k] - problem.now[k]);
    }
    rectJacobianShared(problem, e);
}

}  // namespace

FitProblem::FitProblem(const PointMatch* m, int n, MatSize frame, double focal, bool oneFocal)
    : shared(oneFocal), matches(m), count(n), model(frame), start(model.aligned(focal)), now(start) {}

Vector FitProblem::full(const Vector& p) const { return shared ? StereoModel::fromShared(p) : p; }

double FitProblem::error(const Vector& p) const {
    return shared ? rectResidualsShared(*this, p) : rectResidualsFull(*this, p);
}

NormalEquations linearise(const FitProblem& problem) {
    NormalEquations e{};
    e.size = problem.size();
    std::iota(e.kept.begin(), e.kept.end(), 0);
    if (problem.shared)
        rectJacobianShared(problem, e);
    else
        rectJacobianFull(problem, e);
    pruneWeakParameters(e);
    return e;
}

void pruneWeakParameters(NormalEquations& e) {
    const auto n = static_cast<size_t>(e.size);
    double largest = 0;
    for (size_t i = 0; i < n; ++i) largest = std::max(largest, e.matrix[i][i]);
    std::array<size_t, StereoModel::parameterCount> strong;
    size_t count = 0;
    for (size_t i = 0; i < n; ++i)
        if (!(e.matrix[i][i] < 1e-9 * largest)) strong[count++] = i;
    for (size_t i = 0; i < count; ++i) {
        for (size_t j = 0; j < count; ++j) e.matrix[i][j] = e.matrix[strong[i]][strong[j]];
        e.down[i] = e.down[strong[i]];
        e.kept[i] = e.kept[strong[i]];
    }
    e.size = static_cast<int>(count);
}

FitResidual lmFitFull(FitProblem& problem) { return lmFit(problem, nullptr); }
FitResidual lmFitShared(FitProblem& problem) { return lmFit(problem, nullptr); }
FitResidual lmFitFullBounded(FitProblem& problem, double bound) { return lmFit(problem, &bound); }

}  // namespace tov
