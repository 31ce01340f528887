/*
 * Checks the tables that map the levels of one exposure to those of another, built from two
 * histograms of the same number of pixels. A synthetic histogram is made by sending an even ramp
 * through a curve, so the right table is the inverse of a known function. The tests cover the fine
 * curve, the coarser one through deciles that replaces it when there are too few levels, and the
 * options that bend or limit that one.
 */
#include "hdr/align/match_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tovalin/toolkit/hdr_alignment.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr int kPixels = 100000;

/// Every level as often as the next, after `curve`.
template <class Curve>
HdrHistogram histogram(Curve curve) {
    HdrHistogram h{};
    for (int i = 0; i < kPixels; ++i) {
        // The ramp ends just below 255 and is rounded down, so the plain one leaves level 255
        // empty and has 254 as its highest. The counts always sum to kPixels, the total that is
        // passed along with them.
        ++h[static_cast<size_t>(std::clamp(curve(255.0 * i / kPixels), 0.0, 255.0))];
    }
    return h;
}

HdrLevelTable byDeciles(const HdrHistogram& from, const HdrHistogram& to, int curveMode = 0,
                        bool brightToIdentity = false) {
    HdrLevelTable table{};
    KME_GetMatchTableY(table.data(), from.data(), to.data(), kPixels, curveMode, brightToIdentity);
    return table;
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
            // The table leads from dark to bright: for half the value, x = 100 lies at level 50 of
            // the dark frame, and table[50] must be near 100.
            EXPECT_NEAR(table[level], x, 6) << c.what;
        }
    }
}

TEST(HdrMatchTable, JoinsDecilesByLines) {
    const HdrHistogram dark = histogram([](double x) { return x / 2; }),
                       bright = histogram([](double x) { return x; });
    const HdrLevelTable table = byDeciles(dark, bright);
    for (size_t i = 0; i < 128; ++i) EXPECT_NEAR(table[i], 2 * static_cast<double>(i), 2);
    // The dark frame ends at level 127. Levels above it get the bright frame's highest, 254.
    EXPECT_EQ(table[200], 254) << "nothing of the dark frame lies there";
}

TEST(HdrMatchTable, CopesWithFewLevels) {
    const HdrHistogram spread = histogram([](double x) { return x; });
    HdrHistogram white{};
    white[255] = kPixels;
    HdrLevelTable curve;
    // With all pixels on one level there is no curve to find. The table is then unset, and
    // matchBrightness has to give what the deciles give.
    EXPECT_FALSE(KME_GetMatchTableByHist(white, spread, kPixels, curve));
    EXPECT_EQ(matchBrightness(white, spread, kPixels), byDeciles(white, spread));

    // The third decile ends at the top already, and no slope follows.
    HdrHistogram dark{}, bright{};
    // Levels 0 and 1 hold a tenth of the pixels each, so the first two deciles pair 0 with 50 and
    // 1 with 60.
    dark[0] = dark[1] = bright[50] = bright[60] = kPixels / 10;
    dark[255] = bright[255] = kPixels * 8 / 10;
    const HdrLevelTable table = byDeciles(dark, bright);
    EXPECT_EQ(table[0], 50);
    EXPECT_EQ(table[1], 60);
    EXPECT_EQ(table[255], 255);
}

TEST(HdrMatchTable, ExportedCurveIsTheSame) {
    const HdrHistogram dark = histogram([](double x) { return x / 2; }),
                       bright = histogram([](double x) { return x; });
    HdrLevelTable curve, exported;
    ASSERT_TRUE(KME_GetMatchTableByHist(dark, bright, kPixels, curve));
    // The leading :: picks the exported function, which takes plain pointers with the table first
    // and returns 0 for success, where the other returns true.
    EXPECT_EQ(::KME_GetMatchTableByHist(exported.data(), dark.data(), bright.data(), kPixels), 0);
    EXPECT_EQ(exported, curve);
}

TEST(HdrMatchTable, BendsHighlightsBackToWhereTheyWere) {
    // Darker in the highlights than the source: the table follows, or returns to the diagonal.
    const HdrHistogram source = histogram([](double x) { return x; }),
                       darker = histogram([](double x) { return x < 128 ? x : 128 + (x - 128) / 2; });
    const HdrLevelTable followed = byDeciles(source, darker), bent = byDeciles(source, darker, 0, true);
    // 235 becomes 128 + 107 / 2 = 181. At 250 the followed table would give about 189, so a value
    // above 220 shows the way back to the diagonal, which leaves level 200 untouched.
    EXPECT_NEAR(followed[235], 181, 2);
    EXPECT_GT(bent[250], 220);
    EXPECT_EQ(followed[200], bent[200]);
}

TEST(HdrMatchTable, LimitsTheSlopeBetweenDeciles) {
    int32_t src[11], ref[11];
    const auto restore = [&] {
        for (int k = 0; k <= 10; ++k) {
            src[k] = 10 * k;
            // The reference jumps from 40 to 150 between entries 4 and 5, while the source steps
            // by 10. Both arrays are filled anew before each call because the correction changes
            // them in place.
            ref[k] = k < 5 ? 10 * k : std::min(10 * k + 100, 255);
        }
    };
    restore();
    KME_CorrectCurveY(src, ref, 1);
    EXPECT_EQ(ref[5], 80) << "four times as steep as the source's step of 10";
    restore();
    KME_CorrectCurveY(src, ref, 2);
    // Mode 1 keeps the dark side and lowers the upper entry to 40 + 4 * 10 = 80. Mode 2 keeps the
    // bright side and lifts the lower one to 150 - 4 * 10 = 110.
    EXPECT_EQ(ref[4], 110);
    // That may leave the darkest levels without a decile.
    const HdrLevelTable table = byDeciles(histogram([](double x) { return 90 + 165 * x / 255; }),
                                          histogram([](double x) { return 40 * x / 255; }), 2);
    EXPECT_TRUE(std::is_sorted(table.begin(), table.end())) << "black stays black";
}

}  // namespace
}  // namespace tov
