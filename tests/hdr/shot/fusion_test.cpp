// The road of a shot over the reduced frames: weights, fusion, tone, grids.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "hdr/shot/level_curves.h"
#include "support/fail.h"
#include "support/hdr/many_frames.h"
#include "support/hdr/mosaic.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Context;
using test::ManyFrames;

/// The darkest frame where the reference is white, the brightest where it is black.
void weighByLight(KmeExpContext& c) {
    // Needs registered frames, since the weights are computed from the reduced reference.
    const Plane<uint8_t> luma = c.reduced(kReference);
    for (Buf<int16_t>& w : c.ghosts.deghostWeights)
        w = Buf<int16_t>::alloc(int64_t{luma.width} * luma.height);
    for (int y = 0; y < luma.height; ++y)
        for (int x = 0; x < luma.width; ++x) {
            // The weight grows by 6 for each level above 200: 220 gives 120, and from 243 on the
            // darkest frame has the full 256.
            const int dark = std::clamp(6 * (luma.at(x, y) - 200), 0, 256);
            // The mirror image below 64: 44 gives 120, and from 21 down the brightest frame has it
            // all. With two frames there is no brightest one to take from, so its weight stays 0.
            const int bright = c.frames.frameCount == 3 ? std::clamp(6 * (64 - luma.at(x, y)), 0, 256) : 0;
            c.atReducedSize(c.ghosts.deghostWeights[kDarkest]).at(x, y) = static_cast<int16_t>(dark);
            c.atReducedSize(c.ghosts.deghostWeights[kBrightest]).at(x, y) = static_cast<int16_t>(bright);
            // The three weights add up to 256 at each pixel. No level is both above 200 and below
            // 64, so this difference can't become negative.
            c.atReducedSize(c.ghosts.deghostWeights[kReference]).at(x, y) =
                static_cast<int16_t>(256 - dark - bright);
        }
}

// Takes a shot through the reduced steps in the order they depend on each other and stops at the
// first status that isn't zero. weighByLight sets the weights in place of a search for ghosts, so
// the cells' deghostGrids have to be supplied by tests that need them. The fused image, already
// toned, is left in c->work.fused.
int32_t fuse(KmeExpContext* c, const ManyFrames& f) {
    if (int32_t s = KME_PostProcessFrames(nullptr, c, f.frames.data(), f.count(), nullptr)) return s;
    if (int32_t s = CalculatePremask(nullptr, c, nullptr)) return s;
    weighByLight(*c);
    if (int32_t s = Adjust_SmallImg(nullptr, c, nullptr)) return s;
    if (int32_t s = Cal_SmallImg(nullptr, c, nullptr, nullptr)) return s;
    if (int32_t s = KME_TonePreStage(nullptr, c, f.frames.data(), f.frames.data())) return s;
    if (int32_t s = TonemapSmallAndDelta(nullptr, c, nullptr, nullptr)) return s;
    if (int32_t s = Cal_deletaY_Down(nullptr, c)) return s;
    return KME_TonemapUVEnhance(nullptr, c);
}

// Copies the planes row by row, so padding between rows doesn't count in comparisons. The luma
// width and height serve for all three planes, which therefore have to be of equal size, as in
// I444.
std::vector<uint8_t> pixels(const OwnedImage& image) {
    std::vector<uint8_t> all;
    for (int p : {0, 1, 2})
        for (int y = 0; y < image->height; ++y)
            all.insert(all.end(), image.plane(p).row(y), image.plane(p).row(y) + image->width);
    return all;
}

