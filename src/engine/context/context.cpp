/*
 * Carries the places stored with a depth map, its mask rectangle and the face rectangles, over to
 * another image size.
 */
#include "engine/context/context.h"

namespace tov {

void Depth::movePlaces(MatSize from, MatSize to) {
    const auto move = [&](__tag_rect& r) {
        // Multiplies in 64 bits before dividing: 101 from 640 to 320 gives 50.
        const auto scaled = [](int32_t x, int a, int b) { return static_cast<int32_t>(int64_t{x} * b / a); };
        r = withinReach({scaled(r.left, from.width, to.width), scaled(r.top, from.height, to.height),
                         scaled(r.right, from.width, to.width), scaled(r.bottom, from.height, to.height)});
    };
    move(segMaskRect);
    for (int i = 0; i < faces.faceCount; ++i) move(faces.face[i].rect);
}

}  // namespace tov
