/*
 * Runs single steps of the HDR pipeline and the whole two-frame engine on small generated inputs.
 * The AdjustImages tests register frames with KME_PostProcessFrames, change alignment offsets in
 * the context by hand and then run the step, which reads them and leaves its grids and fallback
 * code in that same context. The order counts, since the adjustment reports missing memory until
 * frames are registered. The fusion of base and detail and the Bayer clamp work on plain buffers
 * that the test owns.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_merge.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Context;

TEST(CropSizes, KeepWhatEveryFrameCovers) {
    // A shift of (6, -3) costs 6 columns on the left and 3 rows at the bottom: 750 - 3 = 747,
    // which goes down to the even 746. A shift of (-5, 7) puts the top at 7, which goes up to 8,
    // and the right edge at 995, which goes down to 994. The valid width then shrinks from 994 to
    // 992 in both cases. With a fallback code the shift has no effect.
    const struct {
        __tag_point moved;
        int64_t fallback;
        __tag_rect crop;
        int validLeft, validWidth;
    } cases[] = {{{0, 0}, 0, {0, 0, 1000, 750}, 0, 1000},
                 {{6, -3}, 0, {6, 0, 1000, 746}, 6, 992},
                 {{-5, 7}, 0, {0, 8, 994, 750}, 0, 992},
                 {{6, -3}, 5, {0, 0, 1000, 750}, 0, 1000}};
    const Context c = test::makeContext();
    for (const auto& e : cases) {
        // The first and last frames stay where they are, so the crop follows from the middle one.
        const __tag_point align[] = {{0, 0}, e.moved, {0, 0}};
        c->outcome.fallbackCode = e.fallback;
        KME_GetCropImageAlignSize(c.get(), align, 3, 1000, 750, nullptr);
        EXPECT_EQ(c->extent.cropBox.left, e.crop.left);
        EXPECT_EQ(c->extent.cropBox.top, e.crop.top);
        EXPECT_EQ(c->extent.cropBox.right, e.crop.right);
        EXPECT_EQ(c->extent.cropBox.bottom, e.crop.bottom);
        EXPECT_EQ(c->extent.validRect.left, e.validLeft);
        EXPECT_EQ(c->extent.validRect.width, e.validWidth);
        EXPECT_EQ(c->extent.toneSplitRow, 256);
    }
    // Frames that don't go together are shown whole, wherever they have moved.
    KME_GetCropImageAlignSize(c.get(), nullptr, 3, 800, 600, nullptr);
    // The context still carries fallback code 5 from the last case, which is why null offsets will
    // do here.
    EXPECT_EQ(c->extent.cropBox.right, 800);
}

TEST(AdjustImages, MeasuresColoursAndRefusesLongWays) {
    const test::ManyFrames f(640, 480, {{}, {.light = 0.5}, {.light = 2}});
    const Context c = test::makeContext();
    EXPECT_EQ(KME_AdjustImagesBasedAlignment(nullptr, c.get(), f.frames.data()), TOV_NO_MEMORY);
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    // A way of 64 is accepted and one of 65 is not. The refusal shows in the fallback code alone,
    // as the call still returns TOV_OK.
    for (const auto& [moved, fallback] : {std::pair{64, 0}, {65, 5}}) {
        c->alignment.alignOffsets[kDarkest].dy = moved;
        ASSERT_EQ(KME_AdjustImagesBasedAlignment(nullptr, c.get(), f.frames.data()), TOV_OK);
        EXPECT_EQ(c->outcome.fallbackCode, fallback) << moved;
    }
    EXPECT_GT(c->blocks.blockGrid(kReferenceU)[5], 0);
    EXPECT_EQ(PrepareForTonemapping(nullptr, c.get(), f.frames.data(), 3, f.frames.data(), 0), TOV_OK);
    EXPECT_TRUE(c->merged.bands[7].toneWork);

    KmeImageAOD* reduced = nullptr;
    ASSERT_EQ(KME_CreateImage_AOD(&reduced, 80, 60, TOV_I444, nullptr), TOV_OK);
    const KmeDownSample images = {&f.frames[0], reduced};
    EXPECT_EQ(KME_ThreadDownSamlple(&images), TOV_OK);
    // Reducing a frame by hand has to match what registration did with it; 640 x 480 over 8 gives
    // the 80 x 60 created above.
    EXPECT_EQ(reduced->planes[0][5], c->work.reducedFrames[0]->planes[0][5]);
    KME_FreeImage_AOD(&reduced, nullptr);
}

/// The blocks of each frame move as the frame has.
TEST(AdjustImages, KeepsTheFramesApart) {
    const test::ManyFrames f(640, 480, {{}, {.light = 0.5}, {.light = 2}});
    const __tag_PXFR_OFFSCREEN& darkest = f.frames[1];
    // This writes to the pixels behind a const descriptor, so each later run of blocksOf sees the
    // same flat chroma.
    std::fill_n(darkest.planes[1], darkest.pitches[1] * darkest.height / 2, uint8_t{150});
    struct Blocks {
        std::vector<int> dark, bright;
        int colour, reference;
    };
    const auto blocksOf = [&](HdrShift dark, HdrShift bright) {
        const Context c = test::makeContext();
        EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        // Set after registration and before the adjustment that reads them, in the order
        // reference, darkest, brightest.
        c->alignment.alignOffsets = {HdrShift{}, dark, bright};
        EXPECT_EQ(KME_AdjustImagesBasedAlignment(nullptr, c.get(), f.frames.data()), TOV_OK);
        const uint16_t* const grid = c->blocks.blockGrid(c->frameOf(kBrightest));
        const int64_t middle = 8 * c->blocks.frameGridCols + 11;
        // The grids are copied out because the context is local to this lambda.
        return Blocks{{c->corrections.lumaDeltaGrid.begin(), c->corrections.lumaDeltaGrid.end()},
                      {grid, grid + c->blocks.blockCols * c->blocks.blockRows},
                      c->corrections.brightUGrid[middle],
                      c->cells.weightGrids[kReference][middle]};
    };
    const Blocks still = blocksOf({}, {}), dark = blocksOf({40, 0}, {}), bright = blocksOf({}, {40, 0});
    EXPECT_NE(dark.dark, still.dark);
    EXPECT_EQ(dark.bright, still.bright);
    EXPECT_EQ(bright.dark, still.dark);
    EXPECT_NE(bright.bright, still.bright);
    EXPECT_NE(still.colour, 0);
    EXPECT_EQ(still.reference, 255) << "until the cells are weighed";
}

TEST(TwoFrameEngine, ShowsTheFirstFrameWhenItFails) {
    const Context c = test::makeContext();
    const test::ManyFrames f(640, 480, {{.light = 2}, {.light = 0.5}});
    std::vector<uint8_t> pixels(640 * 480 * 3 / 2);
    __tag_PXFR_OFFSCREEN out{TOV_NV21, 640, 480, {pixels.data(), pixels.data() + 640 * 480}, {640, 640}};
    const __tag_KHDR_Param param{20, -10, 0, 0, 0, 0, 30, 6, 0};
    const auto run = [&](int count) {
        return KME_RunAlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), count, &out, 0, &param, 0,
                                                 nullptr, nullptr, nullptr, 0);
    };
    // Three frames are too many for this engine. It must still fill the output, so a caller that
    // gets an error has the first frame to show.
    EXPECT_EQ(run(3), TOV_INVALID);
    EXPECT_TRUE(std::equal(pixels.begin(), pixels.begin() + 640 * 480, f.frames[0].planes[0]));
    // The same context has to work again after the failed run.
    EXPECT_EQ(run(2), TOV_OK);
    EXPECT_FALSE(std::equal(pixels.begin(), pixels.begin() + 640 * 480, f.frames[0].planes[0]));
}

TEST(BaseDetail, KeepsWhatAllExposuresAgreeOn) {
    const Context c = test::makeContext();
    std::vector<uint8_t> plane(64 * 48), out(64 * 48);
    // The plane climbs from 120 to 127 in steps eight columns wide. As all three exposures are
    // this one plane, weights of 10, 90 and 200 must not change it, although they add up to 300.
    for (size_t i = 0; i < plane.size(); ++i) plane[i] = static_cast<uint8_t>(120 + i % 64 / 8);
    std::vector<uint8_t> w1(plane.size(), 10), w2(plane.size(), 90), w3(plane.size(), 200);
    ASSERT_EQ(Base_Detail_Fusion(nullptr, c.get(), plane.data(), plane.data(), plane.data(), out.data(), 64,
                                 48, 64, w1.data(), w2.data(), w3.data()),
              TOV_OK);
    for (size_t i = 0; i < plane.size(); ++i) ASSERT_NEAR(out[i], plane[i], 4) << i;
}

TEST(BayerResult, StaysWithinTenBits) {
    // The row is changed in place: -5 rises to 0 and 1500 drops to 1023. The 64 stays 64, so the
    // level passed to the call is not subtracted from it.
    int16_t row[] = {-5, 64, 1500, 1023};
    const __tag_PXFR_OFFSCREEN image{TOV_BAYER_RGGB, 4, 1, {reinterpret_cast<uint8_t*>(row)}, {8}};
    EXPECT_EQ(TonemappingBayerResult(nullptr, &image, 64), TOV_OK);
    const int16_t wanted[] = {0, 64, 1023, 1023};
    EXPECT_TRUE(std::equal(wanted, wanted + 4, row));
}

}  // namespace
}  // namespace tov
