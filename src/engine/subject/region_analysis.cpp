/*
 * Counts narrow near parts of a depth map, where low levels are near, and turns the counts into
 * two flags. A window of the map is copied, freed of holes and closed with discs. Near pixels that
 * the closing raises by a good share of the map's spread are thin, and their connected regions
 * count if they are large enough. subjectMaskFromDisparity does this around the subject if no body
 * is known, and along the scene's top with or without one.
 */
#include "engine/subject/region_analysis.h"

#include <utility>

#include "engine/subject/layer.h"
#include "engine/subject/map_holes.h"
#include "engine/subject/subject_windows.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

enum : uint8_t { kCounted = 1, kCentre = 128, kThin = 192, kNear = 255 };

/// The map's levels between its extremes.
struct Levels {
    explicit Levels(Plane<const uint8_t> map) {
        const Percentiles range = mapPercentileRange(map, 50);
        high = range.high;
        spread = static_cast<float>(range.high - range.low);
        // With low 30 and high 180 the spread is 150 and the split 79.
        split = static_cast<int>(spread * 0.33f + static_cast<float>(range.low));
    }
    int high, split;
    float spread;
};

/// A part of the map without holes, what a closing makes of it, and labels.
struct Window {
    Status prepare(QcvParallelPool* pool, int disparityRange, int split) {
        if (!matTryCreate(closed, map.rows, map.cols, kU8) ||
            !matTryCreate(scratch, map.rows, map.cols, kU8) || !matTryCreate(label, map.rows, map.cols, kU8))
            return Status::noMemory;
        // Holes are 0 and would pass for the nearest level, which a closing raises most. They must
        // go before the labels and the copy for the closing are taken.
        TOV_TRY(fillMapHoles(pool, map.plane(), disparityRange, HoleFill::farthest));
        maskBelowThreshold(pool, map.plane(), label.plane(), split);
        return matCopyTo(map, closed);
    }
    void apply(QcvParallelPool* pool, Morph morph, int times) {
        applyMorph(pool, closed, scratch, morph, times);
    }
    /// Where the closing has raised pixels with the label `from` by more than `rise`, they are thin.
    void markThinParts(uint8_t from, int rise) {
        // A closing lifts low spots too narrow for its discs: near bars before a far background
        // rise, broad near things stay. The comparison needs the unclosed map, which is why apply
        // works on the copy alone.
        for (int y = 0; y < map.rows; ++y)
            for (int x = 0; x < map.cols; ++x)
                if (label.row(y)[x] == from && closed.row(y)[x] - map.row(y)[x] > rise)
                    label.row(y)[x] = kThin;
    }

    ImageMat map, closed, scratch, label;
};

Status countThinParts(Plane<uint8_t> label, uint32_t minArea, int& count) {
    count = 0;
    // The area must be larger than minArea, not equal. Judging rewrites the labels, so the plane
    // is used up afterwards.
    const auto judge = [&](const FloodStats& s) {
        count += s.area > minArea;
        return kCounted;
    };
    return judgeRegions(label, {kThin, kCounted}, 8, judge);
}

/// Areas are given for a map of 1008 x 756 pixels.
uint32_t areaIn(Plane<const uint8_t> map, float reference) {
    // The product is taken in 64 bits. A map of 504 x 378 has a quarter of the reference's pixels,
    // so 800 becomes 200.
    const float pixels = static_cast<float>(int64_t{map.width} * map.height);
    return static_cast<uint32_t>(pixels / 762048.0f * reference + 0.5f);
}

Status copyWindow(Plane<const uint8_t> map, MatRect r, ImageMat& copy) {
    if (!matTryCreate(copy, r.height, r.width, kU8)) return Status::noMemory;
    copyPlane(map.window(r.x, r.y, r.width, r.height), copy.plane());
    return Status::ok;
}

Status countAroundSubject(QcvParallelPool* pool, Plane<const uint8_t> map, const SubjectScene& scene,
                          const Levels& levels, int& count) {
    count = 0;
    const MatRect r = subjectWindowRect({map.width, map.height}, scene.faces);
    if (r.width < 1) return Status::ok;
    Window w;
    TOV_TRY(copyWindow(map, r, w.map));
    TOV_TRY(w.prepare(pool, scene.disparityRange, levels.split));
    w.apply(pool, dilateDisc9x9, 6);
    w.apply(pool, erodeDisc9x9, 6);
    FloodFill fill(w.label.plane());
    // Only what is connected to the window's centre gets kCentre and can become thin, so near
    // things beside the subject don't add to the count.
    fill({r.width / 2, r.height / 2}, kCentre, 8);
    if (!fill) return Status::noMemory;
    w.markThinParts(kCentre, static_cast<int>(levels.spread * 0.67f));
    return countThinParts(w.label.plane(), areaIn(map, 800), count);
}

Status countAlongTop(QcvParallelPool* pool, Plane<const uint8_t> map, const SubjectScene& scene,
                     const Levels& levels, int& count) {
    count = 0;
    const auto [outer, inner] = topBandRects({map.width, map.height}, scene.degree);
    if (inner.width < 1 || inner.height < 1) return Status::ok;
    Window w;
    TOV_TRY(copyWindow(map, outer, w.map));
    if (!scene.segMask.empty())  // people are looked for elsewhere
        for (int y = 0; y < outer.height; ++y)
            for (int x = 0; x < outer.width; ++x)
                if (scene.segMask.row(outer.y + y)[outer.x + x])
                    w.map.row(y)[x] = static_cast<uint8_t>(levels.high);
    // People have to be at the far level by now, since prepare derives both the labels and the
    // closing from the map.
    TOV_TRY(w.prepare(pool, scene.disparityRange, levels.split));
    w.apply(pool, dilateDisc9x9, 3);
    w.apply(pool, dilateDisc7x7, 1);
    w.apply(pool, erodeDisc7x7, 1);
    w.apply(pool, erodeDisc9x9, 3);
    w.markThinParts(kNear, static_cast<int>(levels.spread * 0.6f));
    // Closing the wider band keeps the effects of its border out of the inner one, where parts are
    // counted. The inner band must lie within the outer.
    const auto label =
        w.label.plane().window(inner.x - outer.x, inner.y - outer.y, inner.width, inner.height);
    return countThinParts(label, areaIn(map, scene.lowLight ? 350 : 550), count);
}

}  // namespace

Status subjectMaskFromDisparity(QcvParallelPool* pool, Plane<const uint8_t> map, const SubjectScene& scene,
                                RegionFlags& flags) {
    flags = {};
    if (scene.faces.size() > 1 || scene.bodies.count > 1) return Status::ok;
    const Levels levels(map);
    int count = 0;
    if (scene.bodies.count == 0) {
        TOV_TRY(countAroundSubject(pool, map, scene, levels, count));
        // Too many parts fail like too few: 5 or 11 leave the flag false.
        flags.largeRegionFlag = count >= 6 && count <= 10;
    }
    TOV_TRY(countAlongTop(pool, map, scene, levels, count));
    flags.faceRegionFlag = count >= 4 && count <= 6;
    return Status::ok;
}

}  // namespace tov
