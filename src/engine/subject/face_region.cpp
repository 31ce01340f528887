/*
 * Corrects the depth map around people in place, in one of three ways. faceRegionMaskCorrection
 * first asks depthOfPeople whether faces and portrait regions lie at about the same level. If not,
 * inconsistentFaceSolverPass repairs levels within the mask and runs the solver; otherwise the
 * work goes to correctAroundFaces, or to correctWithoutFaces where there is no face. The ways
 * share the map and its weights: the steps before a solver change both, so their order matters.
 */
#include "engine/subject/face_region.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/numeric.h"
#include "engine/subject/face_list.h"
#include "engine/subject/face_region_steps.h"
#include "mat/percentiles.h"

namespace tov {
namespace {

// Weight of a level taken from the second match, against 1 for a level that was only cut to the
// person's band.
constexpr uint32_t kSure = 4096;

/// Faces and portrait regions together: the nearest level, and whether all agree with it.
FaceDepth depthOfPeople(Plane<const uint8_t> map, const PeopleEvidence& e) {
    const FaceDepth faces = faceDepthConsistency(map, e.faces, e.disparityRange);
    if (e.portraits.count < 1) return faces;
    int nearest = 255, farthest = 0;
    for (int i = 0; i < e.portraits.count; ++i) {
        const __tag_rect& r = e.portraits.rects[i];
        const bool inside = r.left >= 0 && r.top >= 0 && r.left < r.right && r.top < r.bottom &&
                            r.right <= map.width && r.bottom <= map.height;
        const int w = r.right - r.left, h = r.bottom - r.top;
        // Lower levels are nearer. A region that isn't wholly inside the map counts as 255, which
        // leaves `nearest` alone but pushes `farthest` up, so people normally count as
        // inconsistent.
        const int level =
            inside ? mapPercentileRangeMasked(map.window(r.left, r.top, w, h),
                                              e.pictures.person.window(r.left, r.top, w, h), 100, 200)
                         .low
                   : 255;
        nearest = std::min(nearest, level);
        farthest = std::max(farthest, level);
    }
    // With a disparity range of 128 a matching step makes 2 levels, so the tolerance is 4: regions
    // at 100 and 104 agree, 100 and 105 don't.
    const int tolerance = 2 * levelTolerance(e.disparityRange), level = std::min(faces.level, nearest);
    const bool agree = e.faces.empty() || (faces.consistent && std::abs(faces.level - nearest) <= tolerance);
    return {level, agree && farthest <= level + tolerance};
}

/// Marks the extra regions with a fifth of their size around them.
void keepExtras(const RectListView& extras, Plane<uint8_t> kept) {
    for (int i = 0; i < extras.count; ++i) {
        const __tag_rect& r = extras.rects[i];
        const float dx = 0.2f * static_cast<float>(r.right - r.left),
                    dy = 0.2f * static_cast<float>(r.bottom - r.top);
        const auto out = [](int32_t side, float by, int margin) {
            return truncSat<int32_t>(static_cast<float>(side) + by) + margin;
        };
        // A region from 50 to 150 is marked from 28 to 172: 20 pixels for the fifth and 2 more.
        const int left = std::max(out(r.left, -dx, -2), 0),
                  right = std::min(out(r.right, dx, 2), kept.width - 1);
        const int top = std::max(out(r.top, -dy, -2), 0),
                  bottom = std::min(out(r.bottom, dy, 2), kept.height - 1);
        // A region beyond the image can end up with `left` past `right`, and std::fill must not
        // get such a range.
        for (int y = top; y < bottom && left < right; ++y)
            std::fill(kept.row(y) + left, kept.row(y) + right, uint8_t{255});
    }
}

Status correctAroundFaces(QcvParallelPool* pool, const PeopleEvidence& e, int reference,
                          const MatchedDepth& depth) {
    const Plane<uint8_t> map = depth.map;
    const Plane<const uint8_t> person = e.pictures.person;
    // Only the first, largest face is corrected here; the caller makes sure that there is one.
    const Face& face = e.faces[0];
    ImageMat planes;  // labels, what extra regions keep, the soft edge
    if (!matTryCreate(planes, 3 * map.height, map.width, kU8)) return Status::noMemory;
    // keepExtras writes only its 255s, so the rest has to start at 0.
    matSetTo(planes, {});
    const auto plane = [&](int i) { return planes.plane().rows(i * map.height, (i + 1) * map.height); };
    const Plane<uint8_t> labels = plane(0), kept = plane(1), edge = plane(2);

    keepExtras(e.extras, kept);
    const Percentiles range = mapPercentileRange(map, 10);
    const int subject = subjectLevel(map, person, range, e.disparityRange, reference);
    TOV_TRY(labelCandidates(pool, map, person, subject, face, labels));
    TOV_TRY(findSoftEdge(pool, e, edge));
    // Needs the finished labels and soft edge, and has to come before the corrections and the
    // solver, which use the weights.
    doubtCandidates(e, labels, edge, depth.weights);

    __tag_rect inner, area;
    // For a face of 100 by 100 pixels the area reaches 60 + 31 = 91 pixels out on each side, less
    // what the image cuts off.
    expandFaceRect(face, {0.6f, 0.6f, 0.6f, 0.6f}, 31, {map.width, map.height}, inner, area);
    const FaceEvidence evidence{.luma = e.pictures.luma,
                                .chroma = e.pictures.chroma,
                                .person = person,
                                .plain = e.plain,
                                .texture = e.texture,
                                .labels = labels,
                                .softEdge = edge};
    TOV_TRY(correctFaceRectDisparity(pool, evidence, area, depth));
    if (e.portraits.count < 1) TOV_TRY(fillMaskGaps(pool, e, kept, edge, subject, range.high, depth));

    // Taken after the corrections but before the solver changes the map, because fadeSide needs
    // the levels from before it.
    Layer before;
    TOV_TRY(before.makeFrom(map));
    const bool strong = e.highAngle && (face.head == Head::left || face.head == Head::right);
    const Percentiles own = mapPercentileRangeMasked(map, person, 50, 128);
    // The distance from `reference` to the map's far level, in matching steps. With a range of 128
    // and a map 1000 wide, a far level of 118 against a reference of 120 gives about -0.5, which
    // is below -0.1 and sets the last flag; 119 gives 0 and doesn't.
    const float behind = static_cast<float>((range.high - reference + 1) * e.disparityRange) / 255;
    const SolverRefinement how{{own.low, own.high},
                               e.disparityRange,
                               {.byPerson = e.followPerson, .strong = strong},
                               behind <= static_cast<float>(std::max(map.width, map.height)) * -0.1f / 1000};
    TOV_TRY(subjectSolverRefine(pool, e.pictures, depth.weights, how, map));
    if (strong) fadeSide(person, before.plane(), face.head, reference, e.disparityRange, map);
    return Status::ok;
}

/// Within the person's own levels the farther parts count less, so that the nearer outline wins.
void personByDepth(const SolverInputs& in, int disparityRange, Plane<uint8_t> strength) {
    const Percentiles band = mapPercentileRangeMasked(in.disparity.plane(), in.person.plane(), 50, 128);
    const float spread = static_cast<float>(band.high - band.low);
    // For a band from 100 to 105 and a range of 128 the drop is 72, so the strength falls from 224
    // at the near end to 152 at the far end before the mask scales it. Wider bands stop at 80.
    const float drop =
        std::min(std::trunc((spread + 1) * static_cast<float>(disparityRange) / 255 * 24), 80.0f);
    for (int y = 0; y < strength.height; ++y) {
        for (int x = 0; x < strength.width; ++x) {
            const int m = in.person.row(y)[x], d = in.disparity.row(y)[x];
            const float beyond = static_cast<float>(d - band.low);
            // Without a spread there is no slope to divide by: nearer levels get the full 255, all
            // others the floor of 48.
            const float down = spread > 0 ? drop / spread * beyond : beyond < 0 ? -255.0f : 255.0f;
            strength.at(x, y) =
                static_cast<uint8_t>(m && d ? std::clamp(truncSat<int>(224 - down), 48, 255) * m >> 8 : 0);
        }
    }
}

}  // namespace

Status inconsistentFaceSolverPass(QcvParallelPool* pool, const SolverPictures& pictures, int disparityRange,
                                  const MatchedDepth& depth) {
    const Percentiles band = mapPercentileRangeMasked(depth.map, pictures.person, 50, 128);
    for (int y = 0; y < depth.map.height; ++y) {
        for (int x = 0; x < depth.map.width; ++x) {
            if (pictures.person.at(x, y) < 129) continue;
            uint8_t& level = depth.map.at(x, y);
            const int second = depth.second.at(x, y);
            // With a band that ends at 140, a level of 200 becomes 140 with weight 1. A level of 0
            // takes a second match of 130 with full weight, but stays 0 if that is 150.
            if (level > band.high) {
                level = static_cast<uint8_t>(band.high);
                depth.weights.at(x, y) = 1;
            } else if (level == 0 && second != 0 && second <= band.high) {
                level = static_cast<uint8_t>(second);
                depth.weights.at(x, y) = kSure;
            }
        }
    }
    SolverInputs in;
    TOV_TRY(in.make({depth.map.width, depth.map.height}));
    // Has to follow the loop above, since the solver's inputs are made from the repaired map and
    // weights.
    TOV_TRY(resampleSolverInputs(pool, pictures, depth.map, depth.weights, in));
    Layer strength;
    TOV_TRY(strength.make(in.luma.cols, in.luma.rows));
    personByDepth(in, disparityRange, strength.plane());
    guideByPerson(strength.plane(), in);
    TOV_TRY(runSubjectSolver(pool, in, {.byPerson = true}));
    return blendSolverResult(pool, std::as_const(in.disparity).plane(), pictures.person,
                             {band.low, band.high}, depth.map);
}

Status faceRegionMaskCorrection(QcvParallelPool* pool, const PeopleEvidence& evidence,
                                const MatchedDepth& depth) {
    // Without faces and portrait regions nothing counts as consistent, so the solver pass for
    // different distances would run.
    const FaceDepth people = depthOfPeople(depth.map, evidence);
    if (!people.consistent)
        return inconsistentFaceSolverPass(pool, evidence.pictures, evidence.disparityRange, depth);
    return evidence.faces.empty() ? correctWithoutFaces(pool, evidence, people.level, depth)
                                  : correctAroundFaces(pool, evidence, people.level, depth);
}

}  // namespace tov
