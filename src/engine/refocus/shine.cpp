/*
 * Builds a map of lights from luma and chroma and sorts its regions by shape and size.
 * preprocessShineSpots gathers the input; detectShineSpots makes the map through a table fitted to
 * the picture's brightness, then removes unsuitable regions or marks them on a separate plane.
 * Region tests work on masks in which 255 means not yet judged, 128 kept and 0 dropped. Evening
 * out the chroma comes last, as it needs the finished map and overwrites chroma that the map was
 * made from.
 */
#include "engine/refocus/shine.h"

#include <algorithm>
#include <cstdlib>

#include "engine/filters/morphology.h"
#include "imgproc/image/layout.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/regions.h"
#include "mat/resize.h"
#include "mat/scale.h"
#include "mat/scratch_maps.h"
#include "mat/smooth.h"

namespace tov {
namespace {

using ShineTable = std::array<uint8_t, 256>;

/// 0 up to a luma that is lower in brighter pictures and at higher levels, then rising to the threshold.
ShineTable makeTable(const ShineInput& in) {
    const Plane<const uint8_t> luma = in.luma;
    int64_t sum = 0;
    for (int y = 0; y < luma.height; y += 2)
        for (int x = 0; x < luma.width; x += 2) sum += luma.at(x, y);
    // Every second pixel of every second row is a quarter of them. At least 1, so that a tiny
    // picture doesn't divide by zero.
    const int64_t samples = std::max<int64_t>(int64_t{luma.width} * luma.height / 4, 1);
    // Pictures darker than 100 count as 100, which keeps the spread at 1 or more.
    const auto mean = static_cast<float>(std::max<int64_t>(sum / samples, 100));
    const float spread = 2 * (mean / 100 - 1) + 1;
    // The number of luma values below 255 that shine. At level 20 a mean of 100 gives spread 1 and
    // range 51, a mean of 150 gives spread 2 and range 102.
    const int range = static_cast<int>(static_cast<float>(255 * in.settings.shineLevel) / (100 / spread));

    ShineTable table{};
    // A range of 0 leaves the table at 0, and the division below is never reached.
    for (int i = 0; i < 256 && range > 0; ++i) {
        const int above = std::max(i + range - 255, 0);
        // Fixed point with 128 as one. For range 51 and threshold 40, luma 204 gives 0, luma 229
        // gives 62 * 40 >> 7 = 19 and luma 255 reaches the full 40.
        table[i] = static_cast<uint8_t>(((above * 16384 / range >> 7) * in.settings.shineThreshold) >> 7);
    }
    return table;
}

/// coloured = 1 for both pixels of a pair that isn't gray.
void markColoured(const ChromaPair* pairs, int count, uint8_t* __restrict coloured) {
    for (int i = 0; i < count; ++i) {
        // Gray is 128 in both channels, and one of them being 16 away is enough: (140, 112) counts
        // as coloured, (140, 113) doesn't.
        const bool yes = std::max(std::abs(pairs[i].v - 128), std::abs(pairs[i].u - 128)) >= 16;
        coloured[2 * i] = coloured[2 * i + 1] = yes;
    }
}

/// Adds to the coloured pixels what they have above twice their surroundings. `out` holds the marks.
void liftRow(const uint8_t* luma, const uint8_t* around, int width, uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x) {
        // Luma 180 with 40 around it gains 100 and is capped at 255; with 90 or more around it
        // nothing is added. The mark in `out` has to be read before the result replaces it.
        const int more = std::max(luma[x] - 2 * around[x], 0);
        out[x] = static_cast<uint8_t>(std::min(luma[x] + (out[x] ? more : 0), 255));
    }
}

/// Coloured lights rarely come near white: they count by how much they outshine their surroundings.
Status buildColorShineMap(const ShineInput& in, Plane<uint8_t> luma) {
    const Plane<const uint8_t> work = in.luma;
    const Plane<const ChromaPair> chroma = in.chroma;
    const ScratchMaps<2> quarter(work.width / 4, work.height / 4);
    const ScratchMaps<1> full(work.width, work.height);
    if (!quarter || !full) return Status::noMemory;
    const auto [a, b] = quarter.planes;
    const Plane<uint8_t> around = full.planes[0];
    // The two small maps take turns as source and destination. Dilating and then eroding closes
    // small dark gaps between lights.
    downscale4xAverage(in.pool, work, a);
    dilate3x3(in.pool, a, b);
    erode3x3(in.pool, b, a);
    TOV_TRY(blur3Tap(in.pool, a, b));
    // Eroding and then dilating by 7 wipes out bright spots narrower than 7 pixels here, about 28
    // in the picture. What remains is the brightness around the lights, without the lights
    // themselves.
    erode7x7(in.pool, b, a);
    dilate7x7(in.pool, a, b);
    TOV_TRY(resizeBilinear(in.pool, b, around));
    forBands(in.pool, work.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            uint8_t* const out = luma.row(y);
            // Two luma rows share a chroma row. With an odd height whose last half row was
            // dropped, the last luma row falls back on the chroma row above.
            markColoured(chroma.row(std::min(y / 2, chroma.height - 1)), chroma.width, out);
            // Marks are written in pairs, so the last pixel of an odd row takes its neighbour's.
            if (work.width % 2) out[work.width - 1] = out[work.width - 2];
            liftRow(work.row(y), around.row(y), work.width, out);
        }
    });
    return Status::ok;
}

