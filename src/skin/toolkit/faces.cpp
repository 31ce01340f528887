/*
 * Carries face rectangles and landmarks from one image scale to another, fits them to an image,
 * derives the tilt of a face from its eyes, and draws them for viewing. Resizing fills a second
 * record, while adjusting changes the caller's rectangles, points and angles in place. Drawing
 * works on a BGR copy of the picture, which is then converted back into the caller's image.
 */
#include <cmath>

#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_images.h"
#include "tovalin/toolkit/skin_math.h"

namespace {

using namespace tov::skin;
using tov::truncSat;

// The factor is in 1/1024 and the product has 64 bits, so large coordinates don't overflow before
// the shift.
int32_t scaled(int32_t at, int64_t factor) { return static_cast<int32_t>(at * factor >> 10); }

// The sums are taken in 64 bits, as two large coordinates could overflow 32.
__tag_point between(__tag_point a, __tag_point b) {
    return {static_cast<int32_t>((int64_t{a.x} + b.x) / 2), static_cast<int32_t>((int64_t{a.y} + b.y) / 2)};
}

/// The eyes, from the points of each layout; false when they aren't among them.
bool eyesOf(const MskdPoints& face, __tag_point& a, __tag_point& b) {
    // The number of points alone tells the layout. Four points give the eyes directly; in the
    // larger layouts each eye is the middle between two points.
    const __tag_point* const p = face.points;
    switch (face.count) {
        case 4:
            a = p[0];
            b = p[1];
            return true;
        case 16:
            a = between(p[0], p[3]);
            b = between(p[4], p[7]);
            return true;
        case 95:
            a = between(p[39], p[45]);
            b = between(p[51], p[57]);
            return true;
        default:
            return false;
    }
}

// Degrees counterclockwise from a to b; dy is turned round because rows count downwards. From
// (100, 100), a second eye at (200, 80) gives 11, and one at (200, 120) gives -11 + 360 = 349.
int64_t angleOf(__tag_point a, __tag_point b) {
    const int dx = b.x - a.x, dy = a.y - b.y;
    // Has to precede the division by dx. Two equal points also end here, with 270.
    if (dx == 0) return dy >= 1 ? 90 : 270;
    if (dy == 0) return dx >= 1 ? 0 : 180;
    const float slope = static_cast<float>(dy) / static_cast<float>(dx);
    const auto angle = static_cast<int64_t>(static_cast<double>(FATAN(slope) * 180) / M_PI);
    // The arctangent covers only the right half plane, so directions to the left are turned by 180
    // degrees, and those down to the right are brought up from negative values.
    return angle + (dx < 0 ? 180 : dy < 0 ? 360 : 0);
}

void paint(const MskdImg& bgr, __tag_rect r, tov::Bgr colour) {
    forPlaces(clipped(r, bgr.width, bgr.height), [&](int x, int y) {
        reinterpret_cast<tov::Bgr*>(bgr.plane[0] + int64_t{y} * bgr.pitch[0])[x] = colour;
    });
}

}  // namespace

int32_t kfvideomskd_FaceinfoResize(PlatMemHandle memory, const MskdFaceInfo* source,
                                   MskdFaceInfo* destination, float scaleX, float scaleY) {
    if (!source || !destination) return MSKD_NULL;
    // Written as negations so that NaN is refused along with zero and negative scales.
    if (!(scaleX > 0) || !(scaleY > 0)) return MSKD_INVALID;
    *destination = {};
    if (source->count < 1) {
        destination->count = source->count;
        return 0;
    }
    MSKD_TRY(kfvideomskd_FaceinfoCpy(memory, source, destination));
    // Coordinates are divided by the scale: 1.5 becomes 682 / 1024, and 300 turns into 199, as
    // both steps round down.
    const auto kx = truncSat<int32_t>(1024 / scaleX), ky = truncSat<int32_t>(1024 / scaleY);
    for (int64_t i = 0; i < destination->count; ++i) {
        __tag_rect& r = destination->rects[i];
        r = {scaled(r.left, kx), scaled(r.top, ky), scaled(r.right, kx), scaled(r.bottom, ky)};
        if (!destination->points) continue;
        const MskdPoints& set = destination->points[i];
        for (int32_t k = 0; k < set.count; ++k)
            set.points[k] = {scaled(set.points[k].x, kx), scaled(set.points[k].y, ky)};
    }
    return 0;
}

