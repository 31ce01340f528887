#include "calib/normal_equations.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdio>

#include "base/buf.h"
#include "calib/svd.h"

namespace tov {

bool KSSCmyIsInfinite(double x) { return std::fabs(x) < 1e15; }

double KSSCmy_LEVMAR_L2NRMXMY(double* e, const double* x, const double* y, int n) {
    double sum = 0;
    for (int i = 0; i < n; ++i) {
        e[i] = x[i] - y[i];
        sum += e[i] * e[i];
    }
    return sum;
}

void KSSCmy_LEVMAR_FDIF_FORW_JAC_APPROX(TovModelFunction model, double* p, const double* hx, double* stepped,
                                        double delta, double* jacobian, int m, int n, void* data) {
    for (int j = 0; j < m; ++j) {
        const double d = std::max(std::fabs(double{1e-4f} * p[j]), std::fabs(delta)), before = p[j];
        p[j] += d;
        model(p, stepped, m, n, data);
        p[j] = before;
        for (int i = 0; i < n; ++i) jacobian[int64_t{i} * m + j] = (stepped[i] - hx[i]) / d;
    }
}

void KSSCmy_LEVMAR_TRANS_MAT_MAT_MULT(const double* jacobian, double* sum, int n, int m) {
    for (int i = 0; i < n; ++i) {
        const double* const row = jacobian + int64_t{i} * m;
        for (int j = 0; j < m; ++j) {
            if (row[j] == 0) continue;  // a parameter moves few of many values
            for (int k = 0; k < m; ++k) sum[int64_t{j} * m + k] += row[j] * row[k];
        }
    }
}

int KSSCmy_LEVMAR_PSEUDOINVERSE(const double* a, double* inverse, int m) {
    const int64_t size = int64_t{m} * m;
    const Buf<double> room = Buf<double>::alloc(2 * size + 2 * m);
    if (!room) {
        std::fprintf(stderr, "memory allocation in KSSCmy_LEVMAR_PSEUDOINVERSE() failed!\n");
        return 0;
    }
    double *const u = room.data(), *const v = u + size, *const w = v + size;
    std::copy_n(a, size, u);
    decompose(u, m, m, w, v, w + m);
    std::fill_n(inverse, size, 0.0);
    int rank = 0;
    for (; rank < m && w[rank] > DBL_EPSILON * w[0]; ++rank) {
        for (int j = 0; j < m; ++j) {
            const double factor = v[int64_t{j} * m + rank] / w[rank];
            for (int k = 0; k < m; ++k) inverse[int64_t{j} * m + k] += factor * u[int64_t{k} * m + rank];
        }
    }
    return rank;
}

int KSSCmy_LEVMAR_COVAR(const double* normal, double* covariance, double squares, int m, int n) {
    const int rank = KSSCmy_LEVMAR_PSEUDOINVERSE(normal, covariance, m);
    const double variance = n > rank ? squares / (n - rank) : 0;
    if (rank > 0) std::for_each(covariance, covariance + int64_t{m} * m, [&](double& v) { v *= variance; });
    return rank;
}

void KSSCfind_decomposition(const double* a, int n, double* l, double* u, double* work) {
    std::copy_n(a, int64_t{n} * n, work);
    for (int k = 0; k < n; ++k) {
        const double* const pivot = work + int64_t{k} * n;
        for (int i = 0; i < n; ++i) l[int64_t{i} * n + k] = i == k;
        for (int i = k + 1; i < n; ++i) {
            double* const row = work + int64_t{i} * n;
            const double factor = row[k] / pivot[k];
            l[int64_t{i} * n + k] = factor;
            row[k] = 0;
            for (int j = k + 1; j < n; ++j) row[j] -= factor * pivot[j];
        }
    }
    std::copy_n(work, int64_t{n} * n, u);
}

void KSSCforward_substitution(const double* l, double* y, const double* b, int n) {
    for (int i = 0; i < n; ++i) {
        const double* const row = l + int64_t{i} * n;
        double sum = b[i];
        for (int j = 0; j < i; ++j) sum -= row[j] * y[j];
        y[i] = sum / row[i];
    }
}

void KSSCbackward_substitution(const double* u, double* x, const double* y, int n) {
    for (int i = n - 1; i >= 0; --i) {
        const double* const row = u + int64_t{i} * n;
        double sum = y[i];
        for (int j = i + 1; j < n; ++j) sum -= row[j] * x[j];
        x[i] = sum / row[i];
    }
}

bool KSSCmy_AX_EQ_B_BK(const double* a, const double* b, double* x, int n) {
    const int64_t size = int64_t{n} * n;
    const Buf<double> room = Buf<double>::alloc(3 * size + n);
    if (!room) return false;
    double *const l = room.data(), *const u = l + size, *const y = u + 2 * size;
    KSSCfind_decomposition(a, n, l, u, u + size);
    KSSCforward_substitution(l, y, b, n);
    KSSCbackward_substitution(u, x, y, n);
    return true;
}

void KSSCmultiply(const double* a, const double* b, int n, double* d) {
    for (int i = 0; i < n; ++i) {
        double* const row = d + int64_t{i} * n;
        std::fill_n(row, n, 0.0);
        for (int k = 0; k < n; ++k) {
            for (int j = 0; j < n; ++j) row[j] += a[int64_t{i} * n + k] * b[int64_t{k} * n + j];
        }
    }
}

}  // namespace tov