/// Whether a region fills its rectangle as a disc does; small ones may do so a little less.
bool isCompact(const FloodStats& s) {
    // Areas from 99 up must fill 0.51 of their rectangle. Area 96 takes 2 steps and needs about
    // 0.49; from 92 down it is 4 steps and about 0.47.
    const int steps = std::clamp((100 - static_cast<int>(s.area)) / 2, 0, 4);
    return s.filling() >= 0.51f - 0.0099999979f * static_cast<float>(steps);
}

/// Gives every region of 255 for which keep(region) holds the value 128, the others 0.
template <class Keep>
Status keepRegions(Plane<uint8_t> mask, Keep keep) {
    return judgeRegions(mask, {255, 128}, 4, [&](const FloodStats& s) { return keep(s) ? 128 : 0; });
}

// `least` is included and `limit` is not. Regions of 255 that fail a test become 0.
Status keepCompactShineSpots(Plane<uint8_t> spots, uint32_t least, uint32_t limit) {
    return keepRegions(spots, [&](const FloodStats& s) {
        return s.area < limit && s.area >= least && s.elongation() <= 3.0f && isCompact(s);
    });
}

// Here shape and elongation come from the settings, and there is no lower bound on the area.
Status keepCompactBrightRegions(Plane<uint8_t> bright, uint32_t limit, const RefocusSettings& settings) {
    const auto scaled = static_cast<uint32_t>(static_cast<float>(limit) * settings.largeShineScale);
    return keepRegions(bright, [&](const FloodStats& s) {
        return s.area < scaled && s.elongation() <= settings.largeShineRectangle &&
               s.filling() >= settings.largeShineShape;
    });
}

/// Leaves shine only where both masks kept something.
void maskShineByRegions(QcvParallelPool* pool, Plane<uint8_t> shine, Plane<const uint8_t> spots,
                        Plane<const uint8_t> bright) {
    mapPixels(pool, shine, Plane<const uint8_t>(shine), spots, bright,
              [](uint8_t value, uint8_t spot, uint8_t area) {
                  return spot == 128 && area == 128 ? value : uint8_t{0};
              });
}

// The limit grows with the picture: 400 by 300 with a ratio of 0.125 gives 15000 pixels. The
// product is taken in 64 bits before it becomes a float.
uint32_t largestLight(const ShineInput& in, Plane<const uint8_t> shine) {
    return static_cast<uint32_t>(static_cast<float>(int64_t{shine.width} * shine.height) *
                                 in.largeShineAreaRatio);
}

