// The matcher with every method, on a pair that is hard for it: things of all sizes, blank areas, more to
// both sides of the second view, and feature matches of which some are wrong.
#include "engine/stereo/matcher.h"

#include <gtest/gtest.h>

#include <random>

#include "pictures/pictures.h"

namespace tov {
namespace {

constexpr int kWidth = 320, kHeight = 200, kMargin = 16, kTop = 10;
// The second view is 352 by 220: it reaches 16 columns and 10 rows beyond the first on each side.
constexpr int kWide = kWidth + 2 * kMargin, kHigh = kHeight + 2 * kTop;

// The second view is drawn from the first by moving pixels left by their disparity, so the truth
// is known and right or wrong feature matches can be made from it.
struct Pair {
    std::vector<uint8_t> main, aux = std::vector<uint8_t>(kWide * kHigh, 90);
    std::vector<ChromaPair> chroma;
    std::vector<int> disparity = std::vector<int>(kWidth * kHeight, 6);
    std::vector<PointMatch> chosen, everywhere;  ///< feature matches
    std::vector<RowSpan> rows;
    // These spans begin after they end, so the first row that covers a column sets both limits.
    std::vector<ColumnSpan> columns = std::vector<ColumnSpan>(kWidth, {kHeight, 0});

    Pair() {
        // The generator gives the same numbers with every standard library, which the
        // distributions of <random> don't promise; hence the plain remainder. A draw added or left
        // out changes the rest of the scene.
        std::mt19937 random(3);
        const auto below = [&](int limit) {
            return static_cast<int>(random() % static_cast<unsigned>(limit));
        };
        for (int i = 0; i < 60; ++i) {
            // The first 20 things are 2 to 91 wide, the others 2 to 13; every third is at most 9
            // high. Disparities are drawn from -8 to 35.
            const int left = below(kWidth), top = below(kHeight), width = 2 + below(i < 20 ? 90 : 12),
                      height = 2 + below(i % 3 ? 60 : 8), d = below(44) - 8;
            // The larger disparity wins, as near things hide far ones. Those below the
            // background's 6 leave no trace, so the scene holds 6 to 35.
            for (int y = top; y < std::min(top + height, kHeight); ++y)
                for (int x = left; x < std::min(left + width, kWidth); ++x) at(x, y) = std::max(at(x, y), d);
        }
        std::vector<int> nearest(aux.size(), -kWidth);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                // Blank tiles of 40 by 50 have a slow ramp from 100 to 119 in place of noise, so
                // there is hardly any texture to match.
                const bool blank = (x / 40 + y / 50) % 5 == 0;
                const int d = at(x, y), luma = blank ? 100 + x / 16 : 40 + below(120);
                main.push_back(static_cast<uint8_t>(luma));
                if (x % 2 == 0 && y % 2 == 0)
                    chroma.push_back({static_cast<uint8_t>(110 + d), static_cast<uint8_t>(120 + d / 2)});
                // A pixel at x = 0 with disparity 20 would land in column -4. Without the check of
                // the column it would be written to the end of the row above.
                const int column = x - d + kMargin, i = (y + kTop) * kWide + column;
                if (column < 0 || column >= kWide || nearest[i] >= d) continue;
                // When several pixels land on one place, the nearest stays, whatever order they
                // come in.
                nearest[i] = d;
                // Noise of 0 to 6 keeps the views from being equal; 159 + 6 still fits a byte.
                aux[i] = static_cast<uint8_t>(luma + below(7));
            }
        // Those in the middle of the range are right; the others count only when a rule is bent.
        addPoints(chosen, 120, {8, 17}, {20, kHeight - 20});
        // The shift of 4.2 makes true disparities of 14 to 17 look like 18.2 to 21.2.
        addPoints(chosen, 20, {14, 17}, {20, kHeight - 20}, 4.2f);
        // These are 3.5 rows off, and the next ones are exact but lie close to the upper edge.
        addPoints(chosen, 6, {26, 36}, {20, kHeight - 20}, 0, 3.5f);
        addPoints(chosen, 20, {22, 36}, {6, 14});
        for (int y = 6; y < kHeight; y += 9)
            for (int x = 30; x < kWidth; x += 14) {
                const auto px = static_cast<float>(x), py = static_cast<float>(y),
                           d = static_cast<float>(at(x, y));
                // Every second column is 3.5 off sideways and every fourth row 2.6 off in height.
                everywhere.push_back({px, py, px - d + (x % 4 ? 0 : 3.5f), py + (y % 4 ? 0 : 2.6f)});
            }
        for (int y = 0; y < kHeight; ++y) {
            // This cuts the upper left corner, 30 columns in row 0, and a slope at the lower
            // right: row 100 ends at 315.
            const int begin = std::max(0, 30 - y), end = std::min(kWidth, kWidth + 20 - y / 4);
            rows.push_back({static_cast<int16_t>(begin), static_cast<int16_t>(end)});
            for (int x = begin; x < end; ++x) {
                ColumnSpan& c = columns[x];
                // Rows come in rising order, so the last one seen is the end. A column's rows have
                // no gaps, which lets a single span describe them.
                c = {static_cast<int16_t>(std::min<int>(c.y_begin, y)), static_cast<int16_t>(y + 1)};
            }
        }
    }
    int& at(int x, int y) { return disparity[y * kWidth + x]; }
    // Both ends of the disparities count, but the last row of the range doesn't. That range must
    // end early enough for the look two rows down to stay in the picture.
    void addPoints(std::vector<PointMatch>& to, int most, Range disparities, Range within, float wrongX = 0,
                   float wrongY = 0) {
        for (int y = within.begin; y < within.end; y += 3)
            for (int x = 60; x < kWidth - 40 && most > 0; x += 5) {
                const int d = at(x, y);
                // Points are taken where the surface goes on to the right and below, not at its
                // edges.
                if (d < disparities.begin || d > disparities.end || d != at(x + 4, y) || d != at(x, y + 2))
                    continue;
                const auto px = static_cast<float>(x), py = static_cast<float>(y);
                to.push_back({px, py, px - static_cast<float>(d) - wrongX, py + wrongY});
                --most;
            }
    }
};

TEST(MatcherPictures, AllMethods) {
    const Pair pair;
    const struct {
        const char* name;
        int method, costKind;
        bool lowLight, spans;
        // Null runs the matcher without feature matches.
        std::vector<PointMatch> Pair::*points;
        float scale = 1;
    } cases[] = {{"blocks", 1, 3, true, false, &Pair::chosen},
                 {"regions", 2, 1, false, false, &Pair::everywhere},
                 {"regions-in-spans", 2, 1, true, true, &Pair::chosen},
                 {"semi-global", 3, 1, false, false, &Pair::everywhere},
                 {"semi-global-low-light", 3, 1, true, false, nullptr},
                 {"semi-global-in-spans", 3, 2, true, true, &Pair::chosen},
                 {"pyramid", 5, 1, false, false, &Pair::chosen},
                 {"small-pyramid", 5, 2, true, false, nullptr, 0.33f}};
    test::Pictures made("matcher");
    for (const auto& c : cases) {
        MatchingStageInput in;
        in.mainLuma = {pair.main.data(), kWidth, kHeight, kWidth};
        in.mainChroma = {pair.chroma.data(), kWidth / 2, kHeight / 2, kWidth};
        in.auxLuma = {pair.aux.data(), kWide, kHigh, kWide};
        // This is where the first view lies within the second, without the margins.
        in.placement = {kMargin, kTop, kMargin + kWidth, kTop + kHeight};
        in.lowLightMode = c.lowLight;
        in.minDisparityHint = 7;  // the farthest surface lies at 6
        in.maxDisparityHint = 16;
        if (c.points) {
            in.points = (pair.*c.points).data();
            in.pointCount = static_cast<int>((pair.*c.points).size());
        }
        if (c.spans) in.rowSpans = pair.rows.data(), in.columnSpans = pair.columns.data();
        MatcherParams params;
        ASSERT_EQ(stereoMatchParamsInit(params, c.method), Status::ok);
        params.costKind = c.costKind;
        // The other cases keep the scale that the init left.
        if (c.scale < 1) params.scaleRows = params.scaleCols = c.scale;
        // The range covers the scene's 6 to 35 with room on both sides.
        setDisparityRange(params, -8, 40);
        MatchingStageOutput result;
        // A failed run leaves nothing worth comparing, so the test ends here, before compare.
        ASSERT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::ok) << c.name;
        const std::string name = c.name;
        made.add(name, result.disparity);
        made.add(name + "-unchecked", result.second);
        made.add(name + "-confidence", result.confidence);
    }
    made.compare();
}

}  // namespace
}  // namespace tov
