// A network of one portable operator.
#pragma once

#include "nn/portable/classes.h"
#include "support/nn/operator_net.h"

namespace tov::nn::test {

template <class Op>
struct OneOperator : OperatorNet<Op> {
    OneOperator() : OperatorNet<Op>(portable::classes()) {}

    /// Twice: tensors with gaps must give the same result.
    NetStatus run(uint32_t classId) {
        OperatorNet<Op> padded = this->stored(Storage::padded);
        const NetStatus status = OperatorNet<Op>::run(classId);
        EXPECT_EQ(padded.run(classId), status);
        EXPECT_TRUE(padded.sameResults(*this));
        return status;
    }
};

}  // namespace tov::nn::test
