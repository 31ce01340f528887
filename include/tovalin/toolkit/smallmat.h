/*
 * Small matrices and vectors, rotations and the singular value decomposition. The calibration functions use
 * them; most hosts never do.
 *
 * Matrices lie by rows without gaps; element (r, c) is data[r * cols + c]. A name that ends in f works on
 * floats, one that ends in I on 32-bit integers, which wrap around. The names without STEREOREC_ do the same
 * as those with it.
 *
 * Nothing here checks sizes: results have to fit, and don't overlap their sources unless a comment allows it.
 */
#ifndef TOVALIN_SMALLMAT_H
#define TOVALIN_SMALLMAT_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/memory.h"

TOV_C_BEGIN

/* `memory` is where record and data came from: null for the heap, and for data of somebody else. */
typedef struct tag_TovMat {
    PlatMemHandle memory;
    int32_t rows, cols;
    double* data;
} tag_TovMat;
typedef struct tag_TovMatf {
    PlatMemHandle memory;
    int32_t rows, cols;
    float* data;
} tag_TovMatf;
typedef struct tag_TovMatI {
    PlatMemHandle memory;
    int32_t rows, cols;
    int32_t* data;
} tag_TovMatI;
typedef struct tag_TovVector {
    PlatMemHandle memory;
    int32_t length;
    double* data;
} tag_TovVector;

typedef struct _tag_Matrix3 {
    double m[9];
} _tag_Matrix3;
typedef struct _tag_Matrix3f {
    float m[9];
} _tag_Matrix3f;
typedef struct _tag_Vector3 {
    double v[3];
} _tag_Vector3;

/* ---- records ---- */

/* All elements 0. Null without memory or for a negative size. */
TOV_API tag_TovMat* STEREOREC_tovCreateMat(PlatMemHandle memory, int32_t rows, int32_t cols);
TOV_API tag_TovMatf* STEREOREC_tovCreateMatf(PlatMemHandle memory, int32_t rows, int32_t cols);
TOV_API tag_TovMatI* STEREOREC_tovCreateMatI(PlatMemHandle memory, int32_t rows, int32_t cols);
TOV_API tag_TovVector* STEREOREC_tovCreateVector(PlatMemHandle memory, int32_t length);
TOV_API tag_TovMat* tovCreateMat(PlatMemHandle memory, int32_t rows, int32_t cols);
TOV_API tag_TovVector* tovCreateVector(PlatMemHandle memory, int32_t length);

/* Frees a created record and its data; the caller's pointer becomes null. */
TOV_API void STEREOREC_tovReleaseMat(tag_TovMat** a);
TOV_API void STEREOREC_tovReleaseMatf(tag_TovMatf** a);
TOV_API void STEREOREC_tovReleaseMatI(tag_TovMatI** a);
TOV_API void STEREOREC_tovReleaseVector(tag_TovVector** a);
TOV_API void tovReleaseMat(tag_TovMat** a);
TOV_API void tovReleaseVector(tag_TovVector** a);

/* A record of data that stays the caller's. */
TOV_API tag_TovMat STEREOREC_tovMat(int32_t rows, int32_t cols, double* data);
TOV_API tag_TovMat tovMat(int32_t rows, int32_t cols, double* data);

TOV_API double STEREOREC_tovmGet(const tag_TovMat* a, int32_t r, int32_t c);
TOV_API float STEREOREC_tovmGetf(const tag_TovMatf* a, int32_t r, int32_t c);
TOV_API int32_t STEREOREC_tovmGetI(const tag_TovMatI* a, int32_t r, int32_t c);
TOV_API double STEREOREC_tovvGet(const tag_TovVector* a, int32_t i);
TOV_API double tovmGet(const tag_TovMat* a, int32_t r, int32_t c);
TOV_API double tovvGet(const tag_TovVector* a, int32_t i);
TOV_API void STEREOREC_tovmSet(tag_TovMat* a, int32_t r, int32_t c, double value);
TOV_API void STEREOREC_tovmSetf(tag_TovMatf* a, int32_t r, int32_t c, float value);
TOV_API void STEREOREC_tovmSetI(tag_TovMatI* a, int32_t r, int32_t c, int32_t value);
TOV_API void STEREOREC_tovvSet(tag_TovVector* a, int32_t i, double value);
TOV_API void tovmSet(tag_TovMat* a, int32_t r, int32_t c, double value);
TOV_API void tovvSet(tag_TovVector* a, int32_t i, double value);

