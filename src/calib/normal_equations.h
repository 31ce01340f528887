// The linear algebra of the least-squares solver: derivatives, J^T J and its system; and, for whoever wants
// to know how sure the parameters are, their covariance. Matrices are square and by rows unless their sizes
// are given.
#pragma once

#include "tovalin/toolkit/rectification.h"

namespace tov {

/// Whether an error, despite the name, still counts as finite: below 1e15 and a number.
bool KSSCmyIsInfinite(double x);

/// e = x - y; returns the square of its length.
double KSSCmy_LEVMAR_L2NRMXMY(double* e, const double* x, const double* y, int n);

/// The model's n x m derivatives at p, where its values are `hx`, from steps of p / 10^4, at least `delta`.
/// `stepped` is room for n values.
void KSSCmy_LEVMAR_FDIF_FORW_JAC_APPROX(TovModelFunction model, double* p, const double* hx, double* stepped,
                                        double delta, double* jacobian, int m, int n, void* data);

/// Adds J^T J, for J of n x m, to the m x m `sum`.
void KSSCmy_LEVMAR_TRANS_MAT_MAT_MULT(const double* jacobian, double* sum, int n, int m);

/// The pseudo-inverse of an m x m matrix; returns its rank, 0 also without memory.
int KSSCmy_LEVMAR_PSEUDOINVERSE(const double* a, double* inverse, int m);

/// The covariance of m parameters found from n measurements: squares / (n - rank) times the pseudo-inverse of
/// J^T J. As many measurements as parameters leave no doubt: 0. Returns the rank.
int KSSCmy_LEVMAR_COVAR(const double* normal, double* covariance, double squares, int m, int n);

/// A = L U without exchanging rows: L has ones on its diagonal. `work` is room for one more matrix.
void KSSCfind_decomposition(const double* a, int n, double* l, double* u, double* work);
void KSSCforward_substitution(const double* l, double* y, const double* b, int n);
void KSSCbackward_substitution(const double* u, double* x, const double* y, int n);
/// Solves A x = b that way, for systems that need no pivots. False without memory.
bool KSSCmy_AX_EQ_B_BK(const double* a, const double* b, double* x, int n);

/// d = a b, into a matrix of its own.
void KSSCmultiply(const double* a, const double* b, int n, double* d);

}  // namespace tov
