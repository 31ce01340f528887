/*
 * Fuses painted scenes, each shot as a bright and a dark exposure, and checks the composed picture
 * or the fused planes against what the scene holds. SteadyFrames sets up a run as if alignment
 * were done, and fuse() takes it from brightness matching through skin, masks, luma and chroma to
 * the composed picture. Some tests then set people or masks by hand and repeat hdrFuseLuma alone,
 * as a whole fuse() would run the stages that fill them again. The HdrTone tests call single tone
 * steps on hand-made planes.
 */
#include "hdr/fusion/fusion.h"

#include <gtest/gtest.h>

#include <cmath>

#include "hdr/align/work_frames.h"
#include "hdr/fusion/luma_steps.h"
#include "hdr/masks/masks.h"
#include "support/fail.h"
#include "support/hdr/two_frames.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 1280, kHeight = 960;

/// A scene of one colour with the luma that paint(x, y) gives.
template <class Paint>
scene::Frame sceneOf(ChromaPair colour, int width, int height, Paint paint) {
    scene::Frame s;
    const size_t luma = static_cast<size_t>(width) * static_cast<size_t>(height);
    s.pixels.resize(luma * 3 / 2);
    for (size_t i = luma; i < s.pixels.size(); i += 2) {
        s.pixels[i] = colour.v;
        s.pixels[i + 1] = colour.u;
    }
    // Chroma follows the luma directly and has the same pitch, since a row holds width / 2 pairs
    // of two bytes. The plane pointers lead into pixels, which must not be resized from here on.
    s.image = {TOV_NV21, width, height, {s.pixels.data(), s.pixels.data() + luma}, {width, width}};
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) s.pixels[static_cast<size_t>(y * width + x)] = paint(x, y);
    }
    return s;
}

template <class Paint>
scene::Frame greyScene(int width, int height, Paint paint) {
    return sceneOf({128, 128}, width, height, paint);
}

/// Two exposures by a steady hand, which need no alignment: the dark one shows the scene as it is, the bright
/// one with four times the light.
struct SteadyFrames : test::TwoFrames {
    explicit SteadyFrames(const scene::Frame& scene)
        : TwoFrames(scene, scene.image.width, scene.image.height, {.light = 4, .noise = 0.5},
                    {.light = 1, .noise = 0.5}) {
        run.param.lToneLength = 20;
        run.param.lBrightness = -10;
        run.param.lCurveContrast = 30;
        run.param.lGhostThreshold = 6;
        EXPECT_EQ(hdrOpenFrames(run), Status::ok);
        const Yuv444& bright = run.brightFrame().work;
        // Without motion the aligned picture equals the bright frame's own work planes, so these
        // are copied and the whole work area counts as valid.
        EXPECT_EQ(matCopyTo(bright.y, run.alignment.matched.y), Status::ok);
        EXPECT_EQ(matCopyTo(bright.u, run.alignment.matched.u), Status::ok);
        EXPECT_EQ(matCopyTo(bright.v, run.alignment.matched.v), Status::ok);
        run.alignment.valid = {0, 0, run.workWidth, run.workHeight};
        for (size_t i = 0; i < 256; ++i) {
            // Brightens by 1.85 and stops at white: 100 becomes 185, 137 becomes 253, and from 138
            // on every level is 255.
            run.alignment.matchTable[i] = static_cast<uint8_t>(std::min<size_t>(i * 37 / 20, 255));
        }
        const __tag_PXFR_OFFSCREEN& dark = *run.darkFrame().input;
        matWrapData(run.warped.luma, dark.planes[0], dark.width, dark.height, 0, kU8);
        matWrapData(run.warped.chroma, dark.planes[1], dark.width / 2, dark.height / 2, 0, kU8C2);
    }

    Status fuse() {
        // Comes first because it changes the matched luma in place, and the masks are built from
        // the alignment after that.
        TOV_TRY(hdrPrepareLuma(run, run.alignment, run.masks));
        TOV_TRY(hdrFindSkin(run, run.people));
        TOV_TRY(hdr2FrameBuildMasks(run, run.alignment, run.people, run.masks));
        return fuseMasked();
    }
    // Stands apart so that a test can keep the people it has set. The result is written over
    // inputs[0].image, where out() reads it.
    Status fuseMasked() {
        TOV_TRY(hdrFuseLuma(run, run.people, run.masks, run.fusion));
        TOV_TRY(hdrFitModels(run, run.fusion));
        TOV_TRY(hdrFuseChroma(run, run.masks, run.fusion));
        return hdrCompose(run, run.warped, run.fusion, inputs[0].image);
    }