/// How well `a` follows `b` where select(x, y) says so.
template <class Select>
double correlation(Plane<const uint8_t> a, Plane<const uint8_t> b, const Select& select) {
    // The usual correlation coefficient, built from running sums. It is 1 when one plane is a
    // rising linear function of the other, so a frame can be followed at quite another brightness.
    // A border of 8 pixels is left out.
    double n = 0, sa = 0, sb = 0, saa = 0, sbb = 0, sab = 0;
    for (int y = 8; y < a.height - 8; ++y)
        for (int x = 8; x < a.width - 8; ++x) {
            if (!select(x, y)) continue;
            const double p = a.at(x, y), q = b.at(x, y);
            ++n;
            sa += p;
            sb += q;
            saa += p * p;
            sbb += q * q;
            sab += p * q;
        }
    // With nothing selected the result is 0 / 0, which isn't a number and fails the callers'
    // comparisons as well.
    EXPECT_GT(n, 100);
    return (n * sab - sa * sb) / std::sqrt((n * saa - sa * sa) * (n * sbb - sb * sb));
}

TEST(ReducedFusion, BringsBackWhatTheReferenceHasLost) {
    // The reference itself is overexposed: much of it is white.
    const ManyFrames f(1280, 960,
                       {{.light = 6}, {.light = 1, .dx = 6, .dy = -3}, {.light = 16, .dx = -4, .dy = 2}});
    const Context c = test::makeContext();
    ASSERT_EQ(fuse(c.get(), f), TOV_OK);
    const auto reference = c->reduced(kReference), darkest = c->reduced(kDarkest);
    // Above 245 weighByLight gives the darkest frame the full 256, since 6 * 46 = 276 is clamped.
    // What shows there can't come from the reference.
    const auto white = [&](int x, int y) { return reference.at(x, y) > 245; };
    EXPECT_GT(correlation(c->work.fused.plane(), darkest, white), 0.8);
    // Between these levels the reference holds nearly all the weight. At 61 the brightest frame
    // gets 6 * 3 = 18 of 256, and from 64 to 189 it gets nothing.
    const auto clear = [&](int x, int y) { return reference.at(x, y) > 60 && reference.at(x, y) < 190; };
    EXPECT_GT(correlation(c->work.fused.plane(), reference, clear), 0.8);
}

/// Also where the scene has no blacks, as in haze.
TEST(ReducedFusion, MakesTheDarkestPlacesBlack) {
    const ManyFrames f(640, 480, test::handHeldExposures());
    // Gives the level that a thousandth of the pixels lie below, rather than the minimum, so a few
    // stray pixels don't decide. Of 80 x 60 = 4800 pixels it is the fifth darkest.
    const auto shadow = [](Plane<const uint8_t> luma) {
        std::vector<uint8_t> levels;
        for (int y = 0; y < luma.height; ++y)
            levels.insert(levels.end(), luma.row(y), luma.row(y) + luma.width);
        std::sort(levels.begin(), levels.end());
        return int{levels[levels.size() / 1000]};
    };
    for (const bool people : {false, true}) {
        const Context c = test::makeContext();
        ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        ASSERT_EQ(CalculatePremask(nullptr, c.get(), nullptr), TOV_OK);
        const Plane<const uint8_t> reference = c->reduced(kReference);
        // Both rounds must reach black, with a skin mask in the context and without one. The mask
        // has to be there before Cal_SmallImg runs.
        if (people) {
            ASSERT_EQ(c->people.skinMask.create(reference.width, reference.height, TOV_GRAY8), Status::ok);
        }
        ASSERT_EQ(Cal_SmallImg(nullptr, c.get(), nullptr, nullptr), TOV_OK);
        // Guards the test itself: the reference must have no real black, or a dark result would
        // prove nothing.
        EXPECT_GT(shadow(reference), 30);
        EXPECT_LT(shadow(c->work.fused.plane()), 15) << people;
    }
}

TEST(ReducedFusion, LiftsTheDarkestFrameWhenMuchOfWhatItGivesIsBlack) {
    const ManyFrames f(640, 480, test::handHeldExposures());
    for (const bool black : {false, true}) {
        const Context c = test::makeContext();
        ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        ASSERT_EQ(CalculatePremask(nullptr, c.get(), nullptr), TOV_OK);
        weighByLight(*c);
        // The flag has to be set before Cal_SmallImg, which builds the gamma table from it. With
        // the flag level 60 is lifted above 70, without it the entry stays at 70 or less.
        c->ghosts.found.darkGhostFlag = black;
        ASSERT_EQ(Cal_SmallImg(nullptr, c.get(), nullptr, nullptr), TOV_OK);
        EXPECT_EQ(c->fusion.darkGammaTable[60] > 70, black) << c->fusion.darkGammaTable[60];
    }
}

