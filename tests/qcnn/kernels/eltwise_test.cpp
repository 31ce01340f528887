/*
 * Checks the element-wise layers: product, sum and maximum of several maps, and scale or bias by
 * channel. The helper run() sends the same inputs through the portable and the vector form,
 * demands equal words and equal output, and returns the word, so the tests themselves need to
 * state each expectation only once. Further cases cover the direct entries for one map, inputs of
 * unequal size and a failing allocation.
 */
#include "qcnn/kernels/eltwise.h"

#include "support/fail.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using test::Vector;
using Floats = std::vector<float>;

// The order counts, because the enumerators are passed on to the kernels as plain numbers.
enum Operation { kProduct, kSum, kMaximum, kScale, kBias };

/// Runs both forms and expects the same of them.
uint32_t run(std::vector<QCNNIMG> in, Operation operation, Vector& coefficients, Map& out) {
    // The vector holds copies of the image headers only; the pixels still belong to the callers'
    // maps, which must outlive the call.
    const QCNNTENS inputs{static_cast<int>(in.size()), in.data()}, output{1, out};
    const uint32_t portable = qcEltWiseInter_c_Sgl(&inputs, coefficients, operation, &output);
    // Taken before the second call, since both forms write to the same output.
    const Floats expected = out.values();
    EXPECT_EQ(qcEltWiseInter_neon_Sgl(&inputs, coefficients, operation, &output), portable);
    EXPECT_EQ(out.values(), expected);
    return portable;
}

TEST(EltWise, CombinesMaps) {
    Map a(1, 1, 2, {1, 5}), b(1, 1, 2, {4, 2}), c(1, 1, 2, {3, 3}), out(1, 1, 2);
    Vector none(0), halves{0.5f, 0.5f}, three{1, 2, 3};
    // A null pointer means no coefficients, and the sum is then unweighted: 1 + 4 + 3 = 8. With 1,
    // 2, 3 as weights it is 1 + 8 + 9 = 18.
    none->pfVectData = nullptr;
    EXPECT_EQ(run({*a, *b, *c}, kMaximum, none, out), 0u);
    EXPECT_EQ(out.values(), Floats({4, 5}));
    EXPECT_EQ(run({*a, *b, *c}, kSum, none, out), 0u);
    EXPECT_EQ(out.values(), Floats({8, 10}));
    EXPECT_EQ(run({*a, *b}, kSum, halves, out), 0u);
    EXPECT_EQ(out.values(), Floats({2.5f, 3.5f}));
    EXPECT_EQ(run({*a, *b, *c}, kSum, three, out), 0u);
    EXPECT_EQ(out.values(), Floats({18, 18}));
    EXPECT_EQ(run({*a, *b, *c}, kProduct, none, out), 0u);
    EXPECT_EQ(out.values(), Floats({12, 30}));
    // Refused in turn: three coefficients for two maps, a single map to add up, and an operation
    // number past the last one.
    EXPECT_EQ(run({*a, *b}, kSum, three, out), 260u);
    EXPECT_EQ(run({*a}, kSum, none, out), 260u);
    EXPECT_EQ(run({*a, *b}, static_cast<Operation>(5), none, out), 260u);
}

TEST(EltWise, ChannelsHaveTheirOwnCoefficient) {
    Map in(3, 1, 1, {10, 20, 30}), out(3, 1, 1);
    Vector factors{1, 2, 3}, two{1, 2};
    EXPECT_EQ(run({*in}, kBias, factors, out), 0u);
    EXPECT_EQ(out.values(), Floats({11, 22, 33}));
    EXPECT_EQ(run({*in}, kScale, factors, out), 0u);
    EXPECT_EQ(out.values(), Floats({10, 40, 90}));
    // Here a coefficient belongs to a channel and not to an input, so two do not suffice for three
    // channels.
    EXPECT_EQ(run({*in}, kScale, two, out), 260u);
    for (const auto times : {qcEltMul_c_Sgl, qcEltMul_neon_Sgl}) {
        EXPECT_EQ(times(1, in, factors, out), 0u);
        EXPECT_EQ(out.values(), Floats({10, 40, 90}));
    }
    for (const auto plus : {qcEltSum_tf_c_Sgl, qcEltSum_tf_neon_Sgl}) {
        EXPECT_EQ(plus(1, in, factors, out), 0u);
        EXPECT_EQ(out.values(), Floats({11, 22, 33}));
    }
}

// The smaller map may come first or second. An output index is divided by the whole quotient of
// the sizes and held at the last source index: 4 / 2 = 2 repeats each value twice, while 4 / 3 = 1
// leaves the indices alone and repeats only the last row and column.
TEST(EltWise, ProductGrowsSmallMaps) {
    Map ones(1, 4, 4), small(1, 2, 2, {1, 2, 3, 4}), odd(1, 3, 3, {1, 2, 3, 4, 5, 6, 7, 8, 9}), out(1, 4, 4);
    std::fill_n(ones->pfImgData, 16, 1.0f);
    Vector none(0);
    EXPECT_EQ(run({*ones, *small}, kProduct, none, out), 0u);
    EXPECT_EQ(out.values(), Floats({1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4}));
    EXPECT_EQ(run({*odd, *ones}, kProduct, none, out), 0u);
    EXPECT_EQ(out.values(), Floats({1, 2, 3, 3, 4, 5, 6, 6, 7, 8, 9, 9, 7, 8, 9, 9}));

    Map larger(1, 5, 4), channels(2, 4, 4);
    EXPECT_EQ(run({*ones, *larger}, kProduct, none, out), 292u);
    // Its planes would be read past their end.
    EXPECT_EQ(run({*ones, *channels}, kProduct, none, out), 260u);
    const test::FailAllocation fail(1);
    // The temporary vector lives until the end of the whole expression, so its pointer stays valid
    // during the call.
    EXPECT_NE(qcEltProd_neon_Sgl(2, std::vector<QCNNIMG>{*ones, *small}.data(), out), 0u);
}

}  // namespace
}  // namespace tov
