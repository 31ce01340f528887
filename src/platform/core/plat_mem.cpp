// The base library's memory functions (libtovcore.so).
//
// A manager keeps its block as a sequence of chunks, each behind a 64-byte record with its own size and
// that of the chunk before it, so that a freed chunk merges with its neighbours. Free chunks also form a
// list.
#ifdef __linux__
#include <sys/mman.h>
#endif

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <mutex>
#include <new>

#include "tovalin/memory.h"

#if defined(__SANITIZE_ADDRESS__)
#define TOV_ASAN 1
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define TOV_ASAN 1
#endif
#endif

namespace {

constexpr int64_t kAlign = 64;
constexpr int64_t kMaxRequest = std::numeric_limits<int64_t>::max() / 4;

#ifdef TOV_ASAN
// Every request becomes a heap block of its own, so that the sanitizer sees its true bounds. The manager only
// counts what its block would have held.
constexpr bool kServeFromBlock = false;
#else
constexpr bool kServeFromBlock = true;
#endif

int64_t roundUp(int64_t n) { return (n + kAlign - 1) / kAlign * kAlign; }

/// Asks for large pages behind the middle of a large block: handing out new memory in pages of 4 KB takes
/// the system as long as an image operation takes to fill them. It may refuse.
void preferLargePages([[maybe_unused]] char* block, [[maybe_unused]] int64_t size) {
#ifdef MADV_HUGEPAGE
    constexpr int64_t kLarge = 2 << 20;
    const int64_t skip = -reinterpret_cast<intptr_t>(block) & (kLarge - 1);
    const int64_t length = (size - skip) & ~(kLarge - 1);
    if (length >= kLarge) madvise(block + skip, static_cast<size_t>(length), MADV_HUGEPAGE);
#endif
}

void* heapAlloc(int64_t size) {
    if (size <= 0 || size > kMaxRequest) return nullptr;
    void* p = nullptr;
    if (posix_memalign(&p, kAlign, static_cast<size_t>(size)) != 0) return nullptr;
    preferLargePages(static_cast<char*>(p), size);
    return p;
}

/// Two lists use these links: the free chunks, and the blocks that the heap holds for the sanitizer.
struct alignas(kAlign) Chunk {
    int64_t size = 0;          // with this record; 0 marks the end of the block
    int64_t previousSize = 0;  // of the chunk before this one, 0 for the first
    Chunk* next = nullptr;
    Chunk* previous = nullptr;
    bool free = false;

    Chunk* after() { return reinterpret_cast<Chunk*>(reinterpret_cast<char*>(this) + size); }
    Chunk* before() { return reinterpret_cast<Chunk*>(reinterpret_cast<char*>(this) - previousSize); }
    void* payload() { return this + 1; }
    static Chunk* of(void* payload) { return static_cast<Chunk*>(payload) - 1; }
};
static_assert(sizeof(Chunk) == kAlign);

class ChunkList {
  public:
    Chunk* first() const { return first_; }
    void add(Chunk* c) {
        c->previous = nullptr;
        c->next = first_;
        if (first_) first_->previous = c;
        first_ = c;
    }
    void remove(Chunk* c) {
        (c->previous ? c->previous->next : first_) = c->next;
        if (c->next) c->next->previous = c->previous;
    }

  private:
    Chunk* first_ = nullptr;
};

class alignas(kAlign) Manager {
  public:
    Manager(char* begin, char* end) {
        if (end - begin < 2 * kAlign) return;
        Chunk* whole = new (begin) Chunk;
        whole->size = end - begin - kAlign;
        whole->free = true;
        free_.add(whole);
        Chunk* last = new (end - kAlign) Chunk;
        last->previousSize = left_ = whole->size;
    }

    ~Manager() {
        while (Chunk* c = heap_.first()) {
            heap_.remove(c);
            std::free(c);
        }
    }

    void* alloc(int64_t size) {
        if (size <= 0 || size > kMaxRequest) return nullptr;
        const int64_t need = roundUp(size) + kAlign;
        const std::lock_guard lock(mutex_);
        if (!kServeFromBlock) return allocApart(size, need);
        // The first one in the block, so that pages behind stay untouched.
        Chunk* best = nullptr;
        for (Chunk* c = free_.first(); c; c = c->next) {
            if (c->size >= need && (!best || c < best)) best = c;
        }
        return best ? take(best, need) : nullptr;
    }

    void release(void* payload) {
        Chunk* c = Chunk::of(payload);
        const std::lock_guard lock(mutex_);
        if (!kServeFromBlock) {
            left_ += c->size;
            heap_.remove(c);
            std::free(c);
            return;
        }
        if (c->after()->free) {
            free_.remove(c->after());
            c->size += c->after()->size;
        }
        if (c->previousSize > 0 && c->before()->free) {
            c->before()->size += c->size;
            c = c->before();
        } else {
            c->free = true;
            free_.add(c);
        }
        c->after()->previousSize = c->size;
    }

  private:
    void* allocApart(int64_t size, int64_t need) {
        // The exact size, not the rounded one: the sanitizer watches its end.
        void* block = need <= left_ ? heapAlloc(size + kAlign) : nullptr;
        if (!block) return nullptr;
        Chunk* c = new (block) Chunk;
        c->size = need;
        left_ -= need;
        heap_.add(c);
        return c->payload();
    }

    void* take(Chunk* c, int64_t need) {
        free_.remove(c);
        c->free = false;
        if (c->size - need >= 2 * kAlign) {
            Chunk* rest = new (reinterpret_cast<char*>(c) + need) Chunk;
            rest->size = c->size - need;
            rest->previousSize = need;
            rest->free = true;
            rest->after()->previousSize = rest->size;
            free_.add(rest);
            c->size = need;
        }
        return c->payload();
    }

    std::mutex mutex_;
    ChunkList free_;
    ChunkList heap_;
    int64_t left_ = 0;  // counted for the sanitizer alone
};

}  // namespace

void* PlatMemAlloc(PlatMemHandle handle, int64_t size) {
    return handle ? static_cast<Manager*>(handle)->alloc(size) : heapAlloc(size);
}

void PlatMemFree(PlatMemHandle handle, void* block) {
    if (!block) return;
    if (handle) {
        static_cast<Manager*>(handle)->release(block);
    } else {
        std::free(block);
    }
}

void PlatMemSet(void* destination, int32_t value, int64_t size) {
    if (size > 0) std::memset(destination, value, static_cast<size_t>(size));
}

void PlatMemCpy(void* destination, const void* source, int64_t size) {
    if (size > 0) std::memcpy(destination, source, static_cast<size_t>(size));
}

void PlatMemMove(void* destination, const void* source, int64_t size) {
    if (size > 0) std::memmove(destination, source, static_cast<size_t>(size));
}

PlatMemHandle PlatMemMgrCreate(void* block, int64_t size) {
    if (!block || size <= 0) return nullptr;
    char* start = static_cast<char*>(block);
    const int64_t skip = (kAlign - reinterpret_cast<intptr_t>(start) % kAlign) % kAlign;
    const int64_t usable = (size - skip) / kAlign * kAlign;
    if (usable < static_cast<int64_t>(sizeof(Manager))) return nullptr;
    start += skip;
    return new (start) Manager(start + sizeof(Manager), start + usable);
}

void PlatMemMgrDestroy(PlatMemHandle handle) {
    if (handle) static_cast<Manager*>(handle)->~Manager();
}
