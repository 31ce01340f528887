// Nonlinear least squares after Levenberg and Marquardt: the model's derivatives come from differences, and
// between two rounds of those the Jacobian is corrected from the last step alone (Broyden's update).
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <utility>

#include "base/buf.h"
#include "calib/normal_equations.h"
#include "tovalin/toolkit/rectification.h"

namespace {

enum Stop {
    running,
    flatGradient,
    smallStep,
    enoughIterations,
    singular,
    dampingOverflow,
    exact,
    notFinite,
    noMemory
};

struct Options {
    double tau = 1e-3f, gradient = 1e-17f, step = 1e-17f, error = 1e-17f, delta = 1e-6f;
};

class Solver {
  public:
    Solver(int m, int n, TovModelFunction model, const double* x, void* data, const Options& o, double* work)
        : m_(m), n_(n), model_(model), x_(x), data_(data), o_(o) {
        for (double** part : {&e_, &hx_, &nextE_, &nextHx_}) *part = std::exchange(work, work + n);
        for (double** part : {&gradient_, &step_, &diagonal_, &next_}) *part = std::exchange(work, work + m);
        normal_ = std::exchange(work, work + int64_t{m} * m);
        jacobian_ = work;
    }

    static int64_t workSize(int64_t m, int64_t n) { return 4 * n + 4 * m + n * m + m * m; }

    /// Returns the number of iterations, or -1 when the problem is singular, its error isn't finite or memory
    /// ran out.
    int run(double* p, int most);

    void report(double info[10]) const;

  private:
    double evaluate(double* p, double* hx, double* e) {
        model_(p, hx, m_, n_, data_);
        ++evaluations_;
        return tov::KSSCmy_LEVMAR_L2NRMXMY(e, x_, hx, n_);
    }
    void differentiate(double* p);
    void formNormalEquations(const double* p);
    bool solve(double mu);
    void correctJacobian();
    Stop iterate(double* p, int k);

    const int m_, n_;
    const TovModelFunction model_;
    const double* const x_;
    void* const data_;
    const Options o_;

    double *e_, *hx_, *nextE_, *nextHx_;            ///< errors and values at p and behind the step
    double *gradient_, *step_, *diagonal_, *next_;  ///< J^T e; of J^T J; p + step
    double *normal_, *jacobian_;                    ///< J^T J and J