    /// The mean luma of 8 x 16 output pixels.
    double out(int x, int y) const {
        // i / 8 is the row and i % 8 the column, so i = 127 is row 15, column 7. The mean evens
        // out the noise; the caller keeps x + 8 and y + 16 within the picture.
        int sum = 0;
        for (int i = 0; i < 128; ++i) {
            const __tag_PXFR_OFFSCREEN& image = inputs[0].image;
            sum += image.planes[0][(y + i / 8) * image.pitches[0] + x + i % 8];
        }
        return sum / 128.0;
    }
};

TEST(HdrFusion, ARampFromBlackToWhiteHasNoSeam) {
    test::Pool pool;
    SteadyFrames frames(
        greyScene(kWidth, kHeight, [](int x, int) { return static_cast<uint8_t>(4 + 250 * x / kWidth); }));
    frames.run.pool = pool;
    ASSERT_EQ(frames.fuse(), Status::ok);
    double before = frames.out(0, 500);
    EXPECT_LT(before, 5);
    // The scene climbs about 3 levels per step (250 * 16 / 1280). A fall of more than 0.5 would be
    // a reversal of the ramp, a rise of 8 or more a visible edge where one frame takes over from
    // the other.
    for (int x = 16; x + 8 <= kWidth; x += 16) {
        const double now = frames.out(x, 500);
        EXPECT_GT(now, before - 0.5) << x;
        EXPECT_LT(now, before + 8) << x;
        before = now;
    }
    EXPECT_GT(before, 245);
    // The bright frame alone is white from there on.
    EXPECT_GT(frames.out(1000, 500), frames.out(700, 500) + 10);
}

TEST(HdrFusion, ColoursStayStrongWhereTheBrightFrameNearsWhite) {
    SteadyFrames frames(sceneOf({.v = 160, .u = 104}, kWidth, kHeight,
                                [](int x, int) { return static_cast<uint8_t>(4 + 250 * x / kWidth); }));
    ASSERT_EQ(frames.fuse(), Status::ok);
    // The scene has 160; the dark frame's chroma is scaled up to the fused luma, and mixed with what the
    // bright one has left.
    EXPECT_NEAR(frames.run.fusion.fused.v.row(60)[68], 169, 2);
}

TEST(HdrFusion, ALampThrowsNoHalo) {
    // A disc that only the dark frame resolves, before an even wall; something black sets the range.
    const auto paint = [](int x, int y) {
        if (x < 64) return uint8_t{3};
        // Inside the disc, stripes 80 columns wide alternate between 225 and 245; columns 516 and
        // 596, compared below, lie in neighbouring ones.
        return static_cast<uint8_t>(std::hypot(x - 640, y - 480) < 240 ? 225 + 20 * (x / 80 % 2) : 60);
    };
    SteadyFrames frames(greyScene(kWidth, kHeight, paint));
    ASSERT_EQ(frames.fuse(), Status::ok);
    const double wall = frames.out(200, 100);
    // At these rows the disc reaches from about 400 to 880, so the blocks at 380 and 886 lie just
    // outside it, where a halo would show, while the wall was measured far away.
    for (const int x : {300, 350, 380, 886, 920, 1000}) EXPECT_NEAR(frames.out(x, 472), wall, 8) << x;
    EXPECT_GT(frames.out(596, 472), frames.out(516, 472) + 8);
}

