// One face of one image of a film.
#pragma once

#include "skin/engine.h"
#include "tovalin/toolkit/skin_geometry.h"

namespace tov::skin {

/// Finds the skin of a face in an image of a film, from what its slot knows if that is plausible, and pastes
/// it into `mask`, a working frame. Single pictures go other ways. Keeps its colours in the slot, or empties
/// it when the mask can't be a face.
int32_t KSE_ExtractFaceSkinStill(KseEngine& engine, const MskdFaceFeat& face, FaceSlot& slot,
                                 const MskdImg& image, Plane<uint8_t> mask);
/// The same from 95 points alone.
int32_t extractByLandmarks(KseEngine& engine, const MskdFaceFeat& face, const MskdImg& image,
                           Plane<uint8_t> mask);

}  // namespace tov::skin