/// Where the reference's faces are wanted, their skin doesn't take the tone either.
TEST(ReducedFusion, LeavesSkinItsLight) {
    const ManyFrames f(640, 480, test::handHeldExposures());
    double light[2];
    for (const bool restores : {false, true}) {
        const Context c = test::makeContext();
        c->toneParams.toneLevel = 80;
        ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        ASSERT_EQ(CalculatePremask(nullptr, c.get(), nullptr), TOV_OK);
        weighByLight(*c);
        ASSERT_EQ(Adjust_SmallImg(nullptr, c.get(), nullptr), TOV_OK);
        ASSERT_EQ(Cal_SmallImg(nullptr, c.get(), nullptr, nullptr), TOV_OK);
        ASSERT_EQ(KME_TonePreStage(nullptr, c.get(), f.frames.data(), f.frames.data()), TOV_OK);
        // A view of the fused image, not a copy. Since KME_TonemapYScale tones in place, mean()
        // reads the old light before the call and the new one after it.
        const Plane<uint8_t> fused = c->work.fused.plane();
        ASSERT_EQ(c->people.skinMask.create(fused.width, fused.height, TOV_GRAY8), Status::ok);
        const Plane<uint8_t> skin = c->people.skinMask.plane();
        const auto mean = [&] {
            // Averages 20 x 20 = 400 pixels that lie 8 pixels inside the skin on every side, so
            // the edge of the mask doesn't count.
            double sum = 0;
            for (int y = 20; y < 40; ++y)
                for (int x = 30; x < 50; ++x) sum += fused.at(x, y);
            return sum / 400;
        };
        for (int y = 12; y < 48; ++y) std::fill_n(skin.row(y) + 22, 36, uint8_t{255});
        // The only difference between the two rounds. Both have the same skin mask, so the mask
        // alone must not hold the tone back: without the flag the mean has to rise by more than
        // 10, with it by less than 2 either way.
        c->ghosts.found.restoreReference = restores;
        const double before = mean();
        ASSERT_EQ(KME_TonemapYScale(nullptr, c.get()), TOV_OK);
        light[restores] = mean() - before;
    }
    EXPECT_GT(light[0], 10);
    EXPECT_LT(std::abs(light[1]), 2);
}

TEST(ReducedFusion, GivesTheSameForEveryShotOfAScene) {
    // The second shot has one frame fewer and another exposure. Run in the same context between
    // two equal shots, it would show up in the third if weights, tables or grids were carried
    // over.
    const ManyFrames three(640, 480, test::handHeldExposures()), two(640, 480, {{}, {.light = 0.25}});
    const Context c = test::makeContext();
    c->toneParams.brightnessLevel = 10;
    ASSERT_EQ(fuse(c.get(), three), TOV_OK);
    // A copy, because the next shot reuses the fused image.
    const auto first = pixels(c->work.fused);
    ASSERT_EQ(fuse(c.get(), two), TOV_OK);
    ASSERT_EQ(fuse(c.get(), three), TOV_OK);
    EXPECT_EQ(pixels(c->work.fused), first);
    EXPECT_EQ(KME_ToneUV(nullptr, c.get()), TOV_OK);
    EXPECT_FALSE(c->work.fused) << "which nothing needs after it";
    // But for steps that a host takes out of turn.
    ASSERT_EQ(c->people.skinMask.create(80, 60, TOV_GRAY8), Status::ok);
    std::fill_n(c->people.skinMask.plane().row(0), 80, uint8_t{255});
    // The fused image is gone by now. These two calls must cope with that and not read it, even
    // with a skin mask in place.
    KeepDeltaImageLum(c.get());
    EXPECT_EQ(Adjust_SmallImg(nullptr, c.get(), nullptr), TOV_OK);
    c->outcome.fallbackCode = 5;
    // Here the fused image can't be done without, and the step reports it by its status.
    EXPECT_EQ(Cal_deletaY_Down(nullptr, c.get()), TOV_NO_MEMORY);
    KME_EXP_FreeBuffer(nullptr, c.get());
    EXPECT_EQ(CalculatePremask(nullptr, c.get(), nullptr), TOV_NO_MEMORY);
}

