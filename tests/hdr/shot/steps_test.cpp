// Steps that a run doesn't need, and parts of others by themselves.
#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Context;

/// Registered flat frames of three levels, with neutral grids and equal weights.
struct Flat {
    // The processing steps run first and the weights and grids are set afterwards, so that a test
    // starts from known numbers and not from what the steps worked out for these levels.
    explicit Flat(std::array<int, 3> levels) : context(test::makeContext()) {
        for (size_t k = 0; k < 3; ++k) {
            pixels[k].assign(256 * 192 * 3 / 2, 128);
            std::fill_n(pixels[k].begin(), 256 * 192, static_cast<uint8_t>(levels[k]));
            // Each frame only points into its pixels, luma first and the interleaved chroma behind
            // it. A step that writes to a frame therefore changes the vector, which the full frame
            // test relies on.
            frames[k] = {TOV_NV21, 256, 192, {pixels[k].data(), pixels[k].data() + 256 * 192}, {256, 256}};
        }
        EXPECT_EQ(KME_PostProcessFrames(nullptr, context.get(), frames.data(), 3, nullptr), TOV_OK);
        KmeExpContext& c = *context;
        EXPECT_EQ(KME_Creat_Down(nullptr, &c, nullptr), TOV_OK);
        for (size_t r = 0; r < 3; ++r) {
            // The weights of a cell add up to 256: 86 + 85 + 85. The 32 x 24 cells are the frame
            // size divided by 8.
            c.ghosts.deghostWeights[r] = Buf<int16_t>::alloc(32 * 24);
            std::fill(c.ghosts.deghostWeights[r].begin(), c.ghosts.deghostWeights[r].end(),
                      static_cast<int16_t>(r == 0 ? 86 : 85));
            // 256 is the neutral entry where grids add: a cell shifts its frame by the entry minus
            // 256.
            std::fill(c.fusion.fusionGrids[r].begin(), c.fusion.fusionGrids[r].end(), int16_t{256});
            c.cells.deghostGrids[r] = Buf<int16_t>::alloc(c.blocks.gridCells());
            std::fill(c.cells.deghostGrids[r].begin(), c.cells.deghostGrids[r].end(), int16_t{85});
        }
        // Tables that map each value to itself keep gamma out of the expected numbers.
        std::iota(c.fusion.refGammaTable.begin(), c.fusion.refGammaTable.end(), uint16_t{0});
        c.fusion.darkGammaTable = c.fusion.refGammaTable;
    }
    // The frames are flat, so one cell away from the border can speak for the whole picture.
    int fused() const { return context->work.fused.plane().at(9, 9); }

    Context context;
    std::array<std::vector<uint8_t>, 3> pixels;
    std::array<__tag_PXFR_OFFSCREEN, 3> frames{};
};

TEST(Refusion, MixesFramesWithWhatTheGridsAdd) {
    Flat f({100, 40, 200});
    KmeExpContext* const c = f.context.get();
    Fusion3SmallImage8(nullptr, c);
    // (100 * 86 + 40 * 85 + 200 * 85) / 256 is about 113.
    EXPECT_NEAR(f.fused(), 113, 1);
    // Raises the darkest frame from 40 to 100. With its weight of 85 in 256 this adds about 20 to
    // the mix, so 113 becomes 133. The Scale variant has to agree as long as bayerInput isn't set.
    std::fill(c->fusion.fusionGrids[kDarkest].begin(), c->fusion.fusionGrids[kDarkest].end(),
              int16_t{256 + 60});
    Fusion3SmallImage8(nullptr, c);
    EXPECT_NEAR(f.fused(), 133, 1);
    Fusion3SmallImage_Scale(nullptr, c);
    EXPECT_NEAR(f.fused(), 133, 1);
    CheckDeltaFusion(nullptr, c);
    EXPECT_EQ(c->matched(kDarkest).at(3, 3), 100);
    EXPECT_EQ(c->matched(kReference).at(3, 3), 100);
    // CheckDeltaFusion_Scale reads the entries as gains, with 128 for one: 40 * 192 / 128 = 60.
    // The same entry would mean 64 levels less where grids add.
    std::fill(c->fusion.fusionGrids[kDarkest].begin(), c->fusion.fusionGrids[kDarkest].end(), int16_t{192});
    CheckDeltaFusion_Scale(nullptr, c);
    EXPECT_EQ(c->matched(kDarkest).at(3, 3), 60) << "one and a half times as bright";
    // For mosaics Fusion3SmallImage_Scale multiplies as well, so 128 becomes the neutral entry for
    // all three roles and the plain mix of 113 comes back.
    c->frames.bayerInput = 1;
    std::fill(c->fusion.fusionGrids[kDarkest].begin(), c->fusion.fusionGrids[kDarkest].end(), int16_t{128});
    std::fill(c->fusion.fusionGrids[kReference].begin(), c->fusion.fusionGrids[kReference].end(),
              int16_t{128});
    std::fill(c->fusion.fusionGrids[kBrightest].begin(), c->fusion.fusionGrids[kBrightest].end(),
              int16_t{128});
    Fusion3SmallImage_Scale(nullptr, c);
    EXPECT_NEAR(f.fused(), 113, 1) << "gains of one";
    EXPECT_NEAR(c->work.fused.plane(1).at(9, 9), 128, 1);
}

