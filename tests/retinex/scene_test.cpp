/*
 * Paints synthetic pictures of known brightness and checks what kdlGetSceneLuminance makes of
 * them: the strength of the lighting, the target and the maps for luma and chroma. A scene carries
 * wishes in, such as faces, saturation or a contrast slope, and results out, and measured() wraps
 * that exchange. SceneMeasure::luma leaves the range of levels alone, while SceneMeasure::colours
 * may stretch it, so several tests run both. The histogram's peakSpread and the LightGains table
 * are also tested directly, without a picture.
 */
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

// Takes the scene by value, so the caller's own stays as it was and can be measured again with one
// wish changed.
_tag_KDLSCENEINFO measured(Picture& picture, SceneMeasure how, _tag_KDLSCENEINFO scene = {}) {
    EXPECT_EQ(kdlGetSceneLuminance(picture.image, how, scene), Status::ok);
    return scene;
}

TEST(SceneLuminance, FindsOutHowMuchLightIsMissing) {
    // In the half dark case the peaks at 30 and 200 lie 170 levels apart. That counts as 170 * 200
    // / 255 = 133 percent, and 133 * 50 / 100 gives the 66 for colours.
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
    // The levels run from 20 to 200, so 110 goes to (110 - 20) * 255 / 180 = 127.5, rounded up.
    EXPECT_EQ(stretched.lumaMap[110], 128);
    EXPECT_EQ(stretched.chromaMap[128], 128);
    // The factor of the luma range, 255 / 180, would take 160 to about 173, while the neutral 128
    // has to stay where it is.
    EXPECT_GT(stretched.chromaMap[160], 170);
    EXPECT_EQ(measured(picture, SceneMeasure::luma).lumaMap[20], 20);

    // Black alone doesn't fill the range.
    picture.fill([](int x, int) { return Yuv{x * 180 / 255, 128, 128}; });
    EXPECT_EQ(measured(picture, SceneMeasure::colours).lumaMap[180], 255);

    picture.fill([](int x, int) { return Yuv{20 + x * 180 / 255, 128, 128}; });
    _tag_KDLSCENEINFO steep;
    steep.contrastSlope = 192;
    steep = measured(picture, SceneMeasure::colours, steep);
    // The range alone would take 80 to (80 - 20) * 255 / 180 = 85; the slope pushes it further
    // from the middle.
    EXPECT_EQ(steep.lumaMap[80], 65);
    EXPECT_GT(steep.lumaMap[170], 185);
    // However steep the contrast, a brighter level must not come out darker than the one below it.
    for (size_t i = 1; i < 256; ++i) ASSERT_GE(steep.lumaMap[i], steep.lumaMap[i - 1]) << i;
}

TEST(SceneLuminance, LightsLessWhereFacesAreLitAlready) {
    Picture picture(KDL_NV12, 128, 128);
    picture.fill([](int x, int y) { return Yuv{x < 64 && y < 64 ? 150 : 40, 128, 128}; });
    _tag_KDLSCENEINFO scene;
    const int without = measured(picture, SceneMeasure::luma, scene).strengthPercent;
    scene.faceCount = 1;
    // Reaches far beyond the top left corner; what remains inside the picture is exactly the lit
    // quarter.
    scene.faceRects[0] = {-1000, -1000, 64, 64};
    const _tag_KDLSCENEINFO lit = measured(picture, SceneMeasure::luma, scene);
    EXPECT_EQ(lit.strengthPercent, 2 * without / 3);
    EXPECT_LT(lit.toneGain[40], 17900);
    // Now the face is the dark quarter at the bottom right, with an edge near the limit of 32
    // bits, and the strength must be that without a face.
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
        // One comparison holds both expectations: the dark face leads to some lighting in NV12 and
        // to none in KDL_Y8_PACKED.
        EXPECT_EQ(measured(picture, SceneMeasure::luma, scene).strengthPercent == 0, format == KDL_Y8_PACKED);
    }
}

/// Of triangles, or of piles on a single level where `width` is 1.
LightHistogram peaks(std::initializer_list<std::array<int, 3>> levelsHeightsWidths) {
    // Shapes that overlap add up. {60, 150, 30} fills levels 31 to 89, with 150 at 60, 145 at 59
    // and 5 at 31.
    LightHistogram h{};
    for (const auto& [level, height, width] : levelsHeightsWidths)
        for (int i = std::max(level - width + 1, 0); i < std::min(level + width, 256); ++i)
            h[static_cast<size_t>(i)] += height - height * std::abs(i - level) / width;
    return h;
}

