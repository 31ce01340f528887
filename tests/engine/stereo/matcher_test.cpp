/*
 * Runs the whole matcher on pairs whose true disparities are known and measures how much of the
 * result is right. Most pairs are made by shifting random texture, and the last test photographs a
 * modelled room. A test fills the input and the parameters, runs the matcher and decodes the 8-bit
 * levels with the range returned beside them. Further tests cover the range proposed for the next
 * frame, regions given as spans, frames of extreme size, failing allocations and refused input.
 * Results are mostly judged by a fraction of right pixels, since the methods differ in detail.
 */
#include "engine/stereo/matcher.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "engine/stereo/coarse_levels.h"
#include "mat/box_filter.h"
#include "support/fail.h"
#include "support/pools.h"
#include "support/scene/scene.h"

namespace tov {
namespace {

constexpr int kWidth = 320, kHeight = 200;

/// Two textured planes, the nearer one a rectangle in the middle.
struct Pair {
    static constexpr int kFar = 12, kNear = 40;
    static constexpr __tag_rect kFront{130, 60, 230, 150};

    std::vector<uint8_t> main = std::vector<uint8_t>(kWidth * kHeight);
    std::vector<uint8_t> aux = std::vector<uint8_t>(kWidth * kHeight);
    // One neutral pair for 2 x 2 pixels, so colour tells nothing about where the planes are.
    std::vector<ChromaPair> chroma = std::vector<ChromaPair>(kWidth * kHeight / 4, {128, 128});

    Pair() {
        std::mt19937 random(5);
        const auto texture = [&](int low) {
            // Twice the width of the frame, because the auxiliary view reads up to column 319 + 40
            // of the texture.
            std::vector<uint8_t> t(kWidth * 2 * kHeight);
            for (auto& p : t) p = static_cast<uint8_t>(low + random() % 100);
            return t;
        };
        // The brightness ranges don't overlap: 20 to 119 behind, 140 to 239 in front.
        const auto far = texture(20), near = texture(140);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const auto at = [&](const std::vector<uint8_t>& t, int column) {
                    return t[y * kWidth * 2 + column];
                };
                main[y * kWidth + x] = inFront(x, y) ? at(near, x) : at(far, x);
                // What the main view has at x appears here at x minus its disparity. The front is
                // asked first, so it covers the plane behind it, as a nearer object would.
                aux[y * kWidth + x] = inFront(x + kNear, y) ? at(near, x + kNear) : at(far, x + kFar);
            }
    }
    static bool inFront(int x, int y) {
        return x >= kFront.left && x < kFront.right && y >= kFront.top && y < kFront.bottom;
    }
    // A far pixel is seen at x - 12 in the auxiliary view, where the front hides it if x + 28
    // falls on the rectangle. Beside the front these are columns 102 to 129. Columns 0 to 11 have
    // no counterpart in that view.
    static bool hidden(int x, int y) { return !inFront(x, y) && (inFront(x - kFar + kNear, y) || x < kFar); }

    // The planes point into the vectors of this object, which has to outlive them. The chroma
    // pitch is in bytes: 160 pairs of two bytes make 320.
    MatchingStageInput input() const {
        MatchingStageInput in;
        in.mainLuma = {main.data(), kWidth, kHeight, kWidth};
        in.auxLuma = {aux.data(), kWidth, kHeight, kWidth};
        in.mainChroma = {chroma.data(), kWidth / 2, kHeight / 2, kWidth};
        in.placement = {0, 0, kWidth, kHeight};
        return in;
    }
};

/// The fraction of visible pixels whose 8-bit disparity decodes to within a pixel of the truth, from which
/// all are `shift` away.
double rightPixels(const MatchingStageOutput& result, int shift = 0) {
    int right = 0, all = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const int truth = Pair::inFront(x, y) ? Pair::kNear : Pair::kFar;
            // Hidden pixels have no right answer from the pair. With a shift, those whose
            // counterpart lies at column 320 or later aren't judged either, such as x = 290 on the
            // far plane with a shift of 50, at column 328.
            if (Pair::hidden(x, y) || x - truth + shift >= kWidth) continue;
            ++all;
            const int level = result.disparity.row(y)[x];
            const double disparity = result.nextMinD + (255 - level) / 255.0 * result.nextNumD + shift;
            // Level 0 means that nothing was found. It counts as wrong here, so leaving pixels out
            // lowers the score.
            right += level && std::abs(disparity - truth) <= 1;
        }
    return static_cast<double>(right) / all;
}

