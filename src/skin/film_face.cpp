/*
 * Finds the skin of one face in an image of a film and pastes it into a mask of the whole frame.
 * The usual way cuts out and zooms the part around the face and mattes it, beginning from the
 * previous mask and the colours in the slot, or from the picture alone without such a history. A
 * plausible result adds its colours to the slot and so steers the next image; any other empties
 * the slot. The second way draws the mask from eleven landmarks and uses no slot. Coordinates pass
 * between three frames: image, cut part and mask.
 */
#include "skin/film_face.h"

#include <cstdlib>

#include "skin/face_region.h"
#include "tovalin/toolkit/skin_images.h"
#include "tovalin/toolkit/skin_matting.h"

namespace tov::skin {
namespace {

// Steps per colour channel, so a histogram has 32 * 32 * 32 = 32768 counters.
constexpr int kBins = 32;

float ratioOf(int a, int b) { return static_cast<float>(a) / static_cast<float>(b); }

/// A rectangle of the image in a frame of another size, or in a part that was cut out.
__tag_rect placed(const __tag_rect& r, int width, int height, float scale, int x = 0, int y = 0) {
    __tag_rect out{};
    kfvideomskd_TransformRect(&r, &out, width, height, x, y, scale);
    return out;
}

/// The mask of the image before where the face has gone since then, as far as it lies in the part. Both
/// rectangles are in pixels of that mask.
void warpPrevious(const FaceHistory& history, Plane<const uint8_t> before, const __tag_rect& faceNow,
                  const __tag_rect& part, Plane<uint8_t> prior) {
    // Pixels of the old mask for each pixel of prior; most is ten pixels of prior in that unit.
    const float step = ratioOf(part.right - part.left, prior.width);
    const int most = truncSat<int>(10 * step);
    const auto shift = [=](int a, int b, int oldA, int oldB) {
        const float moved = static_cast<float>(a + b) / 2 - static_cast<float>((oldA + oldB) / 2);
        return std::min(2 * truncSat<int>(moved) / 3, most);
    };
    // history.rect has to be in pixels of the old mask too. The shift is two thirds of the
    // centre's movement: from 100 to 112 gives 2 * 12 / 3 = 8.
    const int dx = shift(faceNow.left, faceNow.right, history.rect.left, history.rect.right),
              dy = shift(faceNow.top, faceNow.bottom, history.rect.top, history.rect.bottom);
    // Fixed point with 16 bits of fraction: a step of 1.5 becomes 98304, and x = 3 gives 294912 >>
    // 16 = 4. Both axes use this one step, taken from the widths.
    const auto increment = truncSat<int64_t>(65536 * step);
    forPlacesOf(prior, [&](int x, int y) {
        const int sx = within(part.left + (x * increment >> 16) - dx, before.width),
                  sy = within(part.top + (y * increment >> 16) - dy, before.height);
        // The matting begins from a hard mask: 121 becomes 255, 120 becomes 0.
        prior.at(x, y) = before.at(sx, sy) > 120 ? 255 : 0;
    });
}

/// Repeats the matting until its result resembles what it began with.
int32_t track(PlatMemHandle memory, const MskdImg& zoomed, const MskdFaceFeat& face,
              const FaceHistory& history, const OwnImage& prior, const OwnImage& out) {
    const MskdHistPair colours{0, history.skinTotal, history.restTotal, history.skin.data(),
                               history.rest.data()};
    // Both are views of the pixels, so after the copy below begun shows the result of the last
    // pass.
    const auto begun = bytesOf(*prior), found = bytesOf(*out);
    // After the third pass the result is taken even if it still changes.
    for (int pass = 0; pass < 3; ++pass) {
        MSKD_TRY(kfvideomskd_FaceMatting_video(memory, &zoomed, &face, prior.get(), &colours, out.get()));
        int64_t skin = 0, change = 0;
        forPlacesOf(found, [&](int x, int y) {
            skin += found.at(x, y) == 255;
            change += std::abs(found.at(x, y) - begun.at(x, y));
        });
        copyPixels(*out, *prior);
        // 1000 certain pixels allow a total change of 30000, about 117 pixels that flip between 0
        // and 255. With no certain pixel only an unchanged mask ends it early.
        if (change <= 30 * skin) break;
    }
    return 0;
}

/// Whether a mask can be a face: it fills a good part of the rectangle, not the whole picture, and doesn't
/// spread to the sides more than to the neck.
bool isPlausible(const MskdMyImg& mask, const MskdFaceFeat& face) {
    const int l = face.rect.left, t = face.rect.top, r = face.rect.right, b = face.rect.bottom;
    const auto pixels = bytesOf(mask);
    int64_t all = 0, inside = 0, up = 0, left = 0, right = 0, down = 0;
    forPlacesOf(pixels, [&](int x, int y) {
        if (pixels.at(x, y) != 255) return;
        // Strict on both sides: pixels on the rectangle's border lines or diagonally outside its
        // corners count in all, but in none of the five parts.
        const bool inColumns = l < x && x < r, inRows = t < y && y < b;
        ++all;
        inside += inColumns && inRows;
        up += inColumns && y < t;
        down += inColumns && y > b;
        left += inRows && x < l;
        right += inRows && x > r;
    });
    const int64_t area = int64_t{r - l} * (b - t);
    const auto most = static_cast<int64_t>(0.95 * static_cast<double>(mask.width * mask.height));
    // For a rectangle of 100 by 100 this asks for 2000 certain pixels in all and 1250 inside.
    if (all < area / 5 || all > most || inside < area / 8) return false;
    const int64_t a = face.angle, around = up + left + right + down;
    // The side where the neck lies: below at an angle of 0, right at 90, above at 180, left at
    // 270. Skin there may spread freely and is left out of the comparison.
    const int64_t neck = a < 46 || a > 315 ? down : a <= 135 ? right : a <= 224 ? up : left;
    return around - neck <= inside;
}

/// Counts the colours of this image; those before count seven eighths each time.
int32_t remember(PlatMemHandle memory, const MskdImg& zoomed, const MskdMyImg& mask, FaceHistory& history) {
    // The two null pointers are filled by the call below; the arrays belong to this function,
    // which frees them at its end.
    MskdHistPair now{kBins, 0, 0, nullptr, nullptr};
    MSKD_TRY(kfvideomskd_GetHistgram(memory, &zoomed, &mask, 255, 0, &now));
    constexpr int64_t kCounters = kBins * kBins * kBins;
    const auto add = [&](Buf<int64_t>& counters, int64_t& total, const int64_t* fresh, int64_t count) {
        // A count of 1000 that isn't seen again becomes 875, then 765. Rounding is per counter, so
        // the total can be a little above their sum.
        const auto older = [](int64_t n) { return 7 * n >> 3; };
        for (int64_t i = 0; i < kCounters; ++i) counters[i] = fresh[i] + older(counters[i]);
        total = count + older(total);
    };
    if (!history.skin) {
        history.skin = Buf<int64_t>::zeroed(kCounters, memory);
        history.rest = Buf<int64_t>::zeroed(kCounters, memory);
    }
    // Tested here and returned only at the end, so that the fresh arrays are freed without memory
    // for the kept ones too.
    const bool enough = history.skin && history.rest;
    if (enough) {
        add(history.skin, history.skinTotal, now.fg, now.fgCount);
        add(history.rest, history.restTotal, now.bg, now.bgCount);
    }
    PlatMemFree(memory, now.fg);
    PlatMemFree(memory, now.bg);
    return enough ? 0 : MSKD_NO_MEMORY;
}

}  // namespace

int32_t KSE_ExtractFaceSkinStill(KseEngine& engine, const MskdFaceFeat& face, FaceSlot& slot,
                                 const MskdImg& image, Plane<uint8_t> mask) {
    const PlatMemHandle memory = engine.memory;
    const int64_t size = faceSize(face.rect, face.angle);
    if (size < 1) return MSKD_BAD_BLOCK;
    const float ratio = ratioOf(image.width, mask.width);
    FacePart part(memory);
    MSKD_TRY(part.cut(image, face.rect, face.angle, size, ratio, {.tolerance = 20}));
    const MskdImg& zoomed = part.picture;
    const __tag_rect& region = part.region;
    const OwnImage found(memory, zoomed.width, zoomed.height);
    if (!found) return MSKD_NO_MEMORY;
    // The face in pixels of the cut part, without points: the matting gets only a rectangle and an
    // angle.
    const MskdFaceFeat inside{
        placed(face.rect, zoomed.width, zoomed.height, part.scale, region.left, region.top), face.angle, 0,
        nullptr};

    FaceHistory& history = slot.history;
    const FrameMask& before = engine.film.previous;
    // Tracking needs all three: a plausible last mask, a known place and the mask of the frame
    // before.
    if (history.valid && history.placed && before) {
        const OwnImage prior(memory, zoomed.width, zoomed.height);
        if (!prior) return MSKD_NO_MEMORY;
        const auto old = before.plane();
        const auto inOld = [&](const __tag_rect& r) {
            // The old mask may differ in size from the new one, so it has a ratio of its own.
            return placed(r, old.width, old.height, ratioOf(image.width, old.width));
        };
        warpPrevious(history, old, inOld(face.rect), inOld(region), bytesOf(*prior));
        MSKD_TRY(track(memory, zoomed, inside, history, prior, found));
    } else {
        MSKD_TRY(kfvideomskd_Facematting_Img(memory, &zoomed, &inside, found.get(), 1));
    }

    history.valid = isPlausible(*found, inside);
    if (history.valid) {
        engine.film.anyValid = true;
        MSKD_TRY(remember(memory, zoomed, *found, history));
    } else {
        KSE_ReleaseFaceSlot(slot);
    }
    // Pasted in both cases: an implausible mask costs the face its history, not its place in this
    // frame.
    KSE_PasteFaceMask(*found, placed(region, mask.width, mask.height, ratio), mask);
    return 0;
}

int32_t extractByLandmarks(KseEngine& engine, const MskdFaceFeat& face, const MskdImg& image,
                           Plane<uint8_t> mask) {
    if (face.count != 95 || !face.points) return MSKD_INVALID;
    const PlatMemHandle memory = engine.memory;
    const float ratio = ratioOf(image.width, mask.width);
    const int64_t size = int64_t{face.rect.right} - face.rect.left;
    FacePart part(memory);
    MSKD_TRY(part.cut(image, face.rect, face.angle, size, ratio,
                      {.tolerance = 20, .weight = 10, .format = MSKD_YUV444}));
    const __tag_rect& region = part.region;
    // From the image to the cut part, to the nearest pixel: 130 with a corner at 100 and a scale
    // of 4 is 7.5 and becomes 8.
    const auto at = [&](int c, int corner) {
        return truncSat<int>(static_cast<double>(static_cast<float>(c - corner) / part.scale) + 0.5);
    };
    // The order matters: FaceMaskFromFaceRect takes entries 0 and 6 as the two sides and entry 3,
    // here point 9, as the chin, and joins all of them to a polygon.
    constexpr int kOutline[] = {0, 3, 6, 9, 12, 15, 18, 34, 29, 24, 19};
    __tag_point outline[std::size(kOutline)];
    for (size_t i = 0; i < std::size(kOutline); ++i) {
        const __tag_point p = face.points[kOutline[i]];
        outline[i] = {at(p.x, region.left), at(p.y, region.top)};
    }
    const __tag_rect& r = face.rect;
    const MskdFaceFeat inside{
        {at(r.left, region.left), at(r.top, region.top), at(r.right, region.left), at(r.bottom, region.top)},
        face.angle,
        std::size(kOutline),
        outline};
    const OwnImage found(memory, part.picture.width, part.picture.height);
    if (!found) return MSKD_NO_MEMORY;
    // Another record of the same pixels, so the mask drawn through it is pasted from found.
    const MskdMask record = kfvideomskd_MyImgToMask(found.get());
    MSKD_TRY(FaceMaskFromFaceRect(memory, &part.picture, &inside, &record));
    KSE_PasteFaceMask(*found, placed(region, mask.width, mask.height, ratio), mask);
    engine.film.anyValid = true;
    return 0;
}

}  // namespace tov::skin
