// The matrices of tovalin/toolkit/smallmat.h. Every operation stands here once, for any element type; the
// exported functions below choose the type.
#include "tovalin/toolkit/smallmat.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdio>
#include <functional>
#include <type_traits>
#include <utility>

#include "base/buf.h"
#include "base/mat3.h"
#include "base/numeric.h"
#include "calib/svd.h"

namespace {

// Serves as a bound twice: for the determinant in inverse and for the largest singular value in
// pseudoInverse.
constexpr double kSmallestDeterminant = 2.220446049250313e-16;

// The number type of a matrix record, read off its data pointer, so that one template serves the
// double, float and integer records.
template <class M>
using Element = std::remove_pointer_t<decltype(M::data)>;

// Elements lie by rows without gaps: with 3 columns, (1, 2) is data[5]. The offset is calculated
// in 64 bits, as rows times columns may exceed an int. Indices aren't checked, and the element can
// be written even through a const record, whose constness doesn't reach what data points to.
template <class M>
auto& at(const M& a, int r, int c) {
    return a.data[c + int64_t{a.cols} * r];
}

// A zeroed matrix, or null for a negative size or when either allocation fails. The record and its
// elements are two allocations from the same handle, and they leave their Bufs only once both
// exist; from then on the caller owns them and gives them back through release.
template <class M>
M* create(PlatMemHandle memory, int32_t rows, int32_t cols) {
    if (rows < 0 || cols < 0) return nullptr;
    auto data = tov::Buf<Element<M>>::zeroed(int64_t{rows} * cols, memory);
    auto record = tov::Buf<M>::alloc(1, memory);
    if (!data || !record) return nullptr;
    record[0] = {memory, rows, cols, data.release()};
    return record.release();
}

// The same contract as create, for a record that has a length in place of rows and columns.
tag_TovVector* createVector(PlatMemHandle memory, int32_t length) {
    if (length < 0) return nullptr;
    auto data = tov::Buf<double>::zeroed(length, memory);
    auto record = tov::Buf<tag_TovVector>::alloc(1, memory);
    if (!data || !record) return nullptr;
    record[0] = {memory, length, data.release()};
    return record.release();
}

// For records from create and createVector only, as those of tovMat borrow their elements. A null
// pointer or a null record is ignored, and the caller's pointer is cleared, so a second call
// through it does nothing.
template <class R>
void release(R** record) {
    if (!record || !*record) return;
    // Copied out first, because the handle is still needed to free the record that holds it. The
    // elements go before the record for the same reason.
    const PlatMemHandle memory = (*record)->memory;
    PlatMemFree(memory, (*record)->data);
    PlatMemFree(memory, *record);
    *record = nullptr;
}

/// Integers may wrap around, which only unsigned ones are allowed to.
template <class Operation>
struct Wrapping {
    template <class T>
    T operator()(T x, T y) const {
        if constexpr (std::is_integral_v<T>) {
            using U = std::make_unsigned_t<T>;
            // With 32 bits, 2147483647 + 1 comes back as -2147483648 instead of being undefined.
            return static_cast<T>(Operation()(static_cast<U>(x), static_cast<U>(y)));
        } else {
            return Operation()(x, y);
        }
    }
};
using Times = Wrapping<std::multiplies<>>;
using Plus = Wrapping<std::plus<>>;
using Minus = Wrapping<std::minus<>>;

// Works element by element over the size of `a`; `b` and `d` must have at least as many elements,
// which isn't checked. Each result depends on its own position alone, so `d` may be `a` or `b`.
template <class Operation, class M>
void combine(const M& a, const M& b, const M& d) {
    const int64_t count = int64_t{a.rows} * a.cols;
    for (int64_t i = 0; i < count; ++i) d.data[i] = Operation()(a.data[i], b.data[i]);
}

// `b` needs as many rows as `a` has columns, and `d` must be a.rows x b.cols; neither is checked.
// `d` must not share elements with `a` or `b`, because results are stored while later sums still
// read the sources.
template <class M>
void multiply(const M& a, const M& b, const M& d) {
    using T = Element<M>;
    using Sum = std::conditional_t<std::is_integral_v<T>, double, T>;
    for (int r = 0; r < a.rows; ++r) {
        for (int c = 0; c < b.cols; ++c) {
            Sum sum = 0;
            // For integers each product wraps to the element type before it is added, so 65536 *
            // 65536 contributes 0. The sum is a double and doesn't wrap; truncSat brings it back
            // to the element type.
            for (int k = 0; k < a.cols; ++k) sum += Times()(at(a, r, k), at(b, k, c));
            if constexpr (std::is_integral_v<T>) {
                at(d, r, c) = tov::truncSat<T>(sum);
            } else {
                at(d, r, c) = sum;
            }
        }
    }
}

void multiply(const tag_TovMat& a, const tag_TovVector& x, const tag_TovVector& y) {
    multiply(a, tag_TovMat{nullptr, a.cols, 1, x.data}, tag_TovMat{nullptr, a.rows, 1, y.data});
}

// The size of `b` sets the range, so `a` must have at least b.cols rows and b.rows columns. Not
// for use in place: an element would be overwritten before its mirror image is read.
template <class M>
void transpose(const M& a, const M& b) {
    for (int r = 0; r < b.rows; ++r) {
        for (int c = 0; c < b.cols; ++c) at(b, r, c) = at(a, c, r);
    }
}

// A null record is passed over; a record that is there must have its data.
template <class M>
void setZero(const M* a) {
    if (a) std::fill_n(a->data, int64_t{a->rows} * a->cols, Element<M>{0});
}

// Exchanges the elements themselves, as there are no row pointers to swap. Equal indices change
// nothing; indices out of range aren't caught.
template <class M>
void swapRows(const M& a, int r1, int r2) {
    for (int c = 0; c < a.cols; ++c) std::swap(at(a, r1, c), at(a, r2, c));
}

template <class M>
void swapCols(const M& a, int c1, int c2) {
    for (int r = 0; r < a.rows; ++r) std::swap(at(a, r, c1), at(a, r, c2));
}

// The squared length, without a root: (3, 4) gives 25, and an empty vector 0.
double squareOf(const tag_TovVector& a) {
    double sum = 0;
    for (int i = 0; i < a.length; ++i) sum += a.data[i] * a.data[i];
    return sum;
}

// 3 x 3 matrices are passed and returned by value, so that a result may replace its source.

/// The same numbers as the rest of the library calculates with them.
template <class M>
auto matrix(const M& a) {
    // The cast compiles only while both types have the same size, and it keeps the order of the
    // elements, so both have to stay nine numbers by rows.
    return std::bit_cast<tov::Matrix3<std::remove_cvref_t<decltype(a.m[0])>>>(a);
}

template <class M>
M product(M a, M b) {
    return std::bit_cast<M>(matrix(a) * matrix(b));
}

template <class M>
M transposed(M a) {
    // The inner call is no recursion: its argument is a tov::Matrix3, for which lookup by argument
    // type finds the function in tov.
    return std::bit_cast<M>(transposed(matrix(a)));
}

// Three products along the falling diagonals less three along the rising ones, in the precision of
// the elements. Rounding can leave a singular matrix with a small value other than 0.
template <class M>
auto determinant(const M& x) {
    const auto& a = x.m;
    return a[0] * a[4] * a[8] + a[1] * a[5] * a[6] + a[2] * a[3] * a[7] - a[0] * a[5] * a[7] -
           a[8] * a[1] * a[3] - a[6] * a[4] * a[2];
}

// The adjugate divided by the determinant. When the determinant is too small, or NaN, which the
// negated test catches too, the result is the identity and the caller gets no other sign of it.
// The bound is absolute: 1e-6 times the identity has a determinant of 1e-18 and so comes back as
// the plain identity.
template <class M>
M inverse(M x) {
    const auto det = determinant(x);
    // Floats are compared with the same threshold as doubles.
    if (!(std::fabs(det) > static_cast<decltype(det)>(kSmallestDeterminant)))
        return {{1, 0, 0, 0, 1, 0, 0, 0, 1}};
    M b = std::bit_cast<M>(adjugate(matrix(x)));
    for (auto& e : b.m) e /= det;
    return b;
}

// V diag(1 / w) U^T, which exists for singular matrices too. If even the largest singular value is
// next to nothing, the result is all zeros.
_tag_Matrix3 pseudoInverse(_tag_Matrix3 a) {
    _tag_Matrix3 v;
    double w[3], work[3];
    tov::decompose(a.m, 3, 3, w, v.m, work);
    if (!(w[0] > kSmallestDeterminant)) return {};
    // Column i % 3 of V is divided by its singular value, or dropped if that is below 1e-5 of the
    // largest. w is descending, so w[0] is the largest: for (2, 1, 1e-6) the limit is 2e-5 and the
    // third column becomes 0. Without the limit, rounding errors in that direction would be
    // multiplied by a million.
    for (int i = 0; i < 9; ++i) v.m[i] = w[i % 3] >= w[0] * 1e-5 ? v.m[i] / w[i % 3] : 0;
    // decompose has left U in `a`, so this transposes U and not the matrix passed in.
    return product(v, transposed(a));
}

template <class M>
M sum(M a, const M& b) {
    std::transform(a.m, a.m + 9, b.m, a.m, std::plus());
    return a;
}

template <class M, class T>
void apply(const M& a, const T* x, T* y) {
    // The whole result is held here before any of it is stored, so `y` may be `x`.
    const std::array<T, 3> result = matrix(a) * std::array<T, 3>{x[0], x[1], x[2]};
    std::copy(result.begin(), result.end(), y);
}

template <class T>
T dot(const T* a, const T* b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

template <class T>
void cross(const T* a, const T* b, T* d) {
    // All three are calculated before the first is stored, so `d` may be `a` or `b`. (1, 0, 0) and
    // (0, 1, 0) give (0, 0, 1).
    const T x = a[1] * b[2] - a[2] * b[1], y = a[2] * b[0] - a[0] * b[2], z = a[0] * b[1] - a[1] * b[0];
    d[0] = x, d[1] = y, d[2] = z;
}

// (3, 0, 4) becomes (0.6, 0, 0.8). A vector of zeros has no direction, and 0 / 0 makes its
// components NaN. The length is taken beforehand, so `b` may be `a`.
template <class T>
void normalise(const T* a, T* b) {
    const T length = std::sqrt(dot(a, a));
    for (int i = 0; i < 3; ++i) b[i] = a[i] / length;
}

// The shift is added after the multiplication and isn't scaled: 3 with factor 2 and shift 1 gives
// 7.
template <class T>
void scale(const T* a, T* b, T factor, T shift) {
    for (int i = 0; i < 3; ++i) b[i] = a[i] * factor + shift;
}

template <class M>
constexpr M kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}};