TEST(Matcher, KnowsHowFarDisparitiesSpread) {
    const Pair pair;
    MatcherParams params;
    MatchingStageOutput placed, unplaced;
    MatchingStageInput in = pair.input();
    ASSERT_EQ(stereoMatcherRun(nullptr, in, params, placed), Status::ok);
    in.placement = {};  // both frames have one size
    ASSERT_EQ(stereoMatcherRun(nullptr, in, params, unplaced), Status::ok);
    EXPECT_TRUE(
        std::equal(placed.disparity.data, placed.disparity.data + kWidth * kHeight, unplaced.disparity.data));
    const int spread = placed.dispMax - placed.dispMin;
    // The spread is in sixteenths of a pixel. The planes are 28 apart, which makes 448, and one
    // pixel less is accepted.
    EXPECT_GE(spread, 16 * (Pair::kNear - Pair::kFar) - 16);
    // The comparison is strict: a spread isn't below itself, but it is below the next larger
    // number.
    EXPECT_FALSE(stereoMatcherRangeBelow(placed, spread));
    EXPECT_TRUE(stereoMatcherRangeBelow(placed, spread + 1));
}

TEST(Matcher, ProposesARangeWithRoomForTheNextFrame) {
    constexpr int kHigh = 40;
    std::vector<uint8_t> wide((kWidth + 30) * kHigh);
    std::mt19937 random(6);
    for (uint8_t& p : wide) p = static_cast<uint8_t>(random());
    const std::vector<ChromaPair> chroma(kWidth / 2 * kHigh / 2, {128, 128});
    const struct {
        int disparity, minD, nextMinD, nextNumD;
    } cases[] = {{4, 0, 0, 16}, {20, 0, 0, 32}, {4, -15, -11, 24}};
    for (const auto& c : cases) {
        MatchingStageInput in;
        in.mainLuma = {wide.data(), kWidth, kHigh, kWidth + 30};
        // Both views are windows onto the same noise, the second starting further right by the
        // disparity. The 30 spare columns keep the largest shift, 20, inside a row.
        in.auxLuma = {wide.data() + c.disparity, kWidth, kHigh, kWidth + 30};
        in.mainChroma = {chroma.data(), kWidth / 2, kHigh / 2, kWidth};
        MatcherParams params;
        params.minD = c.minD;
        params.numD = 48;
        MatchingStageOutput result;
        ASSERT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::ok);
        EXPECT_EQ(result.dispMax, 16 * c.disparity);
        // In the last case the next range holds -11 to 12, with 15 disparities below the 4 that
        // was found. In the first the same margin would go below 0, where the current range
        // starts, and the proposal stays at 0.
        EXPECT_EQ(std::pair(result.nextMinD, result.nextNumD), std::pair(c.nextMinD, c.nextNumD));
    }
}

TEST(Matcher, FindsTwoPlanes) {
    const Pair pair;
    test::Pool workers;
    const struct {
        int method, costKind;
    } cases[] = {{1, 3}, {2, 1}, {3, 1}, {3, 2}, {3, 3}, {3, 7}, {3, 8}, {5, 1}, {5, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "method " << c.method << ", cost " << c.costKind);
        MatcherParams params;
        ASSERT_EQ(stereoMatchParamsInit(params, c.method), Status::ok);
        params.costKind = c.costKind;
        setDisparityRange(params, 0, 60);
        MatchingStageOutput alone, shared;
        // Run on one thread and on a pool. Both have to be right, but they aren't compared with
        // each other.
        ASSERT_EQ(stereoMatcherRun(nullptr, pair.input(), params, alone), Status::ok);
        ASSERT_EQ(stereoMatcherRun(workers, pair.input(), params, shared), Status::ok);
        EXPECT_GT(rightPixels(alone), 0.95);
        EXPECT_GT(rightPixels(shared), 0.95);
    }
}