Status unifySpotChroma(RefocusObject& r) {
    const int width = r.shineMap.cols, height = r.shineMap.rows;
    ImageMat chroma;
    const ScratchMaps<2> maps(width, height);
    if (!maps || !matTryCreate(chroma, height, width, kU8C2)) return Status::noMemory;
    const auto pairs = chroma.plane<ChromaPair>();
    // Starts from the source's chroma at the shine map's size, finer than the working chroma that
    // is written at the end.
    TOV_TRY(resizeAreaC2(r.pool, chromaPlane(r.srcImage), pairs));
    const auto [lights, wider] = maps.planes;
    maskAboveThreshold(r.pool, r.shineMap.plane(), lights, 0);
    // One pixel more on each side takes in the rim of a light, which often holds its colour when
    // the middle is burnt out to white.
    dilate3x3(r.pool, lights, wider);
    TOV_TRY(forRegions(wider, 255, [&](FloodFill& fill, __tag_point seed) {
        ChromaPair strongest{128, 128};
        // The first fill measures the region and finds its colour, the second paints it. Large,
        // long or ragged regions keep the colours they have.
        const FloodStats s = floodFillMaxChroma(fill, seed, 128, 4, pairs, strongest);
        if (s.area < 255 && s.elongation() < 2.0f && double{s.filling()} > 0.6)
            floodFillPaint(fill, seed, 64, 4, pairs, strongest);
    }));
    // Replaces the whole working chroma, not just the lights.
    downscale2xChroma(r.pool, pairs, r.workChroma.plane<ChromaPair>());
    return Status::ok;
}

}  // namespace

Status makeShineMap(const ShineInput& in, Plane<uint8_t> shine) {
    // Made from the original luma, so the lifting of coloured lights doesn't shift the range.
    const ShineTable table = makeTable(in);
    Plane<const uint8_t> luma = in.luma;
    if (in.settings.enhanceColorSpotLevel) {
        // The output plane holds the lifted luma for a while and is then mapped in place.
        TOV_TRY(buildColorShineMap(in, shine));
        luma = shine;
    }
    mapPixels(in.pool, shine, luma, [&](uint8_t value) { return table[value]; });
    return Status::ok;
}

Status removeLargeShineAreas(const ShineInput& in, Plane<uint8_t> shine) {
    const ScratchMaps<3> maps(shine.width, shine.height);
    if (!maps) return Status::noMemory;
    const auto [spots, bright, scratch] = maps.planes;
    const uint32_t limit = largestLight(in, shine);
    maskAboveThreshold(in.pool, shine, spots, 0);
    TOV_TRY(keepCompactShineSpots(spots, static_cast<uint32_t>(in.settings.largeShineCount), limit));

    maskAboveThreshold(in.pool, in.luma, bright, in.largeShineLevel);
    // Closes gaps of up to 6 pixels, so that a light broken up by noise is judged as one region.
    dilate7x7(in.pool, bright, scratch);
    erode7x7(in.pool, scratch, bright);
    dilate3x3(in.pool, bright, scratch);
    TOV_TRY(keepCompactBrightRegions(scratch, limit, in.settings));
    // Widens what was kept by another pixel, so shine at the rim of an accepted area survives the
    // combination of both masks.
    dilate3x3(in.pool, scratch, bright);
    maskShineByRegions(in.pool, shine, spots, bright);
    return Status::ok;
}

// The condition is negated: regions that look like a light are cleared and the rest get 128.
// Elongation may reach 5 here, against 3 when removing, and small areas aren't rejected for their
// size.
Status markLargeShineAreas(const ShineInput& in, Plane<const uint8_t> shine, Plane<uint8_t> marks) {
    maskAboveThreshold(in.pool, shine, marks, 0);
    const uint32_t limit = largestLight(in, shine);
    return keepRegions(marks, [&](const FloodStats& s) {
        return !(s.area < limit && s.elongation() <= 5.0f && isCompact(s));
    });
}

Status detectShineSpots(const ShineInput& in, Plane<uint8_t> shine, Plane<uint8_t> marks) {
    TOV_TRY(makeShineMap(in, shine));
    const int method = in.settings.refocusMethod;
    // Removal goes before marking, so `marks` stays untouched when both are asked for.
    if (in.settings.removeLargeShineArea) return removeLargeShineAreas(in, shine);
    return method == 1 || method == 2 ? markLargeShineAreas(in, shine, marks) : Status::ok;
}

Status preprocessShineSpots(RefocusObject& r) {
    const ShineInput in{r.pool,     r.workLuma.plane(), r.workChroma.plane<ChromaPair>(),
                        r.settings, r.largeShineLevel,  r.largeShineAreaRatio};
    TOV_TRY(detectShineSpots(in, r.shineMap.plane(), r.largeShineMap.plane()));
    return r.settings.enhanceColorSpotLevel == 2 ? unifySpotChroma(r) : Status::ok;
}

}  // namespace tov
