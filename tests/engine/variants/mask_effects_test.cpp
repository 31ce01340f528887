/*
 * Checks effects that change an image only where a mask is set, comparing them with a formula or
 * with the unmasked filter. The mask is 60 by 60 with a square set from 10 up to, but not
 * including, 40. Chroma planes have half that size, so chroma pixel (5, 5) is the first inside and
 * (4, 4) still lies outside. The effects work in place, so originals are rebuilt or copied
 * beforehand.
 */
#include "engine/variants/mask_effects.h"

#include <cmath>

#include "engine/refocus/portrait_fixture.h"
#include "mat/variants/sharpen.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::filled;
using test::paint;

constexpr __tag_rect kInside{10, 10, 40, 40};

ImageMat mask() {
    ImageMat m = filled(60, 60, kU8, 0);
    paint(m, kInside, 1);
    return m;
}

TEST(MaskEffects, RaiseFaintColoursMost) {
    const auto boost = [](int distance, float x) {
        ImageMat chroma = filled(30, 30, kU8C2, 128 + distance);
        EXPECT_EQ(boostChromaLog(nullptr, mask().plane(), x, chroma.plane<ChromaPair>()), Status::ok);
        EXPECT_EQ(chroma.row<ChromaPair>(2)[2].v, 128 + distance) << "outside";
        return chroma.row<ChromaPair>(12)[12].v - 128;
    };
    for (const int distance : {-100, -20, 10, 60, 127}) {
        // The lifted distance is the logarithm to base 5 of 4d + 1, scaled back to 128, and the
        // result is its average with the old distance. A distance of 10 lifts to 21.6 and gives
        // 15.8, while 100 lifts to 112.7 and gives 106.
        const double d = std::abs(distance) / 128.0, lifted = std::log(4 * d + 1) / std::log(5.0) * 128;
        EXPECT_NEAR(std::abs(boost(distance, 5)), (std::abs(distance) + std::min(lifted, 127.0)) / 2, 1.5)
            << distance;
    }
    EXPECT_EQ(boost(4, 5), 4) << "noise";
    ImageMat chroma = filled(30, 30, kU8C2, 140);
    // A base of 1 has a logarithm of zero, which can't be divided by.
    EXPECT_EQ(boostChromaLog(nullptr, mask().plane(), 1, chroma.plane<ChromaPair>()), Status::invalid);
    // Made outside the lambda so that the mask's own allocation isn't among those that fail.
    const ImageMat kept = mask();
    test::failEachAllocation(
        [&] { return boostChromaLog(nullptr, kept.plane(), 5, chroma.plane<ChromaPair>()); });
}

TEST(MaskEffects, RaiseColoursTowardsATarget) {
    const struct {
        int distance, raised;
    } cases[] = {{0, 0}, {10, 15}, {30, 40}, {40, 40}, {90, 90}, {-30, -40}};
    // With target 40 and 50 percent, 10 grows by half to 15, and 30 would reach 45 but stops at
    // 40. Distances already at or past the target stay, and the sign is kept.
    for (const auto& c : cases) {
        ImageMat chroma = filled(30, 30, kU8C2, 128 + c.distance);
        boostChromaLinear(nullptr, mask().plane(), 40, 50, chroma.plane<ChromaPair>());
        EXPECT_NEAR(chroma.row<ChromaPair>(5)[5].u, 128 + c.raised, 1) << c.distance;
        EXPECT_EQ(chroma.row<ChromaPair>(4)[4].u, 128 + c.distance) << "outside";
    }
}

TEST(MaskEffects, FilterOnlyInside) {
    ImageMat image = filled(60, 60, kU8, 100), all = filled(60, 60, kU8, 0);
    for (int y = 0; y < 60; ++y)
        for (int x = 0; x < 60; x += 4) image.row(y)[x] = 160;
    const ImageMat before = [&] {
        ImageMat copy;
        EXPECT_EQ(matCopyTo(image, copy), Status::ok);
        return copy;
    }();
    ASSERT_EQ(expWeightFilter(nullptr, before.plane(), all.plane(), 100, 3, 20), Status::ok);
    ASSERT_EQ(smoothInMaskExp(nullptr, mask().plane(), 100, 3, 20, image.plane()), Status::ok);
    // Makes sure the filter changes something here, or the comparison inside would also hold for a
    // pass that does nothing.
    ASSERT_NE(all.row(25)[24], before.row(25)[24]);
    for (int y = 0; y < 60; ++y)
        for (int x = 0; x < 60; ++x) {
            // The two pixels on either side of this inner square, 10 to 11 and 38 to 39, are left
            // unchecked, as their windows reach past the mask's edge.
            const bool inside = x >= 12 && x < 38 && y >= 12 && y < 38;
            const bool outside = x < 10 || x >= 40 || y < 10 || y >= 40;
            if (inside) {
                ASSERT_EQ(image.row(y)[x], all.row(y)[x]);
            }
            if (outside) {
                ASSERT_EQ(image.row(y)[x], before.row(y)[x]);
            }
        }
}

}  // namespace
}  // namespace tov
