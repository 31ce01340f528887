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

/// The region in a new image, YUYV or 4:4:4. (For YUYV, images without chroma planes stay what they are.)
int32_t KSE_ZoomFaceRegion(PlatMemHandle memory, const MskdImg& image, const __tag_rect& region, MskdImg* out,
                           float scale, int64_t format = MSKD_YUYV);

/// A face that was cut out of an image, with its surroundings.
struct FacePart {
    struct Settings {
        int tolerance;   ///< see KSE_GetFaceRegionRect
        int weight = 0;  ///< see KSE_GetFaceZoomFactor
        int64_t format = MSKD_YUYV;
    };

    __tag_rect region{};  ///< in the image
    float scale = 1;      ///< pixels of the image for one of the picture
    OwnPicture picture;

    explicit FacePart(PlatMemHandle memory) : picture(memory) {}
    /// `least` is the smallest scale that is worth while: that of the mask in which the face ends.
    int32_t cut(const MskdImg& image, const __tag_rect& face, int64_t angle, int64_t size, float least,
                const Settings& settings);
};

/// Writes a face's mask into a rectangle of a larger one, wherever it is brighter. Positions have `bits`
/// behind the point.
void KSE_PasteFaceMask(const MskdMyImg& face, const __tag_rect& rect, Plane<uint8_t> mask, int bits = 8);

}  // namespace tov::skin
