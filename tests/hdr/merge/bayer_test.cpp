/*
 * Merges three raw mosaics with Fusion and with the band function that also sets the tone, then
 * reads single samples of the picture. Mosaics builds flat frames whose red is 100 levels above
 * the other colours, with grids and weights that change nothing until a test alters them. Both
 * functions leave their picture in the first frame, where at() reads it. A test that merges twice
 * must therefore fill that frame again in between. Levels include a black level of 64, so 564
 * means 500 of light.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "support/fail.h"
#include "support/hdr/merge_scene.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr int kWidth = 96, kHeight = 64;

/// What a grid holds to bring light, the mean of 2 x 2 samples, to another.
int16_t change(int from, int to) {
    // 256 stands for no change, as when `from` equals `to`. The difference is one of table values,
    // so a grid entry is an offset there and not a factor on the light. The table is indexed by
    // four times a level.
    return static_cast<int16_t>(256 + KME_Gamma_Table8[4 * to] - KME_Gamma_Table8[4 * from]);
}

/// Three flat mosaics whose colours differ, with maps that are the same everywhere.
struct Mosaics {
    Mosaics() : scene(TOV_BAYER_RGGB, kWidth, kHeight) {
        KmeExpContext& c = *scene.context;
        for (int k = 0; k < 3; ++k) fill(k, 564);
        // Columns 16 to 79 and rows 8 to 55; the right and lower edges are outside.
        c.extent.cropBox = {16, 8, 80, 56};
        c.fusion.gridWidth = c.reducedWidth();
        c.fusion.gridHeight = c.reducedHeight();
        for (size_t i = 0; i < 3; ++i) {
            // Room for two more columns and rows than the grid has.
            c.fusion.fusionGrids[i] =
                Buf<int16_t>::zeroed(int64_t{c.fusion.gridWidth + 2} * (c.fusion.gridHeight + 2));
            std::fill(c.fusion.fusionGrids[i].begin(), c.fusion.fusionGrids[i].end(), int16_t{256});
        }
        // Each entry holds its own index, so the darkest frame's levels pass through unchanged.
        std::iota(c.fusion.darkGammaTable.begin(), c.fusion.darkGammaTable.end(), uint16_t{0});
        weigh({256, 0, 0});
    }
    void fill(int frame, int level) {
        auto* const p = reinterpret_cast<uint16_t*>(scene.frames[static_cast<size_t>(frame)].pixels.data());
        for (int i = 0; i < kWidth * kHeight; ++i) {
            // kWidth is even, so the parity of `i` is that of the column. Red sits where row and
            // column are both even.
            const bool red = i % 2 == 0 && i / kWidth % 2 == 0;
            p[i] = static_cast<uint16_t>(red ? level + 100 : level);
        }
    }
    // By role, not by frame: the second weight belongs to the darkest exposure, whose samples are
    // in frame 2. 256 is the whole.
    void weigh(std::array<int, 3> weights) {
        for (size_t i = 0; i < 3; ++i)
            std::fill(scene.context->cells.weightGrids[i].begin(), scene.context->cells.weightGrids[i].end(),
                      static_cast<int16_t>(weights[i]));
    }
    int at(int x, int y) const {
        return reinterpret_cast<const uint16_t*>(scene.frames[0].pixels.data())[y * kWidth + x];
    }
    test::MergeScene scene;
};

TEST(Mosaic, TakesTheMeanOfTheFrames) {
    Mosaics m;
    KmeExpContext& c = *m.scene.context;
    ASSERT_EQ(Fusion(nullptr, &c), TOV_OK);
    // Row and column are odd here, and both even at the next place, which is red.
    EXPECT_EQ(m.at(17, 9), 564);
    EXPECT_EQ(m.at(16, 8), 664);
    EXPECT_EQ(m.at(15, 20), 64) << "outside of what every frame covers";
    EXPECT_EQ(m.at(80, 20), 64);
    EXPECT_EQ(m.at(40, 7), 64);
    EXPECT_EQ(m.at(40, 56), 64);

    // The first merge has overwritten this frame, with 64 around the box.
    m.fill(0, 564);
    m.fill(2, 164);  // the darkest, four times as bright as it shows: half of that by its table
    // The darkest frame holds 100 of light and 200 in red, which is (3 * 100 + 200) / 4 = 125 on
    // average. The table takes 125 to 250 and the grid 250 to 500, so its colours count as 400 and
    // 800.
    c.fusion.darkGammaTable[KME_Gamma_Table8[4 * 125]] = KME_Gamma_Table8[4 * 250];
    std::fill(c.fusion.fusionGrids[kDarkest].begin(), c.fusion.fusionGrids[kDarkest].end(), change(250, 500));
    // A quarter of the reference and three quarters of the darkest: 64 + 425 = 489, and 64 + 750 =
    // 814 in red.
    m.weigh({64, 192, 0});
    ASSERT_EQ(Fusion(nullptr, &c), TOV_OK);
    EXPECT_NEAR(m.at(41, 21), 64 + (500 + 3 * 400) / 4, 5);
    EXPECT_NEAR(m.at(40, 20), 64 + (600 + 3 * 800) / 4, 10);
}

TEST(Mosaic, KeepsColoursWhereOneOfThemIsBurntOut) {
    Mosaics m;
    KmeExpContext& c = *m.scene.context;
    // Frame 0 will hold 859 of light and 959 in red, 884 on average, which the grid halves. The
    // weights leave the picture to this frame alone, so red from the darkest one can only come in
    // because red is at 1023, the top of 10 bits.
    std::fill(c.fusion.fusionGrids[kReference].begin(), c.fusion.fusionGrids[kReference].end(),
              change(884, 442));
    // At 279 the darkest frame has 215 and 315 in red, 240 on average. Doubled, that is close to
    // the reference's 442, so its red is used: 64 + 630. At 100 the doubled average is 122, far
    // from 442, and red stays half of the reference's 959.
    std::fill(c.fusion.fusionGrids[kDarkest].begin(), c.fusion.fusionGrids[kDarkest].end(), change(240, 480));
    const struct {
        int dark, red;                                       ///< of the darkest frame; the picture's
    } cases[] = {{279, 64 + 2 * 315}, {100, 64 + 959 / 2}};  // the second has something else there
    for (const auto& e : cases) {
        m.fill(0, 923);
        m.fill(2, e.dark);
        ASSERT_EQ(Fusion(nullptr, &c), TOV_OK);
        EXPECT_NEAR(m.at(41, 21), 64 + 859 / 2, 10);
        EXPECT_NEAR(m.at(40, 20), e.red, 10);
    }
}

/// Whatever lies in a cell gets so many levels more, which mean other gains for bright things than for dark
/// ones. Between cells they grow evenly.
TEST(Mosaic, ChangesEachPlaceByItsOwnLevel) {
    Mosaics m;
    KmeExpContext& c = *m.scene.context;
    auto* const samples = reinterpret_cast<uint16_t*>(m.scene.frames[0].pixels.data());
    // Stripes two columns wide, so the samples of one 2 x 2 square share a level while
    // neighbouring squares differ widely.
    const auto light = [](int x) { return x / 2 % 3 == 0 ? 80 : x / 2 % 3 == 1 ? 150 : 400; };
    for (int i = 0; i < kWidth * kHeight; ++i) samples[i] = static_cast<uint16_t>(64 + light(i % kWidth));
    for (int i = 0; i < c.fusion.gridWidth * c.fusion.gridHeight; ++i)
        c.fusion.fusionGrids[kReference][i] = static_cast<int16_t>(256 + 6 * (i % c.fusion.gridWidth));
    ASSERT_EQ(Fusion(nullptr, &c), TOV_OK);
    for (int y : {20, 21})
        for (int x = 16; x < 80; ++x) {
            // A cell is 8 samples wide and its entry holds 3.5 samples into it. The pair at column
            // 20 gets 6 * 16.5 / 8, about 12.4 more. The comparison is between table values, where
            // the change is the same for dark and bright stripes.
            const double more = 6 * (x / 2 * 2 - 3.5) / 8;
            EXPECT_NEAR(KME_Gamma_Table8[4 * (m.at(x, y) - 64)], KME_Gamma_Table8[4 * light(x)] + more, 3)
                << x;
        }
}

TEST(Mosaic, SetsTheToneByBands) {
    Mosaics m;
    KmeExpContext& c = *m.scene.context;
    const KmeBandRange band = {0, 0, kHeight, 0};
    uint8_t* frames[3];
    for (size_t k = 0; k < 3; ++k) frames[k] = m.scene.frames[k].pixels.data();
    const auto merge = [&](KmeProgressCallback progress) {
        return KME_CombineRAW10_BayerToneThread(nullptr, &band, &c, frames, kWidth, kHeight, 2 * kWidth,
                                                &c.extent.mergeRect.left, nullptr, nullptr, progress, nullptr,
                                                0);
    };
    // Nothing is prepared yet.
    EXPECT_EQ(merge(nullptr), TOV_NO_MEMORY);
    m.scene.prepare(false);
    m.scene.prepareTone(false);
    // Set after the two calls that prepare the scene, so that the gain is all that changes the
    // level.
    for (size_t i = 0; i < 3; ++i)
        std::fill(c.fusion.fusionGrids[i].begin(), c.fusion.fusionGrids[i].end(), int16_t{256});
    m.weigh({256, 0, 0});
    c.rawBlackLevel = 64;
    // A gain of 1024 gives 564 - 64 = 500, the light without the black level. 1536 gives 718, less
    // than one and a half times as much.
    for (const auto& [gain, level] : {std::pair{1024, 500}, {1536, 718}}) {
        m.fill(0, 564);
        c.tone.toneGainTable.fill(static_cast<uint16_t>(gain));
        ASSERT_EQ(merge(nullptr), TOV_OK);
        EXPECT_EQ(m.at(41, 21), level);
    }
    EXPECT_EQ(merge([](int32_t, int32_t, void*) { return 6; }), 6);
}

/// They have half as many bytes as mosaics.
TEST(Mosaic, LeavesFramesWithLumaAlone) {
    test::MergeScene s(TOV_NV21, kWidth, kHeight);
    // The context is prepared in full, which leaves the format as the reason to refuse.
    s.prepare(false);
    s.prepareTone(false);
    const std::vector<uint8_t> before = s.frames[0].pixels;
    EXPECT_EQ(Fusion(nullptr, s.context.get()), TOV_UNSUPPORTED);
    EXPECT_EQ(s.frames[0].pixels, before);
}

TEST(Mosaic, SaysWhenMemoryRunsOut) {
    Mosaics m;
    EXPECT_GE(test::failEachAllocation([&](auto fromHere) {
                  fromHere();
                  return Fusion(nullptr, m.scene.context.get());
              }),
              8);
}

}  // namespace
}  // namespace tov
