/*
 * Corrects the depth of bright areas from the levels of what surrounds them. highlightRegionMask
 * splits the image into connected lights, counts the levels of each against a cut taken from the
 * rest of the map, and only then changes those that look wrong. highlightRegionMaskSimple applies
 * the same kind of cut pixel by pixel, without regions. Both write map and weights in place, and 0
 * is a missing level.
 */
#include "engine/subject/highlight_depth.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/filters/morphology.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

constexpr uint8_t kLight = 255, kMeasured = 128, kCorrected = 64;

/// How many pixels of a light have which level.
struct LightLevels {
    uint32_t none = 0, near = 0, far = 0;
    int farthestAround = 0;

    bool suspect() const {
        const float all = static_cast<float>(none + near + far);
        // Of 1000 pixels, 51 near and 949 far ones make a light suspect, and so do 201 without a
        // level.
        return static_cast<float>(std::min(near, far)) / all > 0.05f || static_cast<float>(none) / all > 0.2f;
    }
};

/// What is below counts as near.
int nearerPart(Percentiles range) { return range.low + ((range.high - range.low) * 3 >> 3); }

}  // namespace

Status highlightRegionMask(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<uint8_t> map,
                           Plane<uint32_t> weights, int threshold) {
    const int width = map.width, height = map.height;
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(int64_t{3} * width * height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> all = scratch.plane(width, 3 * height);
    const Plane<uint8_t> lights = all.rows(0, height), around = all.rows(height, 2 * height),
                         wider = all.rows(2 * height, 3 * height);

    // The levels around each light, without its own.
    maskAboveThreshold(pool, luma, lights, threshold);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) around.row(y)[x] = lights.row(y)[x] ? 0 : map.row(y)[x];
    // Taken here because the dilations below overwrite around. A range of 40 to 200 gives 40 + 60
    // = 100.
    const int cut = nearerPart(mapPercentileRange(around, 20));
    dilate7x7(pool, around, wider);
    // Two passes carry levels 6 pixels into a light, and the result is back in around.
    dilate7x7(pool, wider, around);

    const auto correct = [&](int x, int y, int farthest) {
        uint8_t& level = map.at(x, y);
        uint32_t& weight = weights.at(x, y);
        if (level >= cut) {
            weight >>= 2;
        } else {
            // A missing level is 0, so it comes here too when the cut is above 0. Near
            // surroundings can't tell how far away the light is, so the pixel then loses its
            // level.
            level = static_cast<uint8_t>(farthest < cut ? 0 : farthest);
            weight = farthest < cut ? 0 : 1024;
        }
    };
    return forRegions(lights, kLight, [&](FloodFill& fill, __tag_point seed) {
        LightLevels light;
        // The first fill only counts, since the verdict and farthestAround need the whole light.
        // It also changes the mark, which the second fill then starts from.
        fill(seed, kMeasured, 4, [&](int x, int y) {
            const int level = map.at(x, y);
            ++(level == 0 ? light.none : level < cut ? light.near : light.far);
            light.farthestAround = std::max<int>(light.farthestAround, around.at(x, y));
        });
        if (light.suspect())
            fill(seed, kCorrected, 4, [&](int x, int y) { correct(x, y, light.farthestAround); });
    });
}

Status highlightRegionMaskSimple(Plane<const uint8_t> luma, Plane<uint8_t> map, Plane<uint32_t> weights,
                                 int threshold) {
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(int64_t{map.width} * map.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> rest = scratch.plane(map.width, map.height);
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) rest.at(x, y) = luma.at(x, y) > threshold ? 0 : map.at(x, y);
    const Percentiles range = mapPercentileRange(rest, 20);
    if (range.low > range.high) return Status::ok;  // nothing to go by
    const int cut = nearerPart(range);
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            if (luma.at(x, y) <= threshold || map.at(x, y) >= cut) continue;
            map.at(x, y) = static_cast<uint8_t>(range.high);
            weights.at(x, y) = 1;
        }
    }
    return Status::ok;
}

}  // namespace tov