/// Only luma has a black to take away; the light of mosaics begins at 0.
TEST(Refusion, ScalesTheBrightestFrameFromItsOwnBlack) {
    for (const bool mosaic : {false, true}) {
        Flat f({100, 40, 200});
        KmeExpContext* const c = f.context.get();
        const Plane<uint8_t> brightest = c->reduced(kBrightest);
        // Lifts one row of the brightest frame to 230 and leaves the rest at 200, so that the
        // frame's black and something above it can be told apart. The plane is a view, so this
        // writes into the context.
        std::fill_n(brightest.row(9), brightest.width, uint8_t{230});
        c->frames.bayerInput = mosaic;
        ASSERT_EQ((mosaic ? CalculatePremaskForBayer : CalculatePremask)(nullptr, c, nullptr), TOV_OK);
        ASSERT_EQ(Cal_SmallImg(nullptr, c, nullptr, nullptr), TOV_OK);
        // As a gain 256 means two, so the darkest frame goes from 40 to 80 in both runs.
        for (HdrRole role : {kReference, kDarkest, kBrightest})
            std::fill(c->fusion.fusionGrids[role].begin(), c->fusion.fusionGrids[role].end(), int16_t{256});
        CheckDeltaFusion_Scale(nullptr, c);
        EXPECT_EQ(c->matched(kDarkest).at(9, 9), 80) << mosaic;
        // In luma the black of the brightest frame is 200: its flat part gives (200 - 200) * 2 = 0
        // and row 9 gives (230 - 200) * 2 = 60. A mosaic is doubled from 0, so 400 and 460 both
        // stop at 255.
        EXPECT_EQ(c->matched(kBrightest).at(9, 3), mosaic ? 255 : 0);
        EXPECT_EQ(c->matched(kBrightest).at(9, 9), mosaic ? 255 : 60);
    }
}

TEST(Refusion, DrawsGridsOverFullFrames) {
    Flat f({100, 40, 200});
    std::fill(f.context->fusion.fusionGrids[kDarkest].begin(), f.context->fusion.fusionGrids[kDarkest].end(),
              int16_t{256 + 25});
    ASSERT_EQ(KME_Test_Blend(f.context.get()), TOV_OK);
    // The blend writes into the caller's frames. Only the darkest one has an entry other than 256,
    // so it goes from 40 to 65 and the others keep their levels. Pixel 1000 is luma in row 3.
    EXPECT_EQ(f.pixels[0][1000], 100);
    EXPECT_EQ(f.pixels[1][1000], 65);
    EXPECT_EQ(f.pixels[2][1000], 200);
}

TEST(Refusion, PrefersThePictureThatShowsMost) {
    Flat f({100, 40, 200});
    OwnedImage& rich = f.context->work.reducedFrames[1];
    // A ramp against two flat pictures. The sum reaches 271 in the last column, so the cast wraps
    // a few cells round to dark levels, which does the variety no harm.
    for (int y = 0; y < 24; ++y)
        for (int x = 0; x < 32; ++x) rich.plane().at(x, y) = static_cast<uint8_t>(8 * x + y);
    const KmeImageAOD* const images[] = {f.context->work.reducedFrames[0].get(), rich.get(),
                                         f.context->work.reducedFrames[2].get()};
    // The result is an index into the array passed here.
    EXPECT_EQ(BestImg(nullptr, images, 3), 1);
}

