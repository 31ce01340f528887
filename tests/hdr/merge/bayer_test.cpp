#include <gtest/gtest.h>

#include "support/fail.h"
#include "support/hdr/merge_scene.h"

namespace tov {
namespace {

constexpr int kWidth = 96, kHeight = 64;

/// Three flat mosaics whose colours differ, with maps that are the same everywhere.
struct Mosaics {
    Mosaics() : scene(TOV_BAYER_RGGB, kWidth, kHeight) {
        KmeExpContext& c = *scene.context;
        for (int k = 0; k < 3; ++k) fill(k, 564);
        c.extent.cropBox = {16, 8, 80, 56};
        c.fusion.gridWidth = c.reducedWidth();
        c.fusion.gridHeight = c.reducedHeight();
        for (size_t i = 0; i < 3; ++i) {
            c.fusion.fusionGrids[i] =
                Buf<int16_t>::zeroed(int64_t{c.fusion.gridWidth + 2} * (c.fusion.gridHeight + 2));
            std::fill(c.fusion.fusionGrids[i].begin(), c.fusion.fusionGrids[i].end(), int16_t{128});
        }
        weigh({256, 0, 0});
    }
    void fill(int frame, int level) {
        auto* const p = reinterpret_cast<uint16_t*>(scene.frames[static_cast<size_t>(frame)].pixels.data());
        for (int i = 0; i < kWidth * kHeight; ++i) {
            const bool red = i % 2 == 0 && i / kWidth % 2 == 0;
            p[i] = static_cast<uint16_t>(red ? level + 100 : level);
        }
    }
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
    EXPECT_EQ(m.at(17, 9), 564);
    EXPECT_EQ(m.at(16, 8), 664);
    EXPECT_EQ(m.at(15, 20), 64) << "outside of what every frame covers";
    EXPECT_EQ(m.at(80, 20), 64);
    EXPECT_EQ(m.at(40, 7), 64);
    EXPECT_EQ(m.at(40, 56), 64);

    m.fill(0, 564);
    m.fill(2, 164);  // the darkest, four times as bright as it shows
    std::fill(c.fusion.fusionGrids[kDarkest].begin(), c.fusion.fusionGrids[kDarkest].end(), int16_t{512});
    m.weigh({64, 192, 0});
    ASSERT_EQ(Fusion(nullptr, &c), TOV_OK);
    EXPECT_EQ(m.at(41, 21), 64 + (500 + 3 * 400) / 4);
    EXPECT_EQ(m.at(40, 20), 64 + (600 + 3 * 800) / 4);
}

TEST(Mosaic, KeepsColoursWhereOneOfThemIsBurntOut) {
    Mosaics m;
    KmeExpContext& c = *m.scene.context;
    std::fill(c.fusion.fusionGrids[kReference].begin(), c.fusion.fusionGrids[kReference].end(), int16_t{64});
    std::fill(c.fusion.fusionGrids[kDarkest].begin(), c.fusion.fusionGrids[kDarkest].end(), int16_t{256});
    const struct {
        int dark, red;                                       ///< of the darkest frame; the picture's
    } cases[] = {{279, 64 + 2 * 315}, {100, 64 + 959 / 2}};  // the second has something else there
    for (const auto& e : cases) {
        m.fill(0, 923);
        m.fill(2, e.dark);
        ASSERT_EQ(Fusion(nullptr, &c), TOV_OK);
        EXPECT_EQ(m.at(41, 21), 64 + 859 / 2);
        EXPECT_EQ(m.at(40, 20), e.red);
    }
}

/// Shadows get four times their light, beside what stays as it is. The edge runs through a cell, whose gain
/// suits neither side.
TEST(Mosaic, DrawsNoRimsAlongEdges) {
    constexpr int kEdge = 44, kShadow = 100, kSun = 600;
    Mosaics m;
    KmeExpContext& c = *m.scene.context;
    auto* const samples = reinterpret_cast<uint16_t*>(m.scene.frames[0].pixels.data());
    for (int i = 0; i < kWidth * kHeight; ++i)
        samples[i] = static_cast<uint16_t>(64 + (i % kWidth < kEdge ? kShadow : kSun));
    for (int i = 0; i < c.fusion.gridWidth * c.fusion.gridHeight; ++i) {
        const int left = i % c.fusion.gridWidth * 8;
        c.fusion.fusionGrids[kReference][i] = left + 8 <= kEdge ? 512
                                              : left < kEdge ? 128 * (4 * kShadow + kSun) / (kShadow + kSun)
                                                             : 128;
    }
    ASSERT_EQ(Fusion(nullptr, &c), TOV_OK);
    for (int y : {20, 21})
        for (int x = 24; x < 72; ++x) {
            const int light = x < kEdge ? 4 * kShadow : kSun;
            EXPECT_NEAR(m.at(x, y), 64 + light, light / 20) << x;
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
    EXPECT_EQ(merge(nullptr), TOV_NO_MEMORY);
    m.scene.prepare(false);
    m.scene.prepareTone(false);
    for (size_t i = 0; i < 3; ++i)
        std::fill(c.fusion.fusionGrids[i].begin(), c.fusion.fusionGrids[i].end(), int16_t{128});
    m.weigh({256, 0, 0});
    c.rawBlackLevel = 64;
    for (const auto& [gain, level] : {std::pair{1024, 500}, {1536, 718}}) {
        m.fill(0, 564);
        c.tone.toneGainTable.fill(static_cast<uint16_t>(gain));
        ASSERT_EQ(merge(nullptr), TOV_OK);
        EXPECT_EQ(m.at(41, 21), level);
    }
    EXPECT_EQ(merge([](int32_t, int32_t, void*) { return 6; }), 6);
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