/* ---- matrices of any size ---- */

/* d = a b. Integers add up as doubles and are cut off at the range of 32 bits. */
TOV_API void STEREOREC_tovMatMul(const tag_TovMat* a, const tag_TovMat* b, tag_TovMat* d);
TOV_API void STEREOREC_tovMatMulf(const tag_TovMatf* a, const tag_TovMatf* b, tag_TovMatf* d);
TOV_API void STEREOREC_tovMatMulI(const tag_TovMatI* a, const tag_TovMatI* b, tag_TovMatI* d);
TOV_API void tovMatMul(const tag_TovMat* a, const tag_TovMat* b, tag_TovMat* d);
/* y = a x */
TOV_API void STEREOREC_tovMatMulVector(const tag_TovMat* a, const tag_TovVector* x, tag_TovVector* y);
TOV_API void tovMatMulVector(const tag_TovMat* a, const tag_TovVector* x, tag_TovVector* y);

/* Element by element, as many as a has; d may be a or b. */
TOV_API void STEREOREC_tovMatDotMul(const tag_TovMat* a, const tag_TovMat* b, tag_TovMat* d);
TOV_API void STEREOREC_tovMatDotMulf(const tag_TovMatf* a, const tag_TovMatf* b, tag_TovMatf* d);
TOV_API void STEREOREC_tovMatDotMulI(const tag_TovMatI* a, const tag_TovMatI* b, tag_TovMatI* d);
TOV_API void STEREOREC_tovMatAdd(const tag_TovMat* a, const tag_TovMat* b, tag_TovMat* d);
TOV_API void STEREOREC_tovMatAddf(const tag_TovMatf* a, const tag_TovMatf* b, tag_TovMatf* d);
TOV_API void STEREOREC_tovMatAddI(const tag_TovMatI* a, const tag_TovMatI* b, tag_TovMatI* d);
TOV_API void tovMatAdd(const tag_TovMat* a, const tag_TovMat* b, tag_TovMat* d);
TOV_API void STEREOREC_tovMatSub(const tag_TovMat* a, const tag_TovMat* b, tag_TovMat* d);
TOV_API void STEREOREC_tovMatSubf(const tag_TovMatf* a, const tag_TovMatf* b, tag_TovMatf* d);
TOV_API void STEREOREC_tovMatSubI(const tag_TovMatI* a, const tag_TovMatI* b, tag_TovMatI* d);

/* Fills b from the transpose of a. */
TOV_API void STEREOREC_tovGetTranspose(const tag_TovMat* a, tag_TovMat* b);
TOV_API void STEREOREC_tovGetTransposef(const tag_TovMatf* a, tag_TovMatf* b);
TOV_API void tovGetTranspose(const tag_TovMat* a, tag_TovMat* b);

/* Null is left alone. */
TOV_API void STEREOREC_tovMatSetZero(tag_TovMat* a);
TOV_API void STEREOREC_tovMatSetZerof(tag_TovMatf* a);
TOV_API void tovMatSetZero(tag_TovMat* a);

TOV_API void STEREOREC_tovSwapRows(tag_TovMat* a, int32_t r1, int32_t r2);
TOV_API void STEREOREC_tovSwapRowsf(tag_TovMatf* a, int32_t r1, int32_t r2);
TOV_API void tovSwapRows(tag_TovMat* a, int32_t r1, int32_t r2);
TOV_API void STEREOREC_tovSwapCols(tag_TovMat* a, int32_t c1, int32_t c2);
TOV_API void STEREOREC_tovSwapColsf(tag_TovMatf* a, int32_t c1, int32_t c2);
TOV_API void tovSwapCols(tag_TovMat* a, int32_t c1, int32_t c2);

