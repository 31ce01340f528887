/*
 * Runs the whole disparity post-processing chain on a made-up scene and checks what becomes of two
 * pixels of the map, one on the wall and one on the wrong patch. A Wall owns the image, the map
 * and the matched points and lends them to the chain, which changes the map in place. Disparities
 * are stored in sixteenths of a pixel, so the wall's 20 is 320 and the patch's 45 is 720. A test
 * may alter the image before process, and reads result after it.
 */
#include "engine/postproc/chain.h"

#include <numeric>
#include <random>

#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 320, kHeight = 240, kDispCount = 64, kTrue = 20;

/// A textured wall at one distance, with a wrong patch in its disparity map, and points matched on it.
class Wall {
  public:
    explicit Wall(int pointCount) {
        map.fill(kTrue * 16);
        // The patch covers columns 150 to 189 of rows 100 to 129, so result meets it at (160, 110)
        // and the plain wall at (20, 20).
        for (int y = 100; y < 130; ++y) std::fill_n(&map.plane().at(150, y), 40, int16_t{45 * 16});
        std::mt19937 random(3);
        for (int i = 0; i < pointCount; ++i) {
            // Columns run from 100 to 289, so the partner 20 columns to the left stays inside the
            // image. A point that lands on the patch still carries the wall's disparity.
            const auto x = static_cast<float>(100 + random() % 190),
                       y = static_cast<float>(20 + random() % 200);
            points.push_back({x, y, x - kTrue, y});
        }
        std::iota(index, index + kWidth, int16_t{0});
    }
    Guide guide() { return {image.view(), nullptr, index, index}; }
    Status process(QcvParallelPool* pool, const PostProcessRule& rule,
                   const Region& region = {kWidth, kHeight}) {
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

const std::vector<int> kPatchGone = {kTrue * 16, -96}, kUntouched = {kTrue * 16, 45 * 16};

TEST(PostProcess, RemovesAPatchThatNoPointSupports) {
    test::Pool pool;
    // The expected range alone would let the patch pass.
    const PostProcessRule rule{0, 60};
    for (const int kind : {1, 2}) {
        for (const int finalPass : {1, 2}) {
            Wall wall(60);
            PostProcessRule r = rule;
            r.pointCostKind = kind;
            r.finalPass = finalPass;
            // Kind 1 runs without a pool and kind 2 with one; the cast gives both branches a
            // pointer type.
            ASSERT_EQ(wall.process(kind == 1 ? nullptr : static_cast<QcvParallelPool*>(pool), r), Status::ok);
            EXPECT_EQ(wall.result(), kPatchGone) << kind << ", " << finalPass;
        }
    }
    // Spans that cover whole rows send the same work through the other entry point, which has to
    // agree.
    const std::vector<RowSpan> spans(kHeight, {0, kWidth});
    Wall wall(60);
    ASSERT_EQ(wall.process(pool, rule, {kWidth, kHeight, spans.data()}), Status::ok);
    EXPECT_EQ(wall.result(), kPatchGone);
}

TEST(PostProcess, TrustsTheExpectedRangeWithoutGoodPoints) {
    const PostProcessRule rule{0, 60};
    Wall few(31);
    ASSERT_EQ(few.process(nullptr, rule), Status::ok);
    EXPECT_EQ(few.result(), kUntouched);

    Wall flat(60);  // every place of a flat image looks like any other
    flat.image.fill(90);
    ASSERT_EQ(flat.process(nullptr, rule), Status::ok);
    EXPECT_EQ(flat.result(), kUntouched);

    Wall striped(60);  // and so does every second period of a pattern
    for (int y = 0; y < kHeight; ++y) {
        // Going from left to right, each copy reads a column that is already final, so the first
        // 24 columns repeat across the whole row.
        for (int x = 24; x < kWidth; ++x)
            striped.image.plane().at(x, y) = striped.image.plane().at(x - 24, y);
    }
    ASSERT_EQ(striped.process(nullptr, rule), Status::ok);
    EXPECT_EQ(striped.result(), kUntouched);

    Wall narrow(0);
    ASSERT_EQ(narrow.process(nullptr, {10, 25}), Status::ok);  // up to 35
    EXPECT_EQ(narrow.result(), kPatchGone);
}

TEST(PostProcess, FiltersTheHistogramAloneWhenAsked) {
    Wall wall(60);
    PostProcessRule rule{10, 25};
    rule.full = false;
    ASSERT_EQ(wall.process(nullptr, rule), Status::ok);
    EXPECT_EQ(wall.result(), kPatchGone);
}

TEST(PostProcess, ReportsFailures) {
    // Each pair has one unsupported value beside one that works above, so either alone has to be
    // refused before the map changes.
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
        // Called once the wall is built, so that the allocations of the set-up aren't among those
        // that fail.
        fromHere();
        const Status status = wall.process(nullptr, {10, 25});
        if (status != Status::ok) {
            EXPECT_EQ(wall.result(), kUntouched);
        }
        return status;
    });
}

}  // namespace
}  // namespace tov
