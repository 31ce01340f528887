// Where working memory comes from: the heap, unless whoever asked for the work wants it to come from a
// manager.
//
//     const WorkMemory mine(memory);
//     return align(run);  // every Buf and ImageMat in there takes its memory from `memory`
#pragma once

#include <utility>

#include "tovalin/memory.h"

namespace tov {

/// A manager, or the heap for null.
struct MemorySource {
    PlatMemHandle handle = nullptr;
    bool heapToo = false;  ///< for what the manager has no room for

    constexpr MemorySource(PlatMemHandle memory, bool heap = false) : handle(memory), heapToo(heap) {}

    operator PlatMemHandle() const { return handle; }

    /// Null: there is none. What it returns goes back to `handle`, which may be another one afterwards.
    void* take(int64_t bytes) {
        void* block = PlatMemAlloc(handle, bytes);
        if (!block && heapToo && handle) block = PlatMemAlloc(handle = nullptr, bytes);
        return block;
    }
};

/// Until its end, the calling thread's buffers come from `memory` where nothing else is said, and so do those
/// of the tasks that the thread hands to pools. Nothing of that may outlive the manager.
class WorkMemory {
  public:
    explicit WorkMemory(MemorySource memory) : before_(std::exchange(current_, memory)) {}
    ~WorkMemory() { current_ = before_; }
    WorkMemory(const WorkMemory&) = delete;
    WorkMemory& operator=(const WorkMemory&) = delete;

    static PlatMemHandle current() { return current_.handle; }
    static MemorySource source() { return current_; }

  private:
    static inline thread_local MemorySource current_ = nullptr;
    MemorySource before_;
};

}  // namespace tov
