/*
 * Cuts the skin of a face out of an image into a mask, for a single image or for one that follows
 * others. Both ways clear the mask, take a first region from the face, refine it with a graph cut
 * and filter the result. The single image also gets a distance prior and, in mode 0, a probable
 * ellipse. The other way can start from the mask and colour counts of the image before. Where
 * points are lacking, the ellipse and the head's disc go by the face's box and angle.
 */
#include <cmath>

#include "skin/layouts.h"
#include "skin/toolkit/distance.h"
#include "skin/toolkit/shared_counters.h"
#include "tovalin/toolkit/skin_colour.h"
#include "tovalin/toolkit/skin_math.h"
#include "tovalin/toolkit/skin_matting.h"
#include "tovalin/toolkit/skin_regions.h"
#include "tovalin/toolkit/skin_shapes.h"

namespace {

using namespace tov::skin;
using tov::truncSat;

/// Where no face is likely to reach: steps from the face and neck, for faces with points; 0 for others.
int32_t drawPrior(PlatMemHandle memory, const MskdFaceFeat& face, const MskdMyImg& prior) {
    // The enumerators of Points rise with detail, so faces with four points or none stop here and
    // leave the prior as the caller made it.
    if (pointsOf(face) < Points::sixteen) return 0;
    const OwnImage shape(memory, prior.width, prior.height);
    if (!shape) return MSKD_NO_MEMORY;
    const auto points = sixteenOf(face, prior.width, prior.height);
    __tag_point neck, ellipse[3];
    int64_t radius;
    MSKD_TRY(kfvideomskd_NeckCircle_16pts(points.data(), &neck, &radius));
    MSKD_TRY(kfvideomskd_FillCircle(shape.get(), &neck, radius, 200));
    MSKD_TRY(kfvideomskd_FaceEllipse_16pts(points.data(), ellipse, 0.2f, 0.2f));
    // Circle and ellipse share one image and one value, so a place in either passes the test for
    // more than 100 below.
    MSKD_TRY(kfvideomskd_FillEllipse(shape.get(), ellipse, 200));
    const auto inside = bytesOf(*shape);
    signedDistance(wordsOf(prior), false, [=](int x, int y) { return inside.at(x, y) > 100; });
    return 0;
}

/// The ellipse that the rest of the face probably fills.
int32_t probableFace(const MskdFaceFeat& face, const MskdMyImg& mask, __tag_point (&ellipse)[3]) {
    const Points kind = pointsOf(face);
    if (kind >= Points::sixteen)
        return kfvideomskd_FaceEllipse_16pts(sixteenOf(face, mask.width, mask.height).data(), ellipse, 0.008f,
                                             0.01f);
    if (kind == Points::four) {
        const __tag_point* const p = face.points;
        // Eyes at (100,100) and (160,100) and a mouth centred at (130,170) give dx 0 and dy 70.
        // The sides then lie at (80,117) and (180,117), and the far end at (130,254). Adding
        // shares of dx and dy lets the ellipse turn with a tilted face.
        const int mouthX = (p[2].x + p[3].x) / 2, mouthY = (p[2].y + p[3].y) / 2;
        const int dx = mouthX - (p[0].x + p[1].x) / 2, dy = mouthY - (p[0].y + p[1].y) / 2;
        const auto side = [=](__tag_point eye, __tag_point other) -> __tag_point {
            return {eye.x + dx / 4 + (eye.x - other.x) / 3, eye.y + dy / 4 + (eye.y - other.y) / 3};
        };
        ellipse[0] = side(p[0], p[1]);
        ellipse[1] = {truncSat<int>(mouthX + 1.2 * dx), truncSat<int>(mouthY + 1.2 * dy)};
        ellipse[2] = side(p[1], p[0]);
        return 0;
    }
    const auto [l, t, r, b] = face.rect;
    const int64_t a = face.angle;
    const int width = r - l, height = b - t, x = (l + r) / 2, y = (t + b) / 2;
    // Upright and upside-down faces have their long axis along y, the others along x. An upright
    // box from (100,100) to (200,200) gives the sides (110,150) and (190,150) and the end
    // (150,220).
    if (a <= 45 || a > 315 || (a >= 136 && a <= 224)) {
        ellipse[0] = {l + width / 10, y};
        ellipse[1] = {x, b + height / 5};
        ellipse[2] = {r - width / 10, y};
    } else {
        ellipse[0] = {x, b - height / 10};
        ellipse[1] = {r + width / 5, y};
        ellipse[2] = {x, t + height / 10};
    }
    return 0;
}

// Draws the guess apart and unites it with the mask. Its value is 100, or 50 if it comes from the
// box, so it stays below the 255 that counts as skin.
int32_t addProbableFace(PlatMemHandle memory, const MskdFaceFeat& face, const MskdMyImg& mask) {
    const OwnImage shape(memory, mask.width, mask.height);
    if (!shape) return MSKD_NO_MEMORY;
    __tag_point ellipse[3];
    MSKD_TRY(probableFace(face, mask, ellipse));
    MSKD_TRY(kfvideomskd_FillEllipse(shape.get(), ellipse, pointsOf(face) == Points::none ? 50 : 100));
    const MskdMsk from = kfvideomskd_TranToMyMask(shape.get()), to = kfvideomskd_TranToMyMask(&mask);
    return kfvideomskd_UnionMask(&from, &to);
}

/// Without strands and far regions, and without holes.
int32_t clean(PlatMemHandle memory, const MskdFaceFeat& face, const MskdMyImg& mask) {
    MSKD_TRY(kfvideomskd_SmoothBinaryImg(memory, &mask, 2, 1, 100, 130));
    MSKD_TRY(kfvideomskd_Region_Filter(memory, &mask, 1, featureModeOf(face), &face));
    // The filling gets a 32-bit copy of the mask. If it fails, the function returns before the
    // copy back, and the mask stays filtered but with its holes.
    const OwnImage wide(memory, mask.width, mask.height, 32);
    if (!wide) return MSKD_NO_MEMORY;
    kfvideomskd_U1to_I32(&mask, wide.get());
    MSKD_TRY(kfvideomskd_Region_Filling(memory, wide.get(), 0));
    kfvideomskd_I32to_U1(wide.get(), &mask);
    return 0;
}

struct Disc {
    int64_t x = 0, y = 0, radius = 0;
};

/// Around the eyes, as large as the upper head.
Disc headOf(const MskdFaceFeat& face) {
    const __tag_point* const p = face.points;
    // The centre is the mean of four places, so faces with only two eye points name each of them
    // twice. The radius is a share of a measured width: 200 between points 0 and 18 gives about
    // 120.
    const auto around = [&](const std::array<int, 4>& eyes, int from, int to, double share) {
        int64_t x = 0, y = 0;
        for (const int i : eyes) {
            x += p[i].x;
            y += p[i].y;
        }
        const int64_t d2 = squared(p[to].x - p[from].x) + squared(p[to].y - p[from].y);
        return Disc{x / 4, y / 4, static_cast<int64_t>(share * FSQRT(static_cast<float>(d2)))};
    };
    switch (pointsOf(face)) {
        case Points::all:
            return around({39, 45, 51, 57}, 0, 18, 0.6);
        case Points::sixteen:
            return around({0, 3, 4, 7}, 13, 12, 0.65);
        case Points::four:
            return around({0, 1, 0, 1}, 0, 1, 0.8);
        case Points::none:
            break;
    }
    // Points of some other count give no disc, so the forehead is left alone.
    if (p) return {};
    const auto [l, t, r, b] = face.rect;
    const int64_t a = face.angle;
    const double w = r - l, h = b - t;
    // A box of 100 by 100 gives the radius 44. The centre then moves a tenth of the box towards
    // the top of the head, which is at the left for angles around 90.
    Disc disc{(l + r) / 2, (t + b) / 2, static_cast<int64_t>(0.22 * (w + h))};
    if (a >= 45 && a <= 134) {
        disc.x = static_cast<int64_t>(l + 0.4 * w);
    } else if (a >= 135 && a <= 224) {
        disc.y = static_cast<int64_t>(b - 0.4 * h);
    } else if (a >= 225 && a <= 315) {
        disc.x = static_cast<int64_t>(r - 0.4 * w);
    } else {
        disc.y = static_cast<int64_t>(t + 0.4 * h);
    }
    return disc;
}

/// The half of the disc's box where the top of the head is; empty for faces that stand aslant.
__tag_rect foreheadOf(const Disc& disc, int64_t a, const MskdMyImg& mask) {
    // The box cannot slant, so only angles up to 14 degrees from a quarter turn count: 14 is up,
    // 15 is none of the four.
    const bool up = a < 15 || a > 345, left = a >= 76 && a <= 104, down = a >= 166 && a <= 194,
               right = a >= 256 && a <= 284;
    if (!up && !left && !down && !right) return {};
    const int64_t r = disc.radius;
    // The box ends at the disc's centre on the side of the chin. Centre (100,80) and radius 40
    // give (60,40) to (140,80) for an upright face.
    return {within(right ? disc.x : disc.x - r, mask.width), within(down ? disc.y : disc.y - r, mask.height),
            within(left ? disc.x : disc.x + r, mask.width), within(up ? disc.y : disc.y + r, mask.height)};
}

/// What the cut left out of the forehead becomes as bright as its colour is common in the face.
int32_t completeForehead(PlatMemHandle memory, const MskdImg& image, const MskdFaceFeat& face,
                         const MskdMyImg& mask) {
    const Disc disc = headOf(face);
    const __tag_rect box = foreheadOf(disc, face.angle, mask);
    if (box.left >= box.right || box.top >= box.bottom) return 0;
    const MskdHist empty{4, 16, 16, 0, nullptr};
    OwnHist skin(memory, empty);
    MSKD_TRY(kfvideomskd_HistCreate(memory, &skin));
    // Counts only pixels at 255, and before the mask changes, so filled places do not add to the
    // colours.
    countShared(image, mask, skin, [](uint8_t value) { return value == 255 ? 255 : 0; });
    if (skin.peak == 0) return 0;
    const auto pixels = bytesOf(mask);
    forColours(image, box, [&](int x, int y, Colour p) {
        if (pixels.at(x, y) == 255 || x < box.left ||
            squared(x - disc.x) + squared(y - disc.y) > squared(disc.radius)) {
            return;
        }
        // A bin with 30 pixels and a peak of 120 give 63. An empty count has returned above, so
        // the peak is not 0.
        const int64_t likely = skin.data[binOf(p, 4, 16, 16)] * 255 / skin.peak;
        pixels.at(x, y) = static_cast<uint8_t>(std::min<int64_t>(likely, 255));
    });
    return 0;
}

int32_t beginRegion(PlatMemHandle memory, const MskdImg& image, const MskdFaceFeat& face,
                    const MskdMyImg& mask) {
    if (image.format != MSKD_BGR) return kfvideomskd_Init_Face_Rgn(memory, &image, &face, &mask);
    // Skin keeps its chroma in the shade.
    OwnPicture yuv(memory);
    MSKD_TRY(kfvideomskd_ImgCreate(memory, &yuv, MSKD_YUV444, image.width, image.height));
    kfvideomskd_BGRIMG2YUV(image.plane[0], image.pitch[0], yuv.plane[0], yuv.pitch[0], image.width,
                           image.height);
    return kfvideomskd_Init_Face_Rgn(memory, &yuv, &face, &mask);
}

// Frees both colour tables at the end of its scope. Copies are forbidden, as two owners would free
// the same tables.
struct OwnPair : MskdHistPair {
    PlatMemHandle memory;
    OwnPair(PlatMemHandle m, int64_t n) : MskdHistPair{n, 0, 0, nullptr, nullptr}, memory(m) {}
    ~OwnPair() {
        PlatMemFree(memory, fg);
        PlatMemFree(memory, bg);
    }
    OwnPair(const OwnPair&) = delete;
    OwnPair& operator=(const OwnPair&) = delete;
};

}  // namespace

