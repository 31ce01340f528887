// One block for all that a piece of work needs on its way:
//
//     const WorkBlock block(96 * pixels);
//     if (!block) return Status::noMemory;
//     const WorkMemory scratch(block.source());
//     return blur(picture);
//
// Steps that follow each other then use the same pages. From the heap each large image would get new ones,
// and many systems take as long to hand them out as an image operation takes to fill them.
#pragma once

#include "base/buf.h"

namespace tov {

class WorkBlock {
  public:
    /// `size` is generous: pages that nobody touches are never handed out. What doesn't fit comes from the
    /// heap.
    explicit WorkBlock(int64_t size)
        : block_(Buf<uint8_t>::alloc(size, nullptr)),
          manager_(PlatMemMgrCreate(block_.data(), block_.size())) {}
    ~WorkBlock() { PlatMemMgrDestroy(manager_); }
    WorkBlock(const WorkBlock&) = delete;
    WorkBlock& operator=(const WorkBlock&) = delete;

    explicit operator bool() const { return manager_; }
    MemorySource source() const { return {manager_, true}; }

  private:
    Buf<uint8_t> block_;
    PlatMemHandle manager_;
};

}  // namespace tov