    double firstError_ = 0, error_ = 0, mu_ = 0, largestDiagonal_ = 0;
    double pSquared_ = 0, gradientMax_ = 0, stepSquared_ = 0;
    int nu_ = 20, corrections_ = 0;
    bool moved_ = true, jacobianChanged_ = false;
    int iterations_ = 0, evaluations_ = 0, differentiations_ = 0, systems_ = 0;
    Stop stop_ = running;
};

void Solver::differentiate(double* p) {
    tov::KSSCmy_LEVMAR_FDIF_FORW_JAC_APPROX(model_, p, hx_, nextHx_, o_.delta, jacobian_, m_, n_, data_);
    evaluations_ += m_;
    ++differentiations_;
}

void Solver::formNormalEquations(const double* p) {
    std::fill_n(normal_, int64_t{m_} * m_, 0.0);
    std::fill_n(gradient_, m_, 0.0);
    for (int i = 0; i < n_; ++i) {
        const double* const row = jacobian_ + int64_t{i} * m_;
        for (int j = 0; j < m_; ++j) gradient_[j] += row[j] * e_[i];
    }
    tov::KSSCmy_LEVMAR_TRANS_MAT_MAT_MULT(jacobian_, normal_, n_, m_);
    pSquared_ = gradientMax_ = largestDiagonal_ = 0;
    for (int j = 0; j < m_; ++j) {
        pSquared_ += p[j] * p[j];
        gradientMax_ = std::max(gradientMax_, std::fabs(gradient_[j]));
        largestDiagonal_ = std::max(largestDiagonal_, normal_[int64_t{j} * m_ + j]);
    }
}

/// (J^T J + mu I) step = J^T e. False without memory.
bool Solver::solve(double mu) {
    const auto diagonal = [&](int j) -> double& { return normal_[int64_t{j} * m_ + j]; };
    for (int j = 0; j < m_; ++j) {
        diagonal_[j] = diagonal(j);
        diagonal(j) += mu;
    }
    const bool solved = tov::KSSCmy_AX_EQ_B_BK(normal_, gradient_, step_, m_);
    for (int j = 0; j < m_; ++j) diagonal(j) = diagonal_[j];
    ++systems_;
    return solved;
}

void Solver::correctJacobian() {
    for (int i = 0; i < n_; ++i) {
        double* const row = jacobian_ + int64_t{i} * m_;
        double surprise = nextHx_[i] - hx_[i];
        for (int j = 0; j < m_; ++j) surprise -= row[j] * step_[j];
        for (int j = 0; j < m_; ++j) row[j] += surprise / stepSquared_ * step_[j];
    }
    ++corrections_;
    jacobianChanged_ = true;
}

Stop Solver::iterate(double* p, int k) {
    if (error_ <= o_.error) return exact;
    if (corrections_ == std::max(m_, 10) || (moved_ && nu_ > 16)) {
        differentiate(p);
        corrections_ = 0;
        moved_ = false;
        nu_ = 2;
        jacobianChanged_ = true;
    }
    if (std::exchange(jacobianChanged_, false)) formNormalEquations(p);
    if (gradientMax_ <= o_.gradient) return flatGradient;
    if (k == 0) mu_ = o_.tau * largestDiagonal_;

    if (!solve(mu_)) return noMemory;
    stepSquared_ = 0;
    for (int j = 0; j < m_; ++j) {
        next_[j] = p[j] + step_[j];
        stepSquared_ += step_[j] * step_[j];
    }
    if (stepSquared_ >= (pSquared_ + o_.step) / 1e-24) return singular;
    if (stepSquared_ <= o_.step * o_.step * pSquared_) return smallStep;

    const double nextError = evaluate(next_, nextHx_, nextE_);
    if (!tov::KSSCmyIsInfinite(nextError)) return notFinite;
    if (moved_ || nextError < error_) correctJacobian();

    double expected = 0;
    for (int j = 0; j < m_; ++j) expected += step_[j] * (mu_ * step_[j] + gradient_[j]);
    const double gained = error_ - nextError;
    if (expected > 0 && gained > 0) {
        const double t = 2 * gained / expected - 1;
        mu_ *= std::max(1 - t * t * t, double{1 / 3.0f});
        nu_ = 2;
        std::copy_n(next_, m_, p);
        std::swap(e_, nextE_);
        std::swap(hx_, nextHx_);
        error_ = nextError;
        moved_ = true;
        return running;
    }
    mu_ *= nu_;
    if (nu_ > INT_MAX / 2) return dampingOverflow;
    nu_ *= 2;
    return running;
}

int Solver::run(double* p, int most) {
    firstError_ = error_ = evaluate(p, hx_, e_);
    if (most >= 1 && !tov::KSSCmyIsInfinite(error_)) stop_ = notFinite;
    while (stop_ == running && iterations_ < most) {
        stop_ = iterate(p, iterations_);
        if (stop_ == running) ++iterations_;
    }
    if (stop_ == running) stop_ = enoughIterations;
    return stop_ == singular || stop_ == notFinite || stop_ == noMemory ? -1 : iterations_;
}

void Solver::report(double info[10]) const {
    const double values[] = {firstError_,
                             error_,
                             gradientMax_,
                             stepSquared_,
                             largestDiagonal_ > 0 ? mu_ / largestDiagonal_ : 0,
                             static_cast<double>(iterations_),
                             static_cast<double>(stop_),
                             static_cast<double>(evaluations_),
                             static_cast<double>(differentiations_),
                             static_cast<double>(systems_)};
    std::copy(std::begin(values), std::end(values), info);
}

}  // namespace

int32_t KSSCmy_LEVMAR_DIF(int32_t m, int32_t n, int32_t itmax, TovModelFunction model, double* p,
                          const double* x, const double* options, double* info, double* work, double*,
                          void* data) {
    if (m < 1 || !model || !p || !x) return -1;
    if (n < m) {
        std::fprintf(stderr,
                     "LEVMAR_DIF(): cannot solve a problem with fewer measurements [%d] than unknowns [%d]\n",
                     n, m);
        return -1;
    }
    const tov::Buf<double> own = tov::Buf<double>::alloc(work ? 0 : Solver::workSize(m, n));
    Options o;
    if (options) o = {options[0], options[1], options[2], options[3], options[4]};
    if (!own) {
        std::fprintf(stderr, "LEVMAR_DIF(): memory allocation request failed\n");
        return -1;
    }
    Solver solver(m, n, model, x, data, o, work ? work : own.data());
    const int iterations = solver.run(p, itmax);
    if (info) solver.report(info);
    return iterations;
}
