/*
 * Lowers the solver's weights at near places that may not belong to the person, then refines the
 * depth if the person's levels look like those of one person. label() sorts near pixels outside
 * the person by how floods from the portrait rectangles reach them. doubtBlobs() reads those
 * labels and changes the weights in place, so it has to run after label() and before the solver.
 * Map levels from 1 up to the subject's count as near, and 0 does not.
 */
#include <algorithm>
#include <cstdlib>

#include "engine/subject/face_region_steps.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

constexpr uint8_t kReached = 191;

Status reachFromPortraits(const RectListView& portraits, Plane<uint8_t> plane) {
    FloodFill fill(plane);
    for (int i = 0; i < portraits.count; ++i) {
        const __tag_rect& r = portraits.rects[i];
        // Starting from the left edge plus half the width gives the middle: 10 and 21 give 15.
        fill({r.left + (r.right - r.left) / 2, r.top + (r.bottom - r.top) / 2}, kReached, 8);
    }
    return fill ? Status::ok : Status::noMemory;
}

Status label(QcvParallelPool* pool, const PeopleEvidence& e, Plane<const uint8_t> map, int subject,
             Plane<uint8_t> labels) {
    const Plane<const uint8_t> person = e.pictures.person;
    constexpr uint8_t kCandidate = 255, kOwn = 254;
    Layer near, solid, throughThin, reach;
    for (Layer* l : {&near, &throughThin, &reach}) TOV_TRY(l->make(map.width, map.height));
    const auto isNear = [&](int x, int y) { return map.at(x, y) != 0 && map.at(x, y) <= subject; };
    const auto maybe = [&](int x, int y) { return person.at(x, y) >= 32 ? 255 : 0; };
    // Near pixels with a person value of 128 or more are kept apart from the candidates, and so
    // get no label below. The caller has to clear `labels` beforehand.
    near.each([&](int x, int y) { return !isNear(x, y) ? 0 : person.at(x, y) < 128 ? kCandidate : kOwn; });
    reach.each([&](int x, int y) { return isNear(x, y) ? 255 : maybe(x, y); });
    TOV_TRY(solidParts(pool, near.plane(), solid));
    // This flood may cross thin candidates and likely person pixels but no solid near part,
    // whereas `reach` may cross everything near. It needs both `near` and `solid` finished.
    throughThin.each(
        [&](int x, int y) { return near.at(x, y) == kCandidate && solid.at(x, y) == 0 ? 255 : maybe(x, y); });
    TOV_TRY(reachFromPortraits(e.portraits, throughThin.plane()));
    TOV_TRY(reachFromPortraits(e.portraits, reach.plane()));
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            if (near.at(x, y) != kCandidate) continue;
            const bool thin = solid.at(x, y) == 0 && throughThin.at(x, y) == kReached;
            // Thin is tested first. A thin piece that the flood reaches only by way of something
            // solid falls through to kFaceSolid.
            labels.at(x, y) = thin ? kFaceThin : reach.at(x, y) == kReached ? kFaceSolid : kFarSolid;
        }
    }
    return Status::ok;
}

/// Blobs that had nothing to match by: the larger, the less they may have had.
bool wasGuessed(uint32_t area, int texture) {
    // Areas below 33 or above 30000 never count. An area of 100 needs a texture of at most 3, one
    // of 101 at most 5, and one of 8001 at most 2.
    return (area >= 33 && area <= 100 && texture <= 3) || (area > 100 && area <= 8000 && texture <= 5) ||
           (area > 8000 && area <= 30000 && texture <= 2);
}