TEST(Matcher, WorksAtHalfTheSize) {
    const Pair pair;
    for (const int method : {1, 2, 3, 4, 5}) {
        MatcherParams params;
        ASSERT_EQ(stereoMatchParamsInit(params, method), Status::ok);
        // Results are still judged at the size and in the disparities of the frame, so the matcher
        // has to scale both back. A step of one at half the size is two pixels here, hence the
        // lower bar.
        params.scaleRows = params.scaleCols = 0.5f;
        setDisparityRange(params, 0, 60);
        MatchingStageOutput result;
        ASSERT_EQ(stereoMatcherRun(nullptr, pair.input(), params, result), Status::ok);
        EXPECT_GT(rightPixels(result), 0.9) << "method " << method;
    }
}

TEST(Matcher, PlansAsManyLevelsAsPictureAndRangeAllow) {
    const struct {
        int numD, width, height;
        float scale;
        int count, firstShift;
    } cases[] = {
        {128, 1000, 750, 1, 4, 1}, {48, 1000, 750, 1, 2, 1},    {128, 640, 360, 1, 4, 1},
        {128, 200, 100, 1, 3, 1},  {128, 200, 98, 1, 2, 1},     {128, 40, 30, 1, 1, 1},
        {15, 1000, 750, 1, 0, 1},  {128, 800, 600, 0.5f, 4, 2}, {128, 800, 600, 0.3f, 4, 2},
        {128, 3, 3, 0.25f, 0, 3},
    };
    // At full size, the cases fit a coarsest level of at least 8 disparities: 128 halved four
    // times is 8, 48 halved twice is 12 but a third time 6, and 15 falls to 7 at once. Small
    // pictures end the halving sooner. A scale of 0.3 starts at the same shift as 0.5, and 0.25
    // one later.
    for (const auto& c : cases) {
        const MatcherParams params{5, 1, 0, c.numD, c.scale, c.scale};
        const LevelPlan plan = planLevels(params, {c.width, c.height});
        EXPECT_EQ(plan.count, c.count) << c.width << " x " << c.height << ", " << c.numD << ", " << c.scale;
        EXPECT_EQ(plan.firstShift, c.firstShift) << c.scale;
    }
}

TEST(Matcher, SearchesAllThatFeaturesSuggest) {
    for (int smallest = -60; smallest <= 15; smallest += 5)
        for (int largest = std::max(smallest, 0); largest < 128; ++largest) {
            MatcherParams params;
            setDisparityRange(params, smallest, largest);
            ASSERT_LE(params.minD, smallest);
            // The range may miss the largest disparity when it already has 128 values, the most
            // the matcher accepts. From -60 to 127 would take 188, so the near end is given up and
            // the smallest is still covered.
            ASSERT_TRUE(params.minD + params.numD > largest || params.numD == 128)
                << smallest << ' ' << largest;
        }
}

TEST(Matcher, FindsNegativeDisparities) {
    // The auxiliary frame in the right part of a wider one, as if its camera were turned.
    constexpr int kShift = 50, kWide = kWidth + kShift;
    const Pair pair;
    std::vector<uint8_t> wide(kWide * kHeight, 90);
    // The view starts at column 50 of the wider one, which lowers disparities by 50: the far plane
    // is at -38 and the near one at -10. The columns before it are plain.
    for (int y = 0; y < kHeight; ++y) std::copy_n(&pair.aux[y * kWidth], kWidth, &wide[y * kWide + kShift]);
    MatchingStageInput in = pair.input();
    in.auxLuma = {wide.data(), kWide, kHeight, kWide};
    for (const int method : {1, 2, 3, 5}) {
        MatcherParams params;
        ASSERT_EQ(stereoMatchParamsInit(params, method), Status::ok);
        setDisparityRange(params, -45, 0);
        ASSERT_EQ(params.minD, -60);
        MatchingStageOutput result;
        ASSERT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::ok);
        // The shift is added to the decoded disparities, so they can be compared with the 12 and
        // 40 of the original pair.
        EXPECT_GT(rightPixels(result, kShift), 0.95) << "method " << method;
    }
}

/// Right feature matches all over the main view.
std::vector<PointMatch> makePoints() {
    std::vector<PointMatch> points;
    for (int y = 10; y < kHeight; y += 12)
        for (int x = 50; x < kWidth; x += 15) {
            // A pixel without a counterpart can't have a right match. Starting at column 50 also
            // keeps x - 40 inside the auxiliary view.
            if (Pair::hidden(x, y)) continue;
            const int disparity = Pair::inFront(x, y) ? Pair::kNear : Pair::kFar;
            points.push_back({static_cast<float>(x), static_cast<float>(y), static_cast<float>(x - disparity),
                              static_cast<float>(y)});
        }
    return points;
}

