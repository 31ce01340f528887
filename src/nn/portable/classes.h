// The portable back end as the rest of the engine sees it: its classes, and which of them runs an operator.
#pragma once

#include "nn/graph/classes.h"

namespace tov::nn::portable {

/// All classes, by ascending id.
ClassList classes();

/// The class for an operator of a type, by what its output holds. noMemory (1) if this back end doesn't have
/// it, invalid with a message for an output of another type.
NetStatus classFor(uint32_t type, const TovN_Blob_Stru* in, const TovN_Blob_Stru* out, uint32_t* id);

}  // namespace tov::nn::portable