Status doubtBlobs(QcvParallelPool* pool, const PeopleEvidence& e, Plane<const uint8_t> labels,
                  Plane<uint32_t> weights) {
    constexpr uint8_t kBlob = 255, kSeen = 64, kGuessed = 127;
    const auto solid = [&](int x, int y) {
        return labels.at(x, y) == kFaceSolid || labels.at(x, y) == kFarSolid;
    };
    Layer eroded, blobs;
    TOV_TRY(eroded.makeFrom(labels));
    TOV_TRY(blobs.make(labels.width, labels.height));
    eroded.apply(pool, erode3x3);
    blobs.each([&](int x, int y) { return solid(x, y) && e.texture.at(x, y) < 10 ? kBlob : 0; });
    FloodFill fill(blobs.plane());
    for (int y = 0; y < labels.height; ++y) {
        for (int x = 0; x < labels.width; ++x) {
            // Blobs are entered only from the outline of the solid labels, so a weakly textured
            // patch that touches no outline keeps its weights.
            const bool outline = solid(x, y) && eroded.at(x, y) != kFaceSolid && eroded.at(x, y) != kFarSolid;
            if (!outline || blobs.at(x, y) != kBlob) continue;
            int texture = 0;
            const FloodStats s = floodFillMean(fill, {x, y}, kSeen, 8, e.texture, texture);
            // The first fill left kSeen behind, which keeps later outline pixels from measuring
            // the blob again. Filling from the same seed marks exactly what was measured.
            if (wasGuessed(s.area, texture)) fill({x, y}, kGuessed, 8);
        }
    }
    if (!fill) return Status::noMemory;
    for (int y = 0; y < labels.height; ++y) {
        for (int x = 0; x < labels.width; ++x) {
            uint32_t& weight = weights.at(x, y);
            const int texture = e.texture.at(x, y);
            if (blobs.at(x, y) == kGuessed) {
                // Blob pixels have a texture below 10, so at most 5/8 of the weight remains, and
                // nothing at 4 or less.
                weight = weight * static_cast<uint32_t>(std::max(texture - 4, 0)) >> 3;
            } else if (texture <= 15 && labels.at(x, y) == kFaceThin) {
                // Labelled pixels have a person value below 128, so this always scales down: 64
                // halves the weight and 0 removes it.
                weight = weight * e.pictures.person.at(x, y) >> 7;
            }
        }
    }
    return Status::ok;
}

/// Whether the person's levels are few enough, and near enough to the reference, to be one person.
bool looksLikeOnePerson(Plane<const uint8_t> map, const PeopleEvidence& e, Percentiles all, int reference) {
    // Converts a span of map values into disparity steps: 20 to 99 with a range of 64 gives 80 *
    // 64 / 255 = 20.
    const int range = e.disparityRange, levels = (all.high + 1 - all.low) * range / 255;
    if (levels < 10) return true;
    const Percentiles own = mapPercentileRangeMasked(map, e.pictures.person, 100, 224);
    const int ownLevels = (own.high + 1 - own.low) * range / 255;
    if (ownLevels < 4) return true;
    if (levels >= 16 && ownLevels > 8) return false;
    // With a reference of 60 and all.high of 120, a person centred at 60 or below must have
    // own.low of at least 40, and one centred above must have own.high of at most 72.
    return (own.low + own.high) >> 1 <= reference ? own.low >= reference - (all.high - reference) / 3
                                                  : own.high <= (all.high - reference) / 5 + reference;
}

}  // namespace

Status correctWithoutFaces(QcvParallelPool* pool, const PeopleEvidence& e, int reference,
                           const MatchedDepth& depth) {
    ImageMat labels;
    if (!matTryCreate(labels, depth.map.height, depth.map.width, kU8)) return Status::noMemory;
    matSetTo(labels, {});
    const Percentiles all = mapPercentileRange(depth.map, 10);
    const int subject = subjectLevel(depth.map, e.pictures.person, all, e.disparityRange, reference);
    TOV_TRY(label(pool, e, depth.map, subject, labels.plane()));
    TOV_TRY(doubtBlobs(pool, e, labels.plane(), depth.weights));
    // The weights stay lowered even when the refinement is skipped here.
    if (!looksLikeOnePerson(depth.map, e, all, reference)) return Status::ok;
    const Percentiles own = mapPercentileRangeMasked(depth.map, e.pictures.person, 50, 128);
    return subjectSolverRefine(pool, e.pictures, depth.weights,
                               {{own.low, own.high}, e.disparityRange, {.byPerson = true}}, depth.map);
}

}  // namespace tov
