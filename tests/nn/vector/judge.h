// The portable operators judge those of the vector back end.
#pragma once

#include <gmock/gmock.h>

#include "nn/portable/classes.h"
#include "one_operator.h"

namespace tov::nn::test {

template <class Op>
struct PortableOperator : OperatorNet<Op> {
    PortableOperator() : OperatorNet<Op>(portable::classes()) {}
};

/// Element by element. Sums of another order and bytes rounded from floats may differ by `most`.
template <class T>
void expectNear(const std::vector<T>& a, const std::vector<T>& b, double most) {
    ASSERT_EQ(a.size(), b.size());
    for (size_t i = 0; i < a.size(); ++i) ASSERT_NEAR(a[i], b[i], most) << "element " << i;
}

}  // namespace tov::nn::test
