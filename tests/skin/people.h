// Pictures with a head of known shape, in every camera format and direction.
#pragma once

#include "skin/toolkit/pictures.h"
#include "tovalin/toolkit/skin_regions.h"

namespace tov::test {

/// A head with hair on its upper half, before blue, in a square. The face is what is skin.
struct Head {
    static constexpr int kSide = 240;
    static constexpr __tag_rect kFace{90, 90, 150, 160};
    int quarter = 0;  ///< right angles by which the picture is turned to the left

    __tag_point upright(int x, int y) const {
        __tag_point p{x, y};
        kfvideomskd_RotatePts(90 * quarter, kSide, kSide, &p, 1);
        return p;
    }
    static bool inEllipse(__tag_point p, int cx, int cy, int a, int b) {
        const double dx = (p.x - cx) / double(a), dy = (p.y - cy) / double(b);
        return dx * dx + dy * dy <= 1;
    }
    bool isSkin(int x, int y) const {
        const __tag_point p = upright(x, y);
        return inEllipse(p, 120, 125, 34, 42) && p.y > 92;
    }
    Yuv operator()(int x, int y) const {
        const __tag_point p = upright(x, y);
        const auto noise = static_cast<uint8_t>((x * 7 + y * 11) % 9);
        if (isSkin(x, y)) return {static_cast<uint8_t>(150 + noise), 108, 152};
        if (inEllipse(p, 120, 110, 42, 48)) return {static_cast<uint8_t>(35 + noise), 124, 132};
        return {static_cast<uint8_t>(90 + noise), 170, 100};
    }
    /// Its rectangle in the turned picture.
    __tag_rect face() const {
        __tag_point a{kFace.left, kFace.top}, b{kFace.right, kFace.bottom};
        for (__tag_point* p : {&a, &b}) kfvideomskd_RotatePts(360 - 90 * quarter, kSide, kSide, p, 1);
        return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
    }
    int64_t angle() const { return 90 * quarter; }
};

/// The share of pixels in one of two masks that lie in both.
template <class A, class B>
double overlap(int width, int height, A a, B b) {
    int both = 0, any = 0;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            both += a(x, y) && b(x, y);
            any += a(x, y) || b(x, y);
        }
    return any ? static_cast<double>(both) / any : 1;
}

}  // namespace tov::test
