/*
 * Runs the whole self-calibration on pairs of pictures: find matches, fit the correction, and take
 * the range of disparities from the corrected matches. Rendered rooms with a known drift give the
 * truth for rows and range; made-up textures cover equal pictures, pairs without common content,
 * the least number of matches and failing allocations. Results are judged by how far apart the
 * corrected rows are, and they may not depend on the thread pool.
 */
#include "engine/selfcalib/self_calibration.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>

#include "pictures.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 800, kHeight = 600;

TEST(SelfCalibration, FindsTheDriftOfAPhotographedPair) {
    const struct {
        scene::Vec3 drift;
        double zoom;
    } cases[] = {{{0, 0, 0}, 1}, {{0.5, 0.5, 0.5}, 1.01}, {{-0.4, 0.3, -0.5}, 0.99}};
    test::Pool pool;
    for (const auto& [drift, zoom] : cases) {
        SCOPED_TRACE(testing::Message() << drift[0] << ", " << drift[1] << ", " << drift[2]);
        scene::Rig rig = test::alignedRig(kWidth, kHeight);
        rig.drift = drift;
        // The calibration is told the first camera's focal length alone and has to find this
        // difference from the pictures.
        rig.aux.focal *= zoom;
        const scene::Shot shot = photograph(scene::livingRoom(), rig);
        const auto calibrate = [&](QcvParallelPool* threads, SelfCalibration& result) {
            return runSelfCalibration(threads, test::luma(shot.main), test::luma(shot.aux), {rig.main.focal},
                                      result);
        };
        SelfCalibration result, again;
        ASSERT_EQ(calibrate(pool, result), Status::ok);
        EXPECT_GT(result.rectMatchCount, 200);
        double apart = 0;
        for (int i = 0; i < result.rectMatchCount; ++i) {
            // A single match may be 1.5 rows off, but the mean has to stay below 0.15, so large
            // errors must be rare.
            const float rows = std::fabs(result.rectMatches[i].y1 - result.rectMatches[i].y2);
            EXPECT_LE(rows, 1.5f) << "the matcher would rely on it";
            apart += rows;
        }
        EXPECT_LT(apart / result.rectMatchCount, 0.15);
        EXPECT_GT(result.evidence.kept, 200);
        EXPECT_GE(result.evidence.found, result.evidence.kept);
        EXPECT_TRUE(result.evidence.residual >= 0 && result.evidence.residual < 0.3)
            << result.evidence.residual;

        // The range covers the room. Turning about y moves everything by a few pixels.
        const double shift = std::tan(drift[1] * std::numbers::pi / 180) * rig.main.focal;
        // Disparity is focal length times 20 mm divided by depth, so the farthest point gives the
        // lower end and the nearest the upper. Half a degree about y adds 0.0087 focal lengths to
        // both.
        const auto [near, far] = std::minmax_element(shot.depth.begin(), shot.depth.end());
        EXPECT_NEAR(result.minDisparity, rig.main.focal * 20 / *far + shift, 2);
        EXPECT_NEAR(result.maxDisparity, rig.main.focal * 20 / *near + shift, 2);

        // The same pair without threads must give exactly the same correction, not just a close
        // one.
        ASSERT_EQ(calibrate(nullptr, again), Status::ok);
        EXPECT_EQ(again.correction.aux, result.correction.aux);
        EXPECT_EQ(again.rectMatchCount, result.rectMatchCount);
    }
}

TEST(SelfCalibration, ManagesWithoutACalibrationAndWithFewMatches) {
    scene::Rig rig = test::alignedRig(kWidth, kHeight);
    rig.drift = {0.3, 0.2, 0.4};
    rig.aux.focal *= 1.03;
    const scene::Shot shot = photograph(scene::livingRoom(), rig);
    // The second rule gives a focal length that is a fifth too short. Rows may be 0.3 apart in the
    // mean here, twice as much as in the test above.
    const SelfCalibrationRule rules[] = {{rig.main.focal, false},
                                         {0.8 * rig.main.focal, false},
                                         {rig.main.focal, true, true},
                                         {rig.main.focal, false, true}};
    for (const SelfCalibrationRule& rule : rules) {
        SCOPED_TRACE(testing::Message() << "rule " << &rule - rules);
        SelfCalibration result;
        ASSERT_EQ(runSelfCalibration(nullptr, test::luma(shot.main), test::luma(shot.aux), rule, result),
                  Status::ok);
        EXPECT_GT(result.rectMatchCount, 200);
        double apart = 0;
        for (int i = 0; i < result.rectMatchCount; ++i)
            apart += std::fabs(result.rectMatches[i].y1 - result.rectMatches[i].y2);
        EXPECT_LT(apart / result.rectMatchCount, 0.3);
    }
}

