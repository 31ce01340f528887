#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// From which frame each place comes.
Status findGhosts(KmeExpContext& c);

}  // namespace tov
