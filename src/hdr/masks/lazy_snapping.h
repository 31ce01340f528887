// Turns rough masks into clean ones that follow what is in the picture: the boundary runs where it separates
// least alike neighbours, anywhere between the sure foreground and the sure background.
//
// `sure` is 255 on certain foreground and `possible` is 0 on certain background, which wins where both are.
// `out`, which may be `possible`, gets 255 on the foreground. The two outermost rows and columns stay 0.
#pragma once

#include <span>

#include "base/plane.h"
#include "base/status.h"

namespace tov {

/// Follows the edges of colour: neighbours hold together by 10000 / (4 (|dU| + |dV|) + 4).
Status lazy_snapping_uvmask(Plane<const uint8_t> u, Plane<const uint8_t> v, Plane<const uint8_t> sure,
                            Plane<const uint8_t> possible, Plane<uint8_t> out);

/// Runs where two images agree or have edges: neighbours p and q hold together by
/// ((a(p) - b(p))^2 + (a(q) - b(q))^2) / (4 (|a(p) - a(q)| + |b(p) - b(q)|) + 4).
/// What no link reaches counts as foreground.
Status lazy_snapping_diffmask(Plane<const uint8_t> a, Plane<const uint8_t> b, Plane<const uint8_t> sure,
                              Plane<const uint8_t> possible, Plane<uint8_t> out);

/// Runs where the picture is flat: neighbours hold together by |dY|.
Status lazy_snapping_mask(Plane<const uint8_t> luma, Plane<const uint8_t> sure, Plane<const uint8_t> possible,
                          Plane<uint8_t> out);

/// Runs where two images agree, by the squares of the differences at both ends in all planes, but hardly ever
/// where `b`'s first plane is 0. Links of such strength may draw single seeds over to the other side. Writes
/// all of `out`.
Status lazy_snapping(std::span<const Plane<const uint8_t>> a, std::span<const Plane<const uint8_t>> b,
                     Plane<const uint8_t> sure, Plane<const uint8_t> possible, Plane<uint8_t> out);

}  // namespace tov
