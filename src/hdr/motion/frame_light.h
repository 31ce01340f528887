// How the exposures of a shot share its light: from which level of the reference on the darkest frame, and up
// to which the brightest one has more to show.
#pragma once

#include "hdr/many/context.h"

namespace tov {

/// From histograms of luma with `count` samples each, sets the context's thresholds, scene and tone curves.
void analyseLight(KmeExpContext& context, const uint32_t* darkest, const uint32_t* brightest,
                  const uint32_t* reference, uint32_t count, ToneThresholds& tone);

/// The same from the registered frames, with how far the others' colours are off.
void matchFrames(KmeExpContext& context);

/// Sets the table that brings a frame's levels to the reference's.
void matchLevels(KmeExpContext& context, HdrRole role);

}  // namespace tov
