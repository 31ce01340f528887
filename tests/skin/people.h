// Pictures with a head of known shape, in every camera format and direction.
#pragma once

#include <array>
#include <cmath>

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

/// The 95-point layout of the head; only points with a meaning differ from the middle of the
/// face.
inline std::array<__tag_point, 95> pointsOf(const Head& head) {
    std::array<__tag_point, 95> p;
    p.fill({120, 125});
    for (int i = 0; i <= 18; ++i) {  // the contour, from the left over the chin
        const double turn = M_PI * (1 - i / 18.0);
        p[static_cast<size_t>(i)] = {static_cast<int>(120 + 33 * std::cos(turn)),
                                     static_cast<int>(118 + 46 * std::sin(turn))};
    }
    const std::pair<size_t, __tag_point> features[] = {
        {39, {100, 115}}, {45, {112, 115}}, {51, {128, 115}}, {57, {140, 115}}, {19, {98, 106}},
        {20, {96, 106}},  {21, {104, 104}}, {24, {112, 105}}, {29, {128, 105}}, {33, {142, 106}},
        {34, {142, 107}}, {64, {120, 118}}, {67, {117, 132}}, {70, {123, 132}}, {75, {110, 145}},
        {78, {130, 145}}, {81, {120, 142}}, {84, {120, 149}}};
    for (const auto& [i, at] : features) p[i] = at;
    kfvideomskd_RotatePts(360 - 90 * head.quarter, Head::kSide, Head::kSide, p.data(), 95);
    return p;
}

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
