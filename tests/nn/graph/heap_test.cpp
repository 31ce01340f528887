// The heaps that live inside a network's buffer.
#include "nn/graph/heap.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <utility>
#include <vector>

#include "nn/graph/lists.h"
#include "support/captured_log.h"

namespace tov::nn {
namespace {

using testing::ElementsAre;

// Runs the allocator whose blocks and free list share one buffer, and the parameter heaps and
// vectors that keep their entries in it. Blocks are handed out from the front as offsets from the
// net, starting at 8, so 0 can mean failure. The free list sits at the very end and grows
// downwards, 8 bytes an entry, at the cost of the last free block. Freeing takes the size again,
// since blocks don't store it.
class HeapTest : public testing::Test {
  protected:
    static constexpr uint32_t kSize = 4096;
    /// {base, size} of the free blocks.
    std::vector<std::pair<uint32_t, uint32_t>> freeBlocks() const {
        std::vector<std::pair<uint32_t, uint32_t>> blocks;
        // Entry 1 is the last 8 bytes of the buffer, and the entries after it lie below, in order
        // of rising base.
        for (uint32_t i = 1; i <= net->free_count; ++i) {
            const auto* const b = at<uint32_t>(net, kSize - 8 * i);
            blocks.emplace_back(b[0], b[1]);
        }
        return blocks;
    }
    static std::pair<uint32_t, uint32_t> block(uint32_t base, uint32_t size) { return {base, size}; }

