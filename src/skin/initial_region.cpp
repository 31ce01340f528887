// The first guess at a face's skin: a shape that surely shows some, then what has its colours.
#include "skin/toolkit/colours.h"
#include "tovalin/toolkit/skin_matting.h"
#include "tovalin/toolkit/skin_shapes.h"

namespace {

using namespace tov::skin;
using tov::truncSat;

// Adds in 64 bits, so that two large coordinates can't overflow.
int32_t mean(int64_t a, int64_t b) { return static_cast<int32_t>((a + b) / 2); }

/// `a` and what lies a sixth of the way beyond it, seen from `b`.
__tag_point beyond(__tag_point a, __tag_point b) { return {a.x + (a.x - b.x) / 6, a.y + (a.y - b.y) / 6}; }

/// Half an ellipse from the eyes to the chin; its bounds are returned.
__tag_rect drawByPoints(const MskdFaceFeat& face, const MskdMyImg& region) {
    // Needs 4, 16 or 95 points; the caller sends other counts to drawByRectangle.
    const __tag_point* const p = face.points;
    __tag_point shape[3];
    if (face.count == 4) {
        const int64_t mouthX = mean(p[2].x, p[3].x), mouthY = mean(p[2].y, p[3].y);
        shape[0] = beyond(p[0], p[1]);
        shape[2] = beyond(p[1], p[0]);
        // With four points the chin is a guess, two fifths of the way from eyes to mouth beyond
        // the mouth: eyes at row 100 and a mouth at 150 put it at 170.
        shape[1] = {static_cast<int32_t>(mouthX + 2 * (mouthX - mean(p[0].x, p[1].x)) / 5),
                    static_cast<int32_t>(mouthY + 2 * (mouthY - mean(p[0].y, p[1].y)) / 5)};
    } else {
        // Sets of 16 and of 95 points have the two sides and the chin at different indices: 0, 7
        // and 14, or 39, 57 and 9.
        const bool few = face.count == 16;
        shape[0] = beyond(p[few ? 0 : 39], p[few ? 7 : 57]);
        shape[2] = beyond(p[few ? 7 : 57], p[few ? 0 : 39]);
        shape[1] = p[few ? 14 : 9];
    }
    kfvideomskd_FillEllipseHalf(&region, shape, 255);
    // The bounds are those of the three points and may reach outside the image; the caller clips
    // them before it reads colours.
    const auto [x, y] = std::pair{std::minmax({shape[0].x, shape[1].x, shape[2].x}),
                                  std::minmax({shape[0].y, shape[1].y, shape[2].y})};
    return {x.first, y.first, x.second, y.second};
}

/// Between two edges of a face, without a sixth at each side: where a parabola runs across.
struct Across {
    int middle, half;  ///< of the edges without a sixth
    int begin, end;    ///< what the region may cover

    // Edges at 100 and 220 lose 20 each, which leaves 120 to 200: middle 160, half 40. The region
    // loses another sixth of that at each side and covers 133 up to 187.
    Across(int from, int to, int size) {
        const int width = to - from, a = from + width / 6, b = to - width / 6;
        const int low = std::min(a, b), high = std::max(a, b), s = high - low;
        middle = mean(a, b);
        half = s / 2;
        begin = within(low + s / 6, size);
        end = std::clamp(high - s / 6, 0, size);
    }
};

/// From the forehead to the chin, where the parabola has its tip. `forwards`: the chin has the larger index.
/// Where the image cuts off the chin, the tip of a face on its side stays outside.
struct Along {
    int begin, end;
    // The parabola's edge lies at tip + k * aside * aside / 4096. k is in 4096ths, and its sign
    // bends the edge from the chin back to the forehead.
    int64_t tip, k;

