// Lists of elements of one size, stored in blocks that form a ring.
#include <algorithm>
#include <cstring>
#include <new>

#include "base/buf.h"
#include "face/storage.h"

namespace {

// Elements are pushed at the write position of the last block. When that block is full, growing
// reuses a spare block, else lengthens the last one in place, else takes a new one from the
// storage. The first block's `prev` is the last block, so appending needs no walk, while access by
// index walks from the first. Clearing keeps the blocks as spares of the same sequence.
// Partitioning builds on creation, lookup and push to give the elements class numbers.
constexpr int32_t kBlockHeader = (sizeof(KfdSeqBlock) + 7) & ~7;

void append(KfdSeq& seq, KfdSeqBlock* block) {
    if (KfdSeqBlock* const first = seq.blockList) {
        KfdSeqBlock* const last = first->prev;
        block->prev = last;
        block->next = first;
        last->next = first->prev = block;
        // The count of the block before has to be final by now, since nothing renumbers later
        // blocks.
        block->startIndex = last->startIndex + last->count;
    } else {
        seq.blockList = block->prev = block->next = block;
        block->startIndex = 0;
    }
}

/// Makes `block` the last one, with room for `capacity` elements.
void start(KfdSeq& seq, KfdSeqBlock* block, int32_t capacity) {
    append(seq, block);
    // A reused block arrives with its capacity in `count`. It was passed in by value, so it can be
    // reset here.
    block->count = 0;
    seq.writePos = block->data;
    seq.blockEnd = block->data + int64_t{capacity} * seq.elemSize;
}

/// Lengthens the last block when nothing else has been taken from the storage since.
bool extend(KfdSeq& seq) {
    KfdMemStorage& s = *seq.storage;
    if (!seq.blockEnd || s.freeBytes < seq.elemSize) return false;
    const uint8_t* const free = tov::freeStart(s);
    // Free space is kept in multiples of 8, so a gap of up to 7 bytes still means that this block
    // was taken last.
    if (seq.blockEnd > free || free - seq.blockEnd >= 8) return false;
    const int32_t more = std::min(seq.growElems, s.freeBytes / seq.elemSize);
    seq.blockEnd += int64_t{more} * seq.elemSize;
    const auto left = reinterpret_cast<uint8_t*>(s.currentBlock) + s.blockSize - seq.blockEnd;
    // Rounded down to keep later pieces aligned: 12 bytes left count as 8.
    s.freeBytes = static_cast<int32_t>(left) & ~7;
    return true;
}

}  // namespace

KfdSeq* fpkf_kfCreateSeq(uint32_t flags, int32_t headerSize, int32_t elemSize, KfdMemStorage* storage,
                         PlatMemHandle memory) {
    if (!storage || headerSize < static_cast<int32_t>(sizeof(KfdSeq)) || elemSize < 1) return nullptr;
    const int32_t usable = (tov::usableBytes(*storage) - kBlockHeader) & ~7;
    // Aims at 1024 bytes a block: elements of 12 bytes give 85. Where that is 0 or does not fit, a
    // block gets as many as one storage block holds.
    const int32_t wanted = 1024 / elemSize;
    const int32_t growElems = wanted > 0 && wanted * elemSize <= usable ? wanted : usable / elemSize;
    // Tested before anything is taken, so a hopeless element size costs no storage.
    if (growElems < 1) return nullptr;
    uint8_t* const block = tov::takeFrom(*storage, headerSize, memory);
    if (!block) return nullptr;
    // `headerSize` may exceed `KfdSeq`; the caller's own fields behind it start as zero too.
    std::memset(block, 0, static_cast<size_t>(headerSize));
    auto* const seq = new (block) KfdSeq{};
    seq->flags = 0x42990000 | (flags & 0xffff);
    seq->headerSize = headerSize;
    seq->elemSize = elemSize;
    seq->growElems = growElems;
    seq->storage = storage;
    return seq;
}

int32_t fpkf_kfGrowSeq(KfdSeq* seq, PlatMemHandle memory) {
    if (!seq) return 0;
    if (KfdSeqBlock* const spare = seq->spareBlocks) {
        // Unlinked first, because `append` overwrites `next`.
        seq->spareBlocks = spare->next;
        start(*seq, spare, spare->count);
        return 1;
    }
    KfdMemStorage* const s = seq->storage;
    if (!s || !s->currentBlock) return 0;
    if (extend(*seq)) return 1;

    int32_t capacity = seq->growElems;
    // The rest of the storage block is used for a smaller block if it holds about a third of the
    // usual number. For 85 elements of 12 bytes that takes 28 * 12 + 8 = 344 bytes besides the
    // header; 400 bytes give 33 elements.
    const int32_t least = (capacity > 5 ? capacity / 3 : 1) * seq->elemSize + kBlockHeader + 8;
    if (s->freeBytes < kBlockHeader + capacity * seq->elemSize && s->freeBytes >= least)
        capacity = (s->freeBytes - kBlockHeader) / seq->elemSize;
    uint8_t* const block = tov::takeFrom(*s, kBlockHeader + capacity * seq->elemSize, memory);
    if (!block) return 0;
    start(*seq, new (block) KfdSeqBlock{nullptr, nullptr, 0, 0, block + kBlockHeader}, capacity);
    return 1;
}

