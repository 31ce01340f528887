/*
 * Mixes the sharp picture into the blurred one in place, so a destination pixel must pass through
 * the blend once. blendSharp picks one of two ways. Weights and jumps of exactly half the
 * picture's size are handled in independent parts, which blendPart takes from enlarging to
 * blending. Other sizes are enlarged as whole maps and go through smoothJumps and then
 * blendSmoothed, which share one scratch plane.
 */
#include "engine/refocus/sharp_blend.h"

#include <algorithm>
#include <atomic>

#include "base/independent.h"
#include "engine/filters/masked_median.h"
#include "engine/refocus/layer_passes.h"
#include "engine/refocus/scale_map.h"
#include "mat/image_mat.h"
#include "mat/map_pixels.h"
#include "mat/scratch_maps.h"
#include "mat/smooth.h"

namespace tov {
namespace {

// The destination is both an input and the output. The weight has the luma's size; a chroma pixel
// takes the one at its even column and row, so chroma (5, 3) goes by weight (10, 6) without
// averaging.
void blend(QcvParallelPool* pool, Plane<const uint8_t> weight, const LayerImages& images) {
    mapPixels(pool, images.luma, Plane<const uint8_t>(images.luma), images.sharpLuma, weight,
              [](int a, int b, int w) { return blendExactly(a, b, w); });
    forBands(pool, images.chroma.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            ChromaPair* const out = images.chroma.row(y);
            const ChromaPair* const sharp = images.sharpChroma.row(y);
            const uint8_t* const w = weight.row(2 * y);
            TOV_INDEPENDENT
            for (int x = 0, width = images.chroma.width; x < width; ++x)
                out[x] = {blendExactly(out[x].v, sharp[x].v, w[2 * x]),
                          blendExactly(out[x].u, sharp[x].u, w[2 * x])};
        }
    });
}

// Right and bottom lie outside, so left 0 and right 128 span 128 pixels.
struct Area {
    int left, top, right, bottom;

    int width() const { return right - left; }
    int height() const { return bottom - top; }
    Area grown(int by, Plane<const uint8_t> within) const {
        return {std::max(left - by, 0), std::max(top - by, 0), std::min(right + by, within.width),
                std::min(bottom + by, within.height)};
    }
    template <class T>
    Plane<T> of(Plane<T> plane) const {
        return plane.window(left, top, width(), height());
    }
};

// `half` counts chroma pixels and is doubled for the luma. That fits because blendSharp comes this
// way only when the luma is exactly twice the weight.
LayerImages partOf(const LayerImages& images, const Area& half) {
    const Area whole{2 * half.left, 2 * half.top, 2 * half.right, 2 * half.bottom};
    return {whole.of(images.sharpLuma), half.of(images.sharpChroma), whole.of(images.luma),
            half.of(images.chroma)};
}

/// The only value in a plane; -1 when there are several.
int onlyValue(Plane<const uint8_t> plane) {
    // Reads a pixel before any loop, so the plane must not be empty.
    const uint8_t value = plane.at(0, 0);
    for (int y = 0; y < plane.height; ++y) {
        const uint8_t* const row = plane.row(y);
        uint8_t others = 0;
        // The OR of the differences stays 0 only while the whole row equals the first pixel.
        // Testing it once per row keeps the inner loop free of branches.
        for (int x = 0; x < plane.width; ++x) others |= row[x] ^ value;
        if (others) return -1;
    }
    return value;
}

/// Copies an image where a filter will look at it, which reaches that far around the pixels of a mask of half
/// its size. Most masks are nearly empty.
void copyAround(QcvParallelPool* pool, Plane<const uint8_t> mask, int reach, Plane<const uint8_t> image,
                Plane<uint8_t> copy) {
    constexpr int kSide = 32;
    // Rounded up, so a mask 70 wide gives 3 tiles, the last one 6 wide.
    const int across = (mask.width + kSide - 1) / kSide, down = (mask.height + kSide - 1) / kSide;
    forBands(pool, down, bands(down, down), [&](int row, int, int) {
        for (int i = 0; i < across; ++i) {
            const int x = i * kSide, y = row * kSide;
            const Area part{x, y, std::min(x + kSide, mask.width), std::min(y + kSide, mask.height)};
            // The tile is tested together with its surroundings, as a marked pixel next door makes
            // the filter read into this one. Skipped tiles keep whatever the copy held before, so
            // nothing may rely on them.
            if (onlyValue(part.grown(reach, mask).of(mask)) == 0) continue;
            // An odd image is one pixel short of twice its mask: 101 wide with a mask of 51 would
            // otherwise be copied up to column 102.
            const Area whole{2 * part.left, 2 * part.top, std::min(2 * part.right, image.width),
                             std::min(2 * part.bottom, image.height)};
            copyPlane(nullptr, whole.of(image), whole.of(copy));
        }
    });
}