using Memory = PlatMemHandle;
using Mat = tag_TovMat;
using Matf = tag_TovMatf;
using MatI = tag_TovMatI;
using Vector = tag_TovVector;
using M3 = _tag_Matrix3;
using M3f = _tag_Matrix3f;
using V3 = _tag_Vector3;
using Int = int32_t;

}  // namespace

// Where a name exists with and without the prefix, both run the same template, so a change there
// reaches both.
Mat* STEREOREC_tovCreateMat(Memory memory, Int rows, Int cols) { return create<Mat>(memory, rows, cols); }
Matf* STEREOREC_tovCreateMatf(Memory memory, Int rows, Int cols) { return create<Matf>(memory, rows, cols); }
MatI* STEREOREC_tovCreateMatI(Memory memory, Int rows, Int cols) { return create<MatI>(memory, rows, cols); }
Vector* STEREOREC_tovCreateVector(Memory memory, Int length) { return createVector(memory, length); }
Mat* tovCreateMat(Memory memory, Int rows, Int cols) { return create<Mat>(memory, rows, cols); }
Vector* tovCreateVector(Memory memory, Int length) { return createVector(memory, length); }

void STEREOREC_tovReleaseMat(Mat** a) { release(a); }
void STEREOREC_tovReleaseMatf(Matf** a) { release(a); }
void STEREOREC_tovReleaseMatI(MatI** a) { release(a); }
void STEREOREC_tovReleaseVector(Vector** a) { release(a); }
void tovReleaseMat(Mat** a) { release(a); }
void tovReleaseVector(Vector** a) { release(a); }

