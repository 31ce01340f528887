/*
 * Runs the whole post-processing on made-up disparity maps and reads from the result which range
 * of disparities it let through. Wall asks whether a wrong patch at 45 pixels survives on a wall
 * at 20. Ramp adds one pixel for nearly every possible value and reports the first and last that
 * remain, which makes the limits themselves visible. The range comes either from the matched
 * points or, if these are too few or too poor, from the expected range in the rule. Processing
 * changes the map in place, so a fixture serves for one run.
 */
#include "engine/postproc/post_process.h"

#include <algorithm>
#include <numeric>
#include <random>
#include <utility>

#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 320, kHeight = 240, kDispCount = 64, kTrue = 20;

/// A textured wall at one distance, with a wrong patch in its disparity map, and points matched on it.
class Wall {
  public:
    // The fixed seed gives the same points in every run. All of them have a disparity of exactly
    // 20 pixels, so none supports the patch of 40 by 30 pixels at 45.
    explicit Wall(int pointCount) {
        map.fill(kTrue * 16);
        for (int y = 100; y < 130; ++y) std::fill_n(&map.plane().at(150, y), 40, int16_t{45 * 16});
        std::mt19937 random(3);
        for (int i = 0; i < pointCount; ++i) {
            const auto x = static_cast<float>(100 + random() % 190),
                       y = static_cast<float>(20 + random() % 200);
            points.push_back({x, y, x - kTrue, y});
        }
        // Both tables of the guide map each column to itself.
        std::iota(index, index + kWidth, int16_t{0});
    }
    Guide guide() { return {image.view(), nullptr, index, index}; }
    Status process(QcvParallelPool* pool, const PostProcessRule& rule,
                   const Region& region = {kWidth, kHeight}) {
        // A region with row spans needs the entry point made for spans; both take the same
        // arguments.
        const auto process = region.rowSpans ? disparityPostProcess2 : disparityPostProcess;
        return process(pool, map, region, guide(), points.data(), static_cast<int>(points.size()), 0,
                       kDispCount, rule);
    }
    /// What became of the wall and of the patch.
    std::vector<int> result() { return {map.plane().at(20, 20), map.plane().at(160, 110)}; }

    test::GuardedPlane<uint8_t> image{kWidth, kHeight};
    test::GuardedPlane<int16_t> map{kWidth, kHeight};
    std::vector<PointMatch> points;
    int16_t index[kWidth];
};

// The first number is read at (20, 20) on the wall, the second at (160, 110) in the patch. A
// removed pixel reads -96 here.
const std::vector<int> kPatchGone = {kTrue * 16, -96}, kUntouched = {kTrue * 16, 45 * 16};

TEST(PostProcess, RemovesAPatchThatNoPointSupports) {
    test::Pool pool;
    // The expected range alone would let the patch pass.
    const PostProcessRule rule{0, 60};
    for (const int kind : {1, 2}) {
        for (const int finalPass : {1, 2}) {
            // Each combination needs a fresh wall, as the run before has already removed the
            // patch.
            Wall wall(60);
            PostProcessRule r = rule;
            r.pointCostKind = kind;
            r.finalPass = finalPass;
            ASSERT_EQ(wall.process(kind == 1 ? nullptr : static_cast<QcvParallelPool*>(pool), r), Status::ok);
            EXPECT_EQ(wall.result(), kPatchGone) << kind << ", " << finalPass;
        }
    }
    // Spans that cover whole rows describe the same region, so the other entry point must give the
    // same result.
    const std::vector<RowSpan> spans(kHeight, {0, kWidth});
    Wall wall(60);
    ASSERT_EQ(wall.process(pool, rule, {kWidth, kHeight, spans.data()}), Status::ok);
    EXPECT_EQ(wall.result(), kPatchGone);
}

TEST(PostProcess, TrustsTheExpectedRangeWithoutGoodPoints) {
    const PostProcessRule rule{0, 60};
    // 31 points are not enough to be asked, unlike the 60 used above, so the range 0 to 60 decides
    // and 45 passes.
    Wall few(31);
    ASSERT_EQ(few.process(nullptr, rule), Status::ok);
    EXPECT_EQ(few.result(), kUntouched);

    Wall flat(60);  // every place of a flat image looks like any other
    flat.image.fill(90);
    ASSERT_EQ(flat.process(nullptr, rule), Status::ok);
    EXPECT_EQ(flat.result(), kUntouched);

    Wall striped(60);  // and so does every second period of a pattern
    for (int y = 0; y < kHeight; ++y) {
        // Going from left to right, each column copies one that is already part of the pattern,
        // which repeats the first 24 columns over the whole image.
        for (int x = 24; x < kWidth; ++x)
            striped.image.plane().at(x, y) = striped.image.plane().at(x - 24, y);
    }
    ASSERT_EQ(striped.process(nullptr, rule), Status::ok);
    EXPECT_EQ(striped.result(), kUntouched);

    Wall narrow(0);
    ASSERT_EQ(narrow.process(nullptr, {10, 25}), Status::ok);  // up to 35
    EXPECT_EQ(narrow.result(), kPatchGone);
}

