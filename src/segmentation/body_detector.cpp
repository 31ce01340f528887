/*
 * Makes, asks and frees a detector that holds no more than a memory handle and an orientation,
 * which starts at 2. The engine lives in a block from PlatMemAlloc; the handle kept in it lets the
 * freeing function refuse a different one. A detection with valid pointers answers with a count of
 * 0.
 */
#include "segmentation/body_detector.h"

#include <new>

namespace tov {

struct BodyDetector {
    PlatMemHandle memory;
    uint8_t orientation;
};

Status Tovalin_HBD_InitEngine(PlatMemHandle memory, BodyDetector** engine) {
    if (!engine) return Status::invalid;
    void* block = PlatMemAlloc(memory, sizeof(BodyDetector));
    *engine = block ? new (block) BodyDetector{memory, 2} : nullptr;
    return block ? Status::ok : Status::noMemory;
}

Status Tovalin_HBD_UinitEngine(PlatMemHandle memory, BodyDetector** engine) {
    if (!engine || !*engine || (*engine)->memory != memory) return Status::invalid;
    PlatMemFree(memory, *engine);
    *engine = nullptr;
    return Status::ok;
}

Status Tovalin_HBD_SetOrt(BodyDetector* engine, uint8_t orientation) {
    if (!engine) return Status::invalid;
    engine->orientation = orientation;
    return Status::ok;
}

// Only `count` is written; the rectangles and values keep what they held.
Status Tovalin_HBD_Detection(BodyDetector* engine, const __tag_PXFR_OFFSCREEN* image, HbdResult* result) {
    if (!engine || !image || !result) return Status::invalid;
    result->count = 0;
    return Status::ok;
}

}  // namespace tov