// Wraps an array of the caller's without copying it. The array must outlive the record, which has
// no memory handle and must not be passed to a release function.
Mat STEREOREC_tovMat(Int rows, Int cols, double* data) { return {nullptr, rows, cols, data}; }
Mat tovMat(Int rows, Int cols, double* data) { return {nullptr, rows, cols, data}; }

// The accessors take the position as it comes. A column equal to cols doesn't fail within the
// matrix but lands on the first element of the next row.
double STEREOREC_tovmGet(const Mat* a, Int r, Int c) { return at(*a, r, c); }
float STEREOREC_tovmGetf(const Matf* a, Int r, Int c) { return at(*a, r, c); }
Int STEREOREC_tovmGetI(const MatI* a, Int r, Int c) { return at(*a, r, c); }
double STEREOREC_tovvGet(const Vector* a, Int i) { return a->data[i]; }
double tovmGet(const Mat* a, Int r, Int c) { return at(*a, r, c); }
double tovvGet(const Vector* a, Int i) { return a->data[i]; }
void STEREOREC_tovmSet(Mat* a, Int r, Int c, double value) { at(*a, r, c) = value; }
void STEREOREC_tovmSetf(Matf* a, Int r, Int c, float value) { at(*a, r, c) = value; }
void STEREOREC_tovmSetI(MatI* a, Int r, Int c, Int value) { at(*a, r, c) = value; }
void STEREOREC_tovvSet(Vector* a, Int i, double value) { a->data[i] = value; }
void tovmSet(Mat* a, Int r, Int c, double value) { at(*a, r, c) = value; }
void tovvSet(Vector* a, Int i, double value) { a->data[i] = value; }

