// From a camera pair to the depth map of its main picture.
#include <algorithm>
#include <memory>
#include <utility>

#include "engine/calibration.h"
#include "engine/context/log.h"
#include "engine/disparity_refine.h"
#include "engine/mat/rotate.h"
#include "engine/mat/tone.h"
#include "engine/match_stage.h"
#include "engine/refocus.h"
#include "engine/solver/bilateral_solver.h"
#include "engine/subject/corner_weights.h"
#include "engine/subject/depth_gate.h"
#include "engine/subject/face_list.h"
#include "engine/subject/highlight_depth.h"
#include "engine/subject/region_analysis.h"
#include "engine/subject/sparse_levels.h"
#include "engine/work_images.h"
#include "imgproc/parallel/stage_task.h"

namespace tov {
namespace {

struct DestroySolver {
    void operator()(BilateralSolver* solver) const { destroyBilateralSolver(solver); }
};
using SolverPtr = std::unique_ptr<BilateralSolver, DestroySolver>;

/// The "ICF" stage: a solver for the request's picture.
Status runGuideToneAndSolverStage(const TovZvkContext& c, SolverPtr& solver) {
    // Dark regions matter as much as bright ones: their steps are smaller.
    ImageMat guide;
    TOV_TRY(matCopyTo(c.mainLumaPlane, guide));
    applyTone(c.auxPoolA, toneGammaLut(1.6, 224.0), guide.plane());
    solver.reset(createBilateralSolver(c.auxPoolA, guide.plane(), c.mainChromaPlane.plane<ChromaPair>(),
                                       {24, 6, 4}, 16.0f));
    if (!solver) return Status::noMemory;
    logStage(c, "ICF end \n");
    return Status::ok;
}

Status checkRequest(const TovZvkContext& c, const DisparityInputInfo& info) {
    const __tag_PXFR_OFFSCREEN *const main = c.requestMainImage, *const aux = c.requestAuxImage;
    const bool valid = main && aux && (main->format == TOV_NV12 || main->format == TOV_NV21) &&
                       aux->format == main->format && info.fieldOfView > 0 && main->width >= 2 &&
                       main->height >= 2 && aux->width >= 2 && aux->height >= 2;
    const bool quarter = info.imageDegree >= 0 && info.imageDegree <= 270 && info.imageDegree % 90 == 0;
    return valid && (c.requestAtAnyAngle ? c.calibration.has_value() : quarter) ? Status::ok
                                                                                : Status::invalid;
}

/// Sees to the working size and, with a calibration, to its maps.
Status chooseWorkingSize(TovZvkContext& c, int imageDegree) {
    const __tag_PXFR_OFFSCREEN &main = *c.requestMainImage, &aux = *c.requestAuxImage;
    if (c.calibration) {
        TOV_TRY(calibrate(c, {main.width, main.height}, {aux.width, aux.height},
                          c.requestAtAnyAngle ? std::optional(imageDegree) : std::nullopt));
    } else {
        const MatSize size = workingSizeFor(main.width, main.height, c.performanceLevel);
        c.workWidth = size.width;
        c.workHeight = size.height;
    }
    return c.workWidth > 0 && c.workHeight > 0 ? Status::ok : Status::invalid;
}

/// Lets a depth camera say where the background shows through near things.
Status openGaps(const TovZvkContext& c, const SubjectLists& people, int degree,
                MatchingStageOutput& matched) {
    ImageMat& map = matched.disparity;
    ImageMat measured;
    TOV_TRY(depthCameraLevels(c.bandPool, c.depthCam, degree, {map.cols, map.rows}, matched.minD,
                              matched.numD, measured));
    return subjectMaskDepthGate(c.bandPool, nullptr, people.faces, measured.plane(), c.mainLumaPlane.plane(),
                                matched.texture.plane(), map.plane(), matched.confidence.plane<uint32_t>());
}

/// The "SDRF" stage: corrects levels and weights where matching is known to err.
Status correctMatch(const TovZvkContext& c, const SubjectLists& people, int degree,
                    MatchingStageOutput& matched, RegionFlags& found) {
    constexpr int kBlownOut = 250;
    const auto weights = matched.confidence.plane<uint32_t>();
    const SubjectScene scene{people.faces, people.bodies, {}, matched.numD, degree, c.nlxMode};
    TOV_TRY(subjectMaskFromDisparity(c.bandPool, nullptr, matched.disparity.plane(), scene, found));
    if (found.largeRegionFlag || found.faceRegionFlag) {
        removeSparseLevels(matched.disparity.plane(), weights, matched.numD);
        if (c.depthCam.priorUsable) TOV_TRY(openGaps(c, people, degree, matched));
    }
    if (c.hdrInputFlag)
        TOV_TRY(highlightRegionMask(c.bandPool, nullptr, c.mainLumaPlane.plane(), matched.disparity.plane(),
                                    weights, kBlownOut));
    if (c.antiCornerWhole && !c.requestAtAnyAngle)
        cornerDistortionSuppress(people.faces, c.antiCornerByFace, weights);
    replaceZeroLabels(weights);
    return Status::ok;
}

/// All stages up to the finished map, which is turned by `degree` as the picture is.
Status computeDepth(TovZvkContext& c, const DisparityInputInfo& info, int degree, Depth& depth) {
    const float scale = static_cast<float>(c.workHeight) / static_cast<float>(c.requestMainImage->height);
    TOV_TRY(prepareFaceList(c, c.requestMainImage, info, scale));
    TOV_TRY(c.timeBudget.check());
    TOV_TRY(zvkPrepareRectifyInput(c, degree));
    logStage(c, "RSR end \n");
    const SubjectLists people = rotateFaceList(c, degree);
    TOV_TRY(c.timeBudget.check());

    SolverPtr solver;
    StageTask making(c.stagePool, [&] { return runGuideToneAndSolverStage(c, solver); });
    MatchingStageOutput matched;
    TOV_TRY(zvkCorrectAndMatch(c, info, degree, matched));
    logStage(c, "CSD end \n");
    TOV_TRY(making.join());
    TOV_TRY(c.timeBudget.check());

    RegionFlags found;
    TOV_TRY(correctMatch(c, people, degree, matched, found));
    logStage(c, "SDRF end \n");
    TOV_TRY(c.timeBudget.check());

    DisparityRefineInput in;
    in.solver = solver.get();
    in.weights = matched.confidence.plane<uint32_t>();
    in.texture = matched.texture.plane();
    in.numDisparities = matched.numD;
    in.faces = people.faces;
    in.bodies = people.bodies;
    in.degree = degree;
    in.largeRegionFlag = depth.largeRegionFlag = found.largeRegionFlag;
    in.faceRegionFlag = depth.faceRegionFlag = found.faceRegionFlag;
    TOV_TRY(runDisparityBilateralRefine(c.bandPool, nullptr, in, matched.disparity));
    logStage(c, "DBF end \n");
    TOV_TRY(c.timeBudget.check());

    depth.disparityMap8 = matched.disparity;
    depth.disparityOffset = -matched.minD;
    depth.disparityRange = matched.numD;
    depth.measureLevels();
    logStage(c, "DDRF end \n");
    return Status::ok;
}

/// Turns the results back into the caller's orientation.
Status turnBack(const TovZvkContext& c, int degree, Depth& depth) {
    depth.faces = c.faces;
    zvkRotateFaceListBack(depth.faces, {depth.disparityMap8.cols, depth.disparityMap8.rows}, degree);
    ImageMat turned;
    TOV_TRY(rotateMat(c.bandPool, (360 - degree) % 360, depth.disparityMap8, turned));
    depth.disparityMap8 = turned;
    // Nobody outlines people yet.
    if (!matTryCreate(depth.auxResultMap, turned.rows, turned.cols, kU8)) return Status::noMemory;
    matSetTo(depth.auxResultMap, {});
    return Status::ok;
}

/// The whole request. At any angle, the pictures are turned by the quarter that brings them nearest to
/// upright.
int32_t calcDisparityMap(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                         const __tag_PXFR_OFFSCREEN* aux, const DisparityInputInfo* info, bool anyAngle) {
    if (!context || !info) return TOV_INVALID;
    TovZvkContext& c = *context;
    if (c.mode != 1) return TOV_INVALID;  // its map is the host's
    c.requestMainImage = main;
    c.requestAuxImage = aux;
    c.requestAtAnyAngle = anyAngle;
    c.timeBudget.stop();
    c.workWidth = c.workHeight = 0;
    keepDepth(c, {});  // makes room
    Status status = checkRequest(c, *info);
    if (status == Status::ok) {
        if (!anyAngle) c.timeBudget.start();
        status = chooseWorkingSize(c, info->imageDegree);
    }
    const int degree = anyAngle ? c.maps.rectifiedRotation : info->imageDegree;
    Depth depth;
    if (status == Status::ok) status = computeDepth(c, *info, degree, depth);
    if (status == Status::ok) status = turnBack(c, degree, depth);
    if (status != Status::ok) {
        // A flat map lets the caller go on: nothing is blurred.
        depth = {};
        if (c.workWidth > 0 && c.workHeight > 0 &&
            matTryCreate(depth.disparityMap8, c.workHeight, c.workWidth, kU8))
            matSetTo(depth.disparityMap8, {});
    }
    keepDepth(c, std::move(depth));
    c.requestMainImage = c.requestAuxImage = nullptr;
    logStage(c, "CD all end \n");
    return code(status);
}

}  // namespace
}  // namespace tov

int32_t TOVZVK_CalcDisparityMap(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                                const __tag_PXFR_OFFSCREEN* aux, const DisparityInputInfo* info) {
    return tov::calcDisparityMap(context, main, aux, info, false);
}

int32_t TOVZVK_CalcDisparityMap_Diagonal(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                                         const __tag_PXFR_OFFSCREEN* aux, const DisparityInputInfo* info) {
    return tov::calcDisparityMap(context, main, aux, info, true);
}
