// The OpenCL back end as the rest of the engine sees it: its classes, and which of them runs an operator.
#pragma once

#include "nn/graph/services.h"

namespace tov::nn::opencl {

/// All classes.
ClassList classes();

/// The class for an operator of a type. noMemory (1) if this device has none.
NetStatus classFor(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t type, uint32_t* id);
/// Whether a converter may have chosen `id` where that gives `usual`.
bool replaces(uint32_t id, uint32_t usual);

/// The steps of a class that its record doesn't have. Null for other classes.
const Conversion* conversionOf(uint32_t id);

}  // namespace tov::nn::opencl
