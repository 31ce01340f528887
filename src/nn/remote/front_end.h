// The front end of nets that run on the signal processor. Here is only what describes their inputs and
// outputs.
#pragma once

#include "nn/graph/net_methods.h"

namespace tov::nn {

extern const NetMethods kRemoteMethods;

namespace remote {

/// An input or output, as it also travels to the processor.
#pragma pack(push, 1)
struct TensorDescriptor {
    uint64_t data;
    int32_t dims[5];
    int32_t align[4];
    uint32_t data_type, layout;
    float scale;
    int32_t zero_point;
    uint32_t unused;
};
#pragma pack(pop)
static_assert(sizeof(TensorDescriptor) == 64);

/// Bytes of the caller's buffer: 0 for a layout that can't travel, or sizes beyond 2^31.
uint32_t bufferBytes(const TensorDescriptor& tensor);

}  // namespace remote
}  // namespace tov::nn
