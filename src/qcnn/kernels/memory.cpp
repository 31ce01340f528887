// The allocator of feature maps, exported for callers that bring their own.
#include <cstring>
#include <limits>

#include "qcnn/kernels/kernels.h"
#include "tovalin/memory.h"

// The address of the underlying block stands in the 8 bytes before the aligned one.
constexpr uint64_t kExtra = 24;

void* qcFastMalloc_Align16Byte_Sgl(uint64_t size) {
    if (size > static_cast<uint64_t>(std::numeric_limits<int64_t>::max()) - kExtra) return nullptr;
    void* const block = PlatMemAlloc(nullptr, static_cast<int64_t>(size + kExtra));
    if (!block) return nullptr;
    char* const aligned = reinterpret_cast<char*>((reinterpret_cast<uintptr_t>(block) + 16) & ~uintptr_t{15});
    std::memcpy(aligned - sizeof block, &block, sizeof block);
    return aligned;
}

void qcFastFree_Align16Byte_Sgl(void* aligned) {
    if (!aligned) return;
    void* block;
    std::memcpy(&block, static_cast<char*>(aligned) - sizeof block, sizeof block);
    PlatMemFree(nullptr, block);
}
