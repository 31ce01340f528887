// What a depth request finds out about people while the pair is matched: their mask, and a solver for the
// picture that knows it. The first two steps may run on any one thread.
//
//     PersonStages person(context);
//     TOV_TRY(person.zvkPortraitSegPrepare());  // frame and faces are known
//     TOV_TRY(person.imagesAreReady(...));      // the faces are turned like the working images
//     ... match ...
//     TOV_TRY(person.finishMasks());            // masks() may be read from now on
//     ... correct the depth ...
//     TOV_TRY(person.finishSolver());
//
// Where the network runs is the host's choice (segParallelMode): at once, as a task beside matching, or in
// the background together with all that follows from it. Without a face nobody is looked for. Tasks end
// before the object does, on every path.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "engine/solver/bilateral_solver.h"
#include "engine/subject/portrait_mask.h"
#include "imgproc/parallel/stage_task.h"

namespace tov {

/// Turned like the working images. Empty without a face.
struct PersonMasks {
    ImageMat plain;    ///< as the network found the person
    ImageMat refined;  ///< along the picture's edges
    ImageMat network;  ///< at the network's resolution
    __tag_rect networkRect{};
};

class PersonStages {
  public:
    explicit PersonStages(TovZvkContext& context) : c_(context), budget_(context.timeBudget) {}
    PersonStages(const PersonStages&) = delete;
    PersonStages& operator=(const PersonStages&) = delete;

    Status zvkPortraitSegPrepare();
    /// `faces` as they are turned now, and the regions that the caller named.
    Status imagesAreReady(Faces faces, const RectListView& extras, int degree);
    Status finishMasks();
    Status finishSolver();

    const PersonMasks& masks() const { return masks_; }
    const BilateralSolver* solver() const { return solver_.get(); }

  private:
    enum class Mode { none, atOnce, asTask, inBackground };
    using Task = StageTask<std::function<Status()>>;

    Status segment();
    Status segmentAndRefineTask();
    Status zvkDisparityStageStep(QcvParallelPool* pool);
    Status runGuideToneAndSolverStage(QcvParallelPool* pool);
    Status join(std::optional<Task>& task);

    struct DestroySolver {
        void operator()(BilateralSolver* solver) const { destroyBilateralSolver(solver); }
    };
    struct DestroyEvent {
        void operator()(QcvEvent* event) const { qcvEventDestroy(event); }
    };
    using Event = std::unique_ptr<QcvEvent, DestroyEvent>;

    TovZvkContext& c_;
    TimeBudget budget_;  ///< a background task's own
    Mode mode_ = Mode::none;
    PortraitRun run_;
    Faces faces_;
    RectListView extras_;
    PersonMasks masks_;
    std::unique_ptr<BilateralSolver, DestroySolver> solver_;
    Event masksReady_;
    std::optional<Task> segmenting_, solving_;
};

}  // namespace tov
