// The darkest or the brightest pixel around each one: `order` is lower or higher of base/order.h.
#pragma once

#include "base/order.h"
#include "skin/toolkit/records.h"

namespace tov::skin {

using ByteOrder = uint8_t (*)(uint8_t, uint8_t);

/// Along a cross with arms of length r, which has to fit.
template <ByteOrder order>
uint8_t extremeInCross(Plane<uint8_t> pixels, int x, int y, int r) {
    uint8_t best = pixels.at(x, y);
    for (int d = -r; d <= r; ++d) best = order(best, order(pixels.at(x, y + d), pixels.at(x + d, y)));
    return best;
}

/// In squares of side 2 r + 1, cut at the edges: first along rows, into `work`, then along columns. `to` may
/// be `from`.
template <ByteOrder order>
void extremesInSquares(Plane<uint8_t> from, Plane<uint8_t> work, Plane<uint8_t> to, int r) {
    const auto pass = [r](Plane<uint8_t> in, Plane<uint8_t> out, bool columns) {
        forPlacesOf(in, [&](int x, int y) {
            const int at = columns ? y : x, last = (columns ? in.height : in.width) - 1;
            uint8_t best = in.at(x, y);
            for (int i = std::max(at - r, 0); i <= std::min(at + r, last); ++i)
                best = order(best, columns ? in.at(x, i) : in.at(i, y));
            out.at(x, y) = best;
        });
    };
    pass(from, work, false);
    pass(work, to, true);
}

}  // namespace tov::skin
