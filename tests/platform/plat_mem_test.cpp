/*
 * Exercises an allocator that serves requests from a block its caller provides, and also the null
 * handle, which works without such a block. Random allocating and freeing, from two threads at
 * once on a shared manager, looks for blocks that overlap; smaller tests pin down merging,
 * capacity and refusals. The managers live in a wrapper that destroys them at the end of the test,
 * so blocks still in use then need no freeing.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "tovalin/memory.h"

namespace {

class Manager {
  public:
    // The block is declared before the handle, so it exists when the manager is created in it. The
    // handle may be null, which the tests check where it matters.
    explicit Manager(size_t size)
        : block_(size), handle_(PlatMemMgrCreate(block_.data(), static_cast<int64_t>(size))) {}
    ~Manager() { PlatMemMgrDestroy(handle_); }
    operator PlatMemHandle() const { return handle_; }

  private:
    std::vector<char> block_;
    PlatMemHandle handle_;
};

/// Allocates and frees at random and sees to it that no block changes under another one's writes.
void churn(PlatMemHandle handle, unsigned seed) {
    struct Block {
        unsigned char* data;
        size_t size;
        unsigned char mark;
    };
    std::mt19937 random(seed);
    std::vector<Block> blocks;
    const auto check = [&](const Block& b) {
        for (size_t i = 0; i < b.size; ++i) ASSERT_EQ(b.data[i], b.mark);
    };
    for (int i = 0; i < 3000; ++i) {
        // Beyond 20 blocks one must go; below that it is a toss. So at most 21 blocks live at a
        // time.
        if (blocks.size() > 20 || (!blocks.empty() && random() % 2)) {
            const size_t at = random() % blocks.size();
            // The check must come before the free, after which the bytes may belong to another
            // block.
            check(blocks[at]);
            PlatMemFree(handle, blocks[at].data);
            blocks.erase(blocks.begin() + static_cast<std::ptrdiff_t>(at));
            continue;
        }
        const size_t size = 1 + random() % 3000;
        auto* data = static_cast<unsigned char*>(PlatMemAlloc(handle, static_cast<int64_t>(size)));
        if (!data) continue;  // the manager is full
        ASSERT_EQ(reinterpret_cast<uintptr_t>(data) % 64, 0u);
        blocks.push_back({data, size, static_cast<unsigned char>(random())});
        // Filling the whole size also shows that each byte asked for can be used.
        std::memset(data, blocks.back().mark, size);
    }
    for (const Block& b : blocks) {
        check(b);
        PlatMemFree(handle, b.data);
    }
}

TEST(PlatMem, BlocksKeepTheirContents) {
    churn(nullptr, 1);
    // Two threads hold at most 2 * 21 * 3000 = 126000 bytes, so the last size has room to spare.
    for (const size_t size : {10000u, 40000u, 200000u}) {  // too small for the work, about right, ample
        Manager manager(size);
        ASSERT_NE(static_cast<PlatMemHandle>(manager), nullptr);
        std::thread other([&] { churn(manager, 2); });
        churn(manager, 3);
        // The manager must outlive the thread, so the join comes before the end of the loop body.
        other.join();
    }
}

TEST(PlatMem, FreedNeighboursMerge) {
    Manager manager(8192);
    // Shows that 7500 bytes fit at all, so a refusal at the end can only come from pieces that
    // weren't joined.
    void* whole = PlatMemAlloc(manager, 7500);
    ASSERT_NE(whole, nullptr);
    PlatMemFree(manager, whole);
    void* parts[7];
    for (void*& p : parts) p = PlatMemAlloc(manager, 900);
    // If the parts lie in order, 1, 5 and 3 are freed between used neighbours, 0 and 6 beside one
    // free part, 2 and 4 between two. So merging is tried to either side and to both.
    for (const int i : {1, 5, 3, 0, 6, 2, 4}) PlatMemFree(manager, parts[i]);
    EXPECT_NE(PlatMemAlloc(manager, 7500),
              nullptr);  // given back by the destructor: the leak checker watches
}

TEST(PlatMem, HandsOutNoMoreThanItsBlock) {
    Manager manager(8192);
    EXPECT_EQ(PlatMemAlloc(manager, 8192), nullptr);
    // Eight requests make 7200 bytes, less than the block. Seven therefore fixes how much goes to
    // alignment and bookkeeping, and the limit of 10 ends the loop if the manager doesn't.
    int served = 0;
    while (PlatMemAlloc(manager, 900) && served < 10) ++served;
    EXPECT_EQ(served, 7);
}

TEST(PlatMem, RefusesImpossibleRequests) {
    Manager manager(4096);
    for (const PlatMemHandle handle :
         {static_cast<PlatMemHandle>(nullptr), static_cast<PlatMemHandle>(manager)}) {
        // The largest size would overflow if anything were added to it before the check.
        for (const int64_t size : {int64_t{0}, int64_t{-5}, INT64_MAX})
            EXPECT_EQ(PlatMemAlloc(handle, size), nullptr);
        PlatMemFree(handle, nullptr);
    }
    char small[40];
    EXPECT_EQ(PlatMemMgrCreate(small, sizeof small), nullptr);
    EXPECT_EQ(PlatMemMgrCreate(nullptr, 4096), nullptr);
}

}  // namespace
