// Storages: chains of equal blocks from which lists take their memory. A child borrows its parent's blocks,
// so that short-lived lists cost no allocation.
#include "face/storage.h"

#include <new>

#include "face/report.h"

namespace tov {

// The header stands at the start of each block and counts towards blockSize. Rounding down keeps
// freeBytes a multiple of 8, on which the alignment of every piece rests.
int32_t usableBytes(const KfdMemStorage& s) {
    return (s.blockSize - static_cast<int32_t>(sizeof(KfdMemBlock))) & ~7;
}

// Free space lies at the end of the block, so the next piece starts freeBytes before that end.
uint8_t* freeStart(const KfdMemStorage& s) {
    return reinterpret_cast<uint8_t*>(s.currentBlock) + s.blockSize - s.freeBytes;
}

uint8_t* takeFrom(KfdMemStorage& s, int32_t size, PlatMemHandle memory) {
    if (size > usableBytes(s)) return nullptr;
    // What is left of the current block is given up when the piece doesn't fit. The second test
    // catches a failed move, which leaves freeBytes as it was.
    if (s.freeBytes < size) {
        fpkf_kfGoNextMemBlock(&s, memory);
        if (s.freeBytes < size) return nullptr;
    }
    uint8_t* const start = freeStart(s);
    // Rounding down pads the piece: 20 bytes out of 8048 leave 8024, so 24 are used.
    s.freeBytes = (s.freeBytes - size) & ~7;
    return start;
}

}  // namespace tov

namespace {

using tov::usableBytes;

// Without a current block the chain must be empty, since the block then becomes the first and has
// no successor.
void linkBehindCurrent(KfdMemStorage& s, KfdMemBlock* block) {
    KfdMemBlock* const before = s.currentBlock;
    block->prev = before;
    block->next = before ? before->next : nullptr;
    if (block->next) block->next->prev = block;
    if (before)
        before->next = block;
    else
        s.firstBlock = block;
}

// Leaves currentBlock alone; if that is the block taken out, the caller has to set it anew.
void unlink(KfdMemStorage& s, KfdMemBlock* block) {
    if (block->next) block->next->prev = block->prev;
    if (block->prev)
        block->prev->next = block->next;
    else
        s.firstBlock = block->next;
}

/// A block that the parent doesn't use, taken out of its chain.
KfdMemBlock* borrow(KfdMemStorage& parent, PlatMemHandle memory) {
    KfdMemBlock* const current = parent.currentBlock;
    const int32_t freeBytes = parent.freeBytes;
    fpkf_kfGoNextMemBlock(&parent, memory);
    KfdMemBlock* const block = parent.currentBlock;
    // The parent could not move on, as neither its chain nor an allocation gave a block.
    if (block == current) return nullptr;
    unlink(parent, block);
    parent.currentBlock = current;
    // The parent goes on filling its old block where it stopped. Without one, 0 makes its next
    // request fetch a block.
    parent.freeBytes = current ? freeBytes : 0;
    return block;
}

/// Every block goes to the parent, or, without one, is freed.
void giveBack(KfdMemStorage& s, PlatMemHandle memory) {
    for (KfdMemBlock* block = s.firstBlock; block;) {
        // Read first, because linking the block elsewhere or freeing it destroys the link.
        KfdMemBlock* const next = block->next;
        if (KfdMemStorage* const parent = s.parent) {
            // Behind the parent's current block it counts as unused, so the parent or another
            // child can take it next.
            linkBehindCurrent(*parent, block);
            if (!parent->currentBlock) {
                parent->currentBlock = block;
                parent->freeBytes = usableBytes(*parent);
            }
        } else {
            void* freed = block;
            fpkf_kfFree(&freed, memory);
        }
        block = next;
    }
    s.firstBlock = s.currentBlock = nullptr;
    s.freeBytes = 0;
}

}  // namespace

KfdMemStorage* fpkf_kfCreateMemStorage(int32_t blockSize, PlatMemHandle memory) {
    constexpr int32_t kDefault = 8064;
    // Beyond this, rounding up to a multiple of 8 would overflow.
    if (blockSize > INT32_MAX - 7) return nullptr;
    void* const block = fpkf_kfAlloc(sizeof(KfdMemStorage), memory);
    if (!block) return nullptr;
    // No block is allocated yet: with freeBytes at 0, the first piece fetches one.
    return new (block) KfdMemStorage{
        0x42890000, nullptr, nullptr, nullptr, blockSize <= 0 ? kDefault : (blockSize + 7) & ~7, 0};
}

KfdMemStorage* fpkf_kfCreateChildMemStorage(KfdMemStorage* parent, PlatMemHandle memory) {
    if (!parent) return nullptr;
    KfdMemStorage* const child = fpkf_kfCreateMemStorage(parent->blockSize, memory);
    if (child) child->parent = parent;
    return child;
}

// A child's blocks go back into its parent's chain, so the parent must still exist here.
int32_t fpkf_kfReleaseMemStorage(KfdMemStorage** storage, PlatMemHandle memory) {
    if (!storage) return tov::refuse("there is no storage");
    void* released = *storage;
    if (*storage) giveBack(**storage, memory);
    *storage = nullptr;
    fpkf_kfFree(&released, memory);
    return TOV_OK;
}

// A storage without a parent keeps its blocks and fills them again from the first, so earlier
// pieces get overwritten.
void fpkf_kfClearMemStorage(KfdMemStorage* storage, PlatMemHandle memory) {
    if (!storage) return;
    if (storage->parent) return giveBack(*storage, memory);
    storage->currentBlock = storage->firstBlock;
    storage->freeBytes = storage->firstBlock ? usableBytes(*storage) : 0;
}

// Blocks already in the chain, such as those kept by a clear, are used before a new one is sought.
// On failure nothing changes, which is how callers notice it.
void fpkf_kfGoNextMemBlock(KfdMemStorage* storage, PlatMemHandle memory) {
    if (!storage) return;
    KfdMemStorage& s = *storage;
    if (s.currentBlock && s.currentBlock->next) {
        s.currentBlock = s.currentBlock->next;
    } else {
        void* const raw = s.parent ? borrow(*s.parent, memory) : fpkf_kfAlloc(s.blockSize, memory);
        if (!raw) return;
        auto* const block = new (raw) KfdMemBlock{};
        linkBehindCurrent(s, block);
        s.currentBlock = block;
    }
    s.freeBytes = usableBytes(s);
}
