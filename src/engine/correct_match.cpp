/*
 * Runs the correction passes over a freshly matched depth map, changing its levels and weights in
 * place. correctMatch waits for the person's masks, clears the label plane and then calls the
 * passes of one Corrections object in an order that depends on whether the pictures may stand at
 * any angle. For other pictures the region flags found by the first pass decide which later ones
 * run. An error from a pass ends the stage at once and leaves the map partly corrected.
 */
#include "engine/correct_match.h"

#include <utility>

#include "engine/solver/bilateral_solver.h"
#include "engine/subject/corner_weights.h"
#include "engine/subject/depth_gate.h"
#include "engine/subject/face_region.h"
#include "engine/subject/highlight_depth.h"
#include "engine/subject/skin_depth.h"
#include "engine/subject/subject_mask.h"

namespace tov {
namespace {

// Ties the inputs of one correctMatch call together. It holds references, and depth_ describes the
// planes of matched, so an object mustn't outlive that call; each pass works on what the passes
// before it left.
class Corrections {
  public:
    Corrections(const TovZvkContext& c, const SubjectLists& people, const PersonMasks& masks, int degree,
                MatchingStageOutput& matched, MatchCorrections& out)
        : c_(c),
          people_(people),
          masks_(masks),
          degree_(degree),
          matched_(matched),
          out_(out),
          depth_{matched.disparity.plane(), matched.second.plane(), matched.confidence.plane<uint32_t>()} {}

    Status thinNearThings();
    Status lights();
    Status faces(bool highAngle, bool followPerson);
    Status skin();
    void corners();

  private:
    const TovZvkContext& c_;
    const SubjectLists& people_;
    const PersonMasks& masks_;
    int degree_;
    MatchingStageOutput& matched_;
    MatchCorrections& out_;
    MatchedDepth depth_;
};

// Looks for regions in the disparity alone first, and goes on to the segmentation and the depth
// camera only if that sets a flag. The flags land in out_.found, where correctMatch reads them.
Status Corrections::thinNearThings() {
    const SubjectScene scene{.faces = people_.faces,
                             .bodies = people_.bodies,
                             .segMask = masks_.refined,
                             .disparityRange = matched_.nextNumD,
                             .degree = degree_,
                             .lowLight = c_.nlxMode};
    RegionFlags& found = out_.found;
    TOV_TRY(subjectMaskFromDisparity(c_.bandPool, depth_.map, scene, found));
    // The labels then stay as correctMatch cleared them.
    if (!found.largeRegionFlag && !found.faceRegionFlag) return Status::ok;
    const SubjectPictures pictures{c_.mainLumaPlane.plane(), c_.mainColorImage.plane<Bgr>(),
                                   std::as_const(matched_.texture).plane()};
    TOV_TRY(subjectMaskWithSegmentation(c_.bandPool, pictures, scene, depth_, out_.subjectLabels.plane()));
    if (!c_.depthCam.depthPriorUsable) return Status::ok;

    // A depth camera tells where the background shows through near things.
    ImageMat measured;
    // The measured depth is brought to the map's size and to the matcher's range of levels,
    // nextMinD and nextNumD, before it is set against the map.
    TOV_TRY(depthCameraLevels(c_.bandPool, c_.depthCam, degree_, {depth_.map.width, depth_.map.height},
                              matched_.nextMinD, matched_.nextNumD, measured));
    return subjectMaskDepthGate(c_.bandPool, people_.faces, std::as_const(measured).plane(),
                                c_.mainLumaPlane.plane(), std::as_const(matched_.texture).plane(), depth_.map,
                                depth_.weights);
}

Status Corrections::lights() {
    constexpr int kBlownOut = 250;
    if (!c_.hdrInputFlag) return Status::ok;
    return highlightRegionMask(c_.bandPool, c_.mainLumaPlane.plane(), depth_.map, depth_.weights, kBlownOut);
}

Status Corrections::faces(bool highAngle, bool followPerson) {
    // Without a face or a refined person mask there is no evidence to correct from, which is not
    // an error.
    if (people_.faces.empty() || masks_.refined.empty()) return Status::ok;
    const PeopleEvidence evidence{.pictures = {.luma = c_.mainLumaPlane.plane(),
                                               .chroma = c_.mainChromaPlane.plane<ChromaPair>(),
                                               .person = masks_.refined.plane()},
                                  .plain = masks_.plain.plane(),
                                  .texture = std::as_const(matched_.texture).plane(),
                                  .netMask = masks_.network.plane(),
                                  .netMaskRect = masks_.networkRect,
                                  .faces = people_.faces,
                                  .extras = people_.extras,
                                  .disparityRange = matched_.nextNumD,
                                  .highAngle = highAngle,
                                  .followPerson = followPerson};
    return faceRegionMaskCorrection(c_.bandPool, evidence, depth_);
}

Status Corrections::skin() {
    return skinRegionDisparityFix(c_.bandPool, c_.mainLumaPlane.plane(),
                                  c_.mainChromaPlane.plane<ChromaPair>(), people_.extras, depth_.map,
                                  depth_.weights);
}

void Corrections::corners() { cornerDistortionSuppress(people_.faces, c_.antiCornerByFace, depth_.weights); }

}  // namespace

Status correctMatch(TovZvkContext& c, const SubjectLists& people, PersonStages& person, int degree,
                    MatchingStageOutput& matched, MatchCorrections& out) {
    // Must come before person.masks() is handed to the passes, which read the finished masks.
    TOV_TRY(person.finishMasks());
    if (!matTryCreate(out.subjectLabels, matched.disparity.rows, matched.disparity.cols, kU8))
        return Status::noMemory;
    // The pass that writes labels is skipped when no region is found, so the plane needs defined
    // contents beforehand.
    matSetTo(out.subjectLabels, {});
    Corrections correct(c, people, person.masks(), degree, matched, out);
    // At any angle, thinNearThings runs last, so its flags can't hold back the other passes, and
    // the faces pass gets fixed arguments instead of the context's settings. Otherwise it runs
    // first because its flags choose: with largeRegionFlag set and faceRegionFlag clear, faces is
    // skipped and skin still runs.
    if (c.requestAtAnyAngle) {
        TOV_TRY(correct.lights());
        TOV_TRY(correct.faces(false, true));
        TOV_TRY(correct.skin());
        TOV_TRY(correct.thinNearThings());
    } else {
        TOV_TRY(correct.thinNearThings());
        TOV_TRY(correct.lights());
        // The only time check in this function; when it fails, the remaining passes and
        // replaceZeroLabels are left out.
        TOV_TRY(zvkTimerCheck(c.timeBudget));
        if (!out.found.largeRegionFlag)
            TOV_TRY(correct.faces(c.bAntiHighAngleShot, c.bKeepPorDepthConsistentBySeg));
        if (!out.found.faceRegionFlag) TOV_TRY(correct.skin());
        if (c.antiCornerWhole) correct.corners();
    }
    // Runs after the passes so that it sees the final contents of the confidence plane they share.
    replaceZeroLabels(matched.confidence.plane<uint32_t>());
    return Status::ok;
}

}  // namespace tov
