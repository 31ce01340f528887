// The memory pool from plan to workspace.
#include "nn/graph/pool.h"

#include <gtest/gtest.h>

#include <cstddef>

#include "base/buf.h"
#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/graph/scratch.h"

namespace tov::nn {
namespace {

constexpr uint32_t kWorkspace = 4096;

// Takes a pool through its life: sizes are planned as slots, finalize fixes the total, begin takes
// one block of that size from the workspace, blobs are bound to addresses in it, and end gives it
// back. The net, its heap and the plan live in one buffer, while the workspace is separate memory
// of which the net only tracks positions. Planning must be finished before finalize, and binding
// belongs between begin and end.
class PoolTest : public testing::Test {
  protected:
    PoolTest() {
        TovN_HeapInit(buffer, sizeof buffer);
        // The heap hands out memory from offset 8, inside the net itself. Taking the rest of the
        // struct first keeps later blocks off its fields.
        EXPECT_EQ(TovN_HeapAlloc(net, sizeof(TovN_Net_Stru) - 8), 8u);
        net->device_type = kHost;
        net->workspace_size = kWorkspace;
        // Positions start at 8, so the base is moved back by 8 and position 8 is the first byte of
        // the workspace.
        net->workspace_base = reinterpret_cast<uint64_t>(workspace) - 8;
        TovN_ParamHeapInit(net, offsetof(TovN_Net_Stru, workspace_heap), 8, kWorkspace);
        pool = newPool(net, kHostPool);
    }
    uint32_t planned(uint32_t size) {
        const uint32_t slot = TovN_HeapAlloc(net, sizeof(PlannedSlot));
        *at<PlannedSlot>(net, slot) = {0, TovN_Pool_HostAlloc(net, pool, size), size};
        auto& slots = *at<TovN_Vec>(net, at<TovN_Pool_Stru>(net, pool)->plan_slots);
        TovN_VecInsert(net, &slots, slots.count, slot);
        // The count after the insertion is the new slot's number, counted from 1, which is what a
        // blob stores as its location.
        return slots.count;
    }

    alignas(8) uint8_t buffer[4096] = {};
    alignas(64) uint8_t workspace[kWorkspace];
    TovN_Net_Stru* const net = reinterpret_cast<TovN_Net_Stru*>(buffer);
    uint32_t pool;
    const PoolClass& pools = g_TovN_Pool_Host_Stru_VTable;
};

TEST_F(PoolTest, BindsWhatWasPlanned) {
    TovN_Blob_Stru blob{};
    const uint32_t offset = TovN_HeapAlloc(net, sizeof blob);
    // The comma plans both sizes and keeps the second slot, number 2, which starts after the first
    // 100 bytes.
    blob.location = (planned(100), planned(50));
    *at<TovN_Blob_Stru>(net, offset) = blob;
    pools.finalize(net, pool);
    EXPECT_EQ(at<TovN_Pool_Stru>(net, pool)->high_water, 150u);

    // The second round shows that a finished run leaves the plan usable and the workspace whole.
    for (int again = 0; again < 2; ++again) {
        ASSERT_EQ(pools.begin(net, pool), NetStatus::ok);
        pools.bind_blob(net, pool, offset);
        EXPECT_EQ(at<TovN_Blob_Stru>(net, offset)->data, reinterpret_cast<uint64_t>(workspace + 100));
        pools.unbind_blob(net, pool, offset);
        EXPECT_EQ(at<TovN_Blob_Stru>(net, offset)->data, 0u);
        EXPECT_EQ(pools.end(net, pool), NetStatus::ok);
        EXPECT_EQ(at<uint32_t>(net, net->workspace_heap.offset)[1], kWorkspace);
    }
}

TEST_F(PoolTest, FailsWithoutRoomAndGivesNothingBack) {
    // Planning isn't limited by the workspace; only begin finds out that 4100 bytes don't fit in
    // 4096.
    planned(kWorkspace + 4);
    pools.finalize(net, pool);
    EXPECT_EQ(pools.begin(net, pool), NetStatus::noMemory);
    // No block was taken, so end must succeed without freeing one, or the free range would be
    // wrong.
    EXPECT_EQ(pools.end(net, pool), NetStatus::ok);
    EXPECT_EQ(at<uint32_t>(net, net->workspace_heap.offset)[0], 8u);
    EXPECT_EQ(at<uint32_t>(net, net->workspace_heap.offset)[1], kWorkspace);
}

TEST_F(PoolTest, PositionsOfOldVectorGraphsCountFromZero) {
    net->device_type = kNeon;
    planned(100);
    pools.finalize(net, pool);
    for (const uint32_t build : {36u, 37u}) {
        net->version[3] = build;
        ASSERT_EQ(pools.begin(net, pool), NetStatus::ok);
        // The block lies at position 8 in both cases, but build 37 records it as 0. End has to
        // allow for that, or the range it frees would not start at 8 again.
        EXPECT_EQ(at<TovN_Pool_Stru>(net, pool)->block_base, build == 36 ? 8u : 0u);
        EXPECT_EQ(pools.end(net, pool), NetStatus::ok);
        EXPECT_EQ(at<uint32_t>(net, net->workspace_heap.offset)[0], 8u);
    }
}

TEST_F(PoolTest, OperatorsWorkInWhatTheWorkspaceHasLeft) {
    planned(1000);
    pools.finalize(net, pool);
    net->pool = pool;
    EXPECT_EQ(scratch(net).handle, nullptr);
    ASSERT_EQ(pools.begin(net, pool), NetStatus::ok);
    {
        // Scratch memory is available only while this object lives. The buffers are declared after
        // it, so they are released before it.
        const ScratchForRun run(net);
        ASSERT_NE(scratch(net).handle, nullptr);
        const auto small = Buf<uint8_t>::alloc(1000, scratch(net));
        // As large as the whole workspace, of which 1000 bytes are taken, so it can't come from
        // there and must still succeed.
        const auto large = Buf<uint8_t>::alloc(kWorkspace, scratch(net));
        ASSERT_TRUE(small && large);
#ifndef __SANITIZE_ADDRESS__  // there everything comes from the heap
        // Scratch starts behind the planned 1000 bytes, so operators can't overwrite bound blobs.
        EXPECT_GE(small.data(), workspace + 1000);
        EXPECT_LE(small.end(), workspace + kWorkspace);
#endif
    }
    EXPECT_EQ(scratch(net).handle, nullptr);
}

}  // namespace
}  // namespace tov::nn
