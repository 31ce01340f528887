/*
 * Looks for near things beside the first face in two maps, the current one and the matching levels
 * scaled to the same range, and keeps what both show. What they agree on goes to doubtCandidates
 * and later to the filling of gaps, with the correction of the face's area in between. The solver
 * finishes the map from the weights and from a range of levels measured after those steps. If the
 * levels of the faces aren't consistent, none of this runs and another solver pass does the work
 * alone.
 */
#include "engine/variants/face_region_alt.h"

#include <algorithm>

#include "engine/subject/face_list.h"
#include "engine/subject/face_region_steps.h"
#include "engine/variants/face_rect_variants.h"
#include "mat/regions.h"
#include "mat/resize.h"

namespace tov {
namespace {

/// The matching levels as a map of 255 levels.
void scaleLevels(QcvParallelPool* pool, const MatchingLevels& matched, int disparityRange, Layer& map) {
    // Takes the nearest level instead of blending, since a mean with 0, which is no level, would
    // invent one.
    resizeNearest8(pool, matched.levels, map.plane());
    map.each([&](int x, int y) {
        const int level = map.at(x, y), i = level + matched.offset;
        if (level == 0 || i <= 0 || i > 127) return 0;
        // Rounded to the nearest level. With a range of 64 and an offset of 0, level 10 becomes 40
        // and level 64 becomes 255; anything beyond is held at 255. The range must not be 0.
        return std::min((255 * i + disparityRange / 2) / disparityRange, 255);
    });
}

// What one map shows beside the face, so that both maps go through the same steps and can be
// compared pixel by pixel.
struct Candidates {
    Layer labels;
    int subject = 0, farthest = 0;

    Status find(QcvParallelPool* pool, const PeopleEvidence& e, Plane<const uint8_t> map, int reference) {
        TOV_TRY(labels.make(map.width, map.height));
        labels.each([](int, int) { return 0; });
        const Percentiles range = mapPercentileRange(map, 10);
        farthest = range.high;
        subject = subjectLevel(map, e.pictures.person, range, e.disparityRange, reference);
        return labelCandidates(pool, map, e.pictures.person, subject, e.faces[0], labels.plane(),
                               {.outside = 200, .connects = 201, .personIsSolid = false});
    }
};

/// Near things beside the face that both maps show.
Status findAgreed(Candidates& a, Candidates& b, Layer& agreed) {
    constexpr uint8_t kCandidate = 1, kMeasured = 2, kAgreed = 255;
    agreed.each([&](int x, int y) {
        return a.labels.at(x, y) == kFaceSolid && b.labels.at(x, y) == kFaceSolid ? kCandidate : 0;
    });
    // Regions of up to 200 pixels are dropped. Pixels that touch at a corner alone don't connect,
    // so thin diagonal links don't add up to a large region.
    return judgeRegions(agreed.plane(), {kCandidate, kMeasured}, 4,
                        [](const FloodStats& s) -> uint8_t { return s.area > 200 ? kAgreed : 0; });
}

}  // namespace

Status faceRegionMaskCorrectionAlt(QcvParallelPool* pool, const PeopleEvidence& e,
                                   const MatchingLevels& matched, const MatchedDepth& depth) {
    const Plane<uint8_t> map = depth.map;
    const Plane<const uint8_t> person = e.pictures.person;
    const FaceDepth faces = faceDepthConsistency(map, e.faces, e.disparityRange);
    if (!faces.consistent) return inconsistentFaceSolverPass(pool, e.pictures, e.disparityRange, depth);

    Candidates own, other;
    Layer scaled, agreed, kept;
    for (Layer* l : {&scaled, &agreed, &kept}) TOV_TRY(l->make(map.width, map.height));
    // Stays 0 throughout, so fillMaskGaps gets a mask with nothing marked.
    kept.each([](int, int) { return 0; });
    scaleLevels(pool, matched, e.disparityRange, scaled);
    TOV_TRY(own.find(pool, e, map, faces.level));
    // The second map is measured against its own level of the face, as the two maps may place the
    // face differently.
    TOV_TRY(other.find(pool, e, scaled.plane(),
                       faceDepthConsistency(scaled.plane(), e.faces, e.disparityRange).level));
    TOV_TRY(findAgreed(own, other, agreed));
    // Has to come before the correction and the solver, which are handed the same weights.
    doubtCandidates(e, own.labels.plane(), agreed.plane(), depth.weights);

    __tag_rect inner, area;
    expandFaceRect(e.faces[0], {0.6f, 0.6f, 0.6f, 0.6f}, 31, {map.width, map.height}, inner, area);
    const FaceEvidence evidence{.luma = e.pictures.luma,
                                .chroma = e.pictures.chroma,
                                .person = person,
                                .plain = {},
                                .texture = e.texture,
                                .labels = own.labels.plane(),
                                .softEdge = {}};
    TOV_TRY(correctFaceRectDisparityAlt(pool, evidence, area, depth));
    // The two levels were found before the correction above and aren't measured again.
    TOV_TRY(fillMaskGaps(pool, e, kept.plane(), agreed.plane(), own.subject, own.farthest, depth,
                         GapArea::wholeImage));

    const Percentiles band = mapPercentileRangeMasked(map, person, 50, 128);
    // With a range of 64, a farthest level of 100 and a face at 102 this is -0.25 and sets the
    // flag; a face at 101 gives 0 and doesn't.
    const float behind = static_cast<float>((own.farthest - faces.level + 1) * e.disparityRange) / 255;
    return subjectSolverRefine(pool, e.pictures, depth.weights,
                               {{band.low, band.high}, e.disparityRange, {.byPerson = true}, behind <= -0.1f},
                               map);
}

}  // namespace tov