void* fpkf_kfSeqPush(KfdSeq* seq, const void* element, PlatMemHandle memory) {
    if (!seq) return nullptr;
    // After a clear both pointers are null, which counts as full and leads to a block.
    if (seq->writePos >= seq->blockEnd && !fpkf_kfGrowSeq(seq, memory)) return nullptr;
    uint8_t* const stored = seq->writePos;
    // Without an element the slot keeps its old bytes, for the caller to fill through the returned
    // address.
    if (element) std::memcpy(stored, element, static_cast<size_t>(seq->elemSize));
    seq->writePos += seq->elemSize;
    ++seq->blockList->prev->count;
    ++seq->elemCount;
    return stored;
}

// Indices wrap once either way: of 5 elements, -1 gives the last and 6 the second, but 10 and -6
// give null.
void* fpkf_kfGetSeqElem(const KfdSeq* seq, int32_t index, KfdSeqBlock** out) {
    if (!seq) return nullptr;
    if (index < 0)
        index += seq->elemCount;
    else if (index >= seq->elemCount)
        index -= seq->elemCount;
    if (index < 0 || index >= seq->elemCount) return nullptr;
    KfdSeqBlock* block = seq->blockList;
    // Ends because the index is below the total; what remains counts from the block's start.
    for (; index >= block->count; block = block->next) index -= block->count;
    if (out) *out = block;
    return block->data + int64_t{index} * seq->elemSize;
}

KfdSeq* fpkf_kfClearSeq(KfdSeq* seq) {
    if (!seq || !seq->blockList) return seq;
    KfdSeqBlock* const last = seq->blockList->prev;
    // A spare block's count is how many elements fit; all but the last one are full.
    last->count = static_cast<int32_t>((seq->blockEnd - last->data) / seq->elemSize);
    // Opens the ring into a chain that runs on into the older spares.
    last->next = seq->spareBlocks;
    seq->spareBlocks = seq->blockList;
    seq->blockList = nullptr;
    seq->writePos = seq->blockEnd = nullptr;
    seq->elemCount = 0;
    return seq;
}

namespace {

struct Node {
    int32_t parent;
    int32_t rank;  ///< of a root; once its class has a number, ~number
};

int32_t rootOf(const Node* nodes, int32_t i) {
    while (nodes[i].parent != i) i = nodes[i].parent;
    return i;
}

void shortenPath(Node* nodes, int32_t i, int32_t root) {
    while (i != root) {
        const int32_t next = nodes[i].parent;
        nodes[i].parent = root;
        i = next;
    }
}

/// Hangs the smaller tree under the larger one and returns the common root.
int32_t join(Node* nodes, int32_t a, int32_t b) {
    // Both must be roots, and different ones: a root joined with itself would gain rank.
    if (nodes[a].rank > nodes[b].rank) std::swap(a, b);
    nodes[a].parent = b;
    nodes[b].rank += nodes[a].rank == nodes[b].rank;
    return b;
}

}  // namespace

// Labels count from 0 in the order in which classes first appear. If an allocation or push fails,
// the result is 0 and `*labels` stays null.
int32_t fpkf_kfPartitionSeq(PlatMemHandle memory, const KfdSeq* seq, KfdMemStorage* storage, KfdSeq** labels,
                            KfdIsEqual isEqual, void* user, int32_t isSet) {
    if (!labels || !seq || !isEqual) return 0;
    *labels = nullptr;
    if (!storage) storage = seq->storage;
    const int32_t count = seq->elemCount;
    const auto nodes = tov::Buf<Node>::alloc(count, memory);
    const auto elements = tov::Buf<const uint8_t*>::alloc(count, memory);
    KfdSeq* const out = fpkf_kfCreateSeq(0, sizeof(KfdSeq), sizeof(int32_t), storage, memory);
    if (!nodes || !elements || !out) return 0;

    for (int32_t i = 0; i < count; ++i) {
        const auto* const element = static_cast<const uint8_t*>(fpkf_kfGetSeqElem(seq, i, nullptr));
        int32_t first = 0;
        // In a set, a negative leading integer marks an unused element, which gets label -1 and no
        // class.
        if (isSet && seq->elemSize >= 4) std::memcpy(&first, element, sizeof first);
        nodes[i] = {i, 0};
        elements[i] = first < 0 ? nullptr : element;
    }
    for (int32_t i = 0; i < count; ++i) {
        if (!elements[i]) continue;
        int32_t root = rootOf(nodes.data(), i);
        // Both orders of a pair are tried, so a match in one is enough. Matches also chain: a with
        // b and b with c make one class.
        for (int32_t j = 0; j < count; ++j) {
            if (j == i || !elements[j] || !isEqual(elements[i], elements[j], user)) continue;
            const int32_t other = rootOf(nodes.data(), j);
            if (other != root) root = join(nodes.data(), root, other);
            shortenPath(nodes.data(), j, root);
            shortenPath(nodes.data(), i, root);
        }
    }

    int32_t classes = 0;
    for (int32_t i = 0; i < count; ++i) {
        int32_t label = -1;
        if (elements[i]) {
            int32_t& rank = nodes[rootOf(nodes.data(), i)].rank;
            // Joining is over, so the rank can hold the number. The first class stores ~0 = -1,
            // which is negative and so differs from a rank, and reads back as 0.
            if (rank >= 0) rank = ~classes++;
            label = ~rank;
        }
        if (!fpkf_kfSeqPush(out, &label, memory)) return 0;
    }
    *labels = out;
    return classes;
}