/* The sum of the squares. */
TOV_API double STEREOREC_tovVecQnorm(const tag_TovVector* a);
TOV_API double tovVecQnorm(const tag_TovVector* a);

/* Copies a matrix into one of the same size; otherwise prints "MatCopy error!" and changes nothing. */
TOV_API void STEREOREC_tovMatCopyf(const tag_TovMatf* a, tag_TovMatf* b);

/* ---- 3 x 3 matrices and 3-vectors; a result may be one of its sources ---- */

TOV_API double STEREOREC_Matrix3GetVal(const _tag_Matrix3* a, int32_t r, int32_t c);
TOV_API float STEREOREC_Matrix3GetValf(const _tag_Matrix3f* a, int32_t r, int32_t c);
TOV_API double Matrix3GetVal(const _tag_Matrix3* a, int32_t r, int32_t c);
TOV_API void STEREOREC_Matrix3SetVal(_tag_Matrix3* a, int32_t r, int32_t c, double value);
TOV_API void STEREOREC_Matrix3SetValf(_tag_Matrix3f* a, int32_t r, int32_t c, float value);
TOV_API void Matrix3SetVal(_tag_Matrix3* a, int32_t r, int32_t c, double value);
TOV_API double STEREOREC_Vector3GetVal(const _tag_Vector3* a, int32_t i);
TOV_API float STEREOREC_Vector3GetValf(const float* a, int32_t i);
TOV_API double Vector3GetVal(const _tag_Vector3* a, int32_t i);
TOV_API void STEREOREC_Vector3SetVal(_tag_Vector3* a, int32_t i, double value);
TOV_API void STEREOREC_Vector3SetValf(float* a, int32_t i, float value);
TOV_API void Vector3SetVal(_tag_Vector3* a, int32_t i, double value);

TOV_API void STEREOREC_Matrix3SetZero(_tag_Matrix3* a);
TOV_API void STEREOREC_Matrix3SetZerof(_tag_Matrix3f* a);
TOV_API void Matrix3SetZero(_tag_Matrix3* a);
TOV_API void STEREOREC_Matrix3SetIdentity(_tag_Matrix3* a);
TOV_API void STEREOREC_Matrix3SetIdentityf(_tag_Matrix3f* a);
TOV_API void Matrix3SetIdentity(_tag_Matrix3* a);

TOV_API double STEREOREC_Matrix3Det(const _tag_Matrix3* a);
TOV_API float STEREOREC_Matrix3Detf(const _tag_Matrix3f* a);
TOV_API double Matrix3Det(const _tag_Matrix3* a);
TOV_API void STEREOREC_Matrix3Transpose(const _tag_Matrix3* a, _tag_Matrix3* b);
TOV_API void STEREOREC_Matrix3Transposef(const _tag_Matrix3f* a, _tag_Matrix3f* b);
TOV_API void Matrix3Transpose(const _tag_Matrix3* a, _tag_Matrix3* b);

/* The identity when the determinant is within 2.2e-16 of 0. */
TOV_API void STEREOREC_Matrix3Invert(const _tag_Matrix3* a, _tag_Matrix3* b);
TOV_API void STEREOREC_Matrix3Invertf(const _tag_Matrix3f* a, _tag_Matrix3f* b);
TOV_API void Matrix3Invert(const _tag_Matrix3* a, _tag_Matrix3* b);
/* The pseudo-inverse: singular values below 1e-5 of the largest count as 0. */
TOV_API void STEREOREC_Matrix3SVDInvert(const _tag_Matrix3* a, _tag_Matrix3* b);
TOV_API void Matrix3SVDInvert(const _tag_Matrix3* a, _tag_Matrix3* b);

