// Folds a correction into a rectification map, so that a frame is resampled only once.
#pragma once

#include "base/mat3.h"
#include "engine/rectify/remap.h"

namespace tov {

/// Inside `region`, x(i, j) and y(i, j) become what `map` says at the place to which `back` leads (i, j): a
/// value between its four neighbours, outside the map that of its edge. The map keeps its orientation; the
/// result, and with it `back`, is turned by `degree`, which is 0, 90, 180 or 270.
template <int degree>
void warpMap(QcvParallelPool* pool, const Mat3& back, const FrameMap& map, const Region& region,
             Plane<float> x, Plane<float> y);

inline constexpr auto& warpMapByHomographyMT = warpMap<0>;
inline constexpr auto& warpMapByHomography90MT = warpMap<90>;
inline constexpr auto& warpMapByHomography180MT = warpMap<180>;
inline constexpr auto& warpMapByHomography270MT = warpMap<270>;
inline constexpr auto& warpMapByHomographySpansMT = warpMap<0>;
inline constexpr auto& warpMapByHomographySpans90MT = warpMap<90>;
inline constexpr auto& warpMapByHomographySpans180MT = warpMap<180>;
inline constexpr auto& warpMapByHomographySpans270MT = warpMap<270>;

}  // namespace tov
