/*
 * Grows, shrinks, blurs and smooths byte masks in place. Most operations run through one helper
 * that copies the mask and computes each pixel from the copy, so that pixels already written don't
 * influence their neighbours; operations with several rounds call it again and work on the result
 * of the round before. Places whose window would leave the image keep their value. Means over
 * squares use a table of sums instead, so their cost per pixel doesn't grow with the radius.
 */
#include <cmath>

#include "skin/toolkit/distance.h"
#include "skin/toolkit/windows.h"
#include "tovalin/toolkit/skin_regions.h"

namespace {

using namespace tov::skin;
using tov::Buf;
using tov::Plane;

/// Writes pixel(x, y, old) where a window of this radius fits; `old` are all pixels as they were.
template <class Pixel>
int32_t filter(PlatMemHandle memory, const MskdMyImg* image, int64_t radius, Pixel pixel) {
    if (!image) return MSKD_NULL;
    const OwnImage copy(memory, image->width, image->height);
    if (!copy) return MSKD_NO_MEMORY;
    copyPixels(*image, *copy);
    const auto out = bytesOf(*image), old = bytesOf(*copy);
    // A radius that can't fit changes nothing and counts as success. The test also comes before
    // the cast, so `radius` is known to fit an int.
    if (radius < 0 || radius >= out.width || radius >= out.height) return 0;
    const int r = static_cast<int>(radius);
    // The rectangle excludes its right and bottom edges: with width 10 and radius 2, columns 2 to
    // 7 are written.
    forPlaces({r, r, out.width - r, out.height - r},
              [&](int x, int y) { out.at(x, y) = static_cast<uint8_t>(pixel(x, y, old)); });
    return 0;
}

/// Means where a whole window fits, of each channel by itself.
int32_t boxMean(PlatMemHandle memory, const MskdMyImg* image, int32_t radius, int channels) {
    if (!image || !image->data || radius < 0) return MSKD_INVALID;
    const int64_t width = image->width, height = image->height, r = radius, side = 2 * r + 1, row = width + 1;
    if (width < side || height < side) return 0;
    // One more row and column than the image. They stay zero, so windows touching the upper or
    // left border need no special case, and the table can be reused for each channel.
    const auto sums = Buf<int64_t>::zeroed(row * (height + 1), memory);
    if (!sums) return MSKD_NO_MEMORY;
    // The share is cut, so means may come out lower: for radius 1 it is 7281, and an area of plain
    // 255 turns into 254.
    const int64_t share = 65536 / (side * side), step = image->channels;
    for (int c = 0; c < channels; ++c) {
        for (int64_t y = 0; y < height; ++y) {
            int64_t sum = 0;
            for (int64_t x = 0; x < width; ++x) {
                sum += image->data[y * image->pitch + x * step + c];
                // Each entry is the sum of all pixels above and to the left: the finished row
                // above plus the running sum of this row.
                sums[(y + 1) * row + x + 1] = sums[y * row + x + 1] + sum;
            }
        }
        for (int64_t y = r; y < height - r; ++y)
            for (int64_t x = r; x < width - r; ++x) {
                const int64_t* const upper = sums.data() + (y - r) * row + x;
                const int64_t* const lower = upper + side * row;
                // The whole block minus the parts to the left and above, plus the corner that was
                // taken away twice. Writing into the image is possible now, because only the table
                // is read.
                const int64_t sum = lower[r + 1] - lower[-r] - upper[r + 1] + upper[-r];
                image->data[y * image->pitch + x * step + c] = static_cast<uint8_t>(sum * share >> 16);
            }
    }
    return 0;
}

}  // namespace

int32_t kfvideomskd_CloseOperation(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius,
                                   int32_t threshold) {
    if (!mask) return MSKD_INVALID;
    // The first pass lifts dark pixels near bright ones, the second lowers bright pixels near dark
    // ones and sees the result of the first. Swapping them would change the outcome.
    for (const bool dark : {true, false}) {
        // Pixels of one side take the mean of those of the other one.
        MSKD_TRY(filter(memory, mask, radius, [=](int x, int y, Plane<uint8_t> old) -> int {
            if ((old.at(x, y) < threshold) != dark) return old.at(x, y);
            int sum = 0, count = 0;
            forPlaces({-radius, -radius, radius + 1, radius + 1}, [&](int dx, int dy) {
                const int near = old.at(x + dx, y + dy);
                // Keeps the window to a disc and to pixels of the other side, so the pixel itself
                // never enters the mean.
                if (dx * dx + dy * dy > radius * radius || (near < threshold) == dark) return;
                sum += near;
                ++count;
            });
            // Without such a neighbour there is nothing to average, and the pixel stays.
            return count ? sum / count : old.at(x, y);
        }));
    }
    return 0;
}

// Grows by the whole radius but shrinks by half of it, so bright parts stay larger: with radius 5
// they grow by 5 and lose 2. The shrinking still leaves a margin of the whole radius untouched.
int32_t kfvideomskd_CloseOperation2(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius) {
    if (!mask) return MSKD_INVALID;
    MSKD_TRY(kfvideomskd_Dilate_cross(memory, mask, radius));
    return filter(memory, mask, radius, [=](int x, int y, Plane<uint8_t> old) {
        return extremeInCross<tov::lower>(old, x, y, radius / 2);
    });
}

