/*
 * Runs the whole way from two pictures to matched points, with each detector and matcher, and
 * compares the matches with a known movement. spotsAt() defines an endless picture as a function
 * of real coordinates, and Warp draws the second picture from it, so the true partner of each
 * point can be computed instead of being stored. Further tests cover the default rule, the
 * thinning out of matches beside unmatched points, and pictures that offer nothing to find. In the
 * results the matches come first, up to matchCount, and the unmatched points follow up to
 * matchTotal.
 */
#include "engine/variants/features/pipeline.h"

#include <gtest/gtest.h>

#include "engine/selfcalib/pictures.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;

constexpr int kWidth = 640, kHeight = 480;

/// Soft spots of many sizes, on a slowly changing ground: what cameras see of a wall with pictures, leaves
/// ...
double spotsAt(double x, double y) {
    struct Spot {
        double x, y, radius, height;
    };
    // Made once, at the first call, and then shared by all pictures, so they show the same wall.
    static const std::vector<Spot> spots = [] {
        std::mt19937 random(5);
        const auto between = [&](double low, double high) {
            // The upper 24 bits divided by 2^24 give a number from 0 to just below 1.
            return low + (high - low) * (random() >> 8) / 0x1p24;
        };
        std::vector<Spot> s;
        // Values in braces are evaluated from left to right, so the random numbers go to the same
        // fields with each compiler. The spots reach 40 beyond the picture, so that the edges, and
        // what a warp brings in from outside, have texture too.
        for (int i = 0; i < 900; ++i)
            s.push_back(
                {between(-40, kWidth + 40), between(-40, kHeight + 40), between(2.5, 6), between(-70, 70)});
        // The search below needs the spots in order of x.
        std::sort(s.begin(), s.end(), [](const Spot& a, const Spot& b) { return a.x < b.x; });
        return s;
    }();
    double v = 120 + 25 * std::sin(0.011 * x + 0.007 * y);
    // The largest radius is 6 and the cut below is at 12 squared radii, so a spot ends at 6 *
    // sqrt(12), about 20.8. With larger radii this must grow as well, or spots would be cut off at
    // a straight line.
    const double reach = 21;  // beyond, nothing is left of the largest spot
    // Starts at the first spot within reach and stops after the last, instead of going through all
    // 900 for each pixel.
    for (auto s = std::lower_bound(spots.begin(), spots.end(), x - reach,
                                   [](const Spot&spot, double left) { return spot.x < left; });
         s != spots.end() && s->x < x + reach; ++s) {
        const double square = ((x - s->x) * (x - s->x) + (y - s->y) * (y - s->y)) / (s->radius * s->radius);
        // At the cut, exp(-6) leaves at most 0.2 of a height of 70, so no visible edge arises.
        if (square < 12) v += s->height * std::exp(-square / 2);
    }
    return std::clamp(v, 1.0, 255.0);
}

/// Leads places of the first picture to those of the second.
struct Warp {
    // Turning and scaling in one: the scale is sqrt(a * a + b * b) and the angle that of (a, b).
    // With 1.01 and 0.035 that is about 1 % larger and 2 degrees round.
    double a, b, dx, dy;

    Point operator()(double x, double y) const {
        return {static_cast<float>(a * x - b * y + dx), static_cast<float>(b * x + a * y + dy)};
    }
    // Goes backwards: for each pixel of the second picture it looks up the place in the first that
    // operator() would lead there. With {1, 0, -23, 4}, the pixel (77, 104) shows what lies at
    // (100, 100). Both must stay exact inverses, as the test measures the matches with operator().
    Picture apply() const {
        const double square = a * a + b * b;
        return {kWidth, kHeight, [&](int x, int y) {
                    const double u = x - dx, v = y - dy;
                    return spotsAt((a * u + b * v) / square, (a * v - b * u) / square);
                }};
    }
};

TEST(FeaturePipeline, FindsAKnownWarp) {
    const Picture first(kWidth, kHeight, spotsAt);
    const struct {
        Warp warp;
        DetectorKind detector;
        MatcherKind matcher;
        // In pixels, between the place found and the true one; cases that don't name it get 1.5.
        float tolerance = 1.5f;
    } cases[] = {{{1, 0, -23, 4}, DetectorKind::hessian, MatcherKind::descriptors},
                 {{1.01, 0.035, -60, 9}, DetectorKind::hessian, MatcherKind::descriptors},
                 // Soft spots have no sharp corners: those of the two pictures lie a little apart.
                 {{1, 0.01, -23.4, 2.3}, DetectorKind::corners, MatcherKind::descriptors, 5.5f},
                 {{1, 0.01, -23.4, 2.3}, DetectorKind::hessian, MatcherKind::tracking},
                 {{1, 0.01, -23.4, 2.3}, DetectorKind::corners, MatcherKind::tracking}};
    test::Pool pool;
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        const Picture second = c.warp.apply();
        const FeaturePair pair{first, second, nullptr, nullptr, kWidth * kHeight, kWidth * kHeight};
        FeatureRule rule;
        rule.detectorKind = c.detector;
        rule.matcherKind = c.matcher;
        FeatureMatches found, alone;
        ASSERT_EQ(featurePipelineRun(pool, rule, pair, found), Status::ok);
        int right = 0;
        for (int i = 0; i < found.matchCount; ++i) {
            const PointMatch& m = found.matches[i];
            const Point truth = c.warp(m.x1, m.y1);
            // Adds 1 for each match within the tolerance.
            right += std::hypot(m.x2 - truth.x, m.y2 - truth.y) <= c.tolerance;
        }
        EXPECT_GE(found.matchCount, 60);
        EXPECT_GE(right, 0.9 * found.matchCount);

        // Without a pool the same number of matches must come out, so the division of work has no
        // influence on it.
        ASSERT_EQ(featurePipelineRun(nullptr, rule, pair, alone), Status::ok);
        EXPECT_EQ(alone.matchCount, found.matchCount);
    }
}

