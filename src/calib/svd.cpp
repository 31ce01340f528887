// Golub and Reinsch's method: reflections bring the matrix to two diagonals, then QR steps with an implicit
// shift drive the upper one to zero.
//
// A reflection is kept as its vector u alone, H = I - 2 u u^T / u^T u, in the elements that it zeroes.
#include "calib/svd.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "tovalin/toolkit/smallmat.h"

namespace tov {
namespace {

constexpr int kMostSweeps = 30;

/// Every stride-th element, as a row or a column of a matrix has them.
template <class T>
struct Line {
    T* data;
    int count, stride;

    T& operator[](int i) const { return data[static_cast<ptrdiff_t>(i) * stride]; }

    T dot(const Line& other) const {
        T sum = 0;
        for (int i = 0; i < count; ++i) sum += (*this)[i] * other[i];
        return sum;
    }
};

/// The only element that x has left after its reflection; x becomes the vector of that reflection, scaled so
/// that its square neither vanishes nor overflows. An x of zeros stays, and stands for no reflection.
template <class T>
T makeReflection(const Line<T>& x) {
    T scale = 0;
    for (int i = 0; i < x.count; ++i) scale += std::fabs(x[i]);
    if (scale == 0) return 0;
    for (int i = 0; i < x.count; ++i) x[i] /= scale;
    const T left = -std::copysign(std::sqrt(x.dot(x)), x[0]);
    x[0] -= left;
    return left * scale;
}

template <class T>
void reflect(const Line<T>& u, const Line<T>& y) {
    const T square = u.dot(u);
    if (square == 0) return;
    const T f = 2 * u.dot(y) / square;
    for (int i = 0; i < u.count; ++i) y[i] -= f * u[i];
}

template <class T>
void rotate(const Line<T>& x, const Line<T>& y, T c, T s) {
    for (int i = 0; i < x.count; ++i) {
        const T before = x[i];
        x[i] = before * c + y[i] * s;
        y[i] = y[i] * c - before * s;
    }
}

template <class T>
T hypotenuse(T a, T b) {
    return std::sqrt(a * a + b * b);
}

template <class T>
class Decomposition {
  public:
    Decomposition(T* a, int m, int n, T* w, T* v, T* upper)
        : a_(a), m_(m), n_(n), w_(w), v_(v), upper_(upper) {}

    void run() {
        bidiagonalise();
        formV();
        formU();
        for (int k = n_ - 1; k >= 0; --k) {
            for (int sweep = 0; sweep < kMostSweeps && !settled(k); ++sweep) step(k);
        }
        sort();
    }

  private:
    /// From element (i, j) down and to the right.
    Line<T> columnOfA(int i, int j) const { return {a_ + int64_t{i} * n_ + j, m_ - i, n_}; }
    Line<T> rowOfA(int i, int j) const { return {a_ + int64_t{i} * n_ + j, n_ - j, 1}; }
    Line<T> columnOfV(int i, int j) const { return {v_ + int64_t{i} * n_ + j, n_ - i, n_}; }

    bool vanishes(T x) const { return norm_ + std::fabs(x) == norm_; }

    void bidiagonalise();
    void formV();
    void formU();
    bool settled(int k);
    void cancel(int from, int k);
    void step(int k);
    void sort();

