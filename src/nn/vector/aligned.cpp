#include "nn/vector/aligned.h"

#include <cstring>
#include <limits>

#include "tovalin/memory.h"

namespace {

constexpr int64_t kAlignment = 16;
/// For the block's address, which lies in front of what callers get, and to move up to the alignment.
constexpr int64_t kMore = 24;

}  // namespace

void* mf_TovN_FastMalloc_Align16Byte(int64_t size) {
    if (size < 0 || size > std::numeric_limits<int64_t>::max() - kMore) return nullptr;
    void* const block = PlatMemAlloc(nullptr, size + kMore);
    if (!block) return nullptr;
    const auto address = reinterpret_cast<uint64_t>(block);
    auto* const aligned = static_cast<uint8_t*>(block) + kAlignment - address % kAlignment;
    std::memcpy(aligned - sizeof block, &block, sizeof block);
    return aligned;
}

void mf_TovN_FastFree_Align16Byte(void* aligned) {
    if (!aligned) return;
    void* block;
    std::memcpy(&block, static_cast<uint8_t*>(aligned) - sizeof block, sizeof block);
    PlatMemFree(nullptr, block);
}
