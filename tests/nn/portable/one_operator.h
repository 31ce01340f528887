// A network of one portable operator.
#pragma once

#include "nn/portable/classes.h"
#include "support/nn/operator_net.h"

namespace tov::nn::test {

template <class Op>
struct OneOperator : OperatorNet<Op> {
    OneOperator() : OperatorNet<Op>(portable::classes()) {}
};

}  // namespace tov::nn::test