    alignas(8) uint8_t buffer[kSize + 8] = {};
    // The odd size is rounded down to 4096. Without the first 8 bytes and one list entry, 4080 are
    // free.
    TovN_Net_Stru* net = TovN_HeapInit(buffer, kSize + 5);
};

TEST_F(HeapTest, MergesFreedBlocksAndGivesTheListItsRoom) {
    EXPECT_THAT(freeBlocks(), ElementsAre(block(8, 4080)));
    const uint32_t a = TovN_HeapAlloc(net, 16), b = TovN_HeapAlloc(net, 9), c = TovN_HeapAlloc(net, 16);
    EXPECT_EQ(a, 8u);
    // The 9 bytes of b take up 16, which puts c at 40.
    EXPECT_EQ(b, 24u);
    EXPECT_EQ(c, 40u);
    TovN_HeapFree(net, b, 9);
    // The hole needs a second list entry, so the rest shrinks by 8 to 4024.
    EXPECT_THAT(freeBlocks(), ElementsAre(block(24, 16), block(56, 4024)));
    TovN_HeapFree(net, a, 16);
    EXPECT_THAT(freeBlocks(), ElementsAre(block(8, 32), block(56, 4024)));
    EXPECT_EQ(TovN_HeapAlloc(net, 32), 8u);
    // The hole was used up exactly; its entry goes and the rest gets the 8 bytes back.
    EXPECT_THAT(freeBlocks(), ElementsAre(block(56, 4032)));
    TovN_HeapFree(net, 8, 32);
    TovN_HeapFree(net, c, 16);
    EXPECT_THAT(freeBlocks(), ElementsAre(block(8, 4080)));
}

TEST_F(HeapTest, RefusesWhatDoesNotFit) {
    uint8_t tiny[16];
    EXPECT_EQ(TovN_HeapInit(tiny, 16), nullptr);
    EXPECT_EQ(TovN_HeapAlloc(net, 4080), 0u);  // the list needs 8 bytes to grow
    // Rounding this size up to a multiple of 8 would wrap around to 0.
    EXPECT_EQ(TovN_HeapAlloc(net, 0xfffffffa), 0u);
    EXPECT_EQ(TovN_HeapAlloc(net, 4072), 8u);
    EXPECT_EQ(TovN_HeapAlloc(net, 1), 0u);
    // No room to note a hole: nothing beside the list may change.
    TovN_HeapFree(net, 100 * 8, 8);
    EXPECT_THAT(freeBlocks(), ElementsAre(block(4080, 8)));
}

TEST_F(HeapTest, KeepsBlocksApartInAnyOrder) {
    struct Block {
        uint32_t offset, size;
        uint8_t value;
    };
    std::vector<Block> blocks;
    // A fixed seed makes a failure repeatable.
    std::mt19937 random(7);
    for (int step = 0; step < 5000; ++step) {
        if (blocks.size() < 10 && random() % 2) {
            const uint32_t size = 1 + random() % 200;
            const uint32_t offset = TovN_HeapAlloc(net, size);
            if (!offset) continue;
            blocks.push_back({offset, size, static_cast<uint8_t>(random())});
            // Each block is filled with a value of its own and checked before it is freed, so
            // blocks that overlap, or a list that grows into one, would show up.
            std::fill_n(at<uint8_t>(net, offset), size, blocks.back().value);
        } else if (!blocks.empty()) {
            std::swap(blocks[random() % blocks.size()], blocks.back());
            const Block b = blocks.back();
            blocks.pop_back();
            const uint8_t* const data = at<uint8_t>(net, b.offset);
            ASSERT_TRUE(std::all_of(data, data + b.size, [&](uint8_t v) { return v == b.value; }));
            TovN_HeapFree(net, b.offset, b.size);
        }
    }
    for (const Block& b : blocks) TovN_HeapFree(net, b.offset, b.size);
    EXPECT_THAT(freeBlocks(), ElementsAre(block(8, 4080)));
}

TEST_F(HeapTest, ParameterHeapCountsPositionsElsewhere) {
    const uint32_t heap = TovN_HeapAlloc(net, sizeof(TovN_Vec));
    // Only the list of free ranges lives in the buffer. The positions are plain numbers, so the
    // heap can span far more than the buffer holds.
    ASSERT_NE(TovN_ParamHeapInit(net, heap, 8, 0xdffffff8), 0u);
    std::vector<uint32_t> positions;
    for (int i = 0; i < 9; ++i) positions.push_back(TovN_ParamHeapAlloc(net, heap, 10));
    // Sizes are rounded up to multiples of 4 here, so 10 bytes take 12.
    EXPECT_THAT(positions, ElementsAre(8, 20, 32, 44, 56, 68, 80, 92, 104));
    for (const int i : {1, 3, 5, 7}) TovN_ParamHeapFree(net, heap, positions[i], 10);
    const TovN_Vec& list = *at<TovN_Vec>(net, heap);
    // Four separate holes and the rest after the last block.
    EXPECT_EQ(list.count, 5u);
    EXPECT_EQ(TovN_ParamHeapAlloc(net, heap, 12), 20u);
    TovN_ParamHeapFree(net, heap, 20, 12);
    for (const int i : {4, 0, 8, 2, 6}) TovN_ParamHeapFree(net, heap, positions[i], 10);
    EXPECT_EQ(list.count, 1u);
    // The list may have moved while it grew, so its offset is read anew.
    EXPECT_EQ(at<uint32_t>(net, list.offset)[0], 8u);
    EXPECT_EQ(at<uint32_t>(net, list.offset)[1], 0xdffffff8u);
    EXPECT_EQ(TovN_ParamHeapAlloc(net, heap, 0xffffffff), 0u);
    // Gives back the entries only; the TovN_Vec itself was allocated by the test and is freed
    // next.
    TovN_ParamHeapRelease(net, heap);
    TovN_HeapFree(net, heap, sizeof(TovN_Vec));
    EXPECT_THAT(freeBlocks(), ElementsAre(block(8, 4080)));
}

TEST_F(HeapTest, ReportsWhatIsFree) {
    const uint32_t heap = offsetof(TovN_Net_Stru, weight_heap);
    // Reserves the bytes that the net itself occupies, or the weight heap's list could be placed
    // over its fields.
    ASSERT_NE(TovN_HeapAlloc(net, sizeof(TovN_Net_Stru)), 0u);
    ASSERT_NE(TovN_ParamHeapInit(net, heap, 100, 5000), 0u);
    const CapturedLog captured;
    TovN_ReportHeaps(net);
    const std::string report = captured.text();
    EXPECT_NE(report.find("Report Object Heap:"), std::string::npos);
    EXPECT_NE(report.find("5000"), std::string::npos) << report;
}

TEST_F(HeapTest, VectorsGrowAndShrink) {
    TovN_Vec v{};
    TovN_VecInit(net, &v, 4);
    // Each goes in at the front, so the order becomes 4, 3, 2, 1.
    for (uint32_t i = 1; i <= 4; ++i) TovN_VecInsert(net, &v, 0, i);
    TovN_VecInsert(net, &v, 4, 0);  // makes room, stores nothing
    EXPECT_EQ(v.capacity, 7u);
    TovN_VecInsert(net, &v, 2, 9);
    TovN_VecInsert(net, &v, 6, 8);  // beyond the end
    TovN_VecRemoveAt(net, &v, 0);
    TovN_VecShrink(net, &v);
    EXPECT_EQ(v.capacity, 4u);
    const uint32_t* const e = entries(net, v);
    EXPECT_THAT(std::vector<uint32_t>(e, e + v.count), ElementsAre(3, 9, 2, 1));

    // A vector that can't grow keeps what it has.
    const uint32_t rest = freeBlocks().back().second;
    // Leaves 8 bytes free, too few for the vector to grow into.
    ASSERT_NE(TovN_HeapAlloc(net, rest - 8), 0u);
    TovN_VecInsert(net, &v, 0, 5);
    EXPECT_THAT(std::vector<uint32_t>(e, e + v.count), ElementsAre(3, 9, 2, 1));
    TovN_List list;
    TovN_CompactListInit(net, &list, 100);
    EXPECT_EQ(list.count, 0u);
}

}  // namespace
}  // namespace tov::nn
