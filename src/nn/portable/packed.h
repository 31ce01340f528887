// Lets portable operators work on tensors with gaps, such as the vector back end has, although they know
// dense ones only.
#pragma once

#include "base/buf.h"
#include "nn/graph/graph.h"

namespace tov::nn::portable {

/// Between pack() and unpack() the operator's tensors that have gaps are copies without them.
class PackedTensors {
  public:
    /// Only missing memory fails; then everything is as it was.
    NetStatus pack(TovN_Net_Stru* net, const TovN_Op_Stru& op);
    /// Brings back the tensors, the outputs with their new elements.
    void unpack();

  private:
    struct Original {
        TovN_Blob_Stru* blob;
        uint64_t data;
        uint32_t device_dims[5];
        bool output;
    };

    Buf<Original> originals_;
    Buf<uint8_t> copies_;
    int count_ = 0;
};

}  // namespace tov::nn::portable
