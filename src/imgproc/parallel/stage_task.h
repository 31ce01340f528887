// Runs a whole stage beside the caller's:
//
//     StageTask masks(pool, [&] { return buildMasks(run); });
//     TOV_TRY(fuse(run));
//     TOV_TRY(masks.join());
//
// The stage ends before the object does, on every path. Without a free worker it runs at once.
#pragma once

#include <utility>

#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

template <class Stage>
class StageTask {
  public:
    StageTask(QcvParallelPool* pool, Stage stage) : pool_(pool), stage_(std::move(stage)) {
        id_ = qcvAddTask(pool_, run, this);
        if (id_ < 0) run(this);
    }
    ~StageTask() { (void)join(); }
    StageTask(const StageTask&) = delete;
    StageTask& operator=(const StageTask&) = delete;

    Status join() {
        if (id_ >= 0) qcvWaitTask(pool_, id_);
        id_ = -1;
        return status_;
    }

  private:
    static void* run(void* self) {
        auto& task = *static_cast<StageTask*>(self);
        task.status_ = task.stage_();
        return nullptr;
    }

    QcvParallelPool* pool_;
    Stage stage_;
    int32_t id_ = -1;
    Status status_ = Status::ok;
};

}  // namespace tov
