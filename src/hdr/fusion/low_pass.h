// The large forms of a picture, without its details. retinex/low_pass.h has the light enhancer's pyramid,
// which mixes and rounds in another way.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"

namespace tov {

struct PlaneStats {
    int mean = 0;  ///< of the rows' means, each rounded towards 0
    int low = 0, high = 0;
};
PlaneStats statsOf(Plane<const int16_t> plane);

/// Means of 2 x 2 pixels; returns their mean. What an odd last row or column adds to the source's mean is
/// added to every pixel.
double halvePlane(Plane<const int16_t> src, Plane<int16_t> half);

/// fineOut = coarseWeight (coarse, twice as large) + fineWeight fineIn. `fineOut` may be `fineIn`.
Status blendDoubled(Plane<const int16_t> coarse, Plane<const int16_t> fineIn, Plane<int16_t> fineOut,
                    double coarseWeight, double fineWeight);

/// Halves `src` down to a pixel's width or height and goes back up again, mixing in less of each finer level:
/// 90 % of the second coarsest, 58 % of the next, 38 %, ..., some 3 % of the source at 1000 x 750. The mean
/// stays about the same, if it isn't close to 0. `dst` may be `src`. A plane narrower or lower than 2 pixels
/// is its own result. `stats` are those of the first level below some 400 columns.
Status lowPass(Plane<const int16_t> src, Plane<int16_t> dst, PlaneStats* stats = nullptr);

}  // namespace tov