/// A wall with points all over it and, in its first rows, every disparity that there is: those that remain
/// are the range that the points gave.
struct Ramp : Wall {
    Ramp() : Wall(0) {
        map.fill(kTrue * 16);
        // Values 1 to 1023 fill rows 1 to 4, with value 321 at (1, 2), for example. The points
        // start at row 30 and so never lie on them.
        for (int value = 1; value < kDispCount * 16; ++value)
            map.plane().at(value % kWidth, 1 + value / kWidth) = static_cast<int16_t>(value);
        for (int i = 0; i < 60; ++i) {
            const auto x = static_cast<float>(100 + i % 10 * 18), y = static_cast<float>(30 + i / 10 * 30);
            points.push_back({x, y, x - kTrue, y});
        }
    }
    // Returns the lowest and highest ramp value that kept its place, in sixteenths, or zeros if
    // none did. The rule is a copy, so setting its final pass does not reach the caller.
    std::pair<int, int> range(PostProcessRule rule) {
        rule.finalPass = 1;
        EXPECT_EQ(process(nullptr, rule), Status::ok);
        int first = 0, last = 0;
        for (int value = 1; value < kDispCount * 16; ++value) {
            if (map.plane().at(value % kWidth, 1 + value / kWidth) != value) continue;
            if (first == 0) first = value;
            last = value;
        }
        return {first, last};
    }
};

TEST(PostProcess, TakesTheRangeOfPointsThatAgree) {
    const PostProcessRule rule{.priorMin = 0, .priorMax = 60, .marginLow = 1, .marginHigh = 3};
    Ramp ramp;
    const struct {
        float columns, rows;
    } off[] = {{4.5f, 0}, {-4.5f, 0}, {5.5f, 0}, {-5.5f, 0}, {4.75f, 2.5f}, {-4.75f, 3.5f}};
    for (size_t i = 0; i < std::size(off); ++i) {
        // Moving x2 to the right lowers the disparity: 4.75 columns turn 20 into 15.25. That point
        // counts although it is 2.5 rows off, but the one 3.5 rows off does not, nor do those 5.5
        // columns off. So 15.25 and 24.5 are the extremes.
        ramp.points[10 * i].x2 += off[i].columns;
        ramp.points[10 * i].y2 += off[i].rows;
    }
    // From 20 - 4.75 - 1 to 20 + 4.5 + 3 pixels.
    EXPECT_EQ(ramp.range(rule), std::pair(228, 440));
}

TEST(PostProcess, AsksPointsOnlyWhileHalfOfThemLieOnDisparities) {
    for (const int holes : {30, 31}) {
        Ramp ramp;
        for (size_t i = 0; i < static_cast<size_t>(holes); ++i)
            ramp.map.plane().at(static_cast<int>(ramp.points[i].x1), static_cast<int>(ramp.points[i].y1)) =
                -16;
        // With 30 of 60 points on holes the others still give 20, with 2 pixels of room on each
        // side. One hole more and the expected range takes over, from 10 - 1 to 25 + 10.
        EXPECT_EQ(ramp.range({.priorMin = 10, .priorMax = 25}),
                  holes == 30 ? std::pair(18 * 16, 22 * 16) : std::pair(9 * 16, 35 * 16));
    }
}

TEST(PostProcess, LeavesRoomAroundTheExpectedRange) {
    for (const int priorMin : {10, -180}) {  // 10 pixels above, or 7.5 % of the range
        Ramp ramp;
        ramp.points.clear();
        const int priorMax = priorMin == 10 ? 25 : 20;
        // For 10 to 25, 7.5 % would be about 1 pixel, so 10 are added. For -180 to 20 it is 15
        // pixels, and both end at 35. The lower limit stops at 1, the smallest value on the ramp.
        EXPECT_EQ(ramp.range({priorMin, priorMax}), std::pair(std::max(16 * priorMin - 16, 1), 35 * 16));
    }
}

TEST(PostProcess, FiltersTheHistogramAloneWhenAsked) {
    Wall wall(60);
    PostProcessRule rule{10, 25};
    // The patch at 45 lies outside the range of the points and outside the expected one, which
    // ends at 35.
    rule.full = false;
    ASSERT_EQ(wall.process(nullptr, rule), Status::ok);
    EXPECT_EQ(wall.result(), kPatchGone);
}

TEST(PostProcess, ReportsFailures) {
    // The first pair has a cost kind that is not supported, the second such a final pass; the
    // other member of each pair is one that works above.
    for (const auto& [kind, finalPass] : {std::pair{3, 2}, {2, 0}}) {
        Wall wall(60);
        PostProcessRule rule{10, 25};
        rule.pointCostKind = kind;
        rule.finalPass = finalPass;
        EXPECT_EQ(wall.process(nullptr, rule), Status::unsupported);
        EXPECT_EQ(wall.result(), kUntouched);
    }
    test::failEachAllocation([&](auto fromHere) {
        Wall wall(60);
        // Failures start only here, after the wall has got its own memory.
        fromHere();
        const Status status = wall.process(nullptr, {10, 25});
        // A run that succeeds removes the patch, so the map can be compared only after a failure.
        if (status != Status::ok) {
            EXPECT_EQ(wall.result(), kUntouched);
        }
        return status;
    });
}

}  // namespace
}  // namespace tov