// Goes on from the middle of the eyes through the mouth for 128 pixels. The radius is 128 too, so
// the circle begins about at the mouth, whatever the size of the face.
int32_t kfvideomskd_NeckCircle_16pts(const __tag_point* p, __tag_point* centre, int64_t* radius) {
    if (!p || !centre || !radius) return MSKD_NULL;
    const auto middle = [=](int a, int b, int c, int d) -> __tag_point {
        return {(p[a].x + p[b].x + p[c].x + p[d].x) / 4, (p[a].y + p[b].y + p[c].y + p[d].y) / 4};
    };
    const __tag_point eyes = middle(0, 3, 4, 7), mouth = middle(8, 9, 10, 11);
    const int64_t dx = mouth.x - eyes.x, dy = mouth.y - eyes.y;
    // The extra 1 prevents a division by zero if eyes and mouth coincide. Eyes at (100,100) and
    // mouth at (100,160) give the length 61 and the centre (100,285).
    const int64_t length = rootOf(dx * dx + dy * dy) + 1;
    *radius = 128;
    *centre = {static_cast<int32_t>(mouth.x + 128 * dx / length),
               static_cast<int32_t>(mouth.y + 128 * dy / length)};
    return 0;
}

// Writes one side, the end towards the chin, then the other side. With points 12 and 13 at
// (100,200) and (200,200), centre (150,160), chin (150,260) and both shares 0, these are
// (200,160), (150,260) and (100,160).
int32_t kfvideomskd_FaceEllipse_16pts(const __tag_point* p, __tag_point* ellipse, float across, float along) {
    if (!p || !ellipse) return MSKD_NULL;
    const int64_t dx = p[13].x - p[12].x, dy = p[13].y - p[12].y;
    const int64_t length = rootOf(dx * dx + dy * dy);
    if (length == 0) return MSKD_INVALID;
    // The middle of eyes and nose, moved along the face's width to the axis between both sides.
    const int64_t x = (p[3].x + p[4].x + p[15].x) / 3, y = (p[3].y + p[4].y + p[15].y) / 3;
    // t is the centre's offset from the middle of both sides, measured along the line between
    // them; only this part is taken away.
    const int64_t t = (dy * (y - (p[12].y + p[13].y) / 2) + dx * (x - (p[12].x + p[13].x) / 2)) / length;
    const int64_t cx = x - t * dx / length, cy = y - t * dy / length;
    const auto place = [=](float px, float py) -> __tag_point {
        return {truncSat<int32_t>(static_cast<float>(cx) + px),
                truncSat<int32_t>(static_cast<float>(cy) + py)};
    };
    const float wide = (1 + across) * 0.5f, high = 1 + along;
    const auto fx = static_cast<float>(dx), fy = static_cast<float>(dy);
    const int64_t reach = rootOf(squared(cx - p[14].x) + squared(cy - p[14].y));
    // Called with (-dy, dx), the line between the sides turned by a quarter. In an upright face
    // this leads to the chin only if point 12 is left of point 13.
    const auto toChin = [=](int64_t d) {
        return static_cast<float>(d * reach) * high / static_cast<float>(length);
    };
    ellipse[0] = place(fx * wide, fy * wide);
    ellipse[1] = place(toChin(-dy), toChin(dx));
    ellipse[2] = place(-fx * wide, -fy * wide);
    return 0;
}

