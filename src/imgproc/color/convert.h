// One conversion for all pairs of formats; the exported functions name a pair each.
#pragma once

#include <optional>

#include "imgproc/color/layouts.h"

namespace tov {

/// Whether there is a conversion.
bool canConvert(uint32_t from, uint32_t to);

/// Two images that fit each other, taken for what `from` and `to` say.
struct Conversion {
    Image src, dst;
    uint32_t from, to;
    int width, height;  ///< as much as is written
    uint8_t alpha;

    /// Converts rows [first, end); `first` is even. Other rows can go on beside it.
    void qcvColorBandWorker(int first, int end) const;
};

/// None when the images are too small for the conversion, when the destination is larger than the source or
/// when a plane is missing.
std::optional<Conversion> planConversion(const Image& src, uint32_t from, const Image& dst, uint32_t to,
                                         uint8_t alpha);

/// All rows. Returns what the exported functions do.
int32_t convertColor(const Image* src, uint32_t from, const Image* dst, uint32_t to, uint8_t alpha = 255);

/// The same after a look at the images' own formats.
int32_t convertChecked(const Image* src, uint32_t from, const Image* dst, uint32_t to, uint8_t alpha = 255);

}  // namespace tov
