// Faces, extra regions and bodies in working-image pixels: built once per depth request, then turned with
// the images.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// The lists as the passes receive them; an empty list stays null.
struct SubjectLists {
    Faces faces;
    RectListView extras, bodies;
};

/// Takes over the caller's lists, scaled by `scale`: at most 16 faces, largest first, each with at most one
/// body, 10 extra regions that aren't a face, and 5 bodies. Invalid without a main image.
Status prepareFaceList(TovZvkContext& context, const __tag_PXFR_OFFSCREEN* mainImage,
                       const DisparityInputInfo& info, float scale);

/// Turns a rectangle clockwise with an image of this size, by 90, 180 or 270 degrees.
__tag_rect turnedRect(const __tag_rect& rect, MatSize image, int degree);

/// Turns the lists clockwise by `degree`, as the working images are.
SubjectLists rotateFaceList(TovZvkContext& context, int degree);

/// Turns the faces back into the caller's orientation. `map` is the depth map's size before it is turned.
void zvkRotateFaceListBack(WorkFaceList& faces, MatSize map, int degree);

/// Grows a face by fractions of its own size to its left, right, head side and chin side. `inner` is the
/// result inside the image, `outer` has `margin` pixels more on each side.
struct FaceGrowth {
    float left, right, head, chin;
};
void expandFaceRect(const Face& face, FaceGrowth growth, int margin, MatSize image, __tag_rect& inner,
                    __tag_rect& outer);

/// 0 for a rectangle that is inside out.
int64_t areaOf(const __tag_rect& rect);

/// Whether more than half of the smaller one lies on the other.
bool coverEachOther(const __tag_rect& a, const __tag_rect& b);

/// Grows a rectangle by `factor` times its size on each side, inside the image.
__tag_rect expandRectByFactor(const __tag_rect& rect, MatSize image, float factor);

}  // namespace tov