int32_t kfvideomskd_Facematting_Img(PlatMemHandle memory, const MskdImg* image, const MskdFaceFeat* face,
                                    const MskdMyImg* mask, int32_t mode) {
    if (!face || !mask || !image) return MSKD_NULL;
    clearPixels(*mask);
    const OwnImage prior(memory, mask->width, mask->height, 32);
    if (!prior) return MSKD_NO_MEMORY;
    MSKD_TRY(drawPrior(memory, *face, *prior));
    MSKD_TRY(beginRegion(memory, *image, *face, *mask));
    if (mode == 0) MSKD_TRY(addProbableFace(memory, *face, *mask));
    kfvideomskd_Set_Foreground(1);
    // The mask is both the first region and the result, so it has to be prepared before this call.
    MSKD_TRY(kfvideomskd_Grabcuts_Img(memory, image, mask, &face->rect, mask, prior.get()));
    MSKD_TRY(clean(memory, *face, *mask));
    // Comes after the cleaning, which would otherwise smooth and filter the graded values written
    // here.
    if (mode == 0 && image->format == MSKD_YUYV) MSKD_TRY(completeForehead(memory, *image, *face, *mask));
    return kfvideomskd_CloseOperation3(memory, mask, 1);
}

// On success the caller owns *region and must release it; on failure *region stays as it was.
// Pixels at 255 feed the skin colours, those at 0 the rest.
int32_t kfvideomskd_InitRegionHist(PlatMemHandle memory, const MskdImg* image, const MskdFaceFeat* face,
                                   MskdHistPair* pair, MskdMyImg** region) {
    if (!image || !face || !pair || !region) return MSKD_NULL;
    OwnImage own(memory, image->width, image->height);
    if (!own) return MSKD_NO_MEMORY;
    MSKD_TRY(kfvideomskd_Init_Face_Rgn(memory, image, face, own.get()));
    MSKD_TRY(kfvideomskd_GetHistgram(memory, image, own.get(), 255, 0, pair));
    *region = own.release();
    return 0;
}

