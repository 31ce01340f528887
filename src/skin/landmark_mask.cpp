// A face's mask from its outline: skin grows from sample pixels as far as its colour goes, inside a shape
// that fades over the forehead and the neck.
#include "skin/toolkit/colours.h"
#include "skin/toolkit/likelihood.h"
#include "tovalin/toolkit/skin_images.h"
#include "tovalin/toolkit/skin_math.h"
#include "tovalin/toolkit/skin_matting.h"
#include "tovalin/toolkit/skin_shapes.h"

namespace {

using namespace tov::skin;
using tov::Buf;
using tov::Plane;
using tov::truncSat;

// Room for the samples, and so the highest seed number; growSkin keeps such numbers in 16 bits.
constexpr int kMostSamples = 4096;

// The weight is the shape's value at the place, at least 1. A lower score means nearer to the mean
// colour.
struct Sample {
    __tag_point place;
    Colour colour;
    int64_t weight, score;
};

// Needs three bytes for each pixel in the first plane and a place inside the image; neither is
// tested.
Colour colourAt(const MskdImg& yuv, int x, int y) {
    const uint8_t* const p = yuv.plane[0] + int64_t{y} * yuv.pitch[0] + 3 * int64_t{x};
    return {p[0], p[1], p[2]};
}

/// Half an ellipse over the head and a disc over the neck, darker where the colour isn't skin's.
int32_t drawShape(const MskdImg& yuv, const __tag_point* q, const MskdMask& shape) {
    // A second record of the same pixels: the shapes are filled through one, the colours weighed
    // through the other.
    const MskdMyImg image = kfvideomskd_MaskToMyImg(&shape);
    // The outline's points 0 and 6 are the two sides of the face, and point 3 is the chin.
    const __tag_point middle{(q[0].x + q[6].x) / 2, (q[0].y + q[6].y) / 2}, chin = q[3];
    // Goes on past the second point by a share of the distance: from 200 over 100 with 0.85 leads
    // to 15.
    const auto away = [](int from, int to, double share) { return truncSat<int>(to + share * (to - from)); };
    const __tag_point head[] = {
        {q[0].x + (q[0].x - q[6].x) / 7, q[0].y + (q[0].y - q[6].y) / 7},
        {away(chin.x, middle.x, 0.85), away(chin.y, middle.y, 0.85)},
        {q[6].x + (q[6].x - q[0].x) / 7, q[6].y + (q[6].y - q[0].y) / 7},
    };
    __tag_rect box;
    MSKD_TRY(kfvideomskd_FillEllipseHalf_Weaken(&image, head, 250, &box));
    // The head is only lightly darkened, with 40 parts in 256. This comes before the disc is
    // drawn, so that the neck isn't weighed with it.
    MSKD_TRY(kfvideomskd_WeightBySkinTable(&yuv, {box.left, box.top}, {box.right, box.bottom}, 40, &shape));

    const auto width2 = static_cast<float>(squared(q[0].x - q[6].x) + squared(q[0].y - q[6].y));
    // Sides 200 apart give a radius of 140.
    const int radius = truncSat<int>(0.7 * FSQRT(width2));
    const __tag_point neck{away(middle.x, chin.x, 0.3), away(middle.y, chin.y, 0.3)};
    MSKD_TRY(kfvideomskd_FillCircle_Weaken(&image, &neck, chin, radius, 200));
    // Covers the whole square around the disc, so the part of the head that lies in it is weighed
    // a second time, now with half.
    return kfvideomskd_WeightBySkinTable(&yuv, {neck.x - radius, neck.y - radius},
                                         {neck.x + radius, neck.y + radius}, 128, &shape);
}

/// The polygon of all points, a little smaller.
void drawOutline(PlatMemHandle memory, const MskdFaceFeat& face, const MskdMask& mask) {
    const auto smaller = Buf<__tag_point>::alloc(face.count, memory);
    if (!smaller) return;
    // Starts inside out, so that the first point sets all four sides.
    __tag_rect box{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    int64_t x = 0, y = 0;
    for (int64_t i = 0; i < face.count; ++i) {
        const __tag_point p = face.points[i];
        box = {std::min(box.left, p.x), std::min(box.top, p.y), std::max(box.right, p.x),
               std::max(box.bottom, p.y)};
        x += p.x;
        y += p.y;
    }
    // A point at 200 with the centre at 100 moves to 190. The centre is the mean of the points, so
    // the smaller polygon stays within the box of the original ones.
    const auto towards = [](int64_t centre, int at) {
        return truncSat<int>(static_cast<double>(centre) + 0.9 * static_cast<double>(at - centre));
    };
    for (int64_t i = 0; i < face.count; ++i)
        smaller[i] = {towards(x / face.count, face.points[i].x), towards(y / face.count, face.points[i].y)};
    const __tag_rect inside = clipped(box, mask.width, mask.height);
    kfvideomskd_FillPolyRgn(memory, mask.data, mask.pitch, &inside, smaller.data(),
                            static_cast<int32_t>(face.count), 255);
}

/// Around the outline skin may grow whatever the shape says.
int32_t openAround(PlatMemHandle memory, Plane<uint8_t> shape) {
    const OwnImage copy(memory, shape.width, shape.height);
    if (!copy) return MSKD_NO_MEMORY;
    const auto old = bytesOf(*copy);
    forPlacesOf(shape, [&](int x, int y) { old.at(x, y) = shape.at(x, y); });
    // A twentieth of the width within limits: 100 gives 5, 200 gives 7.
    const int reach = std::clamp(shape.width / 20, 3, 7);
    // Sure means 255, the value that the polygon has in the shape. Places outside the image never
    // are.
    const auto isSure = [&](int x, int y) {
        return x >= 0 && y >= 0 && x < old.width && y < old.height && old.at(x, y) == 255;
    };
    const int endX = old.width - reach, endY = old.height - reach;
    forPlacesOf(shape, [&](int x, int y) {
        if (old.at(x, y) == 255) return;
        if (x < reach || y < reach || x >= endX || y >= endY) {
            // Little is to be seen beside the image's edges: what the shape left out opens if the outline
            // lies just as far inside.
            const bool open = (x < reach && isSure(x + reach, y)) || (x >= endX && isSure(x - reach, y)) ||
                              (y < reach && isSure(x, y + reach)) || (y >= endY && isSure(x, y - reach));
            // Only places with 0 are opened; what already has a value here keeps it.
            if (open && old.at(x, y) == 0) shape.at(x, y) = 180;
            return;
        }
        // Looks along a cross, so a pixel that has the outline only diagonally beside it stays as
        // it is.
        bool inRow = false, inColumn = false;
        for (int k = -reach; k <= reach; ++k) {
            inRow |= isSure(x + k, y);
            inColumn |= isSure(x, y + k);
        }
        // A hit in the row sets 180 whatever was there; one in the column only raises, so 100
        // becomes 180 and 220 stays.
        if (inRow) {
            shape.at(x, y) = 180;
        } else if (inColumn) {
            shape.at(x, y) = std::max<uint8_t>(shape.at(x, y), 180);
        }
    });
    return 0;
}

/// Pixels with a colour of skin, on a grid of a sixteenth of the face. Returns how many, or a status.
int32_t takeSamples(const MskdImg& yuv, const __tag_rect& face, Plane<uint8_t> shape,
                    const Buf<Sample>& samples) {
    // Rounded up: a face 100 wide has a step of 7, and only an empty or reversed rectangle gives
    // less than 1.
    const int stepX = (face.right - face.left + 15) / 16, stepY = (face.bottom - face.top + 15) / 16;
    // Two steps are left out at each side, so a shape of 60 with a step of 15 is refused: 60 - 30
    // isn't more than half of it.
    if (stepX < 1 || stepY < 1 || shape.width - 2 * stepX <= shape.width / 2 || shape.height < 1)
        return MSKD_TOO_SMALL;
    int32_t count = 0;
    for (int y = 0; y < shape.height; y += stepY)
        for (int x = 2 * stepX; x < shape.width - 2 * stepX && count < kMostSamples; x += stepX) {
            const Colour p = colourAt(yuv, x, y);
            if (shape.at(x, y) == 0 || p.b < 75 || p.b > 140 || p.c < 127 || p.c > 189 || p.a < 32 ||
                p.b > p.c)
                continue;
            // The test above excluded 0, so each weight is at least 1, and chooseSeeds can divide
            // by their sum.
            samples[count++] = {{x, y}, p, shape.at(x, y), 0};
        }
    // Never 0: either there are samples, or the result is a negative status.
    return count ? count : MSKD_NO_SKIN;
}

/// Sorts samples by their likeness to the mean and keeps the nearest ones; returns how many.
int64_t chooseSeeds(const Buf<Sample>& samples, int64_t count) {
    // The sum of the weights, then the weighted sum of each channel. count has to be at least 1.
    int64_t sum[4] = {};
    const auto addUpTo = [&](int brightest) {
        for (int64_t i = 0; i < count; ++i) {
            const auto& [place, p, weight, score] = samples[i];
            if (p.a > brightest) continue;
            sum[0] += weight;
            sum[1] += weight * p.a;
            sum[2] += weight * p.b;
            sum[3] += weight * p.c;
        }
    };
    addUpTo(229);
    // If all samples are brighter than 229, the sums are still zero, and the mean is taken over
    // all of them instead.
    if (sum[0] == 0) addUpTo(255);
    // One byte per channel, as _GetDist unpacks it: 120, 110 and 150 become 0x786E96.
    const auto mean = static_cast<uint32_t>(sum[1] / sum[0] << 16 | sum[2] / sum[0] << 8 | sum[3] / sum[0]);
    for (int64_t i = 0; i < count; ++i) {
        Sample& s = samples[i];
        // A high weight brings a sample forward: a distance of 90 scores 100 at a weight of 179,
        // but 70 at 255.
        s.score = _GetDist(s.colour.a, s.colour.b, s.colour.c, mean) * 200 / (s.weight + 1);
    }
    // By selection: the order in which this leaves equal samples decides how far each of them grows.
    for (int64_t i = 0; i < count; ++i)
        std::swap(samples[i],
                  *std::min_element(samples.begin() + i, samples.begin() + count,
                                    [](const Sample& a, const Sample& b) { return a.score < b.score; }));
    // Highlights count as skin, however far from the mean.
    const int64_t kept = 9 * count / 10;
    // The samples are sorted, so this ends at the last one that is near enough. If none is, the
    // first still serves as a seed.
    int64_t last = 0;
    for (int64_t i = 0; i < kept; ++i)
        if (samples[i].score <= 600) last = i;
    for (int64_t i = last; i < kept; ++i)
        if (samples[i].colour.a > 240) samples[last++] = samples[i];
    // At least 1 and at most count, so growSkin always has a seed.
    return last + 1;
}

/// Skin spreads from each seed over pixels of its colour; later seeds are weaker.
int32_t growSkin(PlatMemHandle memory, const MskdImg& yuv, Plane<uint8_t> shape, const Buf<Sample>& seeds,
                 int64_t count, Plane<uint8_t> mask) {
    const int64_t pixels = int64_t{mask.width} * mask.height;
    // One place per pixel is enough, since seen lets a pixel in only once for each seed.
    const auto waiting = Buf<__tag_point>::alloc(pixels, memory);
    const auto seen = Buf<int16_t>::zeroed(pixels, memory);  // the last seed that came by
    if (!waiting || !seen) return MSKD_NO_MEMORY;
    for (int64_t j = 1; j <= count; ++j) {
        const Sample& seed = seeds[j - 1];
        // The first third of the seeds has full strength. Of 30 seeds, number 10 still has 256,
        // number 20 has 128 and number 30 has 85.
        const int64_t strength = std::min<int64_t>(256, count * 256 / (3 * j));
        int64_t used = 0;
        const auto visit = [&](int x, int y) {
            if (x < 0 || y < 0 || x >= mask.width || y >= mask.height) return;
            int16_t& last = seen[int64_t{y} * mask.width + x];
            if (last != j) waiting[used++] = {x, y};
            last = static_cast<int16_t>(j);
        };
        visit(seed.place.x, seed.place.y);
        while (used > 0) {
            const auto [x, y] = waiting[--used];
            const int old = mask.at(x, y), weight = shape.at(x, y);
            // Skin neither paints such a pixel nor passes through it: it is bright enough already,
            // closed by the shape, or part of the polygon.
            if (old >= 220 || weight == 0 || weight == 255) continue;
            const Colour p = colourAt(yuv, x, y), s = seed.colour;
            // A distance of 15 and a weight of 180 give 240 * 180 / 200 = 216 at full strength,
            // and 108 at a strength of 128. A weight above 200 can exceed 255, hence the limit
            // below.
            const int64_t value =
                ((255 - _GetDist_Opti(p.a, p.b, p.c, s.a, s.b, s.c)) * weight / 200 * strength) >> 8;
            // A seed can only brighten the mask. Equal values go on, and seen keeps that from
            // running in circles. A very different colour makes the value negative and stops here
            // as well.
            if (value < old || value <= 63) continue;
            mask.at(x, y) = static_cast<uint8_t>(std::min<int64_t>(value, 255));
            visit(x, y + 1);
            visit(x - 1, y);
            visit(x + 1, y);
            visit(x, y - 1);
        }
    }
    return 0;
}

}  // namespace

int64_t _GetDist(int64_t y, int64_t u, int64_t v, uint32_t packed) {
    const int64_t dy = y - (packed >> 16 & 255), du = u - (packed >> 8 & 255), dv = v - (packed & 255);
    // Brightness counts little: a difference of 32 in y adds 32, as much as one of 4 in u.
    return 2 * du * du + (dy * dy >> 5) + 4 * dv * dv;
}
// Half the scale of _GetDist, apart from rounding; growSkin subtracts it from 255, so the scale
// sets how far colours may differ.
int64_t _GetDist_Opti(int64_t y, int64_t u, int64_t v, int64_t y2, int64_t u2, int64_t v2) {
    return squared(u - u2) + (squared(y - y2) >> 6) + 2 * squared(v - v2);
}

// Only darkens, where the colour is less likely than the mask's value. With 250 in the mask and a
// likelihood of 50, a weight of 128 gives 150 and one of 40 gives 218. The corners may lie outside
// the mask.
int32_t kfvideomskd_WeightBySkinTable(const MskdImg* image, __tag_point corner0, __tag_point corner1,
                                      uint8_t weight, const MskdMask* mask) {
    if (!image || !mask || !sameSize(*image, *mask)) return MSKD_INVALID;
    const uint8_t* const table = tov::kseSkinLikelihoodTable();
    const auto pixels = bytesOf(*mask);
    forPlaces(clipped({corner0.x, corner0.y, corner1.x, corner1.y}, mask->width, mask->height),
              [&](int x, int y) {
                  const Colour p = colourAt(*image, x, y);
                  const int likely = tov::skinAt(table, p.a, p.b, p.c), m = pixels.at(x, y);
                  if (likely < m)
                      pixels.at(x, y) = static_cast<uint8_t>((likely * weight + m * (256 - weight)) >> 8);
              });
    return 0;
}

int32_t FaceMaskFromFaceRect(PlatMemHandle memory, const MskdImg* image, const MskdFaceFeat* face,
                             const MskdMask* mask) {
    // Seven points are the least, because drawShape reads indices 0, 3 and 6.
    if (!image || !face || !mask || !face->points || face->count < 7 || !sameSize(*image, *mask))
        return MSKD_INVALID;
    OwnPicture yuv(memory);
    MSKD_TRY(kfvideomskd_ImgCreate(memory, &yuv, MSKD_YUV444, image->width, image->height));
    MSKD_TRY(kfvideomskd_ImgTrans(image, &yuv));
    Own<MskdMask, kfvideomskd_MaskRelease> shape(memory);
    MSKD_TRY(kfvideomskd_MaskCreate(memory, &shape, mask->width, mask->height));
    kfvideomskd_MaskSet(&shape, 0);
    // Has to be empty first, since growSkin compares with what is already there.
    kfvideomskd_MaskSet(mask, 0);

    MSKD_TRY(drawShape(yuv, face->points, shape));
    drawOutline(memory, *face, *mask);
    const auto inner = bytesOf(shape), out = bytesOf(*mask);
    // Puts the polygon into the shape as 255; openAround looks for that value, so it has to come
    // after this.
    forPlacesOf(out, [&](int x, int y) { inner.at(x, y) = std::max(inner.at(x, y), out.at(x, y)); });
    MSKD_TRY(openAround(memory, inner));

    const auto samples = Buf<Sample>::alloc(kMostSamples, memory);
    if (!samples) return MSKD_NO_MEMORY;
    const int32_t count = takeSamples(yuv, face->rect, inner, samples);
    // On such an early return the mask already holds what was drawn of the polygon, without any
    // grown skin.
    if (count < 0) return count;
    // chooseSeeds sorts the samples in place, and growSkin then reads as many from the front as it
    // returned.
    MSKD_TRY(growSkin(memory, yuv, inner, samples, chooseSeeds(samples, count), out));
    return kfvideomskd_MaskClose_Cross(memory, mask, 3);
}