TEST(PeakSpread, IsHowFarShadowsAndLightLieApart) {
    // The distance counts in 200ths of the full range: 140 levels give 140 * 200 / 255 = 109.8, so
    // 110, and 255 levels give 200. Without a fitting pair of peaks the answer is 100, which
    // changes nothing when it is used as a percentage.
    EXPECT_EQ(peakSpread(peaks({{60, 150, 30}, {200, 150, 30}})), 110);
    EXPECT_EQ(peakSpread(peaks({{15, 400, 1}, {60, 150, 30}, {200, 150, 30}})), 110) << "a thin one";
    EXPECT_EQ(peakSpread(peaks({{0, 1000, 1}, {128, 300, 1}, {255, 1000, 1}})), 200) << "at both ends";
    EXPECT_EQ(peakSpread(peaks({{60, 150, 30}, {130, 150, 30}})), 100) << "neither dark nor bright";
    EXPECT_EQ(peakSpread(peaks({{60, 150, 30}, {200, 20, 30}})), 100) << "a weak one";
}

TEST(SceneLuminance, LightsShadowsBesideALargeWindow) {
    Picture half(KDL_NV12, 128, 128), third(KDL_NV12, 100, 100);
    half.fill([](int x, int) { return Yuv{x < 64 ? 40 : 230, 128, 128}; });
    third.fill([](int x, int) { return Yuv{x < 30 ? 40 : 230, 128, 128}; });
    EXPECT_EQ(measured(half, SceneMeasure::luma).strengthPercent, 50) << "though it is bright on the whole";
    _tag_KDLSCENEINFO scene;
    scene.saturation = 33;  // or the range would be stretched
    // The peaks are 190 levels apart; the mean of `third` leans to the bright end, which counts as 2^-0.4.
    EXPECT_EQ(measured(half, SceneMeasure::colours, scene).strengthPercent, 149 * 50 / 100);
    // 30 of 100 columns are dark, and 30 * 0.758 = 22.7 is rounded to 23; with the spread, 149 *
    // 23 / 100 makes 34.
    EXPECT_EQ(measured(third, SceneMeasure::colours, scene).strengthPercent, 149 * 23 / 100);
}

TEST(SceneLuminance, GivesUpOnePixelInTenThousand) {
    Picture picture(KDL_NV12, 128, 128);
    // Of 3 x 16384 samples 5 may be lost at either end: one pixel, not two.
    picture.fill([](int x, int y) {
        // Grey pixels count once in each of three channels. Losing 2 costs 3 samples, but losing
        // both tens as well would cost 9, so the range begins at 10; in the same way it ends at
        // 245.
        const int ends[] = {2, 10, 10, 245, 245, 253};
        return Yuv{y == 0 && x < 6 ? ends[x] : 60 + x, 128, 128};
    });
    const _tag_KDLSCENEINFO scene = measured(picture, SceneMeasure::colours);
    for (const auto& [level, mapped] : {std::pair{10, 0}, {11, 1}, {128, 128}, {244, 254}, {245, 255}})
        EXPECT_EQ(scene.lumaMap[static_cast<size_t>(level)], mapped) << level;
}

TEST(SceneLuminance, BendsASteepLineAtBothEnds) {
    Picture picture(KDL_NV12, 64, 64);
    picture.fill([](int, int) { return Yuv{128, 128, 128}; });
    _tag_KDLSCENEINFO scene;
    // A line of slope 192 / 128 = 1.5 through (128, 128) reaches 0 at 128 - 128 / 1.5 = 42.7 and
    // 255 at 128 + 127 / 1.5 = 212.7. A picture of a single level offers no range to stretch, so
    // both measures must give the same map.
    scene.contrastSlope = 192;
    // Half way along the curves, whose corners are where the line ends: (43, 0) and (213, 255).
    for (const SceneMeasure how : {SceneMeasure::luma, SceneMeasure::colours}) {
        const auto map = measured(picture, how, scene).lumaMap;
        EXPECT_EQ(map[54], 33);
        EXPECT_EQ(map[128], 128);
        EXPECT_EQ(map[202], 223);
    }
}

TEST(LightGains, RiseSmoothlyToTheirLimitsAndStayWithinThem) {
    for (const double strength : {0.0, 0.3, 1.0, 2.5, 10.0}) {
        const LightGains gains(strength);
        ASSERT_TRUE(gains);
        EXPECT_EQ(gains[0], 256);
        for (int d = -32767; d < 32768; ++d) ASSERT_GE(gains[d], gains[d - 1]) << strength << " at " << d;
        // An index far outside 16 bits gets the gain at the end of the table. For strength 1 that
        // is 256 * e^1.33 = 967.9, cut to 967; for strength 10 the limit of 32767 applies.
        EXPECT_EQ(gains[1 << 20], std::min(32767.0, std::floor(256 * std::exp(1.33 * strength)))) << strength;
        EXPECT_GE(gains[-(1 << 20)], 230);
    }
}

}  // namespace
}  // namespace tov
