/*
 * Tests the operator that keeps an element where two tensors agree and puts 0 elsewhere.
 */
#include "nn/vector/equal_select.h"

#include <cmath>

#include "judge.h"

namespace tov::nn {
namespace {

using test::OneOperator;
using testing::ElementsAre;

TEST(VectorEqualSelect, KeepsWhatTwoTensorsHaveInCommon) {
    for (const bool two : {true, false}) {
        OneOperator<EqualSelectOp> net;
        // NaN equals nothing, not even itself, so it becomes 0 in both rounds. With one input the
        // tensor is compared with itself, and the 2 survives.
        net.input<float>({1, 1, 1, 3}, {1, 2, NAN});
        if (two) net.input<float>({1, 1, 1, 3}, {1, 3, NAN});
        net.output<float>({1, 1, 1, 3});
        ASSERT_EQ(net.run(623), NetStatus::ok);
        EXPECT_THAT(net.result<float>(), ElementsAre(1, two ? 0 : 2, 0));
    }
}

TEST(VectorEqualSelect, WantsEqualSizes) {
    OneOperator<EqualSelectOp> net;
    net.input<float>({1, 3}, {1, 2, 3});
    net.output<float>({1, 4});
    EXPECT_EQ(net.run(623), NetStatus::invalid);
}

}  // namespace
}  // namespace tov::nn