/// A near rectangle that looks like what is behind it. In low light a wrong colour says less, so pixels with
/// up to half of their surroundings far away are kept; by day they are specks.
TEST(Matcher, KeepsMoreInLowLight) {
    std::mt19937 random(9);
    std::vector<uint8_t> fine(kWidth * 2 * kHeight), texture(fine.size());
    for (uint8_t& p : fine) p = static_cast<uint8_t>(random() % 80);
    const Plane<uint8_t> from{fine.data(), kWidth * 2, kHeight, kWidth * 2};
    // Smoothing makes neighbouring pixels alike, which weakens the evidence that a disparity is
    // wrong.
    ASSERT_EQ(boxFilter(nullptr, from, {texture.data(), kWidth * 2, kHeight, kWidth * 2}, 2), Status::ok);
    Pair pair;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const auto at = [&](int column) { return texture[static_cast<size_t>(y * kWidth * 2 + column)]; };
            const auto i = static_cast<size_t>(y * kWidth + x);
            pair.main[i] = at(x);
            // Front and back take their pixels from one texture, so no change in brightness shows
            // where the rectangle begins.
            pair.aux[i] = at(x + (Pair::inFront(x + Pair::kNear, y) ? Pair::kNear : Pair::kFar));
        }
    MatchingStageInput in = pair.input();
    MatcherParams params;
    setDisparityRange(params, 0, 60);
    int kept[2] = {};
    for (const bool low : {false, true}) {
        in.lowLightMode = low;
        MatchingStageOutput result;
        ASSERT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::ok);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const int level = result.disparity.row(y)[x];
                const double disparity = result.nextMinD + (255 - level) / 255.0 * result.nextNumD;
                // Counts pixels of the rectangle that kept its own disparity. Those that were
                // dropped, or given that of the background, don't count.
                kept[low] += level && Pair::inFront(x, y) && std::abs(disparity - Pair::kNear) <= 1;
            }
    }
    // As the comparison is strict, low light must keep some pixels even if daylight keeps none.
    EXPECT_GT(kept[true], 5 * kept[false]);
}

TEST(Matcher, KeepsWhatFeatureMatchesConfirm) {
    const Pair pair;
    const std::vector<PointMatch> points = makePoints();
    MatchingStageInput in = pair.input();
    in.points = points.data();
    in.pointCount = static_cast<int>(points.size());
    // These hints span both planes, so the points agree with the expected range.
    in.minDisparityHint = Pair::kFar;
    in.maxDisparityHint = Pair::kNear;
    for (const int method : {1, 2, 3, 5}) {
        MatcherParams params;
        ASSERT_EQ(stereoMatchParamsInit(params, method), Status::ok);
        setDisparityRange(params, 0, 60);
        MatchingStageOutput result;
        ASSERT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::ok);
        EXPECT_GT(rightPixels(result), 0.95) << "method " << method;
    }
}

/// Points stand out in the frame as it is. Smoothed for the costs, this texture has too little contrast for
/// that, and the small thing that is nearer than expected would go.
TEST(Matcher, JudgesFeatureMatchesByTheFrameItself) {
    const auto near = [](int x, int y) { return 130 <= x && x < 230 && 70 <= y && y < 115; };
    Pair pair;
    std::mt19937 random(3);
    std::vector<uint8_t> texture(kWidth * 2 * kHeight);
    for (uint8_t& p : texture) p = static_cast<uint8_t>(random() % 100);
    const auto at = [&](int x, int y) { return texture[static_cast<size_t>(y * kWidth * 2 + x)]; };
    std::vector<PointMatch> points;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const auto i = static_cast<size_t>(y * kWidth + x);
            pair.main[i] = at(x, y);
            pair.aux[i] = at(x + (near(x + Pair::kNear, y) ? Pair::kNear : Pair::kFar), y);
            const int disparity = near(x, y) ? Pair::kNear : Pair::kFar;
            // One point per 10 x 10 pixels. The first column is 55, which leaves 55 - 40 = 15 for
            // the nearer thing in the auxiliary view.
            if (x % 10 == 5 && y % 10 == 5 && x > 50)
                points.push_back({static_cast<float>(x), static_cast<float>(y),
                                  static_cast<float>(x - disparity), static_cast<float>(y)});
        }
    MatchingStageInput in = pair.input();
    in.points = points.data();
    in.pointCount = static_cast<int>(points.size());
    // The hints name the far plane alone, so the small thing at 40 lies outside what they
    // announce. The points on it are what speaks for keeping it.
    in.minDisparityHint = in.maxDisparityHint = Pair::kFar;
    MatcherParams params;
    ASSERT_EQ(stereoMatchParamsInit(params, 2), Status::ok);
    setDisparityRange(params, 0, 60);
    MatchingStageOutput result;
    ASSERT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::ok);
    // Rounds sixteenths to whole pixels: 632 to 647 give 40. If the small thing were dropped, the
    // largest disparity would be near 12.
    EXPECT_EQ((result.dispMax + 8) >> 4, Pair::kNear);
}

