/*
 * Two first-fit allocators that keep their free blocks sorted by address and merge a freed block
 * with the neighbours it touches. The object heap hands out bytes of the network's buffer and
 * keeps its free list at the buffer's end. A parameter heap hands out mere positions and keeps its
 * list in an array that it takes from the object heap, so TovN_HeapInit has to come first. Neither
 * heap records what it has handed out: callers remember the offset and size and give both back.
 */
#include "nn/graph/heap.h"

#include <algorithm>
#include <cstddef>

#include "nn/graph/log.h"

using namespace tov::nn;

namespace {

constexpr uint32_t kHeader = 8, kEntry = 8;

struct FreeBlock {
    uint32_t base, size;
};
static_assert(sizeof(FreeBlock) == kEntry);

/// 64 bits, so that a size near 2^32 isn't rounded to a small one.
uint64_t roundUp(uint32_t size, uint64_t unit) { return (size + unit - 1) / unit * unit; }

void dumpBlock(const FreeBlock& b) {
    logMessage("\tBase = %d Size = %d\n", static_cast<int>(b.base), static_cast<int>(b.size));
}
void dumpTotal(uint32_t total) { logMessage("\tTotal free count = %d Bytes\n", static_cast<int>(total)); }

/// The free blocks, by ascending address. The list grows down from the buffer's end, and its last block
/// reaches up to it, so that block gives way when the list grows. It always keeps 8 bytes for that.
class FreeList {
  public:
    explicit FreeList(TovN_Net_Stru* net) : net_(net) {}
    uint32_t count() const { return net_->free_count; }
    FreeBlock& operator[](uint32_t i) const {
        // Entry 0 is the highest: in a buffer of 1024 bytes it lies at 1016, entry 1 at 1008.
        return *at<FreeBlock>(net_, net_->working_size - kEntry * (i + 1));
    }
    FreeBlock& last() const { return (*this)[count() - 1]; }

    void remove(uint32_t i) {
        for (; i + 1 < count(); ++i) (*this)[i] = (*this)[i + 1];
        --net_->free_count;
        // The entry given up joins the last block, which has to reach up to the list. This follows
        // the new count, because last() goes by it; if the last block itself was removed, its
        // predecessor has absorbed it and takes its place.
        last().size += kEntry;
    }
    /// False if there is no room.
    bool insert(uint32_t i, FreeBlock block) {
        if (last().size <= kEntry) return false;
        // The new entry is written over the final 8 bytes of the last block, so those are taken
        // from it before anything moves.
        last().size -= kEntry;
        ++net_->free_count;
        // Goes from the end down, so that no entry is overwritten before it was copied.
        for (uint32_t j = count() - 1; j > i; --j) (*this)[j] = (*this)[j - 1];
        (*this)[i] = block;
        return true;
    }

  private:
    TovN_Net_Stru* net_;
};

/// The list of a parameter heap, as an array in the object heap.
FreeBlock* entries(TovN_Net_Stru* net, const TovN_Vec& heap) { return at<FreeBlock>(net, heap.offset); }

void removeEntry(TovN_Net_Stru* net, TovN_Vec& heap, uint32_t i) {
    FreeBlock* const e = entries(net, heap);
    std::copy(e + i + 1, e + heap.count, e + i);
    --heap.count;
}

void insertEntry(TovN_Net_Stru* net, TovN_Vec& heap, uint32_t i, FreeBlock block) {
    // Capacity grows 2, 4, 7, 11. The old array is freed only after its entries were copied, and
    // if there is no larger one, the list stays as it was.
    if (heap.count >= heap.capacity) {
        const uint32_t capacity = heap.capacity + heap.capacity / 2 + 1;
        const uint32_t larger = TovN_HeapAlloc(net, capacity * kEntry);
        if (!larger) return;
        if (heap.count) std::copy_n(entries(net, heap), heap.count, at<FreeBlock>(net, larger));
        TovN_HeapFree(net, heap.offset, heap.capacity * kEntry);
        heap.offset = larger;
        heap.capacity = capacity;
    }
    // Fetched only now, since growing may have moved the array; the index `i` still holds.
    FreeBlock* const e = entries(net, heap);
    std::copy_backward(e + i, e + heap.count, e + heap.count + 1);
    e[i] = block;
    ++heap.count;
}

}  // namespace

TovN_Net_Stru* TovN_HeapInit(void* buffer, uint32_t size) {
    if (!buffer || size < 2 * kHeader + 1) return nullptr;
    auto* const net = static_cast<TovN_Net_Stru*>(buffer);
    net->working_size = size / 8 * 8;
    net->free_count = 1;
    // The free block starts right behind `working_size` and `free_count`, so the header's other
    // fields lie in memory that the heap can hand out. 1024 bytes give one block of 1008 from 8
    // on, and its entry at 1016.
    FreeList{net}[0] = {kHeader, net->working_size - kHeader - kEntry};
    return net;
}

uint32_t TovN_HeapAlloc(TovN_Net_Stru* net, uint32_t size) {
    const uint64_t n = roundUp(size, 8);
    FreeList list(net);
    for (uint32_t i = 0; n > 0 && i < list.count(); ++i) {
        FreeBlock& b = list[i];
        if (b.size < n) continue;
        const uint32_t offset = b.base;
        // Takes the front of the block: 20 bytes from a block at 8 are rounded to 24, give offset
        // 8 and leave the block at 32.
        if (b.size > n) {
            b.base += static_cast<uint32_t>(n);
            b.size -= static_cast<uint32_t>(n);
        } else if (i + 1 < list.count()) {
            list.remove(i);
        } else {
            // The last block fits exactly but has to stay, because the list grows into it, so the
            // request fails.
            return 0;
        }
        return offset;
    }
    return 0;
}

