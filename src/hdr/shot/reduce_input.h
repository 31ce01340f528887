#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Makes the reduced frame of one as it came, before anything has moved it.
Status reduceInput(const KmeExpContext& c, size_t frame);

}  // namespace tov