TEST(ReducedFusion, ShowsOneFrameWhenTheyDontGoTogether) {
    const ManyFrames f(640, 480, test::handHeldExposures());
    const Context c = test::makeContext();
    ASSERT_EQ(fuse(c.get(), f), TOV_OK);
    // fuse doesn't search for ghosts, so the grids that the step works on are made here, all zero.
    for (Buf<int16_t>& grid : c->cells.deghostGrids) grid = Buf<int16_t>::zeroed(c->blocks.gridCells());
    c->outcome.fallbackCode = 5;
    ASSERT_EQ(Cal_deletaY_Down(nullptr, c.get()), TOV_OK);
    // The step uses up the fallback code. Later steps then treat the shot as a normal one, with
    // all the weight on a single frame.
    EXPECT_EQ(c->outcome.fallbackCode, 0);
    // The grids count the whole weight as 256, whereas the weights by pixel below add up to 255.
    // Index 1000 is the reduced pixel (40, 12) there, as 12 * 80 + 40 = 1000.
    EXPECT_EQ(c->fusion.fusionGrids[kReference][1000], 256);
    EXPECT_EQ(c->ghosts.deghostWeights[kReference][1000] + c->ghosts.deghostWeights[kBrightest][1000], 255);
}

TEST(ReducedFusion, TonesAFrameAloneAsIfTheHostWantedMore) {
    const ManyFrames f(640, 480, test::handHeldExposures());
    const auto toned = [&](int tone, int more) {
        const Context c = test::makeContext();
        EXPECT_EQ(fuse(c.get(), f), TOV_OK);
        // These are set after a complete run at the default level. Cal_SmallImg then fuses anew,
        // since the image left by fuse has been toned already, and KME_TonePreStage prepares the
        // tone for the new values.
        c->toneParams.toneLevel = tone;
        c->outcome.moreTone = more;
        EXPECT_EQ(Cal_SmallImg(nullptr, c.get(), nullptr, nullptr), TOV_OK);
        EXPECT_EQ(KME_TonePreStage(nullptr, c.get(), f.frames.data(), f.frames.data()), TOV_OK);
        const Buf<int16_t>& brightest = c->ghosts.deghostWeights[kBrightest];
        std::fill(brightest.begin(), brightest.end(), int16_t{256});  // where gains are eased
        EXPECT_EQ(KME_TonemapYScale(nullptr, c.get()), TOV_OK);
        return pixels(c->work.fused);
    };
    // The extra tone is simply added to the host's level: 10 + 20 must give the same pixels as 30
    // + 0. The next line makes sure that it has an effect at all.
    EXPECT_EQ(toned(10, 20), toned(30, 0));
    EXPECT_NE(toned(10, 20), toned(10, 0));
}

