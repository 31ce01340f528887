// Calls to the signal processor, which runs the engine that graphs for it need. The system's library for such
// calls is there on phones that have the processor; elsewhere every call fails.
#pragma once

#include <cstdint>

namespace tov::nn::remote {

/// Buffers of a call, as the system's library takes them: first those that travel there, then those that come
/// back.
struct Buffer {
    void* data;
    uint64_t size;
};

/// What a method of the remote interface takes and gives.
enum class Method : uint32_t {
    create = 0x1030100,
    forward = 0x2030200,   ///< one input, one output
    forward4 = 0x3060500,  ///< up to four of each
    forward8 = 0x40a0900,
    release = 0x5010100,
    outputs = 0x6020200  ///< reads the tensors' descriptions
};

/// The result of the call, 0 on success. Opens the connection, one for the whole process, at the first call.
uint32_t invoke(Method method, Buffer* buffers);

/// Memory that the processor sees too. Null where it can't be had.
void* allocateShared(int64_t size);
void freeShared(void* block);

}  // namespace tov::nn::remote