TEST(Delta, KeepsSkinAsItWas) {
    Flat f({100, 40, 200});
    KmeExpContext& c = *f.context;
    ASSERT_EQ(c.people.skinMask.create(32, 24, TOV_GRAY8), Status::ok);
    // The upper 12 rows are skin and the lower 12 aren't, so row 5 shows what the mask does and
    // row 20 what it leaves alone.
    for (int y = 0; y < 24; ++y)
        std::fill_n(c.people.skinMask.plane().row(y), 32, static_cast<uint8_t>(y < 12 ? 255 : 0));
    std::fill(c.fusion.fusionGrids[kReference].begin(), c.fusion.fusionGrids[kReference].end(), int16_t{258});
    // Grid 3 holds chroma differences, whose neutral entry is 0, unlike the 256 of the luma grids.
    // Skin has to fall back to the neutral entry of either kind.
    std::fill(c.fusion.fusionGrids[3].begin(), c.fusion.fusionGrids[3].end(), int16_t{20});
    const auto chromaBefore = c.fusion.fusionGrids[3][20 * 32];
    CombineDeltaImage(&c, nullptr);
    EXPECT_EQ(c.fusion.fusionGrids[kReference][5 * 32], 256);
    EXPECT_EQ(c.fusion.fusionGrids[3][5 * 32], 0);
    EXPECT_EQ(c.fusion.fusionGrids[3][20 * 32], chromaBefore);
    EXPECT_EQ(c.fusion.fusionGrids[kReference][20 * 32], 258);
    KeepDeltaImageLum(&c);
    // On skin the darkest frame is to be lifted right to the reference, from 40 to 100, so its
    // entry is 256 plus the difference of 60.
    EXPECT_EQ(c.fusion.fusionGrids[kDarkest][5 * 32], 256 + 100 - 40);
}

TEST(Delta, SmoothsWhereThereIsNoTexture) {
    Flat f({100, 40, 200});
    KmeExpContext& c = *f.context;
    c.premasks.premaskTexture = Buf<uint8_t>::zeroed(32 * 24);
    OwnedImage& image = c.work.reducedFrames[0];
    // One peak of 200 in a flat 100, marked as texture only in its own cell. The peak has to
    // survive, while its unmarked neighbour takes the mean around it: over 5 x 5 cells (24 * 100 +
    // 200) / 25 = 104, of which the integer result may be one short.
    image.plane().at(10, 10) = 200;
    c.premasks.premaskTexture[10 * 32 + 10] = 255;
    ASSERT_EQ(AdjustFusionImageWithGuideMask(nullptr, &c, image.get()), TOV_OK);
    EXPECT_GE(image.plane().at(10, 10), 198);
    EXPECT_EQ(image.plane().at(11, 10), 103) << "a twenty-fifth of the peak";
}

TEST(BlockCorrections, MapLevelsToDifferences) {
    std::vector<uint16_t> table(768);
    // All three parts of the table turn levels into light, and the gamma table turns them back, so
    // a level should come through nearly unchanged.
    for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<uint16_t>(KME_Degamma_Table[i % 256]);
    int16_t delta[] = {0, 20, 40}, ref[] = {10, 30, 30};
    // Replaces each level in delta by its difference from ref: 10 - 0 and 30 - 20 both give 10,
    // and 30 - 40 can't be positive. The input is overwritten, which is why the next call needs an
    // array of its own.
    KME_LumChange(delta, ref, 3, 1, table.data(), KME_Gamma_Table8, 0);
    EXPECT_NEAR(delta[0], 10, 1);
    EXPECT_NEAR(delta[1], 10, 1);
    EXPECT_LE(delta[2], 0) << "never darker than the table itself allows";
    int16_t same[] = {5, 50};
    KME_LumChange(same, ref, 2, 1, table.data(), KME_Gamma_Table8, 3);
    EXPECT_EQ(same[1], 50);
}

TEST(BlockCorrections, MarkBrightBlocksWithOneAroundThem) {
    const Context c = test::makeContext();
    std::vector<int16_t> luminance(7 * 5, 100);
    // One bright block in column 3, row 2. Its diagonal neighbour in column 2, row 1 gets the full
    // weight too, while the corner, three columns away, stays at 0.
    luminance[2 * 7 + 3] = 230;
    ASSERT_EQ(KME_BlendingImage_UVRegion(nullptr, c.get(), 0, 0, luminance.data(), 0, 0, 7, 5), TOV_OK);
    EXPECT_EQ(c->corrections.brightWeightGrid[2 * 7 + 3], 255);
    EXPECT_EQ(c->corrections.brightWeightGrid[1 * 7 + 2], 255);
    EXPECT_EQ(c->corrections.brightWeightGrid[0], 0);
}