    T* const a_;
    const int m_, n_;
    T *const w_, *const v_;
    T* const upper_;  ///< upper_[i] is above w_[i]; the first one is 0
    T norm_ = 0;
    int first_ = 0;  ///< where the block that ends at the current k begins
};

template <class T>
void Decomposition<T>::bidiagonalise() {
    upper_[0] = 0;
    for (int i = 0; i < n_; ++i) {
        w_[i] = makeReflection(columnOfA(i, i));
        for (int j = i + 1; j < n_; ++j) reflect(columnOfA(i, i), columnOfA(i, j));
        norm_ = std::max(norm_, std::fabs(w_[i]) + std::fabs(upper_[i]));
        if (i + 1 == n_) return;
        upper_[i + 1] = makeReflection(rowOfA(i, i + 1));
        for (int j = i + 1; j < m_; ++j) reflect(rowOfA(i, i + 1), rowOfA(j, i + 1));
    }
}

template <class T>
void Decomposition<T>::formV() {
    for (int i = 0; i < n_; ++i) {
        for (int j = 0; j < n_; ++j) v_[int64_t{i} * n_ + j] = i == j;
    }
    for (int i = n_ - 2; i >= 0; --i) {
        for (int j = i + 1; j < n_; ++j) reflect(rowOfA(i, i + 1), columnOfV(i + 1, j));
    }
}

template <class T>
void Decomposition<T>::formU() {
    for (int i = n_ - 1; i >= 0; --i) {
        const Line<T> u = columnOfA(i, i);
        for (int j = i + 1; j < n_; ++j) {
            a_[int64_t{i} * n_ + j] = 0;
            reflect(u, columnOfA(i, j));
        }
        // The column itself becomes the reflected unit vector.
        const T square = u.dot(u), f = square == 0 ? 0 : -2 * u[0] / square;
        for (int r = 0; r < u.count; ++r) u[r] *= f;
        u[0] += 1;
    }
}

/// Looks for the block that ends at k. When that is k alone, its value is final, and made positive.
template <class T>
bool Decomposition<T>::settled(int k) {
    for (first_ = k; first_ > 0 && !vanishes(upper_[first_]); --first_) {
        if (vanishes(w_[first_ - 1])) {
            cancel(first_, k);
            break;
        }
    }
    if (first_ != k) return false;
    if (w_[k] < 0) {
        w_[k] = -w_[k];
        for (int i = 0; i < n_; ++i) v_[int64_t{i} * n_ + k] *= -1;
    }
    return true;
}

/// w is 0 before `from`: turns what stands above it out of the matrix.
template <class T>
void Decomposition<T>::cancel(int from, int k) {
    T c = 0, s = 1;
    for (int i = from; i <= k; ++i) {
        const T f = s * upper_[i];
        upper_[i] *= c;
        if (vanishes(f)) return;
        const T g = w_[i];
        w_[i] = hypotenuse(f, g);
        c = g / w_[i];
        s = -f / w_[i];
        rotate(columnOfA(0, from - 1), columnOfA(0, i), c, s);
    }
}

/// One QR step from first_ to k. The shift is the eigenvalue of the last 2 x 2 block that is nearer to its
/// corner.
template <class T>
void Decomposition<T>::step(int k) {
    const T last = w_[k], before = w_[k - 1], g1 = upper_[k - 1], h1 = upper_[k];
    T x = w_[first_];
    const T shift = ((before - last) * (before + last) + (g1 - h1) * (g1 + h1)) / (2 * h1 * before);
    const T root = std::copysign(hypotenuse(shift, T{1}), shift);
    T f = ((x - last) * (x + last) + h1 * (before / (shift + root) - h1)) / x;

    T c = 1, s = 1;
    for (int j = first_; j < k; ++j) {
        const int i = j + 1;
        T g = c * upper_[i], h = s * upper_[i], y = w_[i];
        upper_[j] = hypotenuse(f, h);
        c = f / upper_[j];
        s = h / upper_[j];
        f = x * c + g * s;
        g = g * c - x * s;
        h = y * s;
        y *= c;
        rotate(columnOfV(0, j), columnOfV(0, i), c, s);
        w_[j] = hypotenuse(f, h);
        if (w_[j] != 0) {
            c = f / w_[j];
            s = h / w_[j];
        }
        f = c * g + s * y;
        x = c * y - s * g;
        rotate(columnOfA(0, j), columnOfA(0, i), c, s);
    }
    upper_[first_] = 0;
    upper_[k] = f;
    w_[k] = x;
}

template <class T>
void Decomposition<T>::sort() {
    for (int i = 0; i < n_; ++i) {
        const int largest = static_cast<int>(std::max_element(w_ + i, w_ + n_) - w_);
        if (largest == i) continue;
        std::swap(w_[i], w_[largest]);
        for (int r = 0; r < m_; ++r) std::swap(columnOfA(0, i)[r], columnOfA(0, largest)[r]);
        for (int r = 0; r < n_; ++r) std::swap(columnOfV(0, i)[r], columnOfV(0, largest)[r]);
    }
}

}  // namespace

template <class T>
bool decompose(T* a, int m, int n, T* w, T* v, T* work) {
    if (m < n) return false;
    if (n > 0) Decomposition<T>(a, m, n, w, v, work).run();
    return true;
}
template bool decompose(float*, int, int, float*, float*, float*);
template bool decompose(double*, int, int, double*, double*, double*);

}  // namespace tov

int32_t dsvd(double* a, int32_t m, int32_t n, double* w, double* v, double* work) {
    return tov::decompose(a, m, n, w, v, work);
}
int32_t STEREOREC_dsvd(double* a, int32_t m, int32_t n, double* w, double* v, double* work) {
    return tov::decompose(a, m, n, w, v, work);
}
int32_t STEREOREC_dsvd_F(float* a, int32_t m, int32_t n, float* w, float* v, float* work) {
    if (m < n) std::fputs("#rows must be > #cols \n", stderr);
    return tov::decompose(a, m, n, w, v, work);
}