void STEREOREC_tovMatMul(const Mat* a, const Mat* b, Mat* d) { multiply(*a, *b, *d); }
void STEREOREC_tovMatMulf(const Matf* a, const Matf* b, Matf* d) { multiply(*a, *b, *d); }
void STEREOREC_tovMatMulI(const MatI* a, const MatI* b, MatI* d) { multiply(*a, *b, *d); }
void tovMatMul(const Mat* a, const Mat* b, Mat* d) { multiply(*a, *b, *d); }
void STEREOREC_tovMatMulVector(const Mat* a, const Vector* x, Vector* y) { multiply(*a, *x, *y); }
void tovMatMulVector(const Mat* a, const Vector* x, Vector* y) { multiply(*a, *x, *y); }

// Products of elements in the same position, not a matrix product: (2, 3) and (4, 5) give (8, 15).
void STEREOREC_tovMatDotMul(const Mat* a, const Mat* b, Mat* d) { combine<Times>(*a, *b, *d); }
void STEREOREC_tovMatDotMulf(const Matf* a, const Matf* b, Matf* d) { combine<Times>(*a, *b, *d); }
void STEREOREC_tovMatDotMulI(const MatI* a, const MatI* b, MatI* d) { combine<Times>(*a, *b, *d); }
void STEREOREC_tovMatAdd(const Mat* a, const Mat* b, Mat* d) { combine<Plus>(*a, *b, *d); }
void STEREOREC_tovMatAddf(const Matf* a, const Matf* b, Matf* d) { combine<Plus>(*a, *b, *d); }
void STEREOREC_tovMatAddI(const MatI* a, const MatI* b, MatI* d) { combine<Plus>(*a, *b, *d); }
void tovMatAdd(const Mat* a, const Mat* b, Mat* d) { combine<Plus>(*a, *b, *d); }
void STEREOREC_tovMatSub(const Mat* a, const Mat* b, Mat* d) { combine<Minus>(*a, *b, *d); }
void STEREOREC_tovMatSubf(const Matf* a, const Matf* b, Matf* d) { combine<Minus>(*a, *b, *d); }
void STEREOREC_tovMatSubI(const MatI* a, const MatI* b, MatI* d) { combine<Minus>(*a, *b, *d); }