/// Not as it was moved. It is the brightest one, unless most of it is white.
TEST(ReducedFusion, ShowsTheOneFrameAsItWasTaken) {
    // In the first round the exposures are 0.5, 0.125 and 2, and the brightest can be shown. In
    // the second they are 1, 0.25 and 4, where the brightest is mostly white and the reference
    // takes its place.
    for (const double light : {0.5, 1.0}) {
        const ManyFrames f(640, 480,
                           {{.light = light},
                            {.light = light / 4, .dx = 16, .dy = -8},
                            {.light = light * 4, .dx = -16, .dy = 16}});
        const Context c = test::makeContext(), alone = test::makeContext();
        c->toneParams.toneLevel = 15;
        ASSERT_EQ(fuse(c.get(), f), TOV_OK);
        for (Buf<int16_t>& grid : c->cells.deghostGrids) grid = Buf<int16_t>::zeroed(c->blocks.gridCells());
        // Offsets and gamma entries that no shot would leave behind. They must be gone after the
        // step, or later steps would move and brighten a frame that is to be shown as it is.
        c->alignment.alignOffsets.fill({3, 4});
        c->fusion.darkGammaTable.fill(9);
        c->outcome.fallbackCode = 5;
        ASSERT_EQ(Cal_deletaY_Down(nullptr, c.get()), TOV_OK);

        // A second context registers the expected frame by itself, which gives its reduced image
        // without any movement. A shift of 16 pixels would be 2 pixels at this size and make the
        // comparison fail.
        ASSERT_EQ(KME_PostProcessFrames(nullptr, alone.get(), &f.frames[light < 1 ? 2 : 0], 1, nullptr),
                  TOV_OK);
        EXPECT_TRUE(pixels(c->work.fused) == pixels(alone->work.reducedFrames[0])) << light;
        for (const HdrShift& moved : c->alignment.alignOffsets) EXPECT_TRUE(moved.dx == 0 && moved.dy == 0);
        // The gamma table is back to leaving each level as it is.
        EXPECT_EQ(c->fusion.darkGammaTable[200], 200);

        // Of one frame alone the tone has to make up for the others.
        ASSERT_EQ(KME_TonePreStage(nullptr, c.get(), f.frames.data(), f.frames.data()), TOV_OK);
        // The host's level of 15 gets 20 more for a frame alone, so the table has to equal one
        // made for 35.
        ASSERT_EQ(KME_TonemapGainLUT(nullptr, alone.get(), 15 + 20), TOV_OK);
        EXPECT_TRUE(c->tone.toneGainTable == alone->tone.toneGainTable);
    }
}

TEST(ReducedFusion, ShowsOneMosaicWhenTheyDontGoTogether) {
    const ManyFrames f(640, 480, test::handHeldExposures());
    const test::Mosaic mosaics[] = {test::Mosaic(f.frames[0]), test::Mosaic(f.frames[1]),
                                    test::Mosaic(f.frames[2])};
    const __tag_PXFR_OFFSCREEN frames[] = {mosaics[0].image, mosaics[1].image, mosaics[2].image};
    const Context c = test::makeContext();
    // The black level has to be known before registration, which reduces the mosaics.
    ASSERT_EQ(KME_SetRawBlack(c.get(), 64), TOV_OK);
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), frames, 3, nullptr), TOV_OK);
    // Copied before the step, so the comparison doesn't depend on what it does to the reduced
    // frames.
    const auto reduced = pixels(c->work.reducedFrames[0]);
    c->cells.deghostGrids[0] = Buf<int16_t>::zeroed(c->blocks.gridCells());
    c->outcome.fallbackCode = 5;
    c->sceneSubMode = 1;  // the reference
    ASSERT_EQ(Cal_deletaY_Down(nullptr, c.get()), TOV_OK);
    EXPECT_EQ(pixels(c->work.fused), reduced);
}

TEST(ReducedFusion, SaysWhenMemoryRunsOut) {
    const ManyFrames f(128, 96, {{}, {.light = 0.5}});
    const Context c = test::makeContext();
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 2, nullptr), TOV_OK);
    // The order matters, as each step builds on what the one before has left in the context.
    // Unlike in fuse, the weights come after Cal_SmallImg, which therefore runs without them here.
    test::failEachAllocation([&] { return CalculatePremask(nullptr, c.get(), nullptr); });
    test::failEachAllocation([&] { return Cal_SmallImg(nullptr, c.get(), nullptr, nullptr); });
    weighByLight(*c);
    ASSERT_EQ(KME_TonePreStage(nullptr, c.get(), f.frames.data(), f.frames.data()), TOV_OK);
    test::failEachAllocation([&] { return TonemapSmallAndDelta(nullptr, c.get(), nullptr, nullptr); });
    test::failEachAllocation([&] { return Cal_deletaY_Down(nullptr, c.get()); });
    test::failEachAllocation([&] { return KME_TonemapUVEnhance(nullptr, c.get()); });
    test::failEachAllocation([&] { return KME_PrepareBlend(nullptr, c.get()); });
}

