// What stands behind three of the exported encoders, for callers who tell themselves what went wrong. `out`
// has the 2048 bytes of a container.
#pragma once

#include <cstdint>

#include "base/status.h"

namespace tov {

/// 512 bytes each.
Status encodeQz(const void* input, bool mainFirst, void* out);
Status encodeTesk(const void* input, void* out);
/// Invalid for a size that no such layout has.
Status encodePelar(const void* input, int32_t size, void* out);

}  // namespace tov