TEST(HdrFusion, SkinKeepsTheLightOfTheBrightFrame) {
    const auto paint = [](int x, int y) {
        return static_cast<uint8_t>(x < 64 ? 3 : 50 + 15 * std::sin(0.02 * x) * std::sin(0.02 * y));
    };
    SteadyFrames frames(greyScene(kWidth, kHeight, paint));
    TwoFrameRun& run = frames.run;
    // Darkens the tone until it parts from the bright frame's own luma. The check for a gap of 20
    // proves this; without the gap the last check would pass even if skin were ignored.
    run.param.lBrightness = -60;
    ASSERT_EQ(frames.fuse(), Status::ok);
    const uint8_t *const fused = run.fusion.fused.y.row(60), *const own = run.brightFrame().work.y.row(60);
    EXPECT_LT(fused[80], own[80] - 20);

    run.people.faceCount = 1;
    for (int y = 10; y < 110; ++y) {
        std::fill_n(run.people.skinMask.row(y) + 30, 100, uint8_t{255});
        std::fill_n(run.people.softSkin.row(y) + 30, 100, uint8_t{255});
    }
    ASSERT_EQ(hdrFuseLuma(run, run.people, run.masks, run.fusion), Status::ok);
    EXPECT_NEAR(run.fusion.fused.y.row(60)[80], own[80], 10);
}

/// Near white the result's own tone returns.
TEST(HdrFusion, SkinNearWhiteKeepsTheTone) {
    SteadyFrames frames(
        greyScene(kWidth, kHeight, [](int x, int) { return static_cast<uint8_t>(x < 64 ? 3 : 131); }));
    TwoFrameRun& run = frames.run;
    run.param.lBrightness = -60;
    ASSERT_EQ(frames.fuse(), Status::ok);
    const int own = run.brightFrame().work.y.row(60)[80], toned = run.fusion.fused.y.row(60)[80];
    // With own more than 20 above toned, a result within 15 of toned can't be the bright frame's
    // own luma. Without these two checks the last one would prove nothing.
    ASSERT_GT(own, 235);
    ASSERT_LT(toned, own - 20);
    run.people.faceCount = 1;
    matSetTo(run.people.skinMask, {{255}});
    matSetTo(run.people.softSkin, {{255}});
    ASSERT_EQ(hdrFuseLuma(run, run.people, run.masks, run.fusion), Status::ok);
    EXPECT_NEAR(run.fusion.fused.y.row(60)[80], toned, 15);
}

/// Blown-out places come from the dark frame, what moved from the bright one.
TEST(HdrFusion, TakesEachPlaceFromTheFrameThatShowsIt) {
    SteadyFrames frames(greyScene(kWidth, kHeight, [](int, int) { return uint8_t{100}; }));
    TwoFrameRun& run = frames.run;
    ASSERT_EQ(frames.fuse(), Status::ok);
    for (int y = 0; y < run.workHeight; ++y) {
        // Set after fuse(), which builds these masks itself. Columns 0 to 79 count as blown out
        // and 80 to 159 as moved; 20 and 140 are read well inside each half.
        std::fill_n(run.masks.saturationWeight.row(y), 80, uint8_t{255});
        std::fill_n(run.masks.ghostWeight.row(y) + 80, 80, uint8_t{255});
    }
    ASSERT_EQ(hdrFuseLuma(run, run.people, run.masks, run.fusion), Status::ok);
    const uint8_t* const fused = run.fusion.fused.y.row(60);
    EXPECT_LT(fused[20], fused[140] - 50);
}

TEST(HdrFusion, MatchesBrightnessNotThings) {
    SteadyFrames frames(greyScene(kWidth, kHeight, [](int, int) { return uint8_t{60}; }));
    TwoFrameRun& run = frames.run;
    ImageMat& matched = run.alignment.matched.y;
    const int own = run.brightFrame().work.y.row(60)[80];
    for (int y = 0; y < run.workHeight; ++y)
        for (int x = 0; x < run.workWidth; ++x) matched.row(y)[x] = static_cast<uint8_t>(own - 20);
    for (int y = 56; y < 64; ++y) std::fill_n(matched.row(y) + 76, 8, static_cast<uint8_t>(own + 50));
    ASSERT_EQ(hdrPrepareLuma(run, run.alignment, run.masks), Status::ok);
    // The even part rises by 20 to the bright frame's level. The patch rises by the same 20, from
    // own + 50 to own + 70, instead of being pulled to own, so a real difference survives the
    // matching.
    EXPECT_NEAR(matched.row(20)[20], own, 2);
    EXPECT_NEAR(matched.row(60)[80], own + 70, 3) << "only this frame shows it";
}

