// The engine that outlines people. No model is built in: an engine can be made and asked, and finds nobody.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/memory.h"

namespace tov {

struct SegEngine;

/// `model` is 1 to 9999. Invalid when `*engine` already holds an engine.
Status KSEG_Init(PlatMemHandle memory, int32_t model, SegEngine** engine);

/// Frees the engine and sets the pointer to null.
void KSEG_Uninit(SegEngine** engine);

/// The size of the mask that KSEG_DoSegment writes; 0 x 0 without a model.
Status KSEG_GetSegWHC(const SegEngine* engine, int32_t* width, int32_t* height, int32_t* channels);

/// Writes how much each pixel of the B, G, R image belongs to a person, 0 to 255.
Status KSEG_DoSegment(SegEngine* engine, Plane<const uint8_t> image, Plane<uint8_t> mask);

}  // namespace tov
