// The light that falls on each place, found by smoothing away what small things reflect. The pyramid of
// hdr/fusion/low_pass.h does the same for HDR frames; it mixes and rounds in another way.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// How much of each finer level enters the mix, in 1024ths. After each level the share falls to `percent` of
/// itself, and `percent` by `step` down to `least`.
struct LightFading {
    int percent, least, step;
    int share = 922;

    void next() {
        share = (percent * share + 50) / 100;
        percent = percent - step > least ? percent - step : least;
    }
};

/// Halves the plane until it is a pixel wide or high and mixes the levels again, from the coarsest up, each
/// smoothed by 1 2 1 and doubled. Values are 0 to 8191. `fading` ends after the last level. A plane narrower
/// or lower than 2 pixels stays.
Status kdlPyramidFilter(QcvParallelPool* pool, Plane<int16_t> plane, LightFading& fading);

/// mean = share mean + (1 - share) smoothed light, and how far it moved: deviation = lightDeviation(old -
/// new). The three planes are distinct and equally large.
Status kdlPyramidSmoothBlendYuvMT(QcvParallelPool* pool, Plane<const int16_t> light, Plane<int16_t> mean,
                                  Plane<int16_t> deviation, int share);

/// 32 sqrt(d^2 / 1024 + 64): 256 to 5798.
int lightDeviation(int difference);

}  // namespace tov
