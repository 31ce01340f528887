// The gain that lifts shadows and tames highlights: one value for 8 x 8 pixels, spread over a row of the
// picture.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Lines have room for that many columns more than the picture.
inline constexpr int kToneLineRoom = 16;

/// Makes the map from the fused picture, for a frame of this size.
Status mapGains(KmeExpContext& c, int width, int height);

/// The gain of each place, and what the map's values stand for.
struct ToneGains {
    const ShotToneGain& map;
    const uint16_t* table;
};

/// The gain of every pixel of row `y`, 1024 for 1, between the four cells around it. `line` has room for
/// `width` + kToneLineRoom gains. All gains are 1 when the run has no map.
void toneGainLine(const ToneGains& gains, int y, int width, uint16_t* line);

}  // namespace tov
