// Looks through a graph before a net is made of it. Afterwards the engine follows offsets, classes and counts
// without a second look; what can change later, sizes of tensors, is checked when it does.
#pragma once

#include "nn/graph/graph.h"

namespace tov::nn {

/// Whether the header can be used at all: the object heap and the place where the engine keeps its own.
bool validHeader(const TovN_Net_Stru* graph);

/// Everything else, of a graph for a device that this library runs. Also clears what only a running net has,
/// and notes how much memory each tensor was planned with. `weightSize` is what the caller provides.
NetStatus validate(TovN_Net_Stru* graph, int64_t weightSize);

}  // namespace tov::nn