void TovN_HeapFree(TovN_Net_Stru* net, uint32_t offset, uint32_t size) {
    if (!offset || !size) return;
    const auto n = static_cast<uint32_t>(roundUp(size, 8));
    FreeList list(net);
    // Finds the first free block behind the freed one. The search may stop at the last block
    // untested, as that one lies above everything handed out.
    uint32_t i = 0;
    while (i + 1 < list.count() && list[i].base < offset) ++i;
    const bool touchesNext = list[i].base == offset + n;
    // With free blocks at 40 (16 bytes) and at 80, freeing 24 bytes at 56 touches both: 40 + 16 =
    // 56 and 56 + 24 = 80. All three become one block at 40.
    if (i > 0 && list[i - 1].base + list[i - 1].size == offset) {
        list[i - 1].size += n;
        if (touchesNext) {
            // Read before remove(), which moves other entries into this place.
            list[i - 1].size += list[i].size;
            list.remove(i);
        }
    } else if (touchesNext) {
        list[i].base = offset;
        list[i].size += n;
    } else {
        // Without room for another entry the block is lost: writing on would damage live records.
        (void)list.insert(i, {offset, n});
    }
}

void TovN_HeapDump(TovN_Net_Stru* net) {
    logMessage("\tMemory Size = %d Free Count = %d\n", static_cast<int>(net->working_size),
               static_cast<int>(net->free_count));
    const FreeList list(net);
    uint32_t total = 0;
    for (uint32_t i = 0; i < list.count(); ++i) {
        dumpBlock(list[i]);
        total += list[i].size;
    }
    dumpTotal(total);
}

// `base` must not be 0: the first allocation returns it, and 0 means failure. A list that the heap
// already had is forgotten, not freed.
uint32_t TovN_ParamHeapInit(TovN_Net_Stru* net, uint32_t heap, uint32_t base, uint32_t size) {
    constexpr uint32_t kFirst = 2;
    TovN_Vec& list = *at<TovN_Vec>(net, heap);
    list = {};
    list.offset = TovN_HeapAlloc(net, kFirst * kEntry);
    if (!list.offset) return 0;
    list.capacity = kFirst;
    list.count = 1;
    entries(net, list)[0] = {base, size};
    return list.offset;
}

uint32_t TovN_ParamHeapAlloc(TovN_Net_Stru* net, uint32_t heap, uint32_t size) {
    const uint64_t n = roundUp(size, 4);
    TovN_Vec& list = *at<TovN_Vec>(net, heap);
    for (uint32_t i = 0; i < list.count; ++i) {
        FreeBlock& b = entries(net, list)[i];
        if (b.size < n) continue;
        const uint32_t position = b.base;
        b.base += static_cast<uint32_t>(n);
        b.size -= static_cast<uint32_t>(n);
        // Unlike the object heap, this one needs no last block, so its list may become empty. `b`
        // no longer means this block afterwards; the position was saved before.
        if (b.size == 0) removeEntry(net, list, i);
        return position;
    }
    return 0;
}

void TovN_ParamHeapFree(TovN_Net_Stru* net, uint32_t heap, uint32_t position, uint32_t size) {
    const auto n = static_cast<uint32_t>(roundUp(size, 4));
    if (n == 0) return;
    TovN_Vec& list = *at<TovN_Vec>(net, heap);
    uint32_t i = 0;
    while (i < list.count && entries(net, list)[i].base < position) ++i;
    FreeBlock* const e = entries(net, list);
    // Here `i` may be the list's end, where no next block exists to compare with.
    const bool touchesNext = i < list.count && e[i].base == position + n;
    if (i > 0 && e[i - 1].base + e[i - 1].size == position) {
        // If 100 to 119 are free, giving back 10 positions at 120 counts as 12 and leaves one
        // block of 32.
        e[i - 1].size += n;
        if (touchesNext) {
            e[i - 1].size += e[i].size;
            removeEntry(net, list, i);
        }
    } else if (touchesNext) {
        e[i].base = position;
        e[i].size += n;
    } else {
        insertEntry(net, list, i, {position, n});
    }
}

void TovN_ParamHeapRelease(TovN_Net_Stru* net, uint32_t heap) {
    if (!heap) return;
    TovN_Vec& list = *at<TovN_Vec>(net, heap);
    TovN_HeapFree(net, list.offset, list.capacity * kEntry);
    // With offset 0 a second release frees nothing. The count stays, so the heap needs
    // TovN_ParamHeapInit before further use.
    list.offset = 0;
}

void TovN_ParamHeapDump(TovN_Net_Stru* net, uint32_t heap) {
    const TovN_Vec& list = *at<TovN_Vec>(net, heap);
    logMessage("\tFree Count = %d\n", static_cast<int>(list.count));
    uint32_t total = 0;
    for (uint32_t i = 0; i < list.count; ++i) {
        dumpBlock(entries(net, list)[i]);
        total += entries(net, list)[i].size;
    }
    dumpTotal(total);
}

void TovN_ReportHeaps(TovN_Net_Stru* net) {
    logMessage("Report Object Heap:\n");
    TovN_HeapDump(net);
    logMessage("Report Parameter Heap:\n");
    // Parameter heaps are named by the offset of their TovN_Vec; the header starts the buffer, so
    // the field's offset in it serves.
    TovN_ParamHeapDump(net, offsetof(TovN_Net_Stru, weight_heap));
}
