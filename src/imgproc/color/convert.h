// One conversion for all pairs of formats; the exported functions name a pair each.
#pragma once

#include "imgproc/color/layouts.h"

namespace tov {

/// Whether there is a conversion.
bool canConvert(uint32_t from, uint32_t to);

/// Takes the images for what `from` and `to` say. Returns what the exported functions do.
int32_t convertColor(const Image* source, uint32_t from, const Image* destination, uint32_t to,
                     uint8_t alpha);

/// The same after a look at the images' own formats.
int32_t convertChecked(const Image* source, uint32_t from, const Image* destination, uint32_t to,
                       uint8_t alpha = 255);

}  // namespace tov
