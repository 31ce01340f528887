// What the matcher knows better than the mask of people.
#pragma once

#include "engine/subject/face_region.h"

namespace tov {

/// Marks with 255 what surely lies behind people, though the mask may count it as theirs: the network sees no
/// depth, and takes things beside a shoulder for a part of it. Far pixels with structure to match by must be
/// in one piece with others outside of the mask, as a far spot on a person is a mismatch. Surfaces without
/// structure are judged whole: more than half must lie outside. Holes belong to them unless the mask is sure.
/// Needs a face; `evidence.background` isn't read.
Status findBackground(const PeopleEvidence& evidence, Plane<const uint8_t> map, Plane<uint8_t> background);

}  // namespace tov