TEST(HdrFusion, ReportsExhaustedMemoryFromEveryStage) {
    // Small, because the stages run again for each allocation; x + y reaches 222 at most and fits
    // a byte.
    const scene::Frame scene = greyScene(128, 96, [](int x, int y) { return static_cast<uint8_t>(x + y); });
    SteadyFrames frames(scene);
    ASSERT_EQ(frames.fuse(), Status::ok);
    // Leaves out the skin search, so the faceCount set below stays as it is.
    const auto run = [&] {
        const Status status = hdrPrepareLuma(frames.run, frames.run.alignment, frames.run.masks);
        return status == Status::ok ? frames.fuseMasked() : status;
    };
    frames.run.people.faceCount = 1;
    const int allocations = test::failEachAllocation([&] {
        // Drops the fused planes before each pass, so that getting them again is among the
        // allocations that can fail.
        frames.run.fusion.fused = {};
        return run();
    });
    EXPECT_GT(allocations, 50);
}

TEST(HdrTone, CurvesBrightenAndAddContrast) {
    const struct {
        int brightness, contrast, in, low, high;
    } cases[] = {{0, 0, 0, 0, 0},
                 {0, 0, 700, 700, 700},
                 {0, 100, 256, 128, 128},
                 {0, 100, 768, 896, 896},
                 {0, 500, 768, 896, 896},
                 {0, -5, 256, 256, 256},
                 {50, 0, 400, 500, 700},
                 {-50, 0, 600, 300, 500},
                 {100, 0, 1023, 1023, 1023},
                 {-100, 0, 1023, 1020, 1023},
                 {-900, 0, 0, 0, 2}};
    // Full contrast bends the levels about the middle: 256 becomes 2 * 256 * 256 / 1024 = 128, and
    // 768 becomes 1024 - 128 = 896. A contrast of 500 acts like 100 and -5 like 0, so the setting
    // is limited to that range.
    for (const auto& c : cases) {
        TwoFrameRun run;
        run.param.lBrightness = c.brightness;
        run.param.lCurveContrast = c.contrast;
        ASSERT_TRUE(matTryCreate(run.fusion.fusedLuma16, 1, 1, kS16));
        run.fusion.fusedLuma16.row<int16_t>(0)[0] = static_cast<int16_t>(c.in);
        hdrApplyCurves(run, run.fusion);
        const int out = run.fusion.fusedLuma16.row<int16_t>(0)[0];
        EXPECT_TRUE(out >= c.low && out <= c.high)
            << c.in << " became " << out << " at " << c.brightness << ", " << c.contrast;
    }
}

TEST(HdrTone, TheMiddleOfTheBrightFrameBecomesMiddleGrey) {
    TwoFrameRun run;
    ASSERT_TRUE(matTryCreate(run.fusion.fusedLuma16, 64, 64, kS16) &&
                matTryCreate(run.people.portraitMask, 64, 64, kU8));
    matSetTo(run.people.portraitMask, {});
    // Levels 1000 to 3047, each twice; a quarter of the bright frame is darker than 128.
    for (int i = 0; i < 4096; ++i)
        run.fusion.fusedLuma16.row<int16_t>(0)[i] = static_cast<int16_t>(1000 + i / 2);
    // A quarter of the bright frame lies below 128, so the fused level with a quarter of the
    // pixels below it, 1000 + 1024 / 2 = 1512, has to land on 512, the middle of the range.
    run.brightFrame().histogram[100] = 1024;
    run.brightFrame().histogram[200] = 3072;
    run.darkFrame().histogram[100] = 4096;
    ASSERT_EQ(hdrStretchRange(run, run.people, run.fusion), Status::ok);
    // Read as one run of 4096 values, just as it was filled, which needs rows without gaps between
    // them.
    const int16_t* const luma = run.fusion.fusedLuma16.row<int16_t>(0);
    EXPECT_EQ(luma[0], 0);
    EXPECT_NEAR(luma[1024], 512, 2);
    EXPECT_NEAR(luma[512], 256, 2);
    EXPECT_GT(luma[4095], 700);
}

}  // namespace
}  // namespace tov