TEST(PreBlendForTwo, MakesRingsAndReports) {
    Flat f({100, 40, 200});
    KmeExpContext& c = *f.context;
    // The merge covers the whole frame, and the grids that the stage reads are given as zeros with
    // one entry per grid cell.
    c.extent.mergeRect = {0, 0, 256, 192};
    for (Buf<int16_t>* g :
         {&c.corrections.lumaDeltaGrid, &c.corrections.lumaDeltaRefGrid, &c.corrections.brightLumaGrid,
          &c.cells.weightGrids[0], &c.cells.weightGrids[1], &c.cells.weightGrids[2]})
        *g = Buf<int16_t>::zeroed(c.blocks.gridCells());
    const auto run = [&](KmeProgressCallback callback) {
        return KME_BlendingImageYUYV422Interleave_dual_Stage1(nullptr, &c, nullptr, 3, f.frames.data(), 0,
                                                              256, 0, nullptr, 0, nullptr, callback, nullptr);
    };
    // The callback's 6 comes back as the status. The full run after it uses the same context, so a
    // stopped stage must leave it fit for another start.
    EXPECT_EQ(run([](int32_t, int32_t, void*) { return 6; }), 6);
    ASSERT_EQ(run(nullptr), TOV_OK);
    EXPECT_GE(c.merged.bands[1].rings[0].size(), 129 * 256);
    EXPECT_TRUE(c.merged.seamRows[1]);
    // The merged rows lie in the luma memory of the first frame, seen as 16-bit values, so that
    // frame's pixels can't be counted on afterwards.
    EXPECT_EQ(c.merged.mergedEvenRows, reinterpret_cast<uint16_t*>(f.frames[0].planes[0]));
}

TEST(PointSampling, TakesWhatTheModeSays) {
    std::vector<uint8_t> src(24 * 2), dst(12);
    std::iota(src.begin(), src.end(), uint8_t{0});
    // The source bytes count up, so each result names the byte it came from. The picks fit every
    // second pixel: one byte a pixel, the middle byte of three, all three bytes, and the first
    // byte of two.
    const std::vector<uint8_t> wanted[] = {{0, 2}, {1, 7}, {0, 1, 2, 6, 7, 8}, {0, 4}};
    for (int mode = 1; mode <= 4; ++mode) {
        KME_CreateDownImagePoint(0, src.data(), 0, 0, 24, 0, 0, dst.data(), 2, 1, 12, 0, mode);
        const std::vector<uint8_t>& w = wanted[mode - 1];
        EXPECT_TRUE(std::equal(w.begin(), w.end(), dst.begin())) << mode;
    }
}

TEST(ToneGainRows, GrowFromRowToRow) {
    std::vector<uint16_t> table(65536), buffer(3 * 16), wide(16);
    std::iota(table.begin(), table.end(), uint16_t{0});
    const int16_t first[] = {1000, 1040, 1080, 1120}, second[] = {2000, 2040, 2080, 2120};
    const auto row = [&](int y, const int16_t* coarse) {
        // The coarse values are four pixels apart, so pixel 5 lies a quarter of the way from 1040
        // to 1080, at 1050. The next coarse row has 2050 there, and each of the four rows between
        // adds 1000 / 4 = 250. The buffer carries this from call to call, so rows must come in
        // order; rows 2 to 4 need no coarse row.
        KME_TonemapExposure_Line(0, y, 16, buffer.data(), nullptr, coarse, table.data(), 0);
        return buffer[5];
    };
    EXPECT_EQ(row(0, first), 1050);
    EXPECT_EQ(row(1, second), 1300);
    EXPECT_EQ(row(2, nullptr), 1550);
    EXPECT_EQ(row(3, nullptr), 1800);
    EXPECT_EQ(row(4, nullptr), 2050);
    // Here nothing is interpolated: each coarse value holds for eight pixels, and the step falls
    // between pixels 7 and 8.
    KME_TonemapExposure_Line8(0, 0, 16, wide.data(), nullptr, 0, first, table.data(), 0, 8);
    EXPECT_EQ(wide[7], 1000);
    EXPECT_EQ(wide[8], 1040);
}