int32_t kfvideomskd_FaceMatting_video(PlatMemHandle memory, const MskdImg* image, const MskdFaceFeat* face,
                                      const MskdMyImg* before, const MskdHistPair* colours,
                                      const MskdMyImg* mask) {
    if (!face || !mask || !image) return MSKD_NULL;
    if (face->count > 0 && !face->points) return MSKD_INVALID;
    // The tables must also have the bins used here, 16 per axis for BGR and 32 otherwise, which
    // makes 4096 or 32768 entries.
    if (before && (!colours || !colours->fg || !colours->bg)) return MSKD_NULL;
    clearPixels(*mask);
    kfvideomskd_Set_Foreground(1);
    OwnPair now(memory, image->format == MSKD_BGR ? 16 : 32);
    MskdMyImg* region = nullptr;
    MSKD_TRY(kfvideomskd_InitRegionHist(memory, image, face, &now, &region));
    // A lambda, so that a failure inside it returns to this function and the region, which has no
    // owner object, is still released.
    const auto use = [&] {
        if (before) {
            // Faces change slowly: skin has the colours of both images, the rest those of before.
            copyPixels(*before, *region);
            const int64_t n = now.bins * now.bins * now.bins;
            // The fresh region was counted before its pixels were replaced, so its skin colours
            // are still in now. Each total follows its table: added for skin, replaced for the
            // rest.
            std::copy_n(colours->bg, n, now.bg);
            for (int64_t i = 0; i < n; ++i) now.fg[i] += colours->fg[i];
            now.fgCount += colours->fgCount;
            now.bgCount = colours->bgCount;
        }
        MSKD_TRY(kfvideomskd__BandWidth3(memory, region));
        MSKD_TRY(kfvideomskd_Grabcuts_video(memory, image, region, &now, mask));
        return kfvideomskd_Region_Filter(memory, mask, 2, featureModeOf(*face), face);
    };
    const int32_t status = use();
    kfvideomskd_ReleaseImg(memory, &region);
    return status;
}