TEST(Matcher, ReportsMissingMemory) {
    const Pair pair;
    const std::vector<PointMatch> points = makePoints();
    MatchingStageInput in = pair.input();
    in.points = points.data();
    in.pointCount = static_cast<int>(points.size());
    // The spans cover the full frame, so both rounds have the same work to do, but the second goes
    // through the code for regions.
    const std::vector<RowSpan> rows(kHeight, {0, kWidth});
    const std::vector<ColumnSpan> columns(kWidth, {0, kHeight});
    for (const int method : {1, 2, 3, 5})
        for (const bool spans : {false, true}) {
            SCOPED_TRACE(testing::Message() << "method " << method << (spans ? " in spans" : ""));
            in.rowSpans = spans ? rows.data() : nullptr;
            in.columnSpans = spans ? columns.data() : nullptr;
            MatcherParams params;
            ASSERT_EQ(stereoMatchParamsInit(params, method), Status::ok);
            params.numD = 16;
            test::failEachAllocation([&](auto fromHere) {
                // Made anew on every call, so nothing that a failed run left behind reaches the
                // next one.
                MatchingStageOutput result;
                fromHere();
                return stereoMatcherRun(nullptr, in, params, result);
            });
        }
}

TEST(Matcher, RefusesCostsThatNoDeviceHasRoomFor) {
    const Pair pair;
    MatchingStageInput in = pair.input();
    // Nothing of these frames is read.
    in.mainLuma.width = in.auxLuma.width = in.placement.right = 4200;
    in.mainLuma.height = in.auxLuma.height = in.placement.bottom = 4200;
    // Has to match the enlarged luma, or the run would end with Status::invalid before memory is
    // considered.
    in.mainChroma.width = in.mainChroma.height = 2100;
    MatchingStageOutput result;
    EXPECT_EQ(stereoMatcherRun(nullptr, in, {}, result), Status::noMemory);
}

/// Blocks keep no costs, so they match frames whose costs would take more than 2 GB.
TEST(Matcher, ComparesBlocksOfLargeFrames) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "takes half a minute with sanitizers";
#endif
    // 4100 x 4100 pixels with 128 disparities of a byte each make 2,151,680,000, just more than a
    // 32-bit int can hold.
    constexpr int kSide = 4100, kShift = 20;
    std::vector<uint8_t> row(kSide + kShift);
    std::mt19937 random(4);
    for (uint8_t& p : row) p = static_cast<uint8_t>(random());
    MatchingStageInput in;
    in.mainLuma = {row.data(), kSide, kSide, 0};  // all rows are the same one
    // Starts 20 pixels later in the same row, which makes the disparity 20 everywhere. The row is
    // longer by as much, so the last column can still be read.
    in.auxLuma = {row.data() + kShift, kSide, kSide, 0};
    const std::vector<ChromaPair> chroma(kSide / 2, {128, 128});
    in.mainChroma = {chroma.data(), kSide / 2, kSide / 2, 0};
    const std::vector<RowSpan> rows(kSide, {0, kSide});
    const std::vector<ColumnSpan> columns(kSide, {0, kSide});
    in.rowSpans = rows.data();
    in.columnSpans = columns.data();
    MatcherParams params;
    ASSERT_EQ(stereoMatchParamsInit(params, 1), Status::ok);
    test::Pool workers;
    MatchingStageOutput result;
    ASSERT_EQ(stereoMatcherRun(workers, in, params, result), Status::ok);
    // The first, the middle and the last row: an offset that overflowed would show in the later
    // ones.
    for (const int y : {0, kSide / 2, kSide - 1}) {
        const int level = result.disparity.row(y)[kSide / 2];
        EXPECT_NEAR(result.nextMinD + (255 - level) / 255.0 * result.nextNumD, kShift, 0.5) << y;
    }
}

