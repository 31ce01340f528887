/*
 * Keeps a small engine object in memory from the caller's handle, reports a mask size of 0 x 0 and
 * clears any mask it is given to fill.
 */
#include "segmentation/portrait_segmentation.h"

#include <cstring>
#include <new>

namespace tov {

struct SegEngine {
    PlatMemHandle memory;
    int32_t model;
};

Status KSEG_Init(PlatMemHandle memory, int32_t model, SegEngine** engine) {
    if (!engine || *engine || model < 1 || model > 9999) return Status::invalid;
    void* block = PlatMemAlloc(memory, sizeof(SegEngine));
    if (!block) return Status::noMemory;
    *engine = new (block) SegEngine{memory, model};
    return Status::ok;
}

void KSEG_Uninit(SegEngine** engine) {
    if (!engine || !*engine) return;
    // The block goes back to the memory handle that it came from, which the engine keeps for this.
    PlatMemFree((*engine)->memory, *engine);
    *engine = nullptr;
}

Status KSEG_GetSegWHC(const SegEngine* engine, int32_t* width, int32_t* height, int32_t* channels) {
    if (!engine || !width || !height || !channels) return Status::invalid;
    *width = *height = *channels = 0;
    return Status::ok;
}

Status KSEG_DoSegment(SegEngine* engine, Plane<const uint8_t>, Plane<uint8_t> mask) {
    if (!engine) return Status::invalid;
    // Only the mask's own width is cleared in each row; a height of 0 writes nothing.
    for (int y = 0; y < mask.height; ++y) std::memset(mask.row(y), 0, static_cast<size_t>(mask.width));
    return Status::ok;
}

}  // namespace tov
