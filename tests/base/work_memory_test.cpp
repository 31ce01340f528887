/*
 * Checks whether buffers come from a small memory manager or from the heap, depending on the
 * WorkMemory in scope and on what the call allows.
 */
#include "base/work_memory.h"

#include <gtest/gtest.h>

#include <vector>

#include "base/buf.h"

namespace tov {
namespace {

TEST(WorkMemory, TheHeapHelpsOnlyWhereItIsAllowedTo) {
    std::vector<char> block(4096);
    const PlatMemHandle manager = PlatMemMgrCreate(block.data(), std::ssize(block));
    {
        // While this lives, plain alloc takes from the manager: 100 ints are 400 bytes and fit,
        // 5000 are 20000 and don't.
        const WorkMemory ours(manager);
        EXPECT_TRUE(Buf<int>::alloc(100));
        EXPECT_FALSE(Buf<int>::alloc(5000));
        EXPECT_TRUE(Buf<int>::zeroed(5000, nullptr));
        Buf<int> either = Buf<int>::alloc(5000, {manager, true});
        ASSERT_TRUE(either);
        // 500 ints take 2000 of the 4096 bytes, and the manager's own bookkeeping leaves no room
        // for a second such buffer.
        either = Buf<int>::alloc(500, {manager, true});
        EXPECT_FALSE(Buf<int>::alloc(500));  // that one was in the manager
    }
    EXPECT_TRUE(Buf<int>::alloc(5000));
    // `either` ended with the block above, so its memory went back before the manager goes.
    PlatMemMgrDestroy(manager);
}

}  // namespace
}  // namespace tov
