#pragma once

#include "engine/context/context.h"

namespace tov {

/// Frees what was made for one picture; a null pointer is fine.
void releaseRefocusObject(TovZvkContext& context);

}  // namespace tov
