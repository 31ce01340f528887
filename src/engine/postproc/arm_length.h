// Support arms of single pixels, candidate by candidate: for callers that want a few, such as the region
// under a finger, and the rule that edgeAwarePassMT is judged by. No stage calls it.
#pragma once

#include <array>

#include "engine/postproc/arms.h"

namespace tov {

/// The length of the arm of pixel (x, y) that grows by (dx, dy), inside `region`. `bgr` has three elements
/// per pixel.
template <int dx, int dy>
uint8_t armLength(Plane<const uint8_t> bgr, const Region& region, int x, int y, const ArmRule& rule = {});

/// By direction, in whole frames and in spans.
inline constexpr auto& leftArmLength = armLength<-1, 0>;
inline constexpr auto& rightArmLength = armLength<1, 0>;
inline constexpr auto& upArmLength = armLength<0, -1>;
inline constexpr auto& downArmLength = armLength<0, 1>;
inline constexpr auto& leftArmLengthInSpan = leftArmLength;
inline constexpr auto& rightArmLengthInSpan = rightArmLength;
inline constexpr auto& upArmLengthInSpan = upArmLength;
inline constexpr auto& downArmLengthInSpan = downArmLength;

/// Of the eight pixels from (x, y) to (x + 7, y).
template <int dx>
std::array<uint8_t, 8> armLength8(Plane<const uint8_t> bgr, const Region& region, int x, int y,
                                  const ArmRule& rule = {});
inline constexpr auto& leftArmLength8 = armLength8<-1>;
inline constexpr auto& rightArmLength8 = armLength8<1>;
inline constexpr auto& leftArmLengthInSpan8 = leftArmLength8;
inline constexpr auto& rightArmLengthInSpan8 = rightArmLength8;

}  // namespace tov