TEST(SelfCalibration, TakesTheRangeFromMatches) {
    std::vector<PointMatch> matches;
    // The disparities run from -0.5 to 18.5 in steps of 1. The range of 1 to 17 leaves out the two
    // outermost at either end.
    for (int i = 0; i < 20; ++i) matches.push_back({100.f + static_cast<float>(i), 50, 100.5f, 50});
    int low = 7, high = 7;
    const auto range = [&](int count) {
        return disparityRangeFromMatches(matches.data(), count, {}, low, high);
    };
    ASSERT_EQ(range(20), Status::ok);
    EXPECT_EQ(low, 1);
    EXPECT_EQ(high, 17);
    // Ten matches stay on equal rows, nine are 2.5 rows apart and the last is 5 apart. The last no
    // longer counts, so the largest disparity is 17.5, which gives 18.
    for (size_t i = 10; i < 20; ++i) matches[i].y2 = i < 19 ? 52.5f : 55;
    ASSERT_EQ(range(20), Status::ok);
    EXPECT_EQ(high, 18) << "few good ones: the largest of all that lie tolerably";
    EXPECT_EQ(range(2), Status::outOfRange);
    // Far behind the horizon, disparities have no bound.
    for (PointMatch& m : matches) m.x1 = 1e30f, m.y2 = 52;
    ASSERT_EQ(range(20), Status::ok);
    // 1e30 doesn't fit an int, and converting it would be undefined, so the value has to be
    // limited first.
    EXPECT_EQ(high, INT32_MAX);
}

TEST(SelfCalibration, EqualPicturesAreAligned) {
    const test::Picture picture(400, 300, test::textureAt);
    SelfCalibration result;
    ASSERT_EQ(runSelfCalibration(nullptr, picture, picture, {400}, result), Status::ok);
    EXPECT_FALSE(result.correction.corrects());
    EXPECT_GT(result.rectMatchCount, 50);
    // Every point stays in place, so the range must contain 0.
    EXPECT_LE(result.minDisparity, 0);
    EXPECT_GE(result.maxDisparity, 0);
}

TEST(SelfCalibration, NeedsAsManyMatchesAsTheRuleSays) {
    const test::Picture main(300, 200, test::textureAt);
    // Rows slant by 0.01 per column, 3 rows at the right edge, so there is something to correct.
    const test::Picture aux(300, 200, [](int x, int y) { return test::textureAt(x + 6, y + 0.01 * x); });
    SelfCalibration result;
    SelfCalibrationRule rule{300};
    ASSERT_EQ(runSelfCalibration(nullptr, main, aux, rule, result), Status::ok);
    const int found = result.evidence.found;
    // The limit itself is still enough; one more is refused. Even then `found` is reported, so a
    // caller can see how many there were.
    rule.leastMatches = found;
    EXPECT_EQ(runSelfCalibration(nullptr, main, aux, rule, result), Status::ok);
    rule.leastMatches = found + 1;
    EXPECT_EQ(runSelfCalibration(nullptr, main, aux, rule, result), Status::outOfRange);
    EXPECT_EQ(result.evidence.found, found);
}

TEST(SelfCalibration, RefusesPairsThatShowNothing) {
    const test::Picture flat(400, 300, [](int, int) { return 120; });
    const test::Picture textured(400, 300, test::textureAt);
    std::mt19937 random(9);
    const test::Picture noise(400, 300, [&](int, int) { return random() % 256; });
    SelfCalibration result;
    EXPECT_EQ(runSelfCalibration(nullptr, flat, flat, {400}, result), Status::outOfRange);
    EXPECT_EQ(runSelfCalibration(nullptr, textured, flat, {400}, result), Status::outOfRange);
    // Noise offers plenty of corners but no true matches. Which step refuses the pair is left
    // open, so any failure will do.
    EXPECT_NE(runSelfCalibration(nullptr, textured, noise, {400}, result), Status::ok);
}

TEST(SelfCalibration, SurvivesWithoutMemory) {
    const test::Picture main(300, 200, test::textureAt);
    const test::Picture aux(300, 200, [](int x, int y) { return test::textureAt(x + 6, y + 0.01 * x); });
    SelfCalibration result;
    // All runs share one result, so what a failed run leaves in it must not disturb the next.
    test::failEachAllocation([&] { return runSelfCalibration(nullptr, main, aux, {300}, result); });
}

}  // namespace
}  // namespace tov
