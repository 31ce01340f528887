/*
 * Works out the surroundings of a face, how far to shrink them, and the picture that results; a
 * mask made from that picture is later written back with KSE_PasteFaceMask. FacePart::cut runs the
 * first three steps in order, since the scale depends on the region and the picture on both.
 * Angles are in degrees, with 0 for a chin that points down and 90 for one that points right.
 */
#include "skin/face_region.h"

#include <cmath>
#include <cstdlib>

#include "skin/toolkit/chroma_layout.h"
#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_images.h"
#include "tovalin/toolkit/skin_math.h"

namespace tov::skin {
namespace {

/// Moves the edges outwards. Callers' rectangles may lie anywhere.
__tag_rect grown(const __tag_rect& r, int64_t left, int64_t top, int64_t right, int64_t bottom) {
    // The sums are made in 64 bits and then clamped, so edges near the limits of int can't wrap
    // round.
    const auto at = [](int64_t x) { return static_cast<int>(clampTo<int64_t>(x, INT32_MIN, INT32_MAX)); };
    return {at(r.left - left), at(r.top - top), at(r.right + right), at(r.bottom + bottom)};
}

/// By fixed shares of the rectangle: more towards the chin than towards the hair.
__tag_rect growStraight(const __tag_rect& r, Chin chin) {
    // A face from (200, 200) to (300, 300) with its chin down becomes (175, 140) to (325, 400): a
    // quarter at each side, 0.6 above and the whole height below.
    const int64_t w = int64_t{r.right} - r.left, h = int64_t{r.bottom} - r.top;
    const auto part = [](double share, int64_t size) {
        return static_cast<int64_t>(share * static_cast<double>(size));
    };
    const int64_t sideX = part(0.25, w), sideY = part(0.25, h), hairX = part(0.6, w), hairY = part(0.6, h);
    switch (chin) {
        case Chin::down:
            return grown(r, sideX, hairY, sideX, h);
        case Chin::up:
            return grown(r, sideX, h, sideX, hairY);
        case Chin::right:
            return grown(r, hairX, sideY, w, sideY);
        case Chin::left:
            break;
    }
    return grown(r, w, sideY, hairX, sideY);
}

/// By the length of the face towards the chin and a third of it towards the hair.
__tag_rect growAslant(const __tag_rect& r, int64_t angle) {
    const auto w = static_cast<float>(int64_t{r.right} - r.left),
               h = static_cast<float>(int64_t{r.bottom} - r.top);
    const auto turn = static_cast<float>(static_cast<double>(angle) * M_PI / 180);
    // `corner` is the angle at which a line through the centre meets a corner of the rectangle.
    // Beyond it the line leaves through the left and right sides, so its length follows from the
    // width. Choosing by this angle also keeps the divisor away from 0.
    const float sine = FSIN(turn), cosine = FCOS(turn), corner = FATAN(w / h);
    const auto pi = static_cast<float>(M_PI);
    const bool flat = (turn > corner && turn < pi - corner) || (turn > pi + corner && turn < 2 * pi - corner);
    const float length = flat ? w / std::fabs(sine) : h / std::fabs(cosine);
    const double back = length * (-1.0 / 3);
    // Gives the shift towards the hair and that towards the chin, smaller first, whatever the sign
    // of the direction. A square of 100 at 30 degrees has a length of about 115, so it grows by
    // some 57 to the right, 19 to the left, 100 down and 33 up.
    const auto shifts = [=](float direction) {
        return std::minmax({truncSat<int>(back * direction), truncSat<int>(length * direction)});
    };
    const auto x = shifts(sine), y = shifts(cosine);
    return grown(r, -int64_t{x.first}, -int64_t{y.first}, x.second, y.second);
}

}  // namespace

__tag_rect KSE_GetFaceRegionRect(const __tag_rect& face, int64_t angle, int width, int height,
                                 int tolerance) {
    bool straight = false;
    // Both 0 and 360 are tried, so that 355 degrees is as near to upright as 5.
    for (int right = 0; right <= 360; right += 90) straight |= std::llabs(angle - right) < tolerance;
    const __tag_rect r = straight ? growStraight(face, chinOf(angle)) : growAslant(face, angle);
    return {std::max(r.left, 0), std::max(r.top, 0), std::min(r.right, width - 1),
            std::min(r.bottom, height - 1)};
}

// With a size of 260 and weight 0, byFace is 260 / 65 = 4; with weight 50 it is (50 + 200) / 100 =
// 2.5. byArea is the scale that leaves 20000 pixels of the region. The largest demand wins, up to
// 260 / 45, about 5.8, and a small face is never enlarged.
float KSE_GetFaceZoomFactor(const __tag_rect& region, int64_t size, int64_t angle, int weight, float least) {
    const float slow = std::max(static_cast<float>(size / 300), 1.0f);
    const auto over = [=](double pixels) { return static_cast<float>(static_cast<double>(size) / pixels); };
    const auto share = static_cast<float>(weight);
    const float byFace = (slow * share + over(65) * (100 - share)) / 100;
    int64_t width = region.right - region.left, height = region.bottom - region.top;
    if (angle >= 20 && angle <= 340) kfvideomskd_GetRolledSize(width, height, angle, &width, &height);
    const float byArea = FSQRT(static_cast<float>(width * height) / 20000);
    return std::max(std::min(std::max({byArea, byFace, least}), over(45)), 1.0f);
}

int32_t KSE_ZoomFaceRegion(PlatMemHandle memory, const MskdImg& image, const __tag_rect& region, MskdImg* out,
                           float scale, int64_t format) {
    if (format == MSKD_YUYV && chromaOf(image.format).planes == 0)
        return kfvideomskd_ImgLocZoom(memory, &image, &region, out, scale);
    // Shrinks in the image's own format first, so that only the small picture has to be converted.
    OwnPicture part(memory);
    MSKD_TRY(kfvideomskd_ImgLocZoom(memory, &image, &region, &part, scale));
    MSKD_TRY(kfvideomskd_ImgCreate(memory, out, format, part.width, part.height));
    return kfvideomskd_ImgTrans(&part, out);
}

int32_t FacePart::cut(const MskdImg& image, const __tag_rect& face, int64_t angle, int64_t size, float least,
                      const Settings& settings) {
    region = KSE_GetFaceRegionRect(face, angle, image.width, image.height, settings.tolerance);
    scale = KSE_GetFaceZoomFactor(region, size, angle, settings.weight, least);
    return KSE_ZoomFaceRegion(picture.memory, image, region, &picture, scale, settings.format);
}

void KSE_PasteFaceMask(const MskdMyImg& face, const __tag_rect& rect, Plane<uint8_t> mask, int bits) {
    if (rect.right <= rect.left || face.width < 1) return;
    const int one = 1 << bits;
    // Pixels of the face for one of the mask, in fixed point; the width decides for both
    // directions. A face 50 wide in a rectangle of 200 gives 256 / 4 = 64, and column 10 reads
    // (128 + 640) >> 8 = 3.
    const int64_t step = truncSat<int>(static_cast<float>(one) / (static_cast<float>(rect.right - rect.left) /
                                                                  static_cast<float>(face.width)));
    const __tag_rect r{within(rect.left, mask.width), within(rect.top, mask.height),
                       std::clamp(rect.right, 0, mask.width), std::clamp(rect.bottom, 0, mask.height)};
    const auto from = bytesOf(face);
    forPlaces(r, [&](int x, int y) {
        const int64_t fx = (one / 2 + (x - r.left) * step) >> bits,
                      fy = (one / 2 + (y - r.top) * step) >> bits;
        // Rounding can lead past the end: in the same example column 198 would read 50, so it is
        // left as it was.
        if (fx >= from.width || fy >= from.height) return;
        uint8_t& pixel = mask.at(x, y);
        pixel = std::max(pixel, from.at(static_cast<int>(fx), static_cast<int>(fy)));
    });
}

}  // namespace tov::skin
