// The vector back end as the rest of the engine sees it: its classes, and which of them runs an operator.
#pragma once

#include "nn/graph/classes.h"

namespace tov::nn::vector {

/// All classes, by ascending id.
ClassList classes();

/// The class for an operator of a type, and how its outputs lie in memory. noMemory (1) if this back end
/// doesn't have one for them.
NetStatus classFor(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t type, uint32_t* id);

/// Sets how a tensor lies in memory, by its type.
void setStorage(TovN_Blob_Stru& blob);

}  // namespace tov::nn::vector
