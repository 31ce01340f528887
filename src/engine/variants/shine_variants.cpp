/*
 * Finds points of light either by a sequence of its own on the full picture or by handing a
 * resized picture to detectShineSpots. The resizing forms first build luma and chroma planes,
 * chroma half as large as luma, and pass them on in a copy of the input with the same settings.
 * The half-size form then enlarges the results, while the scaled one lets them go straight into
 * the caller's planes.
 */
#include "engine/variants/shine_variants.h"

#include "engine/filters/morphology.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/regions.h"
#include "mat/resize.h"
#include "mat/scale.h"
#include "mat/scratch_maps.h"

namespace tov {
namespace {

/// The same input with another picture.
ShineInput with(const ShineInput& in, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma) {
    return {in.pool, luma, chroma, in.settings, in.largeShineLevel, in.largeShineAreaRatio};
}

bool marksAreas(const RefocusSettings& s) {
    return !s.removeLargeShineArea && (s.refocusMethod == 1 || s.refocusMethod == 2);
}

}  // namespace

Status detectShineSpotsAlt(const ShineInput& in, Plane<uint8_t> shine, Plane<uint8_t> marks) {
    TOV_TRY(makeShineMap(in, shine));
    // Runs before large areas are looked for, so those are judged on shine that has already been
    // lowered.
    TOV_TRY(capLooseShine(in.pool, shine));
    if (in.settings.removeLargeShineArea) return removeLargeShineAreas(in, shine);
    return marksAreas(in.settings) ? markLargeShineAreas(in, shine, marks) : Status::ok;
}

Status detectShineSpotsHalf(const ShineInput& in, Plane<uint8_t> shine, Plane<uint8_t> marks) {
    const int width = in.luma.width / 2, height = in.luma.height / 2;
    if (width < 2 || height < 2) return Status::invalid;
    const ScratchMaps<4> maps(width, height);
    ImageMat chroma;
    if (!maps || !matTryCreate(chroma, height / 2, width / 2, kU8C2)) return Status::noMemory;
    const auto [scratch, luma, halfShine, halfMarks] = maps.planes;
    reduceShinePlanes(in, 2, scratch, luma, chroma.plane<ChromaPair>());
    TOV_TRY(detectShineSpots(with(in, luma, chroma.plane<ChromaPair>()), halfShine, halfMarks));
    resizeNearest8(in.pool, halfShine, shine);
    // In other modes the caller's marks stay untouched.
    if (marksAreas(in.settings)) resizeNearest8(in.pool, halfMarks, marks);
    return Status::ok;
}

Status detectShineSpotsScaled(const ShineInput& in, Plane<uint8_t> shine, Plane<uint8_t> marks) {
    const int width = shine.width, height = shine.height;
    if (width < 2 || height < 2) return Status::invalid;
    const ScratchMaps<1> maps(width, height);
    ImageMat chroma;
    if (!maps || !matTryCreate(chroma, height / 2, width / 2, kU8C2)) return Status::noMemory;
    const auto pairs = chroma.plane<ChromaPair>();
    TOV_TRY(resizeBilinear(in.pool, in.luma, maps.planes[0]));
    // Integer halves are compared, so a chroma side of 641 still counts as twice 320.
    if (in.chroma.width / 2 == pairs.width && in.chroma.height / 2 == pairs.height)
        downscale2xChroma(in.pool, in.chroma, pairs);
    else
        TOV_TRY(resizeBilinear(in.pool, in.chroma, pairs));
    return detectShineSpots(with(in, maps.planes[0], pairs), shine, marks);
}

Status capLooseShine(QcvParallelPool* pool, Plane<uint8_t> shine) {
    constexpr uint8_t kLoose = 4, kLight = 128;
    const ScratchMaps<2> maps(shine.width, shine.height);
    if (!maps) return Status::noMemory;
    const auto [mask, wider] = maps.planes;
    maskAboveThreshold(pool, shine, mask, 0);
    // Dilation and then erosion close small gaps, so specks close together are judged as one
    // region.
    dilateDisc9x9(pool, mask, wider);
    erodeDisc9x9(pool, wider, mask);
    // 640 x 480 gives 55; below 5556 pixels the limit is 0 and all shine is capped.
    const auto limit = static_cast<uint32_t>(0.00018 * shine.width * shine.height);
    TOV_TRY(judgeRegions(mask, {255, kLight}, 4, [&](const FloodStats& s) {
        return s.area < limit && s.elongation() <= 3.0f && s.filling() >= 0.45f ? kLight : 0;
    }));
    // Outside the kept lights 200 becomes 4, and 2 stays 2.
    mapPixels(pool, shine, shine, mask,
              [=](uint8_t value, uint8_t light) { return light ? value : std::min(value, kLoose); });
    return Status::ok;
}

void reduceShinePlanes(const ShineInput& in, int factor, Plane<uint8_t> scratch, Plane<uint8_t> luma,
                       Plane<ChromaPair> chroma) {
    if (factor == 4) {
        downscale4xAverage(in.pool, in.luma, scratch);
        downscale4xChroma(in.pool, in.chroma, chroma);
    } else {
        downscale2xAverage(in.pool, in.luma, scratch);
        downscale2xChroma(in.pool, in.chroma, chroma);
    }
    // The widening reads a source of its own, hence scratch for the plain mean.
    dilate5x5(in.pool, scratch, luma);
}

}  // namespace tov
