#include "engine/match_stage.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/context/log.h"
#include "engine/depth_camera.h"
#include "engine/rectify/derectify.h"
#include "engine/rectify/rectify_pair.h"
#include "engine/rectify/warp.h"
#include "engine/selfcalib/self_calibration.h"
#include "engine/work_images.h"
#include "mat/rotate.h"

namespace tov {
namespace {

/// The valid parts of the main frame's rows and columns.
struct MainSpans {
    Buf<RowSpan> rows;
    Buf<ColumnSpan> columns;

    /// None without a mask: all is valid.
    Status find(QcvParallelPool* pool, const ImageMat& mask) {
        if (mask.empty()) return Status::ok;
        rows = Buf<RowSpan>::alloc(mask.rows);
        columns = Buf<ColumnSpan>::alloc(mask.cols);
        if (!rows || !columns) return Status::noMemory;
        maskRowSpans(pool, mask.plane(), rows.data());
        columnSpanScan(pool, mask.plane(), columns.data());
        return Status::ok;
    }
};

/// Where the main frame lies in the auxiliary canvas after turning it.
__tag_rect placementOf(const ImageMat& main, const ImageMat& aux) {
    const int left = (aux.cols - main.cols) / 2, top = (aux.rows - main.rows) / 2;
    return {left, top, left + main.cols, top + main.rows};
}

Status runMatchingStage(TovZvkContext& c, int imageDegree, const SelfCalibration& calibration,
                        const std::function<Status()>& waitForPeople, MatchingStageOutput& result) {
    DepthCameraView depth;
    depthCamValidRatio(c);
    if (c.depthCam.depthPriorUsable) TOV_TRY(waitForPeople());
    TOV_TRY(prepareDepthPrior(c, imageDegree, matchingDegree(c), calibration, depth));

    MatcherParams params;
    const int method = c.stereoMethod == 4 && !c.depthCam.depthPriorUsable ? 3 : c.stereoMethod;
    TOV_TRY(stereoMatchParamsInit(params, method));
    params.costKind = c.costKind;
    setDisparityRange(params, calibration.minDisparity, calibration.maxDisparity);

    MatchingStageInput in;
    in.mainLuma = c.rectifiedMainLuma.plane();
    in.mainChroma = c.rectifiedMainChroma.plane<ChromaPair>();
    in.auxLuma = c.rectifiedAuxLuma.plane();
    in.placement = placementOf(c.rectifiedMainLuma, c.rectifiedAuxLuma);
    MainSpans spans;
    TOV_TRY(spans.find(c.bandPool, c.rectifiedMainMask));
    in.rowSpans = spans.rows.data();
    in.columnSpans = spans.columns.data();
    in.lowLightMode = c.nlxMode;
    in.points = calibration.rectMatches.data();
    in.pointCount = calibration.rectMatchCount;
    in.minDisparityHint = calibration.minDisparity;
    in.maxDisparityHint = calibration.maxDisparity;
    if (method == 4) in.prior = &depth.prior;
    return stereoMatcherRun(c.bandPool, in, params, result);
}

/// Takes the correction of the main frame back.
Status warpBack(QcvParallelPool* pool, const Mat3& correction, MatchingStageOutput& result) {
    ImageMat* const maps[] = {&result.disparity, &result.second, &result.texture, &result.confidence};
    ImageMat warped[4];
    for (int i = 0; i < 4; ++i)
        if (!matTryCreate(warped[i], maps[i]->rows, maps[i]->cols, maps[i]->type)) return Status::noMemory;
    const auto bytes = [&](int i) { return Warped<uint8_t>{maps[i]->plane(), warped[i].plane()}; };
    warpResultsToView(pool, correction, {bytes(0), bytes(1), bytes(2)},
                      {maps[3]->plane<uint32_t>(), warped[3].plane<uint32_t>()});
    for (int i = 0; i < 4; ++i) *maps[i] = warped[i];
    return Status::ok;
}

float longerSide(int width, int height) { return static_cast<float>(std::max(width, height)); }

/// Of the main camera, in pixels of the rectified frame.
float focalLength(const TovZvkContext& c, float fieldOfView) {
    const float frame = longerSide(c.requestMainImage->width, c.requestMainImage->height);
    const float work = longerSide(c.rectifiedMainLuma.cols, c.rectifiedMainLuma.rows);
    if (!c.calibration) return work / (2 * std::tan(fieldOfView * std::numbers::pi_v<float> / 360));
    const CalibrationFloats& pair = *c.transformedCalibration;
    return (pair[kMainFocalX] + pair[kMainFocalY]) / 2 * work / frame;
}

/// Why the matches don't lead to a correction.
Status explain(TovZvkContext& c, Status status, const SelfCalibration::Evidence& found, int leastMatches) {
    // When a camera is covered, enough of them may agree by chance, but never most.
    const int needed = found.residual > 0 ? found.found / 2 + 1 : leastMatches;
    if (found.residual > 0 && found.kept >= needed)
        return because(
            c, status, "%d matches agree, but still lie %.0f rows apart: the frames are turned, or %s",
            found.kept, found.residual,
            c.calibration ? "the calibration is another module's" : "the cameras don't lie side by side");
    return because(c, status,
                   "the frames have too little in common: %d matches found, %d of them agree, %d needed",
                   found.found, found.kept, needed);
}

/// The disparity of what is infinitely far. A correction leaves the middle of its frame in its column, so
/// cameras that have turned to each other see everything displaced. Such a turn shows in the last row of the
/// homography.
double disparityAtInfinity(const RectifyingPair& correction, double focal) {
    const auto turn = [focal](const Mat3& h) { return focal * h(2, 0) / h(2, 2); };
    return focal * (turn(correction.main) - turn(correction.aux));
}

/// Hosts that exchange the frames, turn them upside down or mistake a sign of their calibration get a depth
/// like any other, of things that lie beyond infinity.
void tellOfExchange(double focal, const SelfCalibration& calibration) {
    const double infinity = disparityAtInfinity(calibration.correction, focal);
    const double most = infinity - calibration.minDisparity, least = infinity - calibration.maxDisparity;
    // A lens that moves to hold the picture still displaces it, too, by a degree at most.
    if (most < focal / 60 || most + least < 0) return;
    logFailure("Depth request", TOV_OK,
               "near and far are exchanged: the frames are, or turned against the calibration, or its "
               "translation has the wrong sign");
}

/// The "EPRT" stage: measures how far the pair is from equal rows, and rectifies it anew. A pair that lies on
/// them already is, too: only this sampling blurs frames on request, and it reads between their pixels.
Status correctPair(TovZvkContext& c, float focal, int degree, SelfCalibration& calibration) {
    const __tag_rect main = placementOf(c.rectifiedMainLuma, c.rectifiedAuxLuma);
    ImageMat view;
    matWrapRoi(view, c.rectifiedAuxLuma,
               {main.left, main.top, main.right - main.left, main.bottom - main.top});
    if (view.empty()) return Status::invalid;
    const SelfCalibrationRule rule{focal, c.calibration.has_value()};
    const Status measured =
        runSelfCalibration(c.auxPoolB, c.rectifiedMainLuma.plane(), view.plane(), rule, calibration);
    const SelfCalibration::Evidence& found = calibration.evidence;
    if (!c.requestAtAnyAngle)
        zvkLogPrintf("EPRT matches = %d, kept = %d, needed = %d, residual = %.2f \n", found.found, found.kept,
                     rule.leastMatches, found.residual);
    if (measured == Status::outOfRange) return explain(c, measured, found, rule.leastMatches);
    TOV_TRY(measured);
    const int side = std::max(view.cols, view.rows);
    for (const int disparity : {calibration.minDisparity, calibration.maxDisparity})
        if (disparity < -side || disparity > side)
            return because(c, Status::outOfRange, "the matches suggest a disparity of %d pixels in %d",
                           disparity, side);
    tellOfExchange(focal, calibration);
    // The correction refers to the main frame's part of the auxiliary canvas.
    const Mat3 aux = Mat3::translation(main.left, main.top) * calibration.correction.aux *
                     Mat3::translation(-main.left, -main.top);
    RectifiedPair pair{c.rectifiedMainLuma, c.rectifiedMainChroma, c.rectifiedAuxLuma, c.rectifiedMainMask,
                       c.rectifiedAuxMask};
    const auto correct = pair.mainMask.empty() ? applyEpipolarCorrection : applyEpipolarCorrectionDiagonal;
    return correct(c, c.bandPool, calibration.correction.main, aux, degree, pair);
}

}  // namespace

Status zvkCorrectAndMatch(TovZvkContext& c, const DisparityInputInfo& info, int imageDegree,
                          const std::function<Status()>& waitForPeople, MatchingStageOutput& result) {
    const int degree = matchingDegree(c);
    SelfCalibration calibration;
    TOV_TRY(correctPair(c, focalLength(c, info.fieldOfView), degree, calibration));
    logStage(c, "EPRT end \n");
    TOV_TRY(zvkTimerCheck(c.timeBudget));

    TOV_TRY(runMatchingStage(c, imageDegree, calibration, waitForPeople, result));
    logStage(c, "CDM end \n");
    TOV_TRY(zvkTimerCheck(c.timeBudget));

    if (calibration.correction.corrects()) TOV_TRY(warpBack(c.bandPool, calibration.correction.main, result));
    if (c.calibration)
        TOV_TRY(derectifyResult(c.bandPool, c.maps, result.disparity, result.confidence, result.second,
                                result.texture, degree));
    const int turn = (imageDegree - degree + 360) % 360;
    if (turn == 0) return Status::ok;
    for (ImageMat* m : {&result.disparity, &result.confidence, &result.second, &result.texture}) {
        ImageMat turned;
        TOV_TRY(rotateMat(c.bandPool, turn, *m, turned));
        *m = turned;
    }
    return Status::ok;
}

}  // namespace tov
