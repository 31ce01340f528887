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

    MemorySource(PlatMemHandle memory, bool heap = false) : handle(memory), heapToo(heap) {}
};

/// Until its end, the calling thread's buffers come from `memory` where nothing else is said, and so do those
/// of the tasks that the thread hands to pools. Nothing of that may outlive the manager.
class WorkMemory {
  public:
    explicit WorkMemory(PlatMemHandle memory) : before_(std::exchange(current_, memory)) {}
    ~WorkMemory() { current_ = before_; }
    WorkMemory(const WorkMemory&) = delete;
    WorkMemory& operator=(const WorkMemory&) = delete;

    static PlatMemHandle current() { return current_; }

  private:
    static inline thread_local PlatMemHandle current_ = nullptr;
    PlatMemHandle before_;
};

}  // namespace tov