/// A part of the picture, given in pixels of a weight of half its size.
Status blendPart(QcvParallelPool* pool, Plane<const uint8_t> weight, Plane<const uint8_t> jumps,
                 const Area& part, const LayerImages& images) {
    constexpr int kReach = 3;  // of the median and the smoothing behind it
    // The extra pixels give the filters the same neighbours they would have in a whole map, so no
    // seams show between parts.
    const Area around = part.grown(kReach, weight);
    const LayerImages here = partOf(images, part);
    // Looks at the grown area, not just the part: a differing weight right outside would still be
    // smoothed into it.
    const int value = onlyValue(around.of(weight));
    // The destination comes blurred, so weight 0 needs no work.
    if (value == 0) return Status::ok;
    if (value == 255) {
        copyPlane(nullptr, here.sharpLuma, here.luma);
        copyPlane(nullptr, here.sharpChroma, here.chroma);
        return Status::ok;
    }
    const ScratchMaps<2> maps(2 * around.width(), 2 * around.height());
    if (!maps) return Status::noMemory;
    const auto [large, scratch] = maps.planes;
    upscale2xBilinear(nullptr, around.of(weight), large);
    // The median reads the copy and writes into `large`, so results don't feed into their
    // neighbours.
    copyPlane<uint8_t>(nullptr, large, scratch);
    maskedMedianHalfRes(pool, scratch, large, around.of(jumps), 3);  // weighs by the mask with a pool only
    TOV_TRY(blur5Tap(nullptr, large, scratch));
    // Cuts the part out of its grown surroundings. With part.left 128 and around.left 125 the
    // window starts at column 6; at the picture's edge nothing was added and it starts at 0.
    blend(nullptr,
          scratch.window(2 * (part.left - around.left), 2 * (part.top - around.top), here.luma.width,
                         here.luma.height),
          here);
    return Status::ok;
}

}  // namespace

Status smoothJumps(QcvParallelPool* pool, Plane<const uint8_t> jumps, Plane<uint8_t> image, int radius,
                   Plane<uint8_t> scratch) {
    const int halfWidth = (image.width + 1) / 2, halfHeight = (image.height + 1) / 2;
    // Declared outside the branch because `jumps` may point into it until the end.
    ImageMat resized;
    if (jumps.width != halfWidth || jumps.height != halfHeight) {
        if (!matTryCreate(resized, halfHeight, halfWidth, kU8)) return Status::noMemory;
        TOV_TRY(scaleMap(pool, jumps, resized.plane()));
        jumps = resized.plane();
    }
    // The radius counts image pixels and the reach mask pixels, hence half of it, rounded up:
    // radius 3 gives 2.
    copyAround(pool, jumps, (radius + 1) / 2, image, scratch);
    maskedMedianHalfRes(pool, scratch, image, jumps, radius);
    return Status::ok;
}

Status blendSmoothed(QcvParallelPool* pool, Plane<const uint8_t> weight, Plane<uint8_t> scratch,
                     const LayerImages& images) {
    TOV_TRY(blur5Tap(pool, weight, scratch));
    blend(pool, scratch, images);
    return Status::ok;
}

Status blendSharp(QcvParallelPool* pool, Plane<const uint8_t> weight, Plane<const uint8_t> jumps,
                  const LayerImages& images) {
    const int width = images.luma.width, height = images.luma.height;
    // Odd sizes fail this test, since twice the weight is even, and take the way through whole
    // maps.
    const bool isHalf = width == 2 * weight.width && height == 2 * weight.height &&
                        jumps.width == weight.width && jumps.height == weight.height;
    if (!isHalf) {
        const ScratchMaps<2> maps(width, height);
        if (!maps) return Status::noMemory;
        const auto [large, scratch] = maps.planes;
        TOV_TRY(scaleMap(pool, weight, large));
        // The smoothed weights end up in `large`, so blendSmoothed may overwrite the scratch
        // plane.
        TOV_TRY(smoothJumps(pool, jumps, large, 3, scratch));
        return blendSmoothed(pool, large, scratch, images);
    }
    // Most of a picture is either sharp or blurred. Parts stay in the cache from the first step to the last.
    constexpr int kWidth = 128, kHeight = 64;
    // A weight of 500 by 300 gives 4 columns and 5 rows, 20 parts. Part 6 then starts at x = 256,
    // y = 64, and the last column is 116 wide.
    const int across = (weight.width + kWidth - 1) / kWidth;
    const int count = across * ((weight.height + kHeight - 1) / kHeight);
    std::atomic<bool> failed = false;
    forBands(pool, count, bands(count, count), [&](int i, int, int) {
        const int x = i % across * kWidth, y = i / across * kHeight;
        const Area part{x, y, std::min(x + kWidth, weight.width), std::min(y + kHeight, weight.height)};
        // A band can't return a status, so a failure is noted here and the others go on. The
        // picture may then be partly blended.
        if (blendPart(pool, weight, jumps, part, images) != Status::ok) failed = true;
    });
    return failed ? Status::noMemory : Status::ok;
}

}  // namespace tov