    // Skips a quarter of the length at the forehead and a twentieth at the chin: a face from 100
    // to 300 with its chin at 300 runs from 150 to 290.
    Along(int from, int to, int size, int half, bool forwards, bool sideways) {
        const auto length = static_cast<float>(to - from);
        const auto at = [](float x) { return truncSat<int>(x); };
        const int first = at(static_cast<float>(from) + (forwards ? 0.25f : 0.05f) * length),
                  last = at(static_cast<float>(to) - (forwards ? 0.05f : 0.25f) * length);
        begin = within(first, size);
        end = std::clamp(last, 0, size);
        // An upright face takes the clamped ends, so its tip moves to the image's edge when the
        // chin is cut off.
        const int low = sideways ? first : begin, high = sideways ? last : end;
        tip = forwards ? high : low;
        // Chosen so that the edge is back at the forehead's end when aside equals half: from 150
        // to 290 with half 40, k is -140 / 1600 * 4096, cut to -358.
        const auto rise = static_cast<float>(forwards ? begin - high : high - begin);
        k = half == 0 ? 0 : truncSat<int64_t>(rise / static_cast<float>(squared(half)) * 4096);
    }
    // Compares in 4096ths to lose no fraction. With tip 290 and k -358, the edge at 20 aside is
    // about 255.04, so 255 is covered and 256 isn't.
    bool covers(int at, int64_t aside, bool forwards) const {
        const int64_t edge = tip * 4096 + k * aside * aside;
        return forwards ? int64_t{at} * 4096 < edge : int64_t{at} * 4096 > edge;
    }
};

/// A face without points: as wide as the rectangle, and narrowing to the chin. Its bounds are returned.
__tag_rect drawByRectangle(const MskdFaceFeat& face, const MskdMyImg& region) {
    // The chin points down at an angle of 0, right at 90, up at 180 and left at 270. Sideways
    // makes x the axis from forehead to chin.
    const int64_t a = face.angle;
    const bool sideways = (a >= 46 && a <= 134) || (a >= 225 && a <= 315), forwards = a <= 134 || a > 315;
    const auto width = static_cast<int>(region.width), height = static_cast<int>(region.height);
    const __tag_rect& r = face.rect;
    const Across across = sideways ? Across(r.top, r.bottom, height) : Across(r.left, r.right, width);
    // Too narrow for a parabola: nothing is drawn and the bounds are empty.
    if (across.half == 0) return {};
    const Along along = sideways ? Along(r.left, r.right, width, across.half, forwards, true)
                                 : Along(r.top, r.bottom, height, across.half, forwards, false);
    const __tag_rect bounds = sideways ? __tag_rect{along.begin, across.begin, along.end, across.end}
                                       : __tag_rect{across.begin, along.begin, across.end, along.end};
    const auto pixels = bytesOf(region);
    forPlaces(bounds, [&](int x, int y) {
        if (along.covers(sideways ? x : y, (sideways ? y : x) - across.middle, forwards))
            pixels.at(x, y) = 255;
    });
    return bounds;
}

/// Drops the pixels whose colour lies far from that of the region.
void prune(const MskdImg& image, __tag_rect box, const int64_t* model, const MskdMyImg& region) {
    const auto pixels = bytesOf(region);
    // How many times its variance the first channel may stray: 6 in YUYV, 4 in YUV444, 3 in BGR.
    const int64_t yuyv = image.format == MSKD_YUYV, reach = yuyv ? 6 : image.format == MSKD_YUV444 ? 4 : 3;
    forColours(image, box, [&](int x, int y, Colour p) {
        if (pixels.at(x, y) != 255) return;
        // With a mean of 120, a variance of 25 and a reach of 4 the limit is 100: a pixel at 129
        // stays, one at 130 goes. In YUYV dark pixels up to 14 go as well.
        if (squared(p.a - model[0]) >= reach * model[3] || (yuyv && p.a <= 14) ||
            squared(p.b - model[1]) >= 3 * model[4] || squared(p.c - model[2]) >= 3 * model[5]) {
            pixels.at(x, y) = 0;
        }
    });
}

// The model is six numbers: the means of the three channels, then their spreads, which are
// compared with squared differences.
int32_t modelOf(const MskdImg& image, const MskdMyImg& region, int64_t* model) {
    std::fill_n(model, 6, 0);
    MSKD_TRY(kfvideomskd_Regn_Gauss(&image, &region, model));
    allowSmoothness(model);
    return 0;
}

/// Boxes at the top of the head and at the neck, next to a box in the face.
void boxesBeside(__tag_rect in, const MskdFaceFeat& face, __tag_rect& top, __tag_rect& neck) {
    const __tag_rect& r = face.rect;
    const int64_t a = face.angle;
    const int width = r.right - r.left, height = r.bottom - r.top;
    // The top box reaches a fifth into the face's box, while the neck's begins at its edge and
    // runs on for three fifths of the whole face. Upright, with rows 120 to 200 in a face from 80
    // to 230, the top is 80 to 136 and the neck 200 to 290. Either may leave the image.
    const int fifthX = (in.right - in.left) / 5, fifthY = (in.bottom - in.top) / 5;
    top = neck = in;
    if (a >= 46 && a <= 135) {
        top = {r.left, in.top, in.left + fifthX, in.bottom};
        neck = {in.right, in.top, in.right + 3 * width / 5, in.bottom};
    } else if (a >= 136 && a <= 225) {
        top = {in.left, in.bottom - fifthY, in.right, r.bottom};
        neck = {in.left, in.top - 3 * height / 5, in.right, in.top};
    } else if (a >= 226 && a <= 315) {
        top = {in.right - fifthX, in.top, r.right, in.bottom};
        neck = {in.left - 3 * width / 5, in.top, in.left, in.bottom};
    } else {
        top = {in.left, r.top, in.right, in.top + fifthY};
        neck = {in.left, in.bottom, in.right, in.bottom + 3 * height / 5};
    }
}

int32_t grow(const MskdImg* image, const __tag_rect* box, const int64_t* model, const MskdMyImg* region,
             bool yuyv) {
    if (!image || !box || !model || !region) return MSKD_NULL;
    if (yuyv ? image->format != MSKD_YUYV : image->format != MSKD_BGR && image->format != MSKD_YUV444)
        return MSKD_UNSUPPORTED;
    const auto pixels = bytesOf(*region);
    // Adding 1 turns "at most" into "less than" for whole numbers: at a limit of 100 a difference
    // of 10 passes in YUYV but not in the other formats.
    const int64_t same = yuyv ? 0 : 1;  // whether the threshold itself is too far
    forColours(*image, clipped(*box, image->width, image->height), [&](int x, int y, Colour p) {
        // Only adds pixels, and needs no contact with the region: whatever in the box has the
        // colour joins it.
        if (squared(p.a - model[0]) + same <= model[3] && squared(p.b - model[1]) + same <= model[4] &&
            squared(p.c - model[2]) + same <= model[5] && (!yuyv || p.a > 15)) {
            pixels.at(x, y) = 255;
        }
    });
    return 0;
}

}  // namespace