void STEREOREC_tovGetTranspose(const Mat* a, Mat* b) { transpose(*a, *b); }
void STEREOREC_tovGetTransposef(const Matf* a, Matf* b) { transpose(*a, *b); }
void tovGetTranspose(const Mat* a, Mat* b) { transpose(*a, *b); }
void STEREOREC_tovMatSetZero(Mat* a) { setZero(a); }
void STEREOREC_tovMatSetZerof(Matf* a) { setZero(a); }
void tovMatSetZero(Mat* a) { setZero(a); }
void STEREOREC_tovSwapRows(Mat* a, Int r1, Int r2) { swapRows(*a, r1, r2); }
void STEREOREC_tovSwapRowsf(Matf* a, Int r1, Int r2) { swapRows(*a, r1, r2); }
void tovSwapRows(Mat* a, Int r1, Int r2) { swapRows(*a, r1, r2); }
void STEREOREC_tovSwapCols(Mat* a, Int c1, Int c2) { swapCols(*a, c1, c2); }
void STEREOREC_tovSwapColsf(Matf* a, Int c1, Int c2) { swapCols(*a, c1, c2); }
void tovSwapCols(Mat* a, Int c1, Int c2) { swapCols(*a, c1, c2); }
double STEREOREC_tovVecQnorm(const Vector* a) { return squareOf(*a); }
double tovVecQnorm(const Vector* a) { return squareOf(*a); }

// Sizes must agree in both dimensions: 2 x 6 isn't copied to 3 x 4, although both have 12
// elements. On a mismatch or missing data `b` stays unchanged, and the message is the only sign,
// since nothing is returned.
void STEREOREC_tovMatCopyf(const Matf* a, Matf* b) {
    if (a->rows != b->rows || a->cols != b->cols || !a->data || !b->data) {
        std::puts("MatCopy error!");
        return;
    }
    std::copy_n(a->data, int64_t{a->rows} * a->cols, b->data);
}

// By rows as well, so (2, 1) is m[7]; the indices aren't checked.
double STEREOREC_Matrix3GetVal(const M3* a, Int r, Int c) { return a->m[3 * r + c]; }
float STEREOREC_Matrix3GetValf(const M3f* a, Int r, Int c) { return a->m[3 * r + c]; }
double Matrix3GetVal(const M3* a, Int r, Int c) { return a->m[3 * r + c]; }
void STEREOREC_Matrix3SetVal(M3* a, Int r, Int c, double value) { a->m[3 * r + c] = value; }
void STEREOREC_Matrix3SetValf(M3f* a, Int r, Int c, float value) { a->m[3 * r + c] = value; }
void Matrix3SetVal(M3* a, Int r, Int c, double value) { a->m[3 * r + c] = value; }
double STEREOREC_Vector3GetVal(const V3* a, Int i) { return a->v[i]; }
// Vectors of floats are passed as bare arrays of three, while those of doubles have a record.
float STEREOREC_Vector3GetValf(const float* a, Int i) { return a[i]; }
double Vector3GetVal(const V3* a, Int i) { return a->v[i]; }
void STEREOREC_Vector3SetVal(V3* a, Int i, double value) { a->v[i] = value; }
void STEREOREC_Vector3SetValf(float* a, Int i, float value) { a[i] = value; }
void Vector3SetVal(V3* a, Int i, double value) { a->v[i] = value; }