/// Flat frames: the weights come straight from the reference's level.
TEST(Premasks, ShareOutEveryLevel) {
    const Context c = test::makeContext();
    std::vector<uint8_t> luma(640 * 480), chroma(640 * 240, 128);
    __tag_PXFR_OFFSCREEN frame{TOV_NV21, 640, 480, {luma.data(), chroma.data()}, {640, 640}};
    // The shares of bright, dark and mid add up to 255, for instance 190 + 0 + 65 at level 255; at
    // 65 rounding makes it 256. The levels 64 and 65 lie on either side of the point where bright
    // begins.
    const struct {
        int level, bright, dark, mid;
    } cases[] = {{64, 0, 127, 128}, {65, 1, 127, 128}, {192, 127, 0, 128}, {255, 190, 0, 65}};
    for (const auto& e : cases) {
        std::fill(luma.begin(), luma.end(), static_cast<uint8_t>(e.level));
        ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), &frame, 1, nullptr), TOV_OK);
        ASSERT_EQ(CalculatePremask(nullptr, c.get(), nullptr), TOV_OK);
        // One pixel will do, since the frame is flat. A flat frame also has no texture, hence the
        // 0 below.
        const auto at = [&](const Buf<uint8_t>& mask) { return c->atReducedSize(mask).at(30, 30); };
        EXPECT_EQ(at(c->premasks.premaskBright), e.bright) << e.level;
        EXPECT_EQ(at(c->premasks.premaskDark), e.dark) << e.level;
        EXPECT_EQ(at(c->premasks.premaskMid), e.mid) << e.level;
        EXPECT_EQ(at(c->premasks.premaskTexture), 0);
    }
}

TEST(LevelCurves, LeadFromTheFusedEndsToTheReferences) {
    std::array<uint32_t, 256> fused{}, reference{};
    // The curves have 1024 entries for 256 levels, so a level counts four times in them. The fused
    // image spans 20 to 200, which is 80 to 800 in the curve, and the reference ends at 240, which
    // is 960.
    for (size_t i = 20; i < 200; ++i) fused[i] = 100;
    for (size_t i = 5; i < 240; ++i) reference[i] = 77;
    const CurveLevels levels = {fused.data(), reference.data(), {80, 800}, {0, 960}, 10};
    std::vector<uint16_t> curve(1024);
    for (int kind = 0; kind < 3; ++kind) {
        // All three write to the same vector, which isn't cleared between them, so each has to
        // fill it from end to end.
        if (kind == 0) stretchCurve(levels, curve.data());
        if (kind == 1) buildLevelCurve16(levels, 10, curve.data());
        if (kind == 2) decileCurve(levels, curve.data());
        // A curve that falls anywhere would turn light and dark around. Below the fused range it
        // must be 0, at its end near the reference's 960, and at the top exactly 1023.
        EXPECT_TRUE(std::is_sorted(curve.begin(), curve.end())) << kind;
        EXPECT_EQ(curve[79], 0) << kind;
        EXPECT_NEAR(curve[800], 960, 70) << kind;
        EXPECT_EQ(curve[1023], 1023) << kind;
    }
    // Much of a scene in one shade, which is also the darkest one, stays as light as in the reference.
    fused[20] = reference[18] = 5000;
    // The levels hold pointers to the histograms, so they see the new counts. The shade is 20 in
    // the fused image and 18 in the reference, so entry 4 * 20 = 80 must give 4 * 18 = 72,
    // straight after the 0 at 79.
    buildLevelCurve16(levels, 10, curve.data());
    EXPECT_EQ(curve[79], 0);
    EXPECT_EQ(curve[80], 72);
}