int32_t kfvideomskd_FaceinfoAdjust(const MskdFaceInfo* faces, int32_t width, int32_t height) {
    if (!faces) return MSKD_NULL;
    for (int64_t i = 0; faces->rects && i < faces->count; ++i) {
        __tag_rect& r = faces->rects[i];
        r = {within(r.left, width), within(r.top, height), within(r.right, width), within(r.bottom, height)};
        // Points are only fitted when there is also a list to take the angle; the rectangle has
        // been fitted by then in any case.
        if (!faces->points || !faces->points[i].points || !faces->angles) continue;
        const MskdPoints& set = faces->points[i];
        if (set.count < 1) continue;
        for (int32_t k = 0; k < set.count; ++k)
            set.points[k] = {within(set.points[k].x, width), within(set.points[k].y, height)};
        __tag_point a, b;
        // Computed from the points as already fitted above. A layout without known eyes gets 270.
        faces->angles[i] = eyesOf(set, a, b) ? angleOf(a, b) : 270;
    }
    return 0;
}

int32_t kfvideomskd_TransformRect(const __tag_rect* source, __tag_rect* destination, int32_t width,
                                  int32_t height, int32_t offsetX, int32_t offsetY, float scale) {
    if (!source || !destination || !(scale > 0)) return MSKD_NULL;
    const auto map = [=](int32_t at, int32_t offset) {
        return truncSat<int32_t>(static_cast<float>(int64_t{at} - offset) / scale);
    };
    // Right and bottom are exclusive and may reach the size itself. With offset 20, scale 2 and
    // width 200, a right edge of 500 maps to 240 and ends at 200.
    const auto end = [](int32_t at, int32_t size) { return std::max(std::min(at, size), 0); };
    *destination = {within(map(source->left, offsetX), width), within(map(source->top, offsetY), height),
                    end(map(source->right, offsetX), width), end(map(source->bottom, offsetY), height)};
    return 0;
}

int32_t kfvideomskd_DrawFeatures(PlatMemHandle memory, const MskdImg* image, const MskdFaceFeat* face,
                                 int32_t lineWidth, int32_t radius) {
    if (!image || !face) return MSKD_NULL;
    OwnPicture bgr(memory);
    MSKD_TRY(kfvideomskd_ImgCreate(memory, &bgr, MSKD_BGR, image->width, image->height));
    MSKD_TRY(kfvideomskd_ImgTrans(image, &bgr));
    const __tag_rect r = face->rect;
    const auto inside = [&](int x, int y) { return x >= 0 && x < bgr.width && y >= 0 && y < bgr.height; };
    // The frame is drawn only if both corners are pixels of the image; the points below are judged
    // one by one regardless.
    if (inside(r.left, r.top) && inside(r.right, r.bottom)) {
        constexpr tov::Bgr kGreen{0, 255, 0};
        // Bounded by the image size, so that the sums below can't overflow; a negative width draws
        // nothing.
        const int line = std::clamp(lineWidth, 0, std::max(bgr.width, bgr.height));
        paint(bgr, {r.left, r.top, r.right, r.top + line}, kGreen);
        // The bottom row itself is painted, so the end is one past it: with bottom 99 and a line
        // of 2, rows 98 and 99.
        paint(bgr, {r.left, r.bottom - line + 1, r.right, r.bottom + 1}, kGreen);
        paint(bgr, {r.left, r.top, r.left + line, r.bottom}, kGreen);
        paint(bgr, {r.right - line + 1, r.top, r.right + 1, r.bottom}, kGreen);
    }
    // A radius of 2 gives squares of 5 x 5 and 0 a single pixel; -1 makes the rectangle empty, so
    // negative radii draw no points.
    const int reach = std::clamp(radius, -1, std::max(bgr.width, bgr.height));
    for (int64_t i = 0; face->points && i < face->count; ++i) {
        const auto [x, y] = face->points[i];
        if (inside(x, y)) paint(bgr, {x - reach, y - reach, x + reach + 1, y + reach + 1}, {0, 0, 255});
    }
    return kfvideomskd_ImgTrans(&bgr, image);
}
