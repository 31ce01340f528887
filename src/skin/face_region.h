// Each face is cut out of the picture with its surroundings, shrunk to a size that takes little time, and its
// mask pasted back.
#pragma once

#include "skin/toolkit/records.h"

namespace tov::skin {

enum class Chin { down, right, up, left };

constexpr Chin chinOf(int64_t angle) {
    return angle <= 45 || angle >= 315 ? Chin::down
           : angle <= 134              ? Chin::right
           : angle <= 225              ? Chin::up
                                       : Chin::left;
}
constexpr bool isSideways(int64_t angle) {
    return chinOf(angle) == Chin::right || chinOf(angle) == Chin::left;
}

/// From ear to ear.
constexpr int64_t faceSize(const __tag_rect& r, int64_t angle) {
    return isSideways(angle) ? int64_t{r.bottom} - r.top : int64_t{r.right} - r.left;
}

/// A face with its hair and neck, inside the image. Faces less than `tolerance` degrees from upright or from
/// a quarter turn count as such.
__tag_rect KSE_GetFaceRegionRect(const __tag_rect& face, int64_t angle, int width, int height, int tolerance);

/// By how much a region shrinks: from 1 on, at least by `least` unless the face would have fewer than 45
/// pixels. `weight` percent of it follow the size of the face more slowly.
float KSE_GetFaceZoomFactor(const __tag_rect& region, int64_t size, int64_t angle, int weight, float least);

/// The region in a new YUYV image. (BGR and 4:4:4 stay what they are.)
int32_t KSE_ZoomFaceRegion(PlatMemHandle memory, const MskdImg& image, const __tag_rect& region, MskdImg* out,
                           float scale);

/// Writes a face's mask into a rectangle of a larger one, wherever it is brighter. Positions have `bits`
/// behind the point.
void KSE_PasteFaceMask(const MskdMyImg& face, const __tag_rect& rect, Plane<uint8_t> mask, int bits = 8);

}  // namespace tov::skin