TEST(FeaturePipeline, DefaultsFindMatchesAwayFromTheEdges) {
    const Picture first(kWidth, kHeight, spotsAt), second = Warp{1, 0, -23, 4}.apply();
    const FeaturePair pair{first, second, nullptr, nullptr, kWidth * kHeight, kWidth * kHeight};
    FeatureMatches found, withRest;
    ASSERT_EQ(featurePipelineDefaults(nullptr, pair, false, found), Status::ok);
    EXPECT_GE(found.matchCount, 40);
    EXPECT_EQ(found.matchTotal, found.matchCount);
    // The default rule keeps the first point of each match 80 pixels away from every edge.
    for (int i = 0; i < found.matchCount; ++i) {
        EXPECT_TRUE(found.matches[i].x1 >= 80 && found.matches[i].x1 < kWidth - 80);
        EXPECT_TRUE(found.matches[i].y1 >= 80 && found.matches[i].y1 < kHeight - 80);
    }
    // Asking for the unmatched points as well adds them behind the matches and leaves the number
    // of matches as it was.
    ASSERT_EQ(featurePipelineDefaults(nullptr, pair, true, withRest), Status::ok);
    EXPECT_EQ(withRest.matchCount, found.matchCount);
    EXPECT_GT(withRest.matchTotal, found.matchTotal);
}

TEST(FeaturePipeline, ThinsCornersOutBesideUnmatchedOnes) {
    const Picture first(kWidth, kHeight, spotsAt), second = Warp{1, 0.01, -23.4, 2.3}.apply();
    const FeaturePair pair{first, second, nullptr, nullptr, kWidth * kHeight, kWidth * kHeight};
    FeatureRule rule;
    rule.detectorKind = DetectorKind::corners;
    FeatureMatches thin, all, rest;
    rule.keepUnmatched = true;
    // A covered share can't exceed 1, so this run serves as the one without thinning.
    rule.pointSuppress.threshold = 1;
    ASSERT_EQ(featurePipelineRun(nullptr, rule, pair, all), Status::ok);
    rule.pointSuppress.threshold = 0.2f;
    ASSERT_EQ(featurePipelineRun(nullptr, rule, pair, rest), Status::ok);
    rule.keepUnmatched = false;
    ASSERT_EQ(featurePipelineRun(nullptr, rule, pair, thin), Status::ok);
    EXPECT_LT(thin.matchCount, all.matchCount / 2);
    EXPECT_EQ(rest.matchCount, thin.matchCount);
    // Thinning out may remove matches, but not unmatched points: their number and order must be
    // the same in both runs, though they start at a different index.
    const int unmatched = all.matchTotal - all.matchCount;
    ASSERT_EQ(rest.matchTotal - rest.matchCount, unmatched);
    // Otherwise the loop below would compare nothing.
    ASSERT_GT(unmatched, 0);
    for (int i = 0; i < unmatched; ++i)
        EXPECT_EQ(rest.matches[rest.matchCount + i].x1, all.matches[all.matchCount + i].x1);
}

TEST(FeaturePipeline, SurvivesPicturesWithoutTextureAndWithoutMemory) {
    const Picture flat(200, 150, [](int, int) { return 90; }),
        tiny(9, 7, [](int x, int y) { return 20 * (x ^ y); });
    // The second picture shows the same spots 4 pixels further left and 1 further up.
    const Picture first(200, 150, spotsAt),
        second(200, 150, [](int x, int y) { return spotsAt(x + 4, y + 1); });
    for (const DetectorKind detector : {DetectorKind::hessian, DetectorKind::corners})
        for (const MatcherKind matcher : {MatcherKind::descriptors, MatcherKind::tracking}) {
            FeatureRule rule;
            rule.detectorKind = detector;
            rule.matcherKind = matcher;
            FeatureMatches found;
            // Blobs may be missing; without a corner or anything to follow there is nothing to go on with.
            const bool mayBeMissing =
                detector == DetectorKind::hessian && matcher == MatcherKind::descriptors;
            for (const Picture* p : {&flat, &tiny}) {
                const FeaturePair pair{*p, *p, nullptr, nullptr, p->width * p->height, p->width * p->height};
                EXPECT_EQ(featurePipelineRun(nullptr, rule, pair, found),
                          mayBeMissing ? Status::ok : Status::outOfRange);
                // Holds after a refusal too: the result then is empty, not left over from before.
                EXPECT_EQ(found.matchCount, 0);
            }
            const FeaturePair pair{first, second, nullptr, nullptr, 200 * 150, 200 * 150};
            // found is used again in each run, so a run that broke off must leave it fit for the
            // next one. After the last run it has to contain matches.
            EXPECT_GT(
                test::failEachAllocation([&] { return featurePipelineRun(nullptr, rule, pair, found); }), 10);
            EXPECT_GT(found.matchCount, 0);
        }
}

}  // namespace
}  // namespace tov
