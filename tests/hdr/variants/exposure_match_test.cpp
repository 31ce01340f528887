/*
 * Checks the table that maps the levels of one grey image to those of another, its use on an
 * image, and the histogram. Ramps with evenly spread levels make the right table a straight line
 * that can be worked out by hand. The table and the counts are buffers of 256 entries owned by the
 * caller, and the histogram adds to what it finds there.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <numeric>
#include <vector>

#include "tovalin/toolkit/hdr_merge.h"

namespace {

struct Gray {
    explicit Gray(std::vector<uint8_t> p)
        : pixels(std::move(p)),
          image{TOV_GRAY8,
                static_cast<int32_t>(pixels.size()) / 10,
                10,
                {pixels.data()},
                {static_cast<int32_t>(pixels.size()) / 10}} {}
    // Must stay declared before `image`, whose initializer reads its size and data.
    std::vector<uint8_t> pixels;
    __tag_PXFR_OFFSCREEN image;
};

/// All levels from `low` on, in equal parts.
Gray ramp(double low, double high) {
    // `high` itself is never reached: ramp(100, 160) ends at 159.
    std::vector<uint8_t> p(1000);
    for (size_t i = 0; i < p.size(); ++i)
        p[i] =
            static_cast<uint8_t>(low + (high - low) * static_cast<double>(i) / static_cast<double>(p.size()));
    return Gray(std::move(p));
}

std::array<uint8_t, 256> match(const Gray& source, const Gray& target) {
    std::array<uint8_t, 256> table{};
    // The target comes first in this call, the reverse of `match`.
    EXPECT_EQ(KME_GetMatchTable(nullptr, &target.image, &source.image, table.data()), TOV_OK);
    return table;
}

TEST(MatchTable, BringsOneExposureToAnother) {
    const Gray normal = ramp(20, 240), dark = ramp(10, 120);
    const auto same = match(normal, normal), brighter = match(dark, normal), darker = match(normal, dark);
    for (size_t v = 25; v < 215; ++v) EXPECT_NEAR(same[v], v, 1);
    // Dark levels 10 to 120 become 20 to 240, so 60 gives 120. The ends of the range are left out.
    for (size_t v = 12; v < 105; ++v) EXPECT_NEAR(brighter[v], 2 * v, 3) << v;
    for (size_t v = 25; v < 235; ++v) EXPECT_NEAR(darker[v], v / 2, 3) << v;
}

TEST(MatchTable, SurvivesBlackBesideWhite) {
    std::vector<uint8_t> halves(1000, 255);
    std::fill_n(halves.begin(), 250, uint8_t{0});
    const auto table = match(Gray(halves), ramp(100, 160));
    // The brightest source level meets the brightest target level, though no level between 0 and
    // 255 occurs.
    EXPECT_EQ(table[255], 159);
}

TEST(MatchTable, IsAppliedInPlace) {
    Gray g = ramp(0, 255);
    std::array<uint8_t, 256> invert;
    // Counting up from the back gives invert[v] = 255 - v.
    std::iota(invert.rbegin(), invert.rend(), uint8_t{0});
    const auto before = g.pixels;
    EXPECT_EQ(KME_LinearAdjustImage(nullptr, &g.image), TOV_OK);
    EXPECT_EQ(g.pixels, before);
    EXPECT_EQ(KME_AdjustImageByTable(&g.image, invert.data()), 1);
    for (size_t i = 0; i < before.size(); ++i) ASSERT_EQ(g.pixels[i], 255 - before[i]);
}

TEST(Histogram, CountsEveryNthPixel) {
    std::vector<uint8_t> pixels(20 * 10);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i);
    std::array<uint32_t, 256> counts{};
    CalHistogram(pixels.data(), 10, 17, 20, counts.data(), nullptr, 8);
    // The image has 10 rows of 17 pixels, 20 apart. Every eighth row and column leaves rows 0 and
    // 8 with columns 0, 8 and 16.
    for (size_t v = 0; v < 256; ++v)
        EXPECT_EQ(counts[v], v == 0 || v == 8 || v == 16 || v == 160 || v == 168 || v == 176) << v;
    const int32_t rect[] = {2, 1, 4, 2}, empty[] = {0, 5, 9, 5};
    CalHistogram(pixels.data(), 10, 17, 20, counts.data(), rect, 1);
    CalHistogram(pixels.data(), 10, 17, 20, counts.data(), empty, 1);
    EXPECT_EQ(counts[22] + counts[23], 2u);
    // Six pixels from the first call, two from the rectangle and none from the empty one, as the
    // counts are never reset.
    EXPECT_EQ(std::accumulate(counts.begin(), counts.end(), 0u), 8u);
}

}  // namespace
