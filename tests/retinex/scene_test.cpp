#include "retinex/scene.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "picture.h"
#include "retinex/histogram.h"
#include "retinex/light_tables.h"

namespace tov {
namespace {

using test::Picture;
using test::Yuv;

_tag_KDLSCENEINFO measured(Picture& picture, SceneMeasure how, _tag_KDLSCENEINFO scene = {}) {
    EXPECT_EQ(kdlGetSceneLuminance(picture.image, how, scene), Status::ok);
    return scene;
}

TEST(SceneLuminance, FindsOutHowMuchLightIsMissing) {
    const struct {
        const char* name;
        int dark, bright;  ///< the left and the right half
        int luma, colours, target;
    } cases[] = {
        {"dark", 40, 40, 50, 80, 17408},
        {"grey", 128, 128, 0, 0, 17408},
        {"half dark, peaks far apart", 30, 200, 10, 66, 17408 - 256 * 17},
        {"black: below what can be lit", 1, 1, 0, 0, 17408},
    };
    for (const auto& c : cases) {
        Picture picture(KDL_NV12, 64, 64);
        picture.fill([&](int x, int) { return Yuv{x < 32 ? c.dark : c.bright, 128, 128}; });
        const _tag_KDLSCENEINFO luma = measured(picture, SceneMeasure::luma);
        EXPECT_EQ(luma.strengthPercent, c.luma) << c.name;
        EXPECT_EQ(luma.targetLuma, c.target) << c.name;
        _tag_KDLSCENEINFO asked;
        asked.saturation = 33;  // no stretched range
        EXPECT_EQ(measured(picture, SceneMeasure::colours, asked).strengthPercent, c.colours) << c.name;
    }
}

TEST(SceneLuminance, StretchesADullRangeAndRaisesContrast) {
    Picture picture(KDL_NV12, 256, 64);
    picture.fill([](int x, int) { return Yuv{20 + x * 180 / 255, 128, 128}; });
    const _tag_KDLSCENEINFO stretched = measured(picture, SceneMeasure::colours);
    EXPECT_EQ(stretched.lumaMap[20], 0);
    EXPECT_EQ(stretched.lumaMap[200], 255);
    EXPECT_EQ(stretched.lumaMap[110], 128);
    EXPECT_EQ(stretched.chromaMap[128], 128);
    EXPECT_GT(stretched.chromaMap[160], 170);
    EXPECT_EQ(measured(picture, SceneMeasure::luma).lumaMap[20], 20);

    // Black alone doesn't fill the range.
    picture.fill([](int x, int) { return Yuv{x * 180 / 255, 128, 128}; });
    EXPECT_EQ(measured(picture, SceneMeasure::colours).lumaMap[180], 255);

    picture.fill([](int x, int) { return Yuv{20 + x * 180 / 255, 128, 128}; });
    _tag_KDLSCENEINFO steep;
    steep.contrastSlope = 192;
    steep = measured(picture, SceneMeasure::colours, steep);
    EXPECT_EQ(steep.lumaMap[80], 65);
    EXPECT_GT(steep.lumaMap[170], 185);
    for (size_t i = 1; i < 256; ++i) ASSERT_GE(steep.lumaMap[i], steep.lumaMap[i - 1]) << i;
}

TEST(SceneLuminance, LightsLessWhereFacesAreLitAlready) {
    Picture picture(KDL_NV12, 128, 128);
    picture.fill([](int x, int y) { return Yuv{x < 64 && y < 64 ? 150 : 40, 128, 128}; });
    _tag_KDLSCENEINFO scene;
    const int without = measured(picture, SceneMeasure::luma, scene).strengthPercent;
    scene.faceCount = 1;
    scene.faceRects[0] = {-1000, -1000, 64, 64};
    const _tag_KDLSCENEINFO lit = measured(picture, SceneMeasure::luma, scene);
    EXPECT_EQ(lit.strengthPercent, 2 * without / 3);
    EXPECT_LT(lit.toneGain[40], 17900);
    scene.faceRects[0] = {64, 64, 2000000000, 128};
    EXPECT_EQ(measured(picture, SceneMeasure::luma, scene).strengthPercent, without) << "a face in the dark";
}

TEST(SceneLuminance, IgnoresFacesInPicturesThatAreOnlyMeasured) {
    for (const int64_t format : {KDL_NV12, KDL_Y8_PACKED}) {
        Picture picture(format, 256, 256);
        picture.fill([](int x, int y) { return Yuv{x < 128 && y < 128 ? y * 110 / 128 : 200, 128, 128}; });
        _tag_KDLSCENEINFO scene;
        scene.faceCount = 1;
        scene.faceRects[0] = {0, 0, 128, 128};
        EXPECT_EQ(measured(picture, SceneMeasure::luma, scene).strengthPercent == 0, format == KDL_Y8_PACKED);
    }
}

TEST(LightGains, RiseSmoothlyToTheirLimitsAndStayWithinThem) {
    for (const double strength : {0.0, 0.3, 1.0, 2.5, 10.0}) {
        const LightGains gains(nullptr, strength);
        ASSERT_TRUE(gains);
        EXPECT_EQ(gains[0], 256);
        for (int d = -32767; d < 32768; ++d) ASSERT_GE(gains[d], gains[d - 1]) << strength << " at " << d;
        EXPECT_EQ(gains[1 << 20], std::min(32767.0, std::floor(256 * std::exp(1.33 * strength)))) << strength;
        EXPECT_GE(gains[-(1 << 20)], 230);
    }
}

}  // namespace
}  // namespace tov
