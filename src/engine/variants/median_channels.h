// Medians of colour images, channel by channel: removes coloured specks without mixing channels. No stage
// calls it.
#pragma once

#include "base/plane.h"
#include "base/status.h"

namespace tov {

/// medianFilter for 1, 3 or 4 interleaved channels, each by itself; the planes' width counts bytes. Invalid
/// also for other numbers of channels.
Status medianFilterMultiChannel(Plane<const uint8_t> src, Plane<uint8_t> dst, int channels, int k);

}  // namespace tov