TEST(PreBlend, PreparesMovementAndTables) {
    const ManyFrames f(640, 480, test::handHeldExposures());
    const Context c = test::makeContext();
    ASSERT_EQ(fuse(c.get(), f), TOV_OK);
    c->extent.mergeRect = {0, 0, 640, 480};
    EXPECT_EQ(
        KME_BlendingImageYUYV422Interleave_Stage1(nullptr, c.get(), f.frames.data(), 0, nullptr, 0, nullptr),
        TOV_NO_MEMORY)
        << "before the blocks were matched";
    for (Buf<int16_t>* g :
         {&c->corrections.lumaDeltaGrid, &c->corrections.lumaDeltaRefGrid, &c->corrections.brightLumaGrid,
          &c->cells.weightGrids[0], &c->cells.weightGrids[1], &c->cells.weightGrids[2]})
        *g = Buf<int16_t>::zeroed(c->blocks.gridCells());
    const int64_t block = 6 * c->blocks.frameGridCols + 8;
    c->corrections.lumaDeltaGrid[block] = -100;  // a correction that no block around it needs
    c->corrections.brightLumaGrid[block] = 90;
    // Equal shares for the three frames, 3 * 85 = 255. They have to arrive unchanged in the weight
    // grids, as the last line checks.
    for (Buf<int16_t>& ghosts : c->cells.deghostGrids) {
        ghosts = Buf<int16_t>::zeroed(c->blocks.gridCells());
        ghosts[block] = 85;
    }
    // Read before the call, because the step scales the shifts in place.
    const int before = c->shifts.localDxGrids[kDarkest][1];
    ASSERT_EQ(
        KME_BlendingImageYUYV422Interleave_Stage1(nullptr, c.get(), f.frames.data(), 0, nullptr, 0, nullptr),
        TOV_OK);
    // Shifts are in 256ths from here on, and the difference between neighbouring cells is kept in
    // whole units. Shifts of 3 and 5 would become 768 and 1280, with a difference of 2.
    EXPECT_EQ(c->shifts.localDxGrids[kDarkest][1], 256 * before);
    EXPECT_EQ(c->shifts.offsetDiffGrids[0][kDarkest][1] * 256,
              c->shifts.localDxGrids[kDarkest][2] - c->shifts.localDxGrids[kDarkest][1]);
    EXPECT_EQ(c->matching.mergeTable[128], 884 << c->matching.mergeShift);
    EXPECT_EQ(c->matching.mergeTableTone[256 + 128], 4 * 884);
    EXPECT_EQ(c->matching.mergeTable[1024 + 100], 327);
    EXPECT_TRUE(c->merged.bands[7].w2);
    // The lone negative correction must not turn into a positive one next door.
    EXPECT_LE(c->corrections.lumaDeltaGrid[block + 1], 0);
    // The lone 90 is spread over its neighbours: a mean of nine blocks makes it 90 / 9 = 10.
    EXPECT_EQ(c->corrections.brightLumaGrid[block + 1], 10);
    for (const Buf<int16_t>& weights : c->cells.weightGrids) EXPECT_EQ(weights[block], 85);
}

TEST(PreBlend, DropsBlocksThatStandAlone) {
    const int16_t src[] = {0, 0, 0, 0, 30, 50, 0, 50, 0};
    // Left unset, so the entries checked below have to be written by the call. Entry 4 is the
    // centre; entry 5 lies on the edge and keeps its 50.
    int16_t dst[9];
    KME_RemoveLumChangeIsolateBlock(src, dst, 3, 3);
    EXPECT_EQ(dst[4], -10);
    EXPECT_EQ(dst[5], 50);
}

}  // namespace
}  // namespace tov