TEST(Matcher, TakesFramesNarrowerThanTheirDisparities) {
    const Pair pair;
    for (const auto& [width, height] : {std::pair{40, 30}, {9, 64}, {3, 2}, {2, 2}})
        for (const int method : {1, 2, 3, 4, 5}) {
            SCOPED_TRACE(testing::Message() << width << " x " << height << ", method " << method);
            MatchingStageInput in = pair.input();
            // The pitch stays that of the full pair, so the small frame is its upper left corner.
            // An odd width of 9 has 4 chroma pairs.
            in.mainLuma.width = in.auxLuma.width = in.placement.right = width;
            in.mainLuma.height = in.auxLuma.height = in.placement.bottom = height;
            in.mainChroma.width = width / 2;
            in.mainChroma.height = height / 2;
            MatcherParams params;
            ASSERT_EQ(stereoMatchParamsInit(params, method), Status::ok);
            params.minD = -15;
            MatchingStageOutput result;
            // Frames this small leave little to match, so just the status is checked, not the
            // disparities.
            EXPECT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::ok);
        }
}

TEST(Matcher, SpansOfWholeRowsChangeNothing) {
    const Pair pair;
    MatcherParams params;
    setDisparityRange(params, 0, 60);
    std::vector<RowSpan> rows(kHeight, {0, kWidth});
    std::vector<ColumnSpan> columns(kWidth, {0, kHeight});
    MatchingStageInput in = pair.input();
    MatchingStageOutput whole, spans;
    ASSERT_EQ(stereoMatcherRun(nullptr, in, params, whole), Status::ok);
    in.rowSpans = rows.data();
    in.columnSpans = columns.data();
    ASSERT_EQ(stereoMatcherRun(nullptr, in, params, spans), Status::ok);
    EXPECT_GT(rightPixels(spans), 0.95);

    rows[50] = {};
    // The end is exclusive: columns 100 to 199 are valid. Column 99 must be 0, as the whole of the
    // empty row above must be.
    rows[51] = {100, 200};
    ASSERT_EQ(stereoMatcherRun(nullptr, in, params, spans), Status::ok);
    EXPECT_EQ(spans.disparity.row(50)[150], 0);
    EXPECT_EQ(spans.disparity.row(51)[99], 0);
    EXPECT_NE(spans.disparity.row(51)[150], 0);
}

#ifdef M_PERTURB
/// At a smaller working size the region reaches a little beyond the spans.
TEST(Matcher, ReadsNothingThatNobodyWrote) {
    const Pair pair;
    std::vector<RowSpan> rows(kHeight, {0, kWidth});
    // In blocks of 40 rows, the last 19 are narrowed to columns 90 to 219, so the region has
    // abrupt steps at which a smaller working size has to round.
    for (int y = 0; y < kHeight; ++y)
        if (y % 40 > 20) rows[y] = {90, 220};
    const std::vector<ColumnSpan> columns(kWidth, {0, kHeight});
    MatchingStageInput in = pair.input();
    in.rowSpans = rows.data();
    in.columnSpans = columns.data();
    for (const int method : {1, 2, 3}) {
        MatcherParams params;
        ASSERT_EQ(stereoMatchParamsInit(params, method), Status::ok);
        MatchingStageOutput result[2];
        for (int i = 0; i < 2; ++i) {
            // Makes the allocator fill memory with a pattern that differs between the two runs. A
            // result that depends on bytes nobody wrote will then differ as well.
            mallopt(M_PERTURB, i == 0 ? 0x5A : 0xC3);
            ASSERT_EQ(stereoMatcherRun(nullptr, in, params, result[i]), Status::ok);
        }
        // The setting belongs to the process, so it is switched off again for the tests that
        // follow.
        mallopt(M_PERTURB, 0);
        for (int y = 0; y < kHeight; ++y)
            ASSERT_TRUE(std::equal(result[0].disparity.row(y), result[0].disparity.row(y) + kWidth,
                                   result[1].disparity.row(y)))
                << "method " << method << ", row " << y;
    }
}
#endif

