// A test program's own definitions of these functions come before those of the shared libraries.
#include "support/fail.h"

#include <dlfcn.h>
#include <pthread.h>

#include <cerrno>
#include <cstdlib>
#include <new>

#include "tovalin/memory.h"

namespace tov::test::detail {
std::atomic<int> allocationsLeft{0};
std::atomic<int> threadsLeft{0};
std::atomic<bool> throwingToo{false};
std::atomic<int> heapBlocks{0};
std::atomic<int64_t> refusedByManager{0};

// With 3 the first two calls count down and give false and the third gives true; at zero the
// countdown rests, so later calls go through until a new number is set.
static bool isTheOne(std::atomic<int>& left) { return left > 0 && --left == 0; }

template <class Function>
static Function next(const char* name) {
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}
}  // namespace tov::test::detail

using namespace tov::test::detail;

void* PlatMemAlloc(PlatMemHandle handle, int64_t size) {
    // RTLD_NEXT skips this definition and finds the library's; a plain call by name would end up
    // here again.
    static const auto real = next<decltype(&PlatMemAlloc)>("PlatMemAlloc");
    if (!handle) ++heapBlocks;
    // Who may take from the heap what a manager has no room for finds nothing there either.
    int64_t again = size;
    // Only a heap request of exactly the size just refused fails here. The exchange clears that
    // size, so one refusal costs one retry, and the countdown isn't touched.
    if (!handle && refusedByManager.compare_exchange_strong(again, 0)) return nullptr;
    if (!isTheOne(allocationsLeft)) return real(handle, size);
    if (handle) refusedByManager = size;
    return nullptr;
}

void* operator new(size_t size, const std::nothrow_t&) noexcept {
    return isTheOne(allocationsLeft) ? nullptr : std::malloc(size);
}

void* operator new(size_t size) {
    // The flag is tested first, so a throwing new moves the countdown only when it is meant to
    // fail too.
    const bool fails = throwingToo && isTheOne(allocationsLeft);
    if (void* const block = fails ? nullptr : std::malloc(size)) return block;
    throw std::bad_alloc();
}

void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, size_t) noexcept { std::free(block); }

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*start)(void*),
                              void* argument) noexcept {
    static const auto real = next<decltype(&pthread_create)>("pthread_create");
    // The error is the return value, as callers of pthread_create expect, not errno.
    return isTheOne(threadsLeft) ? EAGAIN : real(thread, attributes, start, argument);
}
