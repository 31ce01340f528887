/*
 * Brings a portrait network's answer into the working image and fits it to the picture.
 * segMaskToDisparityFrame turns the answer back and scales it into its rectangle. The refining
 * functions then rework such a mask in place: a dilated copy is filtered along the colours,
 * weighted by the network's own values, smoothed by a median and put through a tone table. Regions
 * named by the caller are treated twice on the way, by keepOutline before the filter and by
 * keepGaps after the median. rotateResultBack and faceGuidedPass stand apart: one undoes a turn,
 * the other writes people into a luma plane.
 */
#include "engine/subject/portrait_mask.h"

#include <algorithm>
#include <utility>

#include "engine/filters/guided_filter.h"
#include "engine/filters/median.h"
#include "engine/subject/face_list.h"
#include "engine/subject/layer.h"
#include "mat/box_filter.h"
#include "mat/image_desc.h"
#include "mat/masks.h"
#include "mat/regions.h"
#include "mat/resize.h"
#include "mat/rotate.h"

namespace tov {
namespace {

/// Makes faint parts fainter and sure ones surer.
constexpr uint8_t kTone[256] = {
    0,   0,   0,   1,   1,   1,   1,   2,   2,   2,   2,   2,   2,   2,   3,   3,   3,   4,   4,   4,
    5,   5,   6,   6,   7,   7,   8,   8,   8,   9,   9,   10,  11,  11,  12,  13,  13,  14,  15,  16,
    17,  18,  19,  20,  21,  22,  23,  24,  25,  26,  27,  28,  29,  30,  32,  33,  35,  36,  37,  38,
    39,  40,  41,  42,  43,  44,  46,  47,  48,  49,  50,  51,  53,  54,  55,  56,  57,  59,  60,  62,
    63,  64,  65,  67,  68,  69,  70,  71,  73,  74,  75,  76,  78,  79,  80,  81,  83,  84,  86,  87,
    89,  90,  92,  93,  95,  96,  98,  99,  100, 102, 103, 104, 105, 107, 108, 109, 110, 112, 113, 114,
    116, 117, 118, 120, 121, 122, 123, 125, 126, 127, 129, 130, 132, 133, 134, 136, 137, 139, 140, 141,
    143, 144, 146, 147, 148, 150, 151, 152, 154, 155, 156, 158, 159, 160, 162, 163, 165, 166, 167, 169,
    170, 171, 173, 174, 176, 177, 179, 180, 182, 183, 185, 186, 188, 189, 191, 192, 194, 195, 197, 198,
    199, 201, 202, 204, 205, 207, 208, 210, 211, 212, 214, 215, 216, 217, 218, 219, 221, 222, 223, 224,
    225, 227, 228, 230, 231, 232, 233, 235, 236, 237, 238, 239, 240, 241, 242, 243, 244, 245, 246, 246,
    247, 248, 248, 249, 250, 250, 251, 251, 252, 252, 253, 253, 253, 254, 254, 254, 254, 254, 254, 254,
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
};

// Borrows the plane's pixels, so the result mustn't outlive them. The const is cast away because
// the struct holds pointers to mutable bytes.
__tag_PXFR_OFFSCREEN colourImage(Plane<const Bgr> p) {
    return {TOV_BGR888,
            p.width,
            p.height,
            {reinterpret_cast<uint8_t*>(const_cast<Bgr*>(p.data))},
            {static_cast<int32_t>(p.pitch)}};
}

/// The region, grown by a fifth, and by 4 pixels more.
void grownRegion(const __tag_rect& region, MatSize image, __tag_rect& inner, __tag_rect& outer) {
    inner = expandRectByFactor(region, image, 0.2f);
    outer = {std::max(inner.left - 4, 0), std::max(inner.top - 4, 0),
             std::min(inner.right + 4, image.width - 1), std::min(inner.bottom + 4, image.height - 1)};
}

/// Takes the mask as it is, instead of its dilation, inside a region.
Status keepOutline(QcvParallelPool* pool, const __tag_rect& region, Plane<const uint8_t> mask,
                   Plane<uint8_t> dilated) {
    __tag_rect inner, outer;
    grownRegion(region, {mask.width, mask.height}, inner, outer);
    const int w = outer.right - outer.left, h = outer.bottom - outer.top;
    if (w < 1 || h < 1) return Status::ok;
    Layer weight, soft;
    TOV_TRY(weight.make(w, h));
    TOV_TRY(soft.make(w, h));
    // Full weight inside, none in the 4 pixel margin. The box filter of 2 makes a ramp of that
    // step which has run out before the window ends, so the blend leaves no seam, save where the
    // image itself ends.
    weight.each([&](int x, int y) {
        const int px = outer.left + x, py = outer.top + y;
        return px >= inner.left && px < inner.right && py >= inner.top && py < inner.bottom ? 255 : 0;
    });
    TOV_TRY(boxFilter(pool, weight.plane(), soft.plane(), 2));
    // A view into the dilation, both source and target of the blend, so the result lands in the
    // caller's plane.
    const Plane<uint8_t> part = dilated.window(outer.left, outer.top, w, h);
    alphaBlendByMask(pool, part, mask.window(outer.left, outer.top, w, h), part, soft.plane());
    return Status::ok;
}

/// Where a closing raises the mask, takes it back as it was before the median.
Status keepGaps(QcvParallelPool* pool, const __tag_rect& region, Plane<const uint8_t> before,
                Plane<uint8_t> median) {
    __tag_rect inner, outer;
    grownRegion(region, {before.width, before.height}, inner, outer);
    const int w = outer.right - outer.left, h = outer.bottom - outer.top;
    if (w < 1 || h < 1) return Status::ok;
    const Plane<const uint8_t> was = before.window(outer.left, outer.top, w, h);
    Layer closed;
    TOV_TRY(closed.makeFrom(was));
    // Dilating and then eroding fills dark gaps too narrow for the 5x5 window, so closed rises
    // above was just there.
    closed.apply(pool, dilate5x5);
    closed.apply(pool, erode5x5);
    for (int y = 0; y < h; ++y) {
        for (int x = 0; x < w; ++x) {
            // The rise, capped at 32, is the old value's share in 32nds. With was 40, closed 56
            // and median 60 it is 16, and the pixel becomes (16 * 40 + 16 * 60) >> 5 = 50. From a
            // rise of 32 on, the old value returns in full.
            const int d = std::clamp(closed.at(x, y) - was.at(x, y), 0, 32);
            uint8_t& p = median.at(outer.left + x, outer.top + y);
            p = static_cast<uint8_t>((d * was.at(x, y) + (32 - d) * p) >> 5);
        }
    }
    return Status::ok;
}

/// Undoes a clockwise turn.
Status rotatePlaneByAngle(QcvParallelPool* pool, const ImageMat& mask, int angle, ImageMat& back) {
    // The remainder keeps an angle of 0 at 0 instead of 360; 90 becomes 270.
    return rotateMat(pool, (360 - angle) % 360, mask, back);
}

}  // namespace

Status segMaskToDisparityFrame(QcvParallelPool* pool, const ImageMat& netMask, Head head,
                               const __tag_rect& rect, Plane<uint8_t> mask, ImageMat& turned) {
    // Clearing comes first because the resize writes just the rectangle, and because a rectangle
    // that doesn't fit ends the call with ok and an empty mask.
    for (int y = 0; y < mask.height; ++y) std::fill_n(mask.row(y), mask.width, uint8_t{0});
    TOV_TRY(rotatePlaneByAngle(pool, netMask, uprightTurn(head), turned));
    const int w = rect.right - rect.left, h = rect.bottom - rect.top;
    if (rect.left < 0 || rect.top < 0 || w < 1 || h < 1 || rect.right > mask.width ||
        rect.bottom > mask.height)
        return Status::ok;
    return resizeBilinear(pool, std::as_const(turned).plane(), mask.window(rect.left, rect.top, w, h));
}

Status refineSegMaskGuided(QcvParallelPool* pool, Plane<const Bgr> colour, Plane<uint8_t> mask) {
    return refineSegMaskGuidedRegions(pool, colour, {}, mask);
}

Status refineSegMaskGuidedRegions(QcvParallelPool* pool, Plane<const Bgr> colour, const RectListView& regions,
                                  Plane<uint8_t> mask) {
    Layer dilated, refined, median;
    // The mask itself stays untouched until the last loop, since keepOutline and the weighting
    // below still need the network's values.
    TOV_TRY(dilated.makeFrom(mask));
    TOV_TRY(refined.make(mask.width, mask.height));
    TOV_TRY(median.make(mask.width, mask.height));
    dilated.apply(pool, dilate3x3);
    for (int i = 0; i < regions.count; ++i)
        TOV_TRY(keepOutline(pool, regions.rects[i], mask, dilated.plane()));

    GuidedFilterHandle filter;
    TOV_TRY(guidedFilterInit(filter, pool, colourImage(colour),
                             {.radius = 2, .eps = 6.5025f, .mode = 2, .subsample = 2}));
    TOV_TRY(
        guidedFilterProcess(filter, pool, rawAsGrayImage(dilated.plane()), rawAsGrayImage(refined.plane())));
    // The network's value m is a gate: from 128 on, the larger of both values passes whole; below
    // that it shrinks with m. With m 64 and refined 100 the result is (100 * 64 + 64) >> 7 = 50.
    // An m of 0 gives 0, so the dilation can't add people where the network saw none.
    refined.each([&](int x, int y) {
        const int m = mask.at(x, y);
        return (std::max<int>(refined.at(x, y), m) * std::min(m, 128) + 64) >> 7;
    });
    TOV_TRY(medianFilter(pool, refined.plane(), median.plane(), 5));
    for (int i = 0; i < regions.count; ++i)
        TOV_TRY(keepGaps(pool, regions.rects[i], refined.plane(), median.plane()));
    for (int y = 0; y < mask.height; ++y)
        for (int x = 0; x < mask.width; ++x) mask.at(x, y) = kTone[median.at(x, y)];
    return Status::ok;
}

Status rotateResultBack(QcvParallelPool* pool, int degree, MatSize turned, ImageMat& mask, __tag_rect& rect) {
    // The size is that of the image in which the rectangle lies now. turnedRect wants the inverse
    // angle, while zvkRotateMatBack takes the original one.
    rect = turnedRect(rect, turned, (360 - degree) % 360);
    return zvkRotateMatBack(pool, degree, mask);
}

Status faceGuidedPass(Plane<const uint8_t> person, Faces faces, Plane<uint8_t> luma) {
    constexpr uint8_t kOwn = 128;
    Layer label;
    if (faces.size() == 1) {
        TOV_TRY(label.make(luma.width, luma.height));
        __tag_rect r, outer;
        expandFaceRect(faces[0], {0.65f, 0.65f, 0.8f, 0.4f}, 4, {luma.width, luma.height}, r, outer);
        // Person pixels in a box grown around the face. The fill from the face's centre marks
        // those connected to it as kOwn, so someone else in the box who doesn't touch this person
        // is still lifted.
        label.each([&](int x, int y) {
            return x >= r.left && x < r.right && y >= r.top && y < r.bottom && person.at(x, y) != 0 ? 255 : 0;
        });
        FloodFill fill(label.plane());
        const __tag_rect& f = faces[0].rect;
        fill({(f.left + f.right) >> 1, (f.top + f.bottom) >> 1}, kOwn, 8);
        if (!fill) return Status::noMemory;
    }
    for (int y = 0; y < luma.height; ++y) {
        for (int x = 0; x < luma.width; ++x) {
            const int m = person.at(x, y);
            uint8_t& p = luma.at(x, y);
            // The layer is made for a single face only, so the size test must come before the look
            // at the label.
            const bool lifted = m != 0 && (faces.size() != 1 || label.at(x, y) != kOwn);
            // With m 255 and p 100 a lifted pixel becomes 50 + 127 = 177, any other 50. Halving
            // makes the room for that. In the dark, 3 * m >> 4 sets a floor, 47 for m 255.
            p = static_cast<uint8_t>(lifted ? std::min((std::max<int>(p, 3 * m >> 4) >> 1) + (m >> 1), 255)
                                            : p >> 1);
        }
    }
    return Status::ok;
}

}  // namespace tov