int32_t kfvideomskd_CloseOperation3(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius) {
    if (!mask) return MSKD_NULL;
    // The working image has a margin of the radius on each side, so growth can spill over the
    // mask's border and shrinking can take it back. That is how this variant also treats the
    // border pixels. Negative radii count as 0.
    const int64_t r = std::max(radius, 0), width = mask->width + 2 * r, height = mask->height + 2 * r;
    const OwnImage wide(memory, width, height), rows(memory, width, height);
    if (!wide || !rows) return MSKD_NO_MEMORY;
    const int reach = static_cast<int>(r);
    // `inner` looks into `wide`, so pixels written through it land in the middle of the padded
    // image.
    const auto in = bytesOf(*wide),
               inner = in.window(reach, reach, static_cast<int>(mask->width), static_cast<int>(mask->height));
    const auto out = bytesOf(*mask);
    forPlacesOf(out, [&](int x, int y) { inner.at(x, y) = out.at(x, y); });
    // Both steps read and write `in`, so the second one shrinks what the first has grown.
    extremesInSquares<tov::higher>(in, bytesOf(*rows), in, reach);
    extremesInSquares<tov::lower>(in, bytesOf(*rows), in, reach);
    forPlacesOf(out, [&](int x, int y) { out.at(x, y) = inner.at(x, y); });
    return 0;
}

int32_t kfvideomskd_Erosion_cross(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius) {
    return filter(memory, mask, radius, [=](int x, int y, Plane<uint8_t> old) {
        return extremeInCross<tov::lower>(old, x, y, radius);
    });
}
int32_t kfvideomskd_Dilate_cross(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius) {
    return filter(memory, mask, radius, [=](int x, int y, Plane<uint8_t> old) {
        return extremeInCross<tov::higher>(old, x, y, radius);
    });
}

int32_t kfvideomskd_Dilate(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius, int32_t iterations,
                           int32_t threshold) {
    if (!mask) return MSKD_NULL;
    for (int i = 0; i < iterations; ++i) {
        MSKD_TRY(filter(memory, mask, radius, [=](int x, int y, Plane<uint8_t> old) -> int {
            // Pixels at or above the threshold are kept; the others get about four fifths of the
            // highest value in the square, their own included. Next to 255 that is 203, and a
            // pixel first reached in the following round gets 161. Without brighter neighbours a
            // weak pixel fades, such as 100 to 79.
            if (old.at(x, y) >= threshold) return old.at(x, y);
            int most = 0;
            forPlaces({x - radius, y - radius, x + radius + 1, y + radius + 1},
                      [&](int px, int py) { most = std::max<int>(most, old.at(px, py)); });
            return most * 204 >> 8;
        }));
    }
    return 0;
}

int32_t kfvideomskd_WeakenEdge(PlatMemHandle memory, const MskdMyImg* mask, int32_t step, int32_t levels) {
    if (!mask) return MSKD_NULL;
    float weight = 0.4f;
    // Runs levels - 1 rounds. The first uses threshold 102 and factor 614, so an edge pixel of 200
    // becomes 119; the next uses 153 and 819. The old weight makes the threshold and the raised
    // one the factor, so the order of these lines matters.
    for (int i = 1; i < levels; ++i) {
        const int threshold = static_cast<int>(weight * 255);
        weight = static_cast<float>(std::min(weight + 0.2, 0.9));
        const int factor = static_cast<int>(weight * 1024);
        MSKD_TRY(filter(memory, mask, step, [=](int x, int y, Plane<uint8_t> old) -> int {
            bool edge = false;
            // Only nine places at distance `step` are read, not the whole square. The centre is
            // one of them, but it can't make itself an edge, since it must be above the threshold
            // to change.
            for (const int dy : {-step, 0, step})
                for (const int dx : {-step, 0, step}) edge |= old.at(x + dx, y + dy) <= threshold;
            return edge && old.at(x, y) > threshold ? old.at(x, y) * factor >> 10 : old.at(x, y);
        }));
    }
    return 0;
}

int32_t kfvideomskd_AverageFilter_Fast(PlatMemHandle memory, const MskdMyImg* image, int32_t radius) {
    return boxMean(memory, image, radius, 1);
}
int32_t kfvideomskd_AverageFilterClr_Fast(PlatMemHandle memory, const MskdMyImg* image, int32_t radius) {
    return boxMean(memory, image, radius, 3);
}

int32_t kfvideomskd_SmoothBinaryImg(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius,
                                    int32_t iterations, int32_t low, int32_t high) {
    if (!mask) return MSKD_NULL;
    const OwnImage smooth(memory, mask->width, mask->height);
    if (!smooth) return MSKD_NO_MEMORY;
    const auto out = bytesOf(*mask), mean = bytesOf(*smooth);
    for (int i = 0; i < iterations; ++i) {
        // The blur works in place, so it gets a fresh copy in each round while the mask keeps the
        // pixels to be decided on.
        copyPixels(*mask, *smooth);
        MSKD_TRY(kfvideomskd_AverageFilter_Fast(memory, smooth.get(), radius));
        forPlacesOf(out, [&](int x, int y) {
            // Means from `low` to `high` leave the pixel alone, which stops even areas from
            // flickering between rounds. At the border the blur changes nothing, so there a pixel
            // is compared by its own value.
            if (mean.at(x, y) > high) out.at(x, y) = 255;
            if (mean.at(x, y) < low) out.at(x, y) = 0;
        });
    }
    return 0;
}

int32_t kfvideomskd_CalcSignedDistance(const MskdMyImg* mask, const MskdMyImg* distance, uint8_t value) {
    if (!mask || !distance) return MSKD_NULL;
    const auto pixels = bytesOf(*mask);
    signedDistance(wordsOf(*distance), true, [=](int x, int y) { return pixels.at(x, y) == value; });
    return 0;
}
