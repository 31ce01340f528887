// The detector of people's bodies. No model is built in: it can be made and asked, and finds nobody.
#pragma once

#include "base/status.h"
#include "tovalin/memory.h"

namespace tov {

struct BodyDetector;

struct HbdResult {
    __tag_rect rects[100];
    int32_t count;
    int32_t values[100];
};

Status Tovalin_HBD_InitEngine(PlatMemHandle memory, BodyDetector** engine);
/// Frees the engine and sets the pointer to null. `memory` is the one it was made with.
Status Tovalin_HBD_UinitEngine(PlatMemHandle memory, BodyDetector** engine);
/// How the next image is turned: 2 to 6.
Status Tovalin_HBD_SetOrt(BodyDetector* engine, uint8_t orientation);
Status Tovalin_HBD_Detection(BodyDetector* engine, const __tag_PXFR_OFFSCREEN* image, HbdResult* result);

}  // namespace tov
