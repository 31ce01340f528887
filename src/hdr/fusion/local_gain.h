// How much brighter or darker each place should become so that details show equally well everywhere.
#pragma once

#include <cstdint>

#include "base/buf.h"
#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// With L the logarithm of the light, S its large forms (lowPass), s the spread of L - S around a
/// pixel and S0 that of the whole picture:
///     gain = (L - S) S0 / s - L,    in natural logarithms times 1024.
/// L is shifted so that a picture of middle brightness keeps it. `light` is linear, 0 to 16383.
Status hdrLogGain(QcvParallelPool* pool, Plane<const uint16_t> light, Plane<int16_t> gain);

/// What a logarithmic gain g, as hdrLogGain gives it, multiplies light with:
///     1024 exp(x tanh(g / (1024 (x + 1/16)^(1/4)))),    x = 0.0266 strength,
/// at entry uint16_t(g). Small gains act in full, large ones up to exp(x). A strength of 0 or less leaves all
/// light as it is. Empty without memory.
Buf<uint16_t> hdrFillLight(int64_t strength);

}  // namespace tov
