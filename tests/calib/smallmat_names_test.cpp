// Every operation of tovalin/toolkit/smallmat.h has up to four names, by element type and prefix. The numbers
// here tell each operation from its neighbours, so a name that leads to another one shows.
#include <gtest/gtest.h>

#include <vector>

#include "tovalin/toolkit/smallmat.h"

namespace {

// One signature for the elementwise operations and the matrix product alike, two inputs and then
// the output, so that names of both kinds fit into one table.
template <class Record>
using Binary = void (*)(const Record*, const Record*, Record*);

// Runs each operation on the same two 2x2 matrices and compares all four elements. The inputs are
// chosen so that sum, difference, elementwise product and matrix product differ, and so that
// swapped operands show: the product a*b starts 6*2+5*0 = 12 and 6*-1+5*7 = 29, while b*a would
// start 8, 7.
template <class Record, class T>
void expectElements(std::initializer_list<std::pair<Binary<Record>, std::vector<T>>> operations) {
    T a[] = {6, 5, 4, 3}, b[] = {2, -1, 0, 7};
    const Record ma{nullptr, 2, 2, a}, mb{nullptr, 2, 2, b};
    for (const auto& [operation, expected] : operations) {
        // A new zeroed result for each operation, so one that writes nothing can't pass on what
        // the previous one left.
        std::vector<T> result(4);
        Record md{nullptr, 2, 2, result.data()};
        operation(&ma, &mb, &md);
        // Exact comparison also holds for float and double, because these small whole numbers are
        // represented without rounding.
        EXPECT_EQ(result, expected);
    }
}

TEST(SmallMatNames, MatricesOfEveryElement) {
    expectElements<tag_TovMat, double>({{STEREOREC_tovMatAdd, {8, 4, 4, 10}},
                                        {tovMatAdd, {8, 4, 4, 10}},
                                        {STEREOREC_tovMatSub, {4, 6, 4, -4}},
                                        {STEREOREC_tovMatDotMul, {12, -5, 0, 21}},
                                        {STEREOREC_tovMatMul, {12, 29, 8, 17}},
                                        {tovMatMul, {12, 29, 8, 17}}});
    expectElements<tag_TovMatf, float>({{STEREOREC_tovMatAddf, {8, 4, 4, 10}},
                                        {STEREOREC_tovMatSubf, {4, 6, 4, -4}},
                                        {STEREOREC_tovMatDotMulf, {12, -5, 0, 21}},
                                        {STEREOREC_tovMatMulf, {12, 29, 8, 17}}});
    expectElements<tag_TovMatI, int32_t>({{STEREOREC_tovMatAddI, {8, 4, 4, 10}},
                                          {STEREOREC_tovMatSubI, {4, 6, 4, -4}},
                                          {STEREOREC_tovMatDotMulI, {12, -5, 0, 21}},
                                          {STEREOREC_tovMatMulI, {12, 29, 8, 17}}});
}

/// Fills a created matrix through `set`, turns and clears it, and lets it go.
template <class Record, class T>
void expectLife(Record* (*create)(PlatMemHandle, int32_t, int32_t), void (*release)(Record**),
                void (*set)(Record*, int32_t, int32_t, T), T (*get)(const Record*, int32_t, int32_t),
                void (*transpose)(const Record*, Record*) = nullptr,
                void (*swapRows)(Record*, int32_t, int32_t) = nullptr,
                void (*swapCols)(Record*, int32_t, int32_t) = nullptr, void (*clear)(Record*) = nullptr) {
    // The shapes are each other's transpose, which `transpose(a, b)` below needs.
    Record *a = create(nullptr, 2, 3), *b = create(nullptr, 3, 2);
    ASSERT_TRUE(a && b);
    set(a, 1, 2, 7);
    // Reading the storage directly pins the row by row order: row 1, column 2 of three columns is
    // 1*3+2 = 5.
    EXPECT_EQ(a->data[5], 7);
    EXPECT_EQ(get(a, 1, 2), 7);
    // Nothing was stored here, so the zero must come from `create`.
    EXPECT_EQ(get(a, 0, 2), 0);
    // `transpose` stands for the other three optional functions too: they are called without a
    // check of their own, so pass all four or none. The 7 goes from (1, 2) to (2, 1), by the row
    // swap to (0, 1), by the column swap to (0, 0), and is then cleared.
    if (transpose) {
        transpose(a, b);
        EXPECT_EQ(get(b, 2, 1), 7);
        swapRows(b, 0, 2);
        EXPECT_EQ(get(b, 0, 1), 7);
        swapCols(b, 0, 1);
        EXPECT_EQ(get(b, 0, 0), 7);
        clear(b);
        EXPECT_EQ(get(b, 0, 0), 0);
        clear(nullptr);
    }
    // Releasing has to null the caller's pointer, and a second release of that null pointer has to
    // do nothing.
    for (Record** const m : {&a, &b}) {
        release(m);
        EXPECT_EQ(*m, nullptr);
        release(m);
    }
}

TEST(SmallMatNames, RecordsFromTheFirstToTheLastCall) {
    expectLife(STEREOREC_tovCreateMat, STEREOREC_tovReleaseMat, STEREOREC_tovmSet, STEREOREC_tovmGet,
               STEREOREC_tovGetTranspose, STEREOREC_tovSwapRows, STEREOREC_tovSwapCols,
               STEREOREC_tovMatSetZero);
    expectLife(tovCreateMat, tovReleaseMat, tovmSet, tovmGet, tovGetTranspose, tovSwapRows, tovSwapCols,
               tovMatSetZero);
    expectLife(STEREOREC_tovCreateMatf, STEREOREC_tovReleaseMatf, STEREOREC_tovmSetf, STEREOREC_tovmGetf,
               STEREOREC_tovGetTransposef, STEREOREC_tovSwapRowsf, STEREOREC_tovSwapColsf,
               STEREOREC_tovMatSetZerof);
    // Integer matrices run only the required part; the null defaults skip the turning and
    // clearing.
    expectLife(STEREOREC_tovCreateMatI, STEREOREC_tovReleaseMatI, STEREOREC_tovmSetI, STEREOREC_tovmGetI);
}

// The member types come from the unprefixed functions, so a prefixed one with another signature
// doesn't compile here.
struct VectorNames {
    decltype(&tovCreateVector) create;
    decltype(&tovReleaseVector) release;
    decltype(&tovvSet) set;
    decltype(&tovvGet) get;
    decltype(&tovVecQnorm) squares;
    decltype(&tovMatMulVector) multiply;
};

TEST(SmallMatNames, VectorsOfAnyLength) {
    double m[] = {1, 2, 3, 4, 5, 6};
    const tag_TovMat matrix = tovMat(3, 2, m);
    for (const VectorNames& f :
         {VectorNames{STEREOREC_tovCreateVector, STEREOREC_tovReleaseVector, STEREOREC_tovvSet,
                      STEREOREC_tovvGet, STEREOREC_tovVecQnorm, STEREOREC_tovMatMulVector},
          {tovCreateVector, tovReleaseVector, tovvSet, tovvGet, tovVecQnorm, tovMatMulVector}}) {
        // Element 0 of `x` is never set. The sum of squares below is 0*0+3*3 = 9 only if creation
        // zeroes the elements.
        tag_TovVector *x = f.create(nullptr, 2), *y = f.create(nullptr, 3);
        ASSERT_TRUE(x && y);
        f.set(x, 1, 3);
        EXPECT_EQ(f.squares(x), 9);
        // With x = (0, 3) the last row (5, 6) gives 5*0+6*3 = 18.
        f.multiply(&matrix, x, y);
        EXPECT_EQ(f.get(y, 2), 18);
        f.release(&x);
        f.release(&y);
        f.release(&y);
        EXPECT_EQ(y, nullptr);
    }
}

struct Matrix3Names {
    // Both have the same type, so the compiler doesn't notice if they change places in the lists
    // below; the order there must follow the members.
    decltype(&Matrix3SetZero) zero, identity;
    decltype(&Matrix3Det) determinant;
    decltype(&Matrix3Transpose) transpose;
    decltype(&Matrix3MulVector3) apply;
    decltype(&Matrix3Add) add;
    decltype(&Matrix3GetVal) get;
    decltype(&Matrix3SetVal) set;
    decltype(&Vector3GetVal) getElement;
    decltype(&Vector3SetVal) setElement;
    decltype(&Vector3Dot) dot;
    decltype(&Vector3Cross) cross;
    decltype(&Vector3Normalize2) normalise;
    decltype(&Vector3ConvertScale) scale;
};

TEST(SmallMatNames, ThreeByThree) {
    const Matrix3Names both[] = {
        {STEREOREC_Matrix3SetZero, STEREOREC_Matrix3SetIdentity, STEREOREC_Matrix3Det,
         STEREOREC_Matrix3Transpose, STEREOREC_Matrix3MulVector3, STEREOREC_Matrix3Add,
         STEREOREC_Matrix3GetVal, STEREOREC_Matrix3SetVal, STEREOREC_Vector3GetVal, STEREOREC_Vector3SetVal,
         STEREOREC_Vector3Dot, STEREOREC_Vector3Cross, STEREOREC_Vector3Normalize2,
         STEREOREC_Vector3ConvertScale},
        {Matrix3SetZero, Matrix3SetIdentity, Matrix3Det, Matrix3Transpose, Matrix3MulVector3, Matrix3Add,
         Matrix3GetVal, Matrix3SetVal, Vector3GetVal, Vector3SetVal, Vector3Dot, Vector3Cross,
         Vector3Normalize2, Vector3ConvertScale}};
    for (const Matrix3Names& f : both) {
        _tag_Matrix3 a, b;
        f.identity(&a);
        // `a` is now the identity with a 5 in the upper right corner, which makes it differ from
        // its transpose.
        f.set(&a, 0, 2, 5);
        f.transpose(&a, &b);
        EXPECT_EQ(f.get(&b, 2, 0), 5);
        // The output is also an input. The sum has 2 on the diagonal and 5 in two opposite
        // corners, so its determinant is 8-50 = -42.
        f.add(&a, &b, &b);
        EXPECT_EQ(f.determinant(&b), 2 * 2 * 2 - 5 * 5 * 2);
        _tag_Vector3 x{{1, 2, 2}}, y;
        // The first element is 1*1+5*2 = 11, the others stay 2, so y = (11, 2, 2).
        f.apply(&a, &x, &y);
        EXPECT_EQ(f.getElement(&y, 0), 11);
        EXPECT_EQ(f.dot(&x, &y), 11 + 4 + 4);
        // The result overwrites an operand, so the old elements of `y` must all be read before
        // they are replaced.
        f.cross(&x, &y, &y);
        EXPECT_EQ(std::vector(y.v, y.v + 3), (std::vector<double>{0, 20, -20}));
        f.normalise(&x, &y);
        EXPECT_NEAR(y.v[2], 2.0 / 3, 1e-15);
        f.setElement(&x, 1, -4);
        // Scale, then shift: 3*-4+1 = -11.
        f.scale(&x, &y, 3, 1);
        EXPECT_EQ(y.v[1], -11);
        f.zero(&b);
        EXPECT_EQ(f.determinant(&b), 0);
        // A zero determinant alone would not prove that every element was cleared, so the last one
        // is read as well.
        EXPECT_EQ(b.m[8], 0);
    }
}

TEST(SmallMatNames, ThreeByThreeOfFloats) {
    _tag_Matrix3f a, b;
    STEREOREC_Matrix3SetIdentityf(&a);
    STEREOREC_Matrix3SetValf(&a, 0, 2, 5);
    STEREOREC_Matrix3Transposef(&a, &b);
    EXPECT_EQ(STEREOREC_Matrix3GetValf(&b, 2, 0), 5);
    // The product goes into its own right operand. Its first element is 1*1+5*5 = 26; with the
    // operands swapped it would be 1.
    STEREOREC_Matrix3MulMatrix3f(&a, &b, &b);
    EXPECT_EQ(b.m[0], 26);
    EXPECT_EQ(STEREOREC_Matrix3Detf(&b), 1);
    // The float functions take vectors as plain arrays, not as a record.
    float x[] = {1, 2, 2}, y[3];
    STEREOREC_Matrix3MulVector3f(&a, x, y);
    EXPECT_EQ(STEREOREC_Vector3GetValf(y, 0), 11);
    EXPECT_EQ(STEREOREC_Vector3Dotf(x, y), 19);
    STEREOREC_Vector3Crossf(x, y, y);
    EXPECT_EQ(y[1], 20);
    STEREOREC_Vector3Normalize2f(x, y);
    EXPECT_FLOAT_EQ(y[2], 2.0f / 3);
    STEREOREC_Vector3SetValf(x, 1, -4);
    STEREOREC_Vector3ConvertScalef(x, y, 3, 1);
    EXPECT_EQ(y[1], -11);
    STEREOREC_Matrix3SetZerof(&b);
    EXPECT_EQ(b.m[0], 0);
}

}  // namespace