TOV_API void STEREOREC_Matrix3MulMatrix3(const _tag_Matrix3* a, const _tag_Matrix3* b, _tag_Matrix3* d);
TOV_API void STEREOREC_Matrix3MulMatrix3f(const _tag_Matrix3f* a, const _tag_Matrix3f* b, _tag_Matrix3f* d);
TOV_API void Matrix3MulMatrix3(const _tag_Matrix3* a, const _tag_Matrix3* b, _tag_Matrix3* d);
TOV_API void STEREOREC_Matrix3MulVector3(const _tag_Matrix3* a, const _tag_Vector3* x, _tag_Vector3* y);
TOV_API void STEREOREC_Matrix3MulVector3f(const _tag_Matrix3f* a, const float* x, float* y);
TOV_API void Matrix3MulVector3(const _tag_Matrix3* a, const _tag_Vector3* x, _tag_Vector3* y);
TOV_API void STEREOREC_Matrix3Add(const _tag_Matrix3* a, const _tag_Matrix3* b, _tag_Matrix3* d);
TOV_API void Matrix3Add(const _tag_Matrix3* a, const _tag_Matrix3* b, _tag_Matrix3* d);

TOV_API double STEREOREC_Vector3Dot(const _tag_Vector3* a, const _tag_Vector3* b);
TOV_API float STEREOREC_Vector3Dotf(const float* a, const float* b);
TOV_API double Vector3Dot(const _tag_Vector3* a, const _tag_Vector3* b);
TOV_API void STEREOREC_Vector3Cross(const _tag_Vector3* a, const _tag_Vector3* b, _tag_Vector3* d);
TOV_API void STEREOREC_Vector3Crossf(const float* a, const float* b, float* d);
TOV_API void Vector3Cross(const _tag_Vector3* a, const _tag_Vector3* b, _tag_Vector3* d);
/* b = a / |a|; not finite for a = 0. */
TOV_API void STEREOREC_Vector3Normalize2(const _tag_Vector3* a, _tag_Vector3* b);
TOV_API void STEREOREC_Vector3Normalize2f(const float* a, float* b);
TOV_API void Vector3Normalize2(const _tag_Vector3* a, _tag_Vector3* b);
/* b = a scale + shift */
TOV_API void STEREOREC_Vector3ConvertScale(const _tag_Vector3* a, _tag_Vector3* b, double scale,
                                           double shift);
TOV_API void STEREOREC_Vector3ConvertScalef(const float* a, float* b, float scale, float shift);
TOV_API void Vector3ConvertScale(const _tag_Vector3* a, _tag_Vector3* b, double scale, double shift);

/* ---- rotations; a vector is the axis times the angle in radians ---- */

/* The vector of the transpose of Rx(a) Ry(b) Rz(c), angles in degrees. */
TOV_API void KSSC_Angle2Rad_Convert(double a, double b, double c, double vector[3]);
/* The vector of Rz(a) Ry(b) Rx(c). */
TOV_API void KSSC_Angle2Rad_Convert2(double a, double b, double c, double vector[3]);

/* The vector of the rotation that is nearest to r. */
TOV_API void rotationToVectorSvd(const _tag_Matrix3* r, double vector[3]);

/* `jacobian` (or null) receives 27 values: the derivatives of r's nine elements by each component. */
TOV_API void tovRodriguesVec2Mat(const double vector[3], _tag_Matrix3* r, tag_TovMat* jacobian);
/* Back, from the nearest rotation. 27 derivatives of the components by each element of r, by rows. */
TOV_API void tovRodriguesMat2Vec(const float r[9], float vector[3], tag_TovMatf* jacobian);

/* ---- singular values ----
 *
 * a = U diag(w) V^T, for a of m x n, m >= n. U takes the place of a, v is n x n, w descends; work has n
 * elements. Returns 1, or 0 for m < n.
 */
TOV_API int32_t dsvd(double* a, int32_t m, int32_t n, double* w, double* v, double* work);
TOV_API int32_t STEREOREC_dsvd(double* a, int32_t m, int32_t n, double* w, double* v, double* work);
TOV_API int32_t STEREOREC_dsvd_F(float* a, int32_t m, int32_t n, float* w, float* v, float* work);

TOV_C_END

#ifdef __cplusplus
/* r by rows. */
TOV_API void tovRodriguesVec2Mat(const float vector[3], float r[9], tag_TovMatf* jacobian);
#endif

#endif