TEST(ToneGainMaps, ComeFromFramesToo) {
    Flat f({100, 40, 200});
    ASSERT_EQ(KME_GenerateTonemapping4Normal(nullptr, f.context.get(), &f.frames[0], 0, 256, 192), TOV_OK);
    EXPECT_EQ(f.context->gain.toneGainMapWidth, 64);
    // Kept as a copy, because the next call writes its gains to the same map.
    const int16_t dim = f.context->gain.toneGainMap[100];
    ASSERT_EQ(KME_GenerateTonemapping4Normal(nullptr, f.context.get(), &f.frames[2], 0, 256, 192), TOV_OK);
    EXPECT_LT(f.context->gain.toneGainMap[100], dim) << "bright places need less";
    ASSERT_EQ(KME_GenerateTonemappingBayer(nullptr, f.context.get()), TOV_OK);
    // The map for mosaics has an eighth of the frame's width, the one from a normal frame a
    // quarter.
    EXPECT_EQ(f.context->gain.toneGainMapWidth, 32);
}

/// Every layout's stages and whole-picture functions give the same luma.
TEST(ToneStagesOfAllLayouts, Agree) {
    constexpr int kWidth = 64, kHeight = 16;
    const Context context = test::makeContext();
    KmeExpContext* const c = context.get();
    KME_InitContrastTable(c, 0, 0);
    KME_InitSaturationTable(c, 0, 0, 0);
    std::vector<uint16_t> planar(kWidth * kHeight), packed(2 * kWidth * kHeight, 8192),
        chroma(planar.size(), 8192);
    // A ramp from 99 to 12699 in each row, once by itself and once in the even places of the
    // packed rows, whose odd places keep the chroma value 8192.
    for (size_t i = 0; i < planar.size(); ++i)
        packed[2 * i] = planar[i] = static_cast<uint16_t>(i % kWidth * 200 + 99);
    std::vector<uint8_t> y(2 * planar.size()), u(planar.size()), v(planar.size());
    c->merged.mergedLumaPitch = kWidth;
    const auto use = [&](std::vector<uint16_t>& rows) {
        c->merged.mergedEvenRows = rows.data();
        c->merged.mergedEvenChroma = {chroma.data(), chroma.data()};
    };
    // Takes the luma of row 9. A step of 2 skips the chroma bytes of packed output and doubles the
    // row length, so both kinds can be compared directly.
    const auto line = [&](int step) {
        std::vector<uint8_t> all;
        for (int x = 0; x < kWidth; ++x) all.push_back(y[static_cast<size_t>(9 * kWidth * step + x * step)]);
        return all;
    };
    use(planar);
    ASSERT_EQ(KME_TonemapNV21NV12(nullptr, c, nullptr, kWidth, kHeight, kWidth, y.data(), kWidth, u.data(),
                                  20, nullptr, nullptr),
              TOV_OK);
    const auto wanted = line(1);
    // Makes sure that the row to compare with still rises; a constant one would let the checks
    // below pass too easily.
    EXPECT_GT(wanted[60], wanted[5]);
    ASSERT_EQ(KME_TonemapI420(nullptr, c, nullptr, kWidth, kHeight, kWidth, y.data(), kWidth / 2, u.data(),
                              kWidth / 2, v.data(), 20, nullptr, nullptr),
              TOV_OK);
    EXPECT_EQ(line(1), wanted);
    const auto pairs = [&](auto prepare, auto upper, auto lower) {
        // Clears the earlier output, which would otherwise pass for the result of the stages.
        std::fill(y.begin(), y.end(), uint8_t{0});
        const auto run = [&](auto f, int strength) {
            return f(nullptr, c, nullptr, kWidth, kHeight, kWidth, y.data(), kWidth, u.data(), strength,
                     nullptr, nullptr);
        };
        EXPECT_EQ(run(prepare, 20) | run(upper, 0) | run(lower, 0), TOV_OK);
        EXPECT_EQ(line(1), wanted);
    };
    pairs(KME_TonemapLPI422H_Local, KME_TonemapLPI422H_stage1, KME_TonemapLPI422H_stage2);
    const auto planes = [&](auto prepare, auto upper, auto lower) {
        std::fill(y.begin(), y.end(), uint8_t{0});
        const auto run = [&](auto f, int strength) {
            return f(nullptr, c, nullptr, kWidth, kHeight, kWidth, y.data(), kWidth / 2, u.data(), kWidth / 2,
                     v.data(), strength, nullptr, nullptr);
        };
        EXPECT_EQ(run(prepare, 20) | run(upper, 0) | run(lower, 0), TOV_OK);
        EXPECT_EQ(line(1), wanted);
    };
    planes(KME_TonemapI420_Local, KME_TonemapI420_stage1, KME_TonemapI420_stage2);
    planes(KME_TonemapI422H_Local, KME_TonemapI422H_stage1, KME_TonemapI422H_stage2);
    use(packed);
    const auto yuyv = [&](auto f, int strength) {
        return f(nullptr, c, nullptr, kWidth, kHeight, 2 * kWidth, y.data(), strength, nullptr, nullptr);
    };
    ASSERT_EQ(yuyv(KME_TonemapYUYV422, 20), TOV_OK);
    EXPECT_EQ(line(2), wanted);
    std::fill(y.begin(), y.end(), uint8_t{0});
    EXPECT_EQ(yuyv(KME_TonemapYUYV422_Local, 20) | yuyv(KME_TonemapYUYV422_stage1, 0) |
                  yuyv(KME_TonemapYUYV422_stage2, 0),
              TOV_OK);
    EXPECT_EQ(line(2), wanted);
}

