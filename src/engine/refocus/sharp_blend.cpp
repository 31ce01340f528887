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

LayerImages partOf(const LayerImages& images, const Area& half) {
    const Area whole{2 * half.left, 2 * half.top, 2 * half.right, 2 * half.bottom};
    return {whole.of(images.sharpLuma), half.of(images.sharpChroma), whole.of(images.luma),
            half.of(images.chroma)};
}

/// The only value in a plane; -1 when there are several.
int onlyValue(Plane<const uint8_t> plane) {
    const uint8_t value = plane.at(0, 0);
    for (int y = 0; y < plane.height; ++y) {
        const uint8_t* const row = plane.row(y);
        uint8_t others = 0;
        for (int x = 0; x < plane.width; ++x) others |= row[x] ^ value;
        if (others) return -1;
    }
    return value;
}

/// A part of the picture, given in pixels of a weight of half its size.
Status blendPart(QcvParallelPool* pool, Plane<const uint8_t> weight, Plane<const uint8_t> jumps,
                 const Area& part, const LayerImages& images) {
    constexpr int kReach = 3;  // of the median and the smoothing behind it
    const Area around = part.grown(kReach, weight);
    const LayerImages here = partOf(images, part);
    const int value = onlyValue(around.of(weight));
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
    copyPlane<uint8_t>(nullptr, large, scratch);
    maskedMedianHalfRes(pool, scratch, large, around.of(jumps), 3);  // weighs by the mask with a pool only
    TOV_TRY(blur5Tap(nullptr, large, scratch));
    blend(nullptr,
          scratch.window(2 * (part.left - around.left), 2 * (part.top - around.top), here.luma.width,
                         here.luma.height),
          here);
    return Status::ok;
}

}  // namespace

Status smoothJumps(QcvParallelPool* pool, Plane<const uint8_t> jumps, Plane<uint8_t> weight,
                   Plane<uint8_t> scratch) {
    const int halfWidth = (weight.width + 1) / 2, halfHeight = (weight.height + 1) / 2;
    ImageMat resized;
    if (jumps.width != halfWidth || jumps.height != halfHeight) {
        if (!matTryCreate(resized, halfHeight, halfWidth, kU8)) return Status::noMemory;
        TOV_TRY(scaleMap(pool, jumps, resized.plane()));
        jumps = resized.plane();
    }
    copyPlane<uint8_t>(pool, weight, scratch);
    maskedMedianHalfRes(pool, scratch, weight, jumps, 3);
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
    const bool isHalf = width == 2 * weight.width && height == 2 * weight.height &&
                        jumps.width == weight.width && jumps.height == weight.height;
    if (!isHalf) {
        const ScratchMaps<2> maps(width, height);
        if (!maps) return Status::noMemory;
        const auto [large, scratch] = maps.planes;
        TOV_TRY(scaleMap(pool, weight, large));
        TOV_TRY(smoothJumps(pool, jumps, large, scratch));
        return blendSmoothed(pool, large, scratch, images);
    }
    // Most of a picture is either sharp or blurred. Parts stay in the cache from the first step to the last.
    constexpr int kWidth = 128, kHeight = 64;
    const int rows = (weight.height + kHeight - 1) / kHeight;
    std::atomic<bool> failed = false;
    forBands(pool, rows, bands(rows, rows), [&](int row, int, int) {
        const int top = row * kHeight, bottom = std::min(top + kHeight, weight.height);
        for (int x = 0; x < weight.width; x += kWidth) {
            const Area part{x, top, std::min(x + kWidth, weight.width), bottom};
            if (blendPart(pool, weight, jumps, part, images) != Status::ok) failed = true;
        }
    });
    return failed ? Status::noMemory : Status::ok;
}

}  // namespace tov
