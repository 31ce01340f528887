/*
 * Checks how dark and bright places are brought closer together: hdrLogGain gives each pixel a
 * gain in 1024ths of a natural logarithm, hdrFillLight tabulates the factor for a gain, and
 * lowPass smooths a plane. The contrast tests add the gain to 1024 * ln(light + 30) and judge that
 * sum, since the gain alone doesn't tell what remains visible.
 */
#include "hdr/fusion/local_gain.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "hdr/fusion/low_pass.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(FillLight, SaturatesOnBothSides) {
    const struct {
        int strength, gain, factor;
    } cases[] = {{0, 5000, 1024},     {-7, -5000, 1024}, {20, 0, 1024},           {20, 1, 1025},
                 {20, 512, 1347},     {20, 1024, 1579},  {20, 2048, 1724},        {20, 3551, 1743},
                 {20, 32767, 1743},   {20, -1, 1023},    {20, -1024, 664},        {20, -32768, 602},
                 {100, 32767, 14639}, {100, -32767, 72}, {1 << 30, 32767, 65535}, {1 << 30, -32767, 0}};
    // A strength of 0 or less gives 1024, a factor of 1, at the gains tried. At 20 the factor has
    // settled at 1743 by a gain of 3551; a huge strength stops at the ends of 16 bits, 65535 and
    // 0.
    for (const auto& c : cases) {
        const Buf<uint16_t> table = hdrFillLight(c.strength);
        ASSERT_TRUE(table);
        EXPECT_EQ(table[static_cast<uint16_t>(c.gain)], c.factor) << c.strength << " at " << c.gain;
    }
}

TEST(LocalGain, BringsEvenLightHalfWayToMiddleBrightness) {
    // Half of 1024 ln(767.28 / (light + 30)), and 512 more.
    const struct {
        uint16_t light;
        int gain;
    } cases[] = {{737, 492}, {30, 1796}, {4000, -357}};
    // From a light of 30 to one of 4000 the logarithm rises by 1024 * ln(4030 / 60) = 4308, while
    // the gain falls by 1796 + 357 = 2153, which is half of it.
    for (const auto& c : cases) {
        GuardedPlane<uint16_t> light(64, 48);
        GuardedPlane<int16_t> gain(64, 48);
        light.fill(c.light);
        ASSERT_EQ(hdrLogGain(nullptr, light, gain), Status::ok);
        const std::vector<int16_t> all = gain.pixels();
        EXPECT_TRUE(std::all_of(all.begin(), all.end(), [&](int g) { return g == c.gain; }))
            << c.light << " got " << all[0];
    }
}

/// How far the rows of stripes lie apart, in a column.
double contrast(Plane<const int16_t> plane, int x) {
    // Averages 20 pairs of an even row and the odd one below it, rows 20 to 59, which keeps clear
    // of the top and bottom of an 80-row plane.
    double sum = 0;
    for (int y = 20; y < 60; y += 2) sum += plane.at(x, y + 1) - plane.at(x, y);
    return sum / 20;
}

TEST(LocalGain, ShowsFaintDetailsAsWellAsStrongOnes) {
    test::Pool pool;
    GuardedPlane<uint16_t> light(200, 80);
    GuardedPlane<int16_t> gain(200, 80), result(200, 80);
    for (int y = 0; y < 80; ++y) {
        for (int x = 0; x < 200; ++x) {
            const int strength = x < 100 ? 30 : 400;
            light.plane().at(x, y) = static_cast<uint16_t>(600 + (y % 2 ? strength : -strength));
        }
    }
    ASSERT_EQ(hdrLogGain(pool, light, gain), Status::ok);
    for (int y = 0; y < 80; ++y) {
        for (int x = 0; x < 200; ++x) {
            result.plane().at(x, y) =
                static_cast<int16_t>(1024 * std::log(light.plane().at(x, y) + 30.0) + gain.plane().at(x, y));
        }
    }
    // The strong stripes run from 200 to 1000 and the faint ones from 570 to 630, each with 30
    // added. Their logarithms differ by 1.50 and 0.095, a ratio of about 15.7, which has to shrink
    // to less than half; the faint stripes must also come out stronger than they went in.
    const double before = std::log(1030.0 / 230) / std::log(660.0 / 600);
    EXPECT_LT(contrast(result, 180) / contrast(result, 20), before / 2);
    EXPECT_GT(contrast(result, 20), 1024 * std::log(660.0 / 600));
}

