/*
 * Puts the search for a person's masks and the building of the bilateral solver around the
 * matching, on threads that segParallelMode chooses. Preparing fills run_ and sets mode_;
 * imagesAreReady turns the network's rectangle and starts what can start by then; finishMasks and
 * finishSolver collect the rest. The order of the work stays the same in each mode: network, plain
 * mask, refined mask, solver, because the solver's guide reads the refined mask. run_, masks_ and
 * solver_ are shared without a lock, so joins and the masksReady_ event hand them from thread to
 * thread.
 */
#include "engine/person_stages.h"

#include <utility>

#include "engine/context/log.h"
#include "engine/subject/face_list.h"
#include "engine/subject/skin_depth.h"
#include "mat/tone.h"

namespace tov {
namespace {

constexpr int32_t kForever = -1;

}  // namespace

// A task that was never started counts as ok. After the reset a second join returns ok, too, not
// the old error again.
Status PersonStages::join(std::optional<Task>& task) {
    const Status status = task ? task->join() : Status::ok;
    task.reset();
    return status;
}

Status PersonStages::zvkPortraitSegPrepare() {
    constexpr Mode kModes[] = {Mode::atOnce, Mode::asTask, Mode::inBackground};
    // The mode is also the index into kModes, so its range is tested first. Leaving here keeps
    // Mode::none, with which imagesAreReady starts the solver alone.
    if (c_.faces.faceCount < 1 || c_.segParallelMode < 0 || c_.segParallelMode > 2) {
        logStage(c_, "SRE left out, no person mask: no face, or switched off \n");
        return Status::ok;
    }
    TOV_TRY(preparePortraitSegInput(c_, c_.auxPoolA, run_));
    // A copy, as imagesAreReady turns this rectangle while a segmentation task may still work on
    // run_.
    masks_.networkRect = run_.rect;
    mode_ = kModes[c_.segParallelMode];
    switch (mode_) {
        case Mode::atOnce:
            return runSegmentationTask(run_);
        case Mode::asTask:
            logStage(c_, "PSPP end \n");
            segmenting_.emplace(c_.stagePool, [this] { return segment(); });
            return Status::ok;
        default:
            logStage(c_, "PSP end \n");
            // Only the event is made here. The background task also draws the masks, for which it
            // needs the turned faces, so imagesAreReady starts it.
            masksReady_.reset(qcvEventCreate());
            return masksReady_ ? Status::ok : Status::noMemory;
    }
}

Status PersonStages::segment() {
    TOV_TRY(runSegmentationTask(run_));
    logStage(c_, "ADS end \n");
    return Status::ok;
}

/// Tells that the masks are ready, whatever became of them.
Status PersonStages::segmentAndRefineTask() {
    // The lambda catches the early returns of TOV_TRY, so that the event is signalled after a
    // failure as well. Without that finishMasks, which waits without a limit, would hang. The
    // error itself comes out of finishSolver.
    const auto masks = [this] {
        TOV_TRY(runSegmentationTask(run_));
        TOV_TRY(zvkTimerCheck(budget_));
        logStage(c_, "ADS end \n");
        TOV_TRY(zvkDisparityStageStep(c_.auxPoolA));
        logStage(c_, "SRE end \n");
        return Status::ok;
    };
    const Status status = masks();
    qcvEventSignal(masksReady_.get());
    TOV_TRY(status);
    TOV_TRY(zvkTimerCheck(budget_));
    return runGuideToneAndSolverStage(c_.auxPoolA);
}

Status PersonStages::imagesAreReady(Faces faces, const RectListView& extras, int degree) {
    faces_ = faces;
    extras_ = extras;
    if (mode_ != Mode::none)
        masks_.networkRect = turnedRect(masks_.networkRect, {c_.workWidth, c_.workHeight}, degree);
    if (mode_ == Mode::inBackground) {
        segmenting_.emplace(c_.stagePool, [this] { return segmentAndRefineTask(); });
        return Status::ok;
    }
    if (mode_ == Mode::atOnce) TOV_TRY(zvkDisparityStageStep(c_.auxPoolA));
    if (mode_ != Mode::asTask)
        solving_.emplace(c_.stagePool, [this] { return runGuideToneAndSolverStage(c_.auxPoolA); });
    return Status::ok;
}

Status PersonStages::finishMasks() {
    // The solver couldn't start sooner in this mode: its guide needs the mask that is drawn here.
    if (mode_ == Mode::asTask) {
        TOV_TRY(join(segmenting_));
        TOV_TRY(zvkDisparityStageStep(c_.bandPool));
        solving_.emplace(c_.stagePool, [this] { return runGuideToneAndSolverStage(c_.auxPoolA); });
    }
    if (mode_ == Mode::inBackground && masksReady_) {
        qcvEventWait(masksReady_.get(), kForever);
        masksReady_.reset();
    }
    return Status::ok;
}

Status PersonStages::finishSolver() {
    // Both tasks are joined before either status counts, so a failed segmentation doesn't leave
    // the solver's task running.
    const Status segmented = join(segmenting_), solved = join(solving_);
    return segmented != Status::ok ? segmented : solved;
}

/// The "SRE" stage: draws the person's masks.
Status PersonStages::zvkDisparityStageStep(QcvParallelPool* pool) {
    ImageMat mask;
    if (!matTryCreate(mask, c_.mainLumaPlane.rows, c_.mainLumaPlane.cols, kU8)) return Status::noMemory;
    TOV_TRY(segMaskToDisparityFrame(pool, run_.mask, faces_[0].head, masks_.networkRect, mask.plane(),
                                    masks_.network));
    // Kept now, because the skin weights and the refinement change `mask` in place.
    TOV_TRY(matCopyTo(mask, masks_.plain));
    const TovZvkContext& c = c_;
    skinWeightSegMask(c.mainLumaPlane.plane(), c.mainChromaPlane.plane<ChromaPair>(), faces_, extras_,
                      mask.plane());
    TOV_TRY(refineSegMaskGuided(pool, c.mainColorImage.plane<Bgr>(), mask.plane()));
    masks_.refined = std::move(mask);
    return Status::ok;
}

/// The "ICF" stage: a solver for the request's picture.
Status PersonStages::runGuideToneAndSolverStage(QcvParallelPool* pool) {
    const TovZvkContext& c = c_;
    // Dark regions matter as much as bright ones: their steps are smaller.
    ImageMat guide;
    TOV_TRY(matCopyTo(c.mainLumaPlane, guide));
    applyTone(pool, toneGammaLut(1.6, 224.0), guide.plane());
    if (!masks_.refined.empty())
        TOV_TRY(faceGuidedPass(std::as_const(masks_.refined).plane(), faces_, guide.plane()));
    solver_.reset(createBilateralSolver(pool, std::as_const(guide).plane(),
                                        c.mainChromaPlane.plane<ChromaPair>(), {24, 6, 4}, 16.0f));
    if (!solver_) return Status::noMemory;
    logStage(c_, "ICF end \n");
    return Status::ok;
}

}  // namespace tov
