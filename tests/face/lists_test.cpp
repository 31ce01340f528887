/*
 * Exercises the block storages, the lists that grow in them, the grouping of list elements,
 * aligned memory with its manager, and the quick square root. Lists take their memory from a
 * storage, so releasing or clearing the storage disposes of them all at once and no list is freed
 * by itself. Several tests count blocks or compare currentBlock to see that memory is used again
 * instead of being allocated anew.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <vector>

#include "face/memory.h"
#include "face/storage.h"
#include "support/fail.h"

namespace tov {
namespace {

/// A storage that goes with the test.
struct Storage {
    KfdMemStorage* s;
    explicit Storage(int32_t blockSize = 0) : s(fpkf_kfCreateMemStorage(blockSize, nullptr)) {}
    ~Storage() { fpkf_kfReleaseMemStorage(&s, nullptr); }
    Storage(const Storage&) = delete;
    Storage& operator=(const Storage&) = delete;
};

// Makes a list in which element i has the value i, so any lost or overwritten element shows at
// once.
KfdSeq* numbers(KfdMemStorage* s, int count) {
    KfdSeq* const seq = fpkf_kfCreateSeq(0, sizeof(KfdSeq), sizeof(int32_t), s, nullptr);
    for (int32_t i = 0; i < count; ++i) fpkf_kfSeqPush(seq, &i, nullptr);
    return seq;
}
// Gives -1000 where there is no element, a value that none of the lists here contains.
int32_t at(const KfdSeq* seq, int i) {
    const auto* const element = static_cast<int32_t*>(fpkf_kfGetSeqElem(seq, i, nullptr));
    return element ? *element : -1000;
}

TEST(Lists, KeepTheirElementsAndWrapOnce) {
    const Storage storage(600);
    KfdSeq *const a = numbers(storage.s, 1000), *const b = numbers(storage.s, 700);  // blocks in turn
    for (int round = 0; round < 3; ++round) {
        for (int32_t i = 0; i < 700; ++i) {
            const int32_t more = 1000 + i;
            // The pushes alternate, so both lists grow in the same storage at the same time, and
            // neither may write over the other.
            fpkf_kfSeqPush(i % 2 ? a : b, &more, nullptr);
        }
        for (int i = 0; i < 700; ++i) ASSERT_EQ(at(b, i), i);
        for (int i = 0; i < 1000; ++i) ASSERT_EQ(at(a, i), i);
        // An index may be off by one length: -1 is the last element and elemCount the first. One
        // length further, in either direction, there is nothing.
        EXPECT_EQ(at(a, -1), at(a, a->elemCount - 1));
        EXPECT_EQ(at(a, a->elemCount), 0);
        EXPECT_EQ(at(a, 2 * a->elemCount), -1000);
        EXPECT_EQ(at(a, -a->elemCount - 1), -1000);
        // Cleared lists fill the same blocks again.
        fpkf_kfClearSeq(a);
        EXPECT_EQ(at(a, 0), -1000);
        // The list held 1350 numbers before it was cleared, so 1000 fit into the blocks it already
        // has and the storage must not move on.
        const KfdMemBlock* const before = storage.s->currentBlock;
        for (int32_t i = 0; i < 1000; ++i) fpkf_kfSeqPush(a, &i, nullptr);
        EXPECT_EQ(storage.s->currentBlock, before);
    }
}

TEST(Lists, ChildStoragesReturnTheirBlocks) {
    const Storage parent;
    numbers(parent.s, 10);
    const auto blocks = [&] {
        int n = 0;
        for (const KfdMemBlock* b = parent.s->firstBlock; b; b = b->next) ++n;
        return n;
    };
    EXPECT_EQ(blocks(), 1);
    for (int i = 0; i < 3; ++i) {
        KfdMemStorage* child = fpkf_kfCreateChildMemStorage(parent.s, nullptr);
        // 5000 numbers take 20000 bytes, which needs three blocks of 8064. On release these go to
        // the parent, which then has 1 + 3 = 4.
        EXPECT_EQ(at(numbers(child, 5000), 4999), 4999);
        fpkf_kfReleaseMemStorage(&child, nullptr);
        EXPECT_EQ(child, nullptr);
        EXPECT_EQ(blocks(), 4);  // the second child needed no new ones
    }
    EXPECT_EQ(fpkf_kfCreateChildMemStorage(nullptr, nullptr), nullptr);
    EXPECT_EQ(fpkf_kfReleaseMemStorage(nullptr, nullptr), TOV_INVALID);
}

TEST(Lists, StoragesStartOverWhenCleared) {
    const Storage s(100);
    // Block sizes are rounded up to a multiple of 8, and 0 stands for the default.
    EXPECT_EQ(s.s->blockSize, 104);
    const Storage big;
    EXPECT_EQ(big.s->blockSize, 8064);
    // 256 elements of 4 bytes are 1024 bytes for each step of growth.
    EXPECT_EQ(numbers(big.s, 9)->growElems, 256);
    const KfdMemBlock* const first = big.s->firstBlock;
    numbers(big.s, 9000);
    fpkf_kfClearMemStorage(big.s, nullptr);
    // Clearing goes back to the first block and keeps the others, so the same 9000 numbers fit
    // again.
    EXPECT_EQ(big.s->currentBlock, first);
    EXPECT_EQ(at(numbers(big.s, 9000), 8999), 8999);
    EXPECT_EQ(fpkf_kfCreateSeq(0, sizeof(KfdSeq), 9000, big.s, nullptr), nullptr);  // no element fits a block
}

TEST(Lists, ElementsFormClassesThroughOthers) {
    const Storage storage;
    KfdSeq* const seq = fpkf_kfCreateSeq(0, sizeof(KfdSeq), sizeof(int32_t), storage.s, nullptr);
    for (const int32_t v : {10, 50, 12, 14, -3, 90, 52}) fpkf_kfSeqPush(seq, &v, nullptr);
    // Near means at most 2 apart. 10 and 14 aren't near, but 12 is near both, so all three share a
    // class.
    const auto near = [](const void* a, const void* b, void*) -> int32_t {
        return std::abs(*static_cast<const int32_t*>(a) - *static_cast<const int32_t*>(b)) <= 2;
    };
    KfdSeq* labels = nullptr;
    EXPECT_EQ(fpkf_kfPartitionSeq(nullptr, seq, nullptr, &labels, near, nullptr, 1), 3);
    // With the last argument 1, the -3 gets -1 and belongs to no class, while 90, just as alone,
    // has its own. With 0, as below, the -3 counts too and makes it 4 classes.
    const int32_t expected[] = {0, 1, 0, 0, -1, 2, 1};
    for (int i = 0; i < 7; ++i) EXPECT_EQ(at(labels, i), expected[i]) << i;
    EXPECT_EQ(fpkf_kfPartitionSeq(nullptr, seq, nullptr, &labels, near, nullptr, 0), 4);
    const test::FailAllocation fail(1);
    EXPECT_EQ(fpkf_kfPartitionSeq(nullptr, seq, nullptr, &labels, near, nullptr, 0), 0);
    // On failure the pointer to the earlier labels is cleared as well, so callers can't go on
    // using them.
    EXPECT_EQ(labels, nullptr);
}

TEST(Lists, MemoryIsAlignedAndCounted) {
    // A size of 0 still gives a block, which has to be freed like the others.
    for (const int64_t size : {0, 1, 5000}) {
        void* block = fpkf_kfAlloc(size, nullptr);
        ASSERT_TRUE(block);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 32, 0u);
        fpkf_kfFree(&block, nullptr);
        EXPECT_EQ(block, nullptr);
    }
    EXPECT_EQ(fpkf_kfAlloc((int64_t{1} << 30) + 1, nullptr), nullptr);

    EXPECT_EQ(fpkf_kfCreateMemManager(0, nullptr), nullptr);
    KfdMemManager* manager = fpkf_kfCreateMemManager(200, nullptr);
    ASSERT_TRUE(manager);
    fpkf_kfAllocMem(5, manager);
    // Requests are rounded up: 5 bytes use 8.
    EXPECT_EQ(manager->used, 8);
    KfdImage* const inside = fpkf_kfCreateImage({9, 4}, KFD_DEPTH_U8, 1, manager);
    // Rows are padded to a multiple of 4 bytes, so 9 pixels take 12.
    EXPECT_EQ(inside->rowBytes, 12);
    // This needs 40 * 2 * 9 = 720 bytes, more than the manager's 200. The image gets memory of its
    // own and must be released separately, while the one inside goes with the manager.
    KfdImage* outside = fpkf_kfCreateImage({40, 9}, KFD_DEPTH_S16, 1, manager);  // the manager is full
    ASSERT_TRUE(outside);
    planeOf<int16_t>(*outside).at(39, 8) = 1;
    fpkf_kfReleaseImage(&outside, nullptr);
    EXPECT_EQ(outside, nullptr);
    fpkf_kfDestroyMemManager(&manager);
    EXPECT_EQ(manager, nullptr);
}

TEST(Lists, QuickRootsAreNearlyRight) {
    EXPECT_EQ(kffastSqrt(-1), -1);
    EXPECT_EQ(kffastSqrt(100), 10);
    EXPECT_EQ(kffastSqrt(1 << 30), 32768);
    // Steps grow by about a ninth. The counter has 64 bits, so it can pass INT32_MAX and end the
    // loop without overflowing.
    for (int64_t v = 1; v < INT32_MAX; v += v / 9 + 1) {
        const double root = std::sqrt(static_cast<double>(v)), quick = kffastSqrt(static_cast<int32_t>(v));
        // Below 256 the root is exact, rounded down. Above, it may be a little low but never high:
        // for 10000, more than 97 and at most 100.
        EXPECT_TRUE(v < 256 ? quick == std::floor(root) : quick <= root && quick > 0.98 * root - 1) << v;
    }
}

}  // namespace
}  // namespace tov
