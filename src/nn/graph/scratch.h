// Working memory for operators, without a trip to the heap at each run:
//
//     const auto columns = Buf<float>::alloc(count, scratch(net));
//
// It comes from the part of the workspace that no tensor uses. What doesn't fit there comes from the heap,
// and so does everything where a net isn't set up by the engine, as in tests of single operators.
#pragma once

#include "base/work_memory.h"
#include "nn/graph/pool.h"

namespace tov::nn {

/// What to allocate with. Only while an operator runs.
MemorySource scratch(const TovN_Net_Stru* net);

/// The engine makes one for each run. Between runs the workspace is the caller's, who may use it otherwise or
/// give it to another net.
class ScratchForRun {
  public:
    explicit ScratchForRun(TovN_Net_Stru* net);
    ~ScratchForRun();
    ScratchForRun(const ScratchForRun&) = delete;
    ScratchForRun& operator=(const ScratchForRun&) = delete;

  private:
    TovN_Net_Stru* net_;
};

}  // namespace tov::nn
