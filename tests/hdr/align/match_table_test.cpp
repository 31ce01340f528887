#include "hdr/align/match_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace tov {
namespace {

constexpr int kPixels = 100000;

/// Every level as often as the next, after `curve`.
template <class Curve>
HdrHistogram histogram(Curve curve) {
    HdrHistogram h{};
    for (int i = 0; i < kPixels; ++i) {
        ++h[static_cast<size_t>(std::clamp(curve(255.0 * i / kPixels), 0.0, 255.0))];
    }
    return h;
}

TEST(HdrMatchTable, FindsTheCurveBetweenTwoExposures) {
    const HdrHistogram bright = histogram([](double x) { return x; });
    const struct {
        const char* what;
        double (*dark)(double);
    } curves[] = {{"the same", [](double x) { return x; }},
                  {"half the value", [](double x) { return x / 2; }},
                  {"a bent one", [](double x) { return 255 * std::pow(x / 255, 1.5); }}};
    for (const auto& c : curves) {
        const HdrLevelTable table = matchBrightness(histogram(c.dark), bright, kPixels);
        EXPECT_TRUE(std::is_sorted(table.begin(), table.end())) << c.what;
        for (int x = 30; x < 250; x += 5) {
            const auto level = static_cast<size_t>(c.dark(x));
            EXPECT_NEAR(table[level], x, 6) << c.what;
        }
    }
}

TEST(HdrMatchTable, JoinsDecilesByLines) {
    const HdrHistogram dark = histogram([](double x) { return x / 2; }),
                       bright = histogram([](double x) { return x; });
    const HdrLevelTable table = KME_GetMatchTableY(dark, bright, kPixels);
    for (size_t i = 0; i < 128; ++i) EXPECT_NEAR(table[i], 2 * static_cast<double>(i), 2);
    EXPECT_EQ(table[200], 254) << "nothing of the dark frame lies there";
}

TEST(HdrMatchTable, CopesWithFewLevels) {
    const HdrHistogram spread = histogram([](double x) { return x; });
    HdrHistogram white{};
    white[255] = kPixels;
    HdrLevelTable curve;
    EXPECT_FALSE(KME_GetMatchTableByHist(white, spread, kPixels, curve));
    EXPECT_EQ(matchBrightness(white, spread, kPixels), KME_GetMatchTableY(white, spread, kPixels));

    // The third decile ends at the top already, and no slope follows.
    HdrHistogram dark{}, bright{};
    dark[0] = dark[1] = bright[50] = bright[60] = kPixels / 10;
    dark[255] = bright[255] = kPixels * 8 / 10;
    const HdrLevelTable table = KME_GetMatchTableY(dark, bright, kPixels);
    EXPECT_EQ(table[0], 50);
    EXPECT_EQ(table[1], 60);
    EXPECT_EQ(table[255], 255);
}

}  // namespace
}  // namespace tov