TEST(LocalGain, ShowsDetailsAlikeInSlightlyBrighterScenes) {
    // The mean logarithm crosses 0 at a light of 2004.
    constexpr int kWidth = 130, kHeight = 94;
    std::vector<double> shown;
    // Scaling the light hardly changes the contrast of the scene itself, so the spread of the
    // result has to stay within 5 % over the whole series. A jump where the mean changes sign
    // would break that.
    for (int light = 1700; light <= 2400; light += 25) {
        GuardedPlane<uint16_t> scene(kWidth, kHeight);
        GuardedPlane<int16_t> gain(kWidth, kHeight);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                scene.plane().at(x, y) = static_cast<uint16_t>(
                    light * ((x < kWidth / 2 ? 0.7 : 1.3) + ((x + y) % 2 ? 0.1 : -0.1)));
        ASSERT_EQ(hdrLogGain(nullptr, scene, gain), Status::ok);
        double sum = 0, squares = 0;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const double result = 1024 * std::log(scene.plane().at(x, y) + 30.0) + gain.plane().at(x, y);
                sum += result;
                squares += result * result;
            }
        const double mean = sum / (kWidth * kHeight);
        shown.push_back(std::sqrt(squares / (kWidth * kHeight) - mean * mean));
    }
    const auto [least, most] = std::minmax_element(shown.begin(), shown.end());
    EXPECT_LT(*most, *least * 1.05);
}

TEST(LowPass, KeepsLargeFormsAndTheMeanAlone) {
    const struct {
        int width, height;
        double detail;  ///< the share that stays: 0.9 times 0.65 for each further level
    } cases[] = {{250, 187, 0.068}, {125, 94, 0.104}, {64, 48, 0.161}};
    // Each doubling of the size adds a level: 64 x 48 keeps 0.9 * 0.65^4 = 0.161 of the detail,
    // 125 x 94 keeps 0.9 * 0.65^5 = 0.104. Neighbours differ by 1600 in the source, hence the
    // division below.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.width);
        GuardedPlane<int16_t> src(c.width, c.height), dst(c.width, c.height);
        for (int y = 0; y < c.height; ++y) {
            for (int x = 0; x < c.width; ++x) {
                const int form = x < c.width / 2 ? -3000 : -1000, detail = (x + y) % 2 ? 800 : -800;
                src.plane().at(x, y) = static_cast<int16_t>(form + detail);
            }
        }
        ASSERT_EQ(lowPass(src, dst), Status::ok);
        double sum = 0;
        for (const int16_t v : dst.pixels()) sum += v;
        EXPECT_NEAR(sum / (c.width * c.height), -2000, 60);
        const int y = c.height / 2, left = c.width / 8, right = c.width * 7 / 8;
        EXPECT_GT(dst.plane().at(right, y) - dst.plane().at(left, y), 1200);
        EXPECT_NEAR(std::abs(dst.plane().at(left, y) - dst.plane().at(left + 1, y)) / 1600.0, c.detail, 0.01);
    }
    // Around a mean of 0, and without pixels to halve.
    GuardedPlane<int16_t> balanced(66, 34), line(9, 1);
    for (int y = 0; y < 34; ++y)
        for (int x = 0; x < 66; ++x) balanced.plane().at(x, y) = static_cast<int16_t>(x < 33 ? 900 : -900);
    // Source and target are the same plane, which lowPass has to allow. The halves of 900 and -900
    // cancel out exactly, and 950 leaves little room for overshoot.
    ASSERT_EQ(lowPass(balanced, balanced), Status::ok);
    for (const int16_t v : balanced.pixels()) ASSERT_LE(std::abs(v), 950);
    // Copied first, as the call works in place; a plane one pixel high has to come back unchanged.
    const std::vector<int16_t> before = line.pixels();
    ASSERT_EQ(lowPass(line, line), Status::ok);
    EXPECT_EQ(line.pixels(), before);
}

}  // namespace
}  // namespace tov