TEST(Matcher, RefusesWhatDoesNotFit) {
    const Pair pair;
    MatchingStageOutput result;
    // Starts from a valid input and default parameters on each call, so a refusal comes from the
    // one change made by the caller.
    const auto run = [&](auto change) {
        MatchingStageInput in = pair.input();
        MatcherParams params;
        change(in, params);
        return stereoMatcherRun(nullptr, in, params, result);
    };
    // One column more than the main view has.
    EXPECT_EQ(run([](auto& in, auto&) { in.placement.right += 1; }), Status::invalid);
    EXPECT_EQ(run([](auto& in, auto&) { in.mainChroma.width -= 1; }), Status::invalid);
    // One more than the largest number of disparities accepted.
    EXPECT_EQ(run([](auto&, auto& p) { p.numD = 129; }), Status::invalid);
    EXPECT_EQ(run([](auto&, auto& p) { p.costKind = 4; }), Status::invalid);
    MatcherParams params;
    // An unknown method is reported here, when the parameters are set up, and with a status of its
    // own.
    EXPECT_EQ(stereoMatchParamsInit(params, 6), Status::unsupported);
}

TEST(Matcher, MeasuresARoom) {
    // A floor seen at a slant, a wall, boxes and a post, for two equal cameras side by side.
    scene::Rig rig = scene::phoneRig(1000, 750);
    rig.main.k1 = rig.main.k2 = rig.main.k3 = 0;
    // Copied after the main camera has been changed, so both stay equal. With no angles or drift
    // between them, their rows line up and matches differ in the column alone.
    rig.aux = rig.main;
    rig.angles = rig.drift = {};
    // The distance of 20 between the cameras appears again below, where the true disparity is
    // focal * 20 / depth. The two must change together.
    rig.translation = {-20, 0, 0};
    const scene::Shot shot = photograph(scene::livingRoom(), rig);
    const __tag_PXFR_OFFSCREEN &main = shot.main.image, &aux = shot.aux.image;
    MatchingStageInput in;
    in.mainLuma = {main.planes[0], main.width, main.height, main.pitches[0]};
    in.mainChroma = {reinterpret_cast<const ChromaPair*>(main.planes[1]), main.width / 2, main.height / 2,
                     main.pitches[1]};
    in.auxLuma = {aux.planes[0], aux.width, aux.height, aux.pitches[0]};
    in.placement = {0, 0, main.width, main.height};
    test::Pool workers;
    for (const int method : {1, 2, 3, 4, 5}) {
        MatcherParams params;
        ASSERT_EQ(stereoMatchParamsInit(params, method), Status::ok);
        setDisparityRange(params, 0, 128);
        MatchingStageOutput result;
        ASSERT_EQ(stereoMatcherRun(workers, in, params, result), Status::ok);
        int right = 0, seen = 0, guessed = 0, hidden = 0;
        for (int y = 0; y < main.height; ++y)
            for (int x = 0; x < main.width; ++x) {
                const size_t at = static_cast<size_t>(y) * main.width + x;
                const int level = result.disparity.row(y)[x];
                const double found = result.nextMinD + (255 - level) / 255.0 * result.nextNumD;
                const bool close = std::abs(found - rig.main.focal * 20 / shot.depth[at]) <= 1;
                (shot.visible[at] ? seen : hidden) += 1;
                // Counts visible pixels that are right and hidden ones that got a wrong disparity.
                // A hidden pixel that was left empty, or filled with the true value, isn't held
                // against the method.
                if (level) (shot.visible[at] ? right : guessed) += shot.visible[at] ? close : !close;
            }
        EXPECT_GT(right, 0.98 * seen) << "method " << method;
        // Methods 3 to 5 may guess wrongly at less than 8 % of the hidden pixels, methods 1 and 2
        // at less than 20 %.
        EXPECT_LT(guessed, (method >= 3 ? 0.08 : 0.2) * hidden) << "method " << method;
    }
}

}  // namespace
}  // namespace tov