// For BGR and YUV444; any other format gives MSKD_UNSUPPORTED and leaves the region as it was.
int32_t kfvideomskd_GrowRegion_3Chnls(const MskdImg* image, const __tag_rect* box, const int64_t* model,
                                      const MskdMyImg* region) {
    return grow(image, box, model, region, false);
}
int32_t kfvideomskd_GrowRegion_YUYV(const MskdImg* image, const __tag_rect* box, const int64_t* model,
                                    const MskdMyImg* region) {
    return grow(image, box, model, region, true);
}

// Draws a shape, learns its colours, drops what doesn't fit, learns again from the rest, then adds
// matching pixels at the top of the head and at the neck.
int32_t kfvideomskd_Init_Face_Rgn(PlatMemHandle, const MskdImg* image, const MskdFaceFeat* face,
                                  const MskdMyImg* region) {
    if (!image || !face || !region) return MSKD_NULL;
    clearPixels(*region);
    const bool hasPoints = face->points && (face->count == 4 || face->count == 16 || face->count == 95);
    const __tag_rect drawn = hasPoints ? drawByPoints(*face, *region) : drawByRectangle(*face, *region);
    const bool bgr = image->format == MSKD_BGR;
    // For other formats the bare shape is the result, and that counts as success.
    if (!bgr && image->format != MSKD_YUV444 && image->format != MSKD_YUYV) return 0;
    const int width = image->width, height = image->height;
    const __tag_rect box = clipped(
        {within(drawn.left, width), within(drawn.top, height), drawn.right, drawn.bottom}, width, height);
    int64_t model[6];
    MSKD_TRY(modelOf(*image, *region, model));
    prune(*image, box, model, *region);
    // Without a pixel left there is no colour to learn, so an empty region is returned as success.
    if (kfvideomskd_GetMskArear(region, 255) == 0) return 0;
    // Learned anew, since the dropped pixels had shifted the means and widened the spreads.
    MSKD_TRY(modelOf(*image, *region, model));

    __tag_rect boxes[2];
    boxesBeside(box, *face, boxes[0], boxes[1]);
    // Kept aside because the loop overwrites model[3]. A spread of 40 gives 80 for both boxes in
    // BGR, otherwise 100 for the top and 120 for the neck.
    const int64_t spread = model[3],
                  reach[] = {bgr ? 2 * spread : spread * 5 / 2, bgr ? 2 * spread : 3 * spread};
    // Doubled once, before the loop, so that both boxes share the same limits for these channels.
    model[4] *= 2;
    model[5] *= 2;
    for (int i = 0; i < 2; ++i) {
        const __tag_rect& b = boxes[i];
        const __tag_rect inside{within(b.left, width), within(b.top, height), within(b.right, width),
                                within(b.bottom, height)};
        model[3] = reach[i];
        MSKD_TRY(grow(image, &inside, model, region, image->format == MSKD_YUYV));
    }
    return 0;
}
