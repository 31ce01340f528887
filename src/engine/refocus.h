#pragma once

#include "engine/context/context.h"

namespace tov {

/// Frees what was made for one picture; a null pointer is fine.
void releaseRefocusObject(TovZvkContext& context);

/// Replaces the depth result, and with it what was rendered from the last one.
void keepDepth(TovZvkContext& context, Depth&& depth);

}  // namespace tov