TEST(Settings, ReachTheContext) {
    const Context c = test::makeContext(1024);
    EXPECT_EQ(c->modeValue, 1024);
    EXPECT_EQ(KME_SetRawBlack(c.get(), 64) | KME_SetSceneMode(nullptr, c.get(), 4) |
                  KME_SetBacklightPortrait(nullptr, c.get(), 1) |
                  KME_SetGhostSuppressionLevel(nullptr, c.get(), 3),
              TOV_OK);
    EXPECT_EQ(c->rawBlackLevel, 64);
    EXPECT_EQ(c->chromaMode, 4);
    EXPECT_EQ(c->ghostLevel, 3);
    // A missing context is reported as TOV_NO_MEMORY, by the setter as well as by the cleanup.
    EXPECT_EQ(KME_SetRawBlack(nullptr, 64), TOV_NO_MEMORY);
    EXPECT_EQ(KME_EXP_Uninit(nullptr, nullptr), TOV_NO_MEMORY);
}

TEST(Statistics, MeasureWholeFrames) {
    Flat f({100, 40, 200});
    KmeExpContext* const c = f.context.get();
    for (int k = 0; k < 3; ++k)
        EXPECT_NEAR(KME_CalEVAndYAverage(c, f.frames.data(), k, KME_Degamma_Table),
                    c->exposures.frameEvs[static_cast<size_t>(k)], 1e-6);
    EXPECT_EQ(c->blocks.blockGrid(1)[3], 40);
    uint32_t a[3][256], b[3][256];
    uint32_t *const histA[] = {a[0], a[1], a[2]}, *const histB[] = {b[0], b[1], b[2]};
    const uint8_t *const luma[] = {f.frames[0].planes[0], f.frames[1].planes[0], f.frames[2].planes[0]},
                         *const chroma[] = {f.frames[0].planes[1], f.frames[1].planes[1],
                                            f.frames[2].planes[1]};
    KME_CalUVHist(nullptr, c, histA, histB, luma, chroma, nullptr, 256, 192, 256, 256, 0, TOV_NV21);
    // One chroma sample for every 8 x 8 pixels makes 32 x 24 of them. The histograms start out
    // unset and are used again below, so each call has to clear them first.
    EXPECT_EQ(a[0][128], 32u * 24);
    // Of 185 rows the last one has colours only where each has its own.
    for (const auto& [format, rows] : {std::pair{TOV_NV21, 23u}, {TOV_LPI422H, 24u}}) {
        // Rows 0 to 184 in steps of 8 are 24, but half of 185 leaves only chroma rows 0 to 91, and
        // row 184 would need row 92. The chroma pitch of 0 reads the same row again and again, so
        // the short buffer also serves the layout with a chroma row for each luma row.
        KME_CalUVHist(nullptr, c, histA, histB, luma, chroma, nullptr, 256, 185, 256, 0, 0, format);
        EXPECT_EQ(a[0][128], 32 * rows) << std::hex << format;
    }
    // The upper half of the brightest frame turns white, and only 12 of the 24 sampled rows still
    // count for frame 1.
    std::fill_n(f.pixels[2].begin(), 256 * 96, uint8_t{240});
    KME_CalUVHist(nullptr, c, histA, histB, luma, chroma, nullptr, 256, 192, 256, 256, 0, TOV_NV21);
    EXPECT_EQ(b[1][128], 32u * 12) << "not where the brightest frame is white";
    double ev;
    std::vector<uint32_t> gray(4096);
    // All 100 pixels share one bin, for which the expected change of exposure is close to none.
    gray[3582] = 100;
    KME_CalExposureByMaxvalue(gray.data(), &ev, 100, 100);
    EXPECT_NEAR(ev, 0, 0.06);
}

}  // namespace
}  // namespace tov
