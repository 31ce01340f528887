// A network of one operator of the vector back end, its tensors stored as there.
#pragma once

#include "nn/vector/classes.h"
#include "support/nn/operator_net.h"

namespace tov::nn::test {

template <class Op>
struct OneOperator : OperatorNet<Op> {
    OneOperator() : OperatorNet<Op>(vector::classes(), Storage::padded) {}
};

}  // namespace tov::nn::test
