// One pixel between B, G, R and Y, U, V, in 1/32768.
#pragma once

#include "base/numeric.h"
#include "base/plane.h"

namespace tov::skin {

struct Yuv {
    uint8_t y, u, v;
};

/// Luma and the two differences that chroma is made of, before they are rounded.
struct Terms {
    int luma, u, v;
};

constexpr Terms termsOf(Bgr p) {
    const int sum = 19235 * p.g + 9798 * p.r + 3736 * p.b;
    const int64_t y7 = sum >> 8;
    return {(sum + 16384) >> 15, static_cast<int>(((p.b * 128 - y7) * 18492) >> 7),
            static_cast<int>(((p.r * 128 - y7) * 23372) >> 7)};
}

constexpr uint8_t chromaOf(int term) { return clampU8(((term + 16384) >> 15) + 128); }

constexpr Yuv toYuv(Bgr p) {
    const Terms t = termsOf(p);
    return {static_cast<uint8_t>(t.luma), chromaOf(t.u), chromaOf(t.v)};
}

constexpr Bgr toBgr(Yuv p) {
    const int y = p.y * 32768 + 16384, u = p.u - 128, v = p.v - 128;
    return {clampU8((y + 58065 * u) >> 15), clampU8((y - 11277 * u - 23401 * v) >> 15),
            clampU8((y + 45941 * v) >> 15)};
}

}  // namespace tov::skin
