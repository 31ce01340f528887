// Aligned memory, the detector's one large block, and the headers of its images.
#include <algorithm>
#include <cstring>
#include <new>

#include "face/memory.h"

namespace {

// Bounds a single request, so sizes below it can be narrowed to 32 bits.
constexpr int64_t kMostBytes = int64_t{1} << 30;
constexpr uintptr_t kAlignment = 32;

int64_t imageBytes(int rowBytes, int height) { return int64_t{rowBytes} * height; }

/// Rounded up to whole words.
int64_t bytesPerRow(KfdSize size, uint32_t depth, int channels) {
    // The mask drops the sign flag of the depth. Ten pixels of 8 bits are 80 bits, hence three
    // words or 12 bytes.
    const int64_t bits = int64_t{size.width} * channels * (depth & 0x7fffffff);
    return (bits + 31) / 32 * 4;
}

/// With room for `data` bytes behind the header.
KfdImage* newHeader(KfdSize size, uint32_t depth, int channels, int64_t data, KfdMemManager* manager) {
    const int64_t rowBytes = bytesPerRow(size, depth, channels);
    // Sizes are judged here, before `rowBytes` is narrowed and before any memory is taken.
    if (!manager || size.width < 1 || size.height < 1 || channels < 1 || rowBytes > INT32_MAX) return nullptr;
    // The pool hands out multiples of four bytes; a header holds a pointer.
    if (manager->used % 8 && manager->capacity - manager->used >= 4) manager->used += 4;
    const int64_t bytes = (static_cast<int64_t>(sizeof(KfdImage)) + data + 7) / 8 * 8;
    if (bytes > kMostBytes) return nullptr;
    void* const block = fpkf_kfAllocMem(static_cast<int32_t>(bytes), manager);
    if (!block) return nullptr;
    return new (block) KfdImage{
        sizeof(KfdImage), size.width, size.height, depth, channels, static_cast<int32_t>(rowBytes), nullptr};
}

}  // namespace

// Returns memory at a multiple of 32 and keeps the address to be freed just before it. With
// pointers of 8 bytes, a raw block at 1000 has `start` at 1008 and `aligned` at 1024, and the raw
// address lies at 1016. The extra 48 bytes cover the pointer and up to 31 bytes of shift.
void* fpkf_kfAlloc(int64_t size, PlatMemHandle memory) {
    if (size < 0 || size > kMostBytes) return nullptr;
    auto* const raw = static_cast<uint8_t*>(PlatMemAlloc(memory, size + (size < 4096 ? 48 : 80)));
    if (!raw) return nullptr;
    uint8_t* const start = raw + sizeof(void*);
    uint8_t* const aligned =
        start + (kAlignment - reinterpret_cast<uintptr_t>(start) % kAlignment) % kAlignment;
    std::memcpy(aligned - sizeof(void*), &raw, sizeof(void*));
    return aligned;
}

void fpkf_kfFree(void** pointer, PlatMemHandle memory) {
    // The word before the pointer is read as the raw address, so it must come from fpkf_kfAlloc.
    // One that isn't a multiple of 32 can't, and is left as it is.
    if (!pointer || !*pointer || reinterpret_cast<uintptr_t>(*pointer) % kAlignment) return;
    void* raw;
    std::memcpy(&raw, static_cast<uint8_t*>(*pointer) - sizeof(void*), sizeof(void*));
    PlatMemFree(memory, raw);
    *pointer = nullptr;
}

// The record and its pool share one block, the pool right behind the record, so a single free
// returns both.
KfdMemManager* fpkf_kfCreateMemManager(int32_t capacity, PlatMemHandle memory) {
    if (capacity < 1) return nullptr;
    void* const block = PlatMemAlloc(memory, int64_t{sizeof(KfdMemManager)} + capacity);
    if (!block) return nullptr;
    return new (block)
        KfdMemManager{static_cast<uint8_t*>(block) + sizeof(KfdMemManager), memory, 0, capacity};
}

void* fpkf_kfAllocMem(int32_t size, KfdMemManager* manager) {
    if (!manager || size < 0) return nullptr;
    const int64_t bytes = (int64_t{size} + 3) / 4 * 4;
    // A request that no longer fits gets a block of its own and leaves `used` alone.
    // fpkf_kfDestroyMemManager doesn't free such a block.
    if (manager->capacity - manager->used < bytes) return fpkf_kfAlloc(size, manager->mem);
    void* const block = manager->base + manager->used;
    manager->used += static_cast<int32_t>(bytes);
    return block;
}

// Images placed in the pool end with it, so pointers to them must not be used afterwards.
void fpkf_kfDestroyMemManager(KfdMemManager** manager) {
    if (!manager || !*manager) return;
    PlatMemFree((*manager)->mem, *manager);
    *manager = nullptr;
}

KfdImage* fpkf_kfCreateImage(KfdSize size, uint32_t depth, int32_t channels, KfdMemManager* manager) {
    // The clamps keep the product within 64 bits for senseless sizes too, which newHeader turns
    // down only later.
    const int64_t data = imageBytes(
        static_cast<int>(std::min<int64_t>(bytesPerRow(size, depth, std::max(channels, 0)), INT32_MAX)),
        std::max(size.height, 0));
    KfdImage* const image = newHeader(size, depth, channels, data, manager);
    // The pixels follow the header in the same block and live as long as it does.
    if (image) image->pixels = reinterpret_cast<uint8_t*>(image + 1);
    return image;
}

// `data` stays the caller's; only the header takes memory from the manager.
KfdImage* fpkf_kfCreateImageHeader(KfdSize size, uint32_t depth, int32_t channels, void* data,
                                   KfdMemManager* manager) {
    KfdImage* const image = newHeader(size, depth, channels, 0, manager);
    if (image) image->pixels = static_cast<uint8_t*>(data);
    return image;
}

void fpkf_kfReleaseImage(KfdImage** image, PlatMemHandle memory) {
    fpkf_kfFree(reinterpret_cast<void**>(image), memory);
}

void fpkf_kfReleaseImageHeader(KfdImage** image, PlatMemHandle memory) { fpkf_kfReleaseImage(image, memory); }

namespace tov {

int64_t managedImageBytes(KfdSize size, uint32_t depth) {
    const int64_t rowBytes = bytesPerRow(size, depth, 1);
    // The 16 bytes cover what newHeader may add: 4 before the header and up to 7 behind the
    // pixels.
    return static_cast<int64_t>(sizeof(KfdImage)) + rowBytes * size.height + 16;
}

}  // namespace tov
