/*
 * Blends a sharp picture over an already blurred one and checks where each of them shows. Layers
 * holds flat planes, 200 for sharp and 50 for blurred luma, so one output pixel tells which
 * picture won. The render functions read the level map and settings in the RefocusObject, take the
 * jump mask and perhaps the tables of two blurs, and write into the output planes in place.
 */
#include "engine/refocus/layers.h"

#include <algorithm>

#include "engine/refocus/portrait_fixture.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::filled;
using test::paint;

/// Levels that are sharp on the left and blurred on the right, under a destination `scale` times as large.
struct Layers {
    static constexpr int kWidth = 80, kHeight = 60;

    // The left half has level 2, below the range's first level 10, and the right half has 100, its
    // last. At scale 2 the border lies at output column 80.
    explicit Layers(int s = 2) : scale(s) {
        r.blurLevelMap = filled(kHeight, kWidth, kU8, 2);
        paint(r.blurLevelMap, {40, 0, kWidth, kHeight}, 100);
        r.maxBlurLevelByte = 100;
    }
    // The views point into this object's own images, so it has to outlive them.
    LayerImages images() {
        return {sharp.plane(), sharpColour.plane<ChromaPair>(), out.plane(), outColour.plane<ChromaPair>()};
    }
    int luma(int x) const { return out.row(kHeight)[x]; }

    // Has to be declared before the images, whose initialisers multiply by it.
    int scale;
    RefocusObject r;
    ImageMat jumpMask = filled(kHeight, kWidth, kU8, 0);
    ImageMat sharp = filled(scale * kHeight, scale*kWidth, kU8, 200),
             out = filled(scale * kHeight, scale*kWidth, kU8, 50);
    ImageMat sharpColour = filled(scale * kHeight / 2, scale*kWidth / 2, kU8C2, 140),
             outColour = filled(scale * kHeight / 2, scale*kWidth / 2, kU8C2, 100);
    const LevelRange range{10, 100, 20};
};

TEST(Layers, BringTheSharpPictureBackWhereLevelsAreLow) {
    Layers usual, alt;
    ASSERT_EQ(renderBlurLayer(usual.r, usual.range, nullptr, usual.jumpMask.plane(), usual.images()),
              Status::ok);
    // Half the level map's size: its columns 30 to 39 cover map columns 60 to 79, and so output
    // columns 120 to 159 at scale 2.
    ImageMat least = filled(30, 40, kU8, 0);
    paint(least, {30, 0, 40, 30}, 255);  // a part of the background
    ASSERT_EQ(
        renderBlurLayerAlt(alt.r, alt.range, nullptr, least.plane(), alt.jumpMask.plane(), alt.images()),
        Status::ok);
    for (const Layers* l : {&usual, &alt}) {
        EXPECT_EQ(l->luma(20), 200);
        EXPECT_EQ(l->luma(100), 50);
        // Map column 75 is blurred by its level, but lies in the painted part, which only the
        // alternative function takes into account. Chroma column 75 below is the same place at
        // half size.
        EXPECT_EQ(l->luma(150), l == &alt ? 200 : 50);
        EXPECT_EQ(l->outColour.row<ChromaPair>(30)[75].u, l == &alt ? 140 : 100);
    }
    // The output was rendered above already; only the statuses matter here.
    test::failEachAllocation([&] {
        return renderBlurLayerAlt(alt.r, alt.range, nullptr, least.plane(), alt.jumpMask.plane(),
                                  alt.images());
    });
}

TEST(Layers, CloseHolesWhereTheBlurJumps) {
    for (const bool jumps : {false, true})
        for (const int scale : {2, 4}) {
            Layers l(scale);
            // One sharp pixel in the blurred half, as a wrong depth would make it.
            l.r.blurLevelMap.row(30)[60] = 2;
            if (jumps) {
                paint(l.jumpMask, {59, 29, 62, 32}, 255);
                // The hole itself stays unmarked: the marks around it have to be enough to close
                // it.
                l.jumpMask.row(30)[60] = 0;
            }
            ASSERT_EQ((scale == 4 ? renderBlurLayer2(l.r, l.range, l.jumpMask.plane(), l.images())
                                  : renderBlurLayer(l.r, l.range, nullptr, l.jumpMask.plane(), l.images())),
                      Status::ok);
            // Looks at the middle of the enlarged pixel, column 121 at scale 2 and 242 at scale 4.
            // Brighter than 60 means that the sharp picture still shows through.
            EXPECT_EQ(l.out.row(30 * scale + scale / 2)[60 * scale + scale / 2] > 60, !jumps) << scale;
        }
}

TEST(Layers, FollowTheFocusWhenItsRangeWasWidened) {
    // Levels within the range that are more and less sharp in turns.
    const TwoPassTables tables = resampleTableQ14c(10, 20, 9, 9);
    for (const float widened : {0.0f, 0.5f})
        for (const bool twice : {false, true}) {
            Layers l;
            l.r.dofRangeChange = widened;
            // Stripes four map pixels wide: columns 0 to 3 get 6, columns 4 to 7 get 16, one on
            // each side of the range's first level.
            for (int x = 0; x < 40; ++x) paint(l.r.blurLevelMap, {x, 0, x + 1, 60}, x / 4 % 2 ? 16 : 6);
            ASSERT_EQ(
                renderBlurLayer(l.r, l.range, twice ? &tables : nullptr, l.jumpMask.plane(), l.images()),
                Status::ok);
            // Output columns 16 to 63 are map columns 8 to 31, away from the picture's border and
            // from the blurred half.
            const auto [least, most] = std::minmax_element(l.out.row(60) + 16, l.out.row(60) + 64);
            // Compares two conditions: the stripes differ by less than 20 exactly if the range was
            // widened.
            EXPECT_EQ(*most - *least<20, widened> 0) << twice;
        }
}

TEST(Layers, GoByTheTablesOfTwoBlursAndByFinerWeights) {
    Layers twice, quarter(4);
    const TwoPassTables tables = resampleTableQ14c(10, 20, 9, 9);
    ASSERT_EQ(renderBlurLayer3(twice.r, twice.range, &tables, twice.jumpMask.plane(), twice.images()),
              Status::ok);
    ASSERT_EQ(renderBlurLayer2(quarter.r, quarter.range, quarter.jumpMask.plane(), quarter.images()),
              Status::ok);
    for (const Layers* l : {&twice, &quarter}) {
        // Multiplied by the scale, these are map columns 10 and 50 in both pictures, on either
        // side of the border at 40.
        EXPECT_EQ(l->luma(10 * l->scale), 200);
        EXPECT_EQ(l->luma(50 * l->scale), 50);
    }
}

}  // namespace
}  // namespace tov
