/*
 * Blurs a vertical step edge through each gather blur entry point and checks single pixels beside
 * the step and at the mask's border. The fixture sets up the kernels, fills the planes and only
 * then calls setPicture(), so each test starts from a blur that already holds the picture. Rows
 * above 30 carry level 10 and the rows below carry level 80, so one call shows the sharp and the
 * blurred case together.
 */
#include "engine/variants/gather_blur_variants.h"

#include <gtest/gtest.h>

#include "engine/refocus/kernel_setup.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// An edge from 0 to 200 down the middle, sharp above and blurred below.
struct Edge {
    static constexpr int kWidth = 80, kHeight = 60;

    Edge() {
        r.settings.refocusMethod = 0;
        EXPECT_EQ(setupKernels(r, 15), Status::ok);
        matCreate(r.blurLevelMap, kHeight, kWidth, kU8);
        matCreate(r.gatherWeights, kHeight, kWidth, kS16);
        matSetTo(r.gatherWeights, {{9}});
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                luma.plane().at(x, y) = x < 40 ? 0 : 200;
                // Each chroma pair is written four times with the same value, because the step at
                // the even column 40 never cuts through a 2 by 2 block.
                chroma.plane().at(x / 2, y / 2) = {static_cast<uint8_t>(x < 40 ? 0 : 200), 128};
                levels.plane().at(x, y) = y < 30 ? 10 : 80;
                mask.plane().at(x, y) = x < 60;
            }
        EXPECT_EQ(blur.setPicture(luma, chroma), Status::ok);
    }

    RefocusObject r;
    // The blur is constructed with r, so r has to stay declared before it.
    GatherBlur blur{r};
    GuardedPlane<uint8_t> luma{kWidth, kHeight}, levels{kWidth, kHeight}, mask{kWidth, kHeight},
        out{kWidth, kHeight};
    GuardedPlane<ChromaPair> chroma{kWidth / 2, kHeight / 2}, outChroma{kWidth / 2, kHeight / 2};
    const LevelSteps steps{10, 7, 10}, chromaSteps{10, 3, 20};
};

TEST(GatherBlurVariants, FindTheKernelsThemselves) {
    Edge e;
    for (const bool everywhere : {false, true}) {
        if (everywhere)
            integralKernelBlurFloatMT2(e.blur, e.levels, e.steps, e.luma, e.out);
        else
            integralKernelBlurFloatMT(e.blur, e.levels, e.steps, e.mask, e.luma, e.out);
        // Both variants share these expectations, since columns 20 and 39 lie inside the mask,
        // which covers x < 60.
        EXPECT_EQ(e.out.plane().at(39, 10), 0);
        // Column 39 is the last dark one, so a little less than half of a symmetric kernel falls
        // on the 200s, which gives somewhat under 100.
        EXPECT_NEAR(e.out.plane().at(39, 45), 93, 10);
        EXPECT_EQ(e.out.plane().at(20, 45), 0);
    }
    integralKernelBlurChromaFloatMT(e.blur, e.levels, e.chromaSteps, e.chroma, e.outChroma);
    // Chroma row 5 belongs to luma rows 10 and 11 in the sharp half, row 22 to rows 44 and 45 in
    // the blurred half.
    EXPECT_EQ(e.outChroma.plane().at(19, 5).v, 0);
    EXPECT_GT(e.outChroma.plane().at(19, 22).v, 50);
    EXPECT_EQ(e.outChroma.plane().at(19, 22).u, 128);
}

TEST(GatherBlurVariants, BlurALayerUnderItsMask) {
    Edge e;
    integralKernelBlurMaskedMT(nullptr, e.blur, e.levels, e.steps, e.mask, e.out);
    EXPECT_GT(e.out.plane().at(39, 10), 20);  // the smallest kernel
    EXPECT_LT(e.out.plane().at(36, 10), 1);
    EXPECT_GT(e.out.plane().at(36, 45), 20);
    // Column 59 is the last one under the mask and keeps the full 200, without darkening towards
    // the border.
    EXPECT_EQ(e.out.plane().at(59, 45), 200);
    EXPECT_EQ(e.out.plane().at(60, 45), 0);
}

}  // namespace
}  // namespace tov
