/*
 * Passes calls on to the signal processor through weak symbols, whose addresses are null where the
 * system lacks the library, so each use tests its symbol first. invoke gets the process-wide
 * handle from connection, which opens it at the first call and then keeps it.
 */
#include "nn/remote/driver.h"

#include <atomic>
#include <climits>

// The system's library. Weak, so that the program starts where it's missing.
extern "C" {
[[gnu::weak]] int remote_handle_open(const char* name, uint32_t* handle);
[[gnu::weak]] int remote_handle_invoke(uint32_t handle, uint32_t scalars, tov::nn::remote::Buffer* buffers);
[[gnu::weak]] int remote_handle_close(uint32_t handle);
[[gnu::weak]] void* rpcmem_alloc(int heap, uint32_t flags, int size);
[[gnu::weak]] void rpcmem_free(void* block);
}

namespace tov::nn::remote {
namespace {

constexpr uint32_t kNotOpen = 0xffffffff;
constexpr uint32_t kUnavailable = 0xffffffff;

/// Of several threads with a first call, one opens the connection that all use.
uint32_t connection() {
    static std::atomic<uint32_t> shared{kNotOpen};
    uint32_t opened = kNotOpen;
    // If opening fails, `shared` stays kNotOpen unless another thread succeeded, and a later call
    // tries again.
    if (shared != kNotOpen || !remote_handle_open || remote_handle_open("brio_1_1", &opened) != 0)
        return shared;
    // A thread that comes second closes its own handle and uses the first one's.
    uint32_t before = kNotOpen;
    if (!shared.compare_exchange_strong(before, opened) && remote_handle_close)
        (void)remote_handle_close(opened);
    return shared;
}

}  // namespace

uint32_t invoke(Method method, Buffer* buffers) {
    if (!remote_handle_invoke) return kUnavailable;
    return static_cast<uint32_t>(remote_handle_invoke(connection(), static_cast<uint32_t>(method), buffers));
}

void* allocateShared(int64_t size) {
    constexpr int kSystemHeap = 25;
    constexpr uint32_t kCached = 1;
    // The library takes an int, so a larger size would be cut short.
    if (!rpcmem_alloc || size < 0 || size > INT_MAX) return nullptr;
    return rpcmem_alloc(kSystemHeap, kCached, static_cast<int>(size));
}
void freeShared(void* block) {
    if (block && rpcmem_free) rpcmem_free(block);
}

}  // namespace tov::nn::remote
