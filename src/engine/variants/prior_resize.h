// Brings a depth camera's planes to the frame's size all at once, with the predictions also at the matcher's,
// for a look at what method 4 is guided by. The matcher itself resizes what it needs, see
// engine/stereo/prior_guide.h.
#pragma once

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

template <class T>
struct PriorSet {
    Plane<T> depth;
    Plane<T> predicted;  ///< disparities that follow from the depth
    Plane<T> confidence;
};

/// All planes of a set have one size. `frame` takes the nearest pixels; `atWork` the frame's predictions at
/// its given rows and columns. `scattered`, of any size, shows where the predictions themselves lie: pixels
/// that none reaches stay as they are, and the last of several counts.
void priorPlanesResize(QcvParallelPool* pool, const PriorSet<const uint8_t>& camera,
                       const PriorSet<uint8_t>& frame, Plane<uint8_t> scattered, const int16_t* rows,
                       const int16_t* columns, Plane<uint8_t> atWork);

}  // namespace tov