void STEREOREC_Matrix3SetZero(M3* a) { *a = {}; }
void STEREOREC_Matrix3SetZerof(M3f* a) { *a = {}; }
void Matrix3SetZero(M3* a) { *a = {}; }
void STEREOREC_Matrix3SetIdentity(M3* a) { *a = kIdentity<M3>; }
void STEREOREC_Matrix3SetIdentityf(M3f* a) { *a = kIdentity<M3f>; }
void Matrix3SetIdentity(M3* a) { *a = kIdentity<M3>; }

double STEREOREC_Matrix3Det(const M3* a) { return determinant(*a); }
float STEREOREC_Matrix3Detf(const M3f* a) { return determinant(*a); }
double Matrix3Det(const M3* a) { return determinant(*a); }
void STEREOREC_Matrix3Transpose(const M3* a, M3* b) { *b = transposed(*a); }
void STEREOREC_Matrix3Transposef(const M3f* a, M3f* b) { *b = transposed(*a); }
void Matrix3Transpose(const M3* a, M3* b) { *b = transposed(*a); }
void STEREOREC_Matrix3Invert(const M3* a, M3* b) { *b = inverse(*a); }
void STEREOREC_Matrix3Invertf(const M3f* a, M3f* b) { *b = inverse(*a); }
void Matrix3Invert(const M3* a, M3* b) { *b = inverse(*a); }
// Takes singular matrices, unlike Matrix3Invert: diag(2, 4, 0) gives diag(0.5, 0.25, 0) here and
// the identity there.
void STEREOREC_Matrix3SVDInvert(const M3* a, M3* b) { *b = pseudoInverse(*a); }
void Matrix3SVDInvert(const M3* a, M3* b) { *b = pseudoInverse(*a); }

// `d` may be `a` or `b`, which tovMatMul doesn't allow, because the product is complete before it
// is assigned.
void STEREOREC_Matrix3MulMatrix3(const M3* a, const M3* b, M3* d) { *d = product(*a, *b); }
void STEREOREC_Matrix3MulMatrix3f(const M3f* a, const M3f* b, M3f* d) { *d = product(*a, *b); }
void Matrix3MulMatrix3(const M3* a, const M3* b, M3* d) { *d = product(*a, *b); }
void STEREOREC_Matrix3MulVector3(const M3* a, const V3* x, V3* y) { apply(*a, x->v, y->v); }
void STEREOREC_Matrix3MulVector3f(const M3f* a, const float* x, float* y) { apply(*a, x, y); }
void Matrix3MulVector3(const M3* a, const V3* x, V3* y) { apply(*a, x->v, y->v); }
void STEREOREC_Matrix3Add(const M3* a, const M3* b, M3* d) { *d = sum(*a, *b); }
void Matrix3Add(const M3* a, const M3* b, M3* d) { *d = sum(*a, *b); }

double STEREOREC_Vector3Dot(const V3* a, const V3* b) { return dot(a->v, b->v); }
float STEREOREC_Vector3Dotf(const float* a, const float* b) { return dot(a, b); }
double Vector3Dot(const V3* a, const V3* b) { return dot(a->v, b->v); }
void STEREOREC_Vector3Cross(const V3* a, const V3* b, V3* d) { cross(a->v, b->v, d->v); }
void STEREOREC_Vector3Crossf(const float* a, const float* b, float* d) { cross(a, b, d); }
void Vector3Cross(const V3* a, const V3* b, V3* d) { cross(a->v, b->v, d->v); }
void STEREOREC_Vector3Normalize2(const V3* a, V3* b) { normalise(a->v, b->v); }
void STEREOREC_Vector3Normalize2f(const float* a, float* b) { normalise(a, b); }
void Vector3Normalize2(const V3* a, V3* b) { normalise(a->v, b->v); }
void STEREOREC_Vector3ConvertScale(const V3* a, V3* b, double factor, double shift) {
    scale(a->v, b->v, factor, shift);
}
void STEREOREC_Vector3ConvertScalef(const float* a, float* b, float factor, float shift) {
    scale(a, b, factor, shift);
}
void Vector3ConvertScale(const V3* a, V3* b, double factor, double shift) {
    scale(a->v, b->v, factor, shift);
}
