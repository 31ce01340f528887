/*
 * Checks how features of two pictures are paired: the search in a window, the selection by ratio
 * in cells, the adapted threshold, and the whole matchers built on such steps. Described makes
 * feature sets whose descriptor is a single number, so a squared distance can be worked out by
 * hand. The matchers append to the caller's array and move its count on, which is why the tests
 * set the counts before each call.
 */
#include "engine/variants/features/matching.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

/// Points with one number to tell them apart by.
struct Described {
    std::vector<FeaturePoint> points;
    FeatureSet set;

    // The plane has a size of 500 x 400 but no pixels, as the descriptors are written here by hand
    // instead of being computed. EXPECT is used because ASSERT returns from the function, which a
    // constructor doesn't allow.
    Described(std::vector<std::array<float, 3>> pointsAndValues) {
        for (const auto& p : pointsAndValues) points.push_back({p[0], p[1], 0});
        EXPECT_EQ(featureSetCreate(set, {nullptr, 500, 400, 500}, points.data(),
                                   static_cast<int>(points.size()), 1),
                  Status::ok);
        for (size_t i = 0; i < pointsAndValues.size(); ++i)
            set.descriptors[static_cast<int64_t>(i)] = pointsAndValues[i][2];
    }
};

TEST(Matching, SearchesInsideTheWindow) {
    const Described a({{100, 100, 10}, {300, 100, 10}, {450, 350, 10}});
    // Seen from (100, 100), the third and fourth points have the very same value but lie exactly
    // 20 away, which is already outside. The second, 19 away in both directions, is inside, so the
    // window is a square and not a circle.
    const Described b({{110, 100, 12}, {119, 119, 11}, {120, 100, 10}, {100, 120, 10}, {290, 90, 13}});
    NearestPair pairs[3];
    test::Pool pool;
    matchDescriptorsWindowed(pool, a.set, b.set, 20, pairs);
    EXPECT_EQ(pairs[0].best, 1);
    EXPECT_EQ(pairs[0].second, 0);
    // Squared distances: (11 - 10)² = 1 against (12 - 10)² = 4.
    EXPECT_EQ(pairs[0].ratio, 0.25f);
    EXPECT_EQ(pairs[1].best, 4);
    EXPECT_LT(pairs[1].ratio, 1e-30f) << "no other one casts doubt";
    EXPECT_EQ(pairs[2].best, -1);
    EXPECT_EQ(pairs[2].ratio, 1);
}

TEST(Matching, CellsLowerTheirStandards) {
    // Ratios 0.50, 0.51 ... 0.85 in a cell; the last candidate lies outside.
    std::vector<MatchCandidate> candidates;
    // The added 0.001 keeps the ratios off round limits, where rounding would decide.
    for (int i = 50; i < 86; ++i)
        candidates.push_back({10, 10, 0, 0, static_cast<float>(i) / 100 + 0.001f, 0});
    candidates.push_back({20, 10, 0, 0, 0.1f, 0});
    const auto count = static_cast<int>(candidates.size());
    // 15 selected means a limit between 0.641 and 0.651, 18 one between 0.671 and 0.681, and 35
    // one between 0.841 and 0.851. Even a demand for 500 leaves the worst candidate out.
    for (const auto& [minPerCell, selected] : {std::pair{12, 15}, {15, 15}, {20, 18}, {500, 35}}) {
        // One half for each list, so that either could take all candidates.
        std::vector<MatchCandidate> room(2 * candidates.size());
        CandidateList good{room.data()}, rest{room.data() + count};
        selectCellMatchesSplit(candidates.data(), count, minPerCell, {0, 20, 0, 20}, good, rest);
        EXPECT_EQ(good.count, selected) << minPerCell;
        EXPECT_EQ(rest.count, 36 - selected);
        // Cells of 20 x 20 leave the last row and column of 41 x 41 pixels out.
        CandidateList all{room.data()};
        selectGridMatches(candidates.data(), count, minPerCell, {41, 41}, 2, 2, all);
        // The additional one is the candidate at x = 20, which belongs to the next cell and passes
        // there with its ratio of 0.1.
        EXPECT_EQ(all.count, selected + 1);
    }
}

TEST(Matching, AdaptsTheThreshold) {
    // spread runs from 0.005 to 0.795 in steps of 0.01, while low holds one value 80 times.
    std::vector<MatchCandidate> spread, low;
    for (int i = 0; i < 80; ++i) {
        spread.push_back({0, 0, 0, 0, (static_cast<float>(i) + 0.5f) / 100, 0});
        low.push_back({0, 0, 0, 0, 0.1f, 0});
    }
    // 66 of the ratios are below 0.66; 95 % of them are below 0.63.
    EXPECT_FLOAT_EQ(adaptRatioThreshold(spread.data(), 80, 0.655f), 0.61f);
    // Neither very low ratios nor an empty list bring the threshold below 0.4.
    EXPECT_FLOAT_EQ(adaptRatioThreshold(low.data(), 80, 0.65f), 0.4f);
    EXPECT_FLOAT_EQ(adaptRatioThreshold(low.data(), 0, 2), 0.4f);
}

TEST(Matching, OneMatchForEachPoint) {
    // The first three want the same partner; the second one fits best. The last two can't decide, and have
    // none.
    const Described a({{60, 60, 10}, {70, 60, 11}, {60, 70, 10}, {200, 200, 50}, {400, 300, 5}});
    const Described b({{62, 60, 11}, {64, 80, 30}, {200, 201, 49}, {201, 200, 51}});
    const GridMatchRule rule{40, 500 * 400, {}};
    PointMatch matches[20];
    // Starts at 1 to show that the entry already there is counted and kept: the match goes to
    // index 1 and the four unmatched points to 2 to 5, which makes a total of 6.
    int count = 1, total = 0;
    ASSERT_EQ(gridMatchFeaturesWithRest(nullptr, a.set, b.set, rule, matches, count, total), Status::ok);
    ASSERT_EQ(count, 2) << "appended";
    EXPECT_EQ(matches[1].x1, 70);
    EXPECT_EQ(matches[1].x2, 62);
    ASSERT_EQ(total, 6);
    const float rest[] = {60, 60, 200, 400};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(matches[2 + i].x1, rest[i]);
    EXPECT_EQ(matches[2].score, 1) << "the distance";

    count = 0;
    ASSERT_EQ(gridMatchFeatures(nullptr, a.set, b.set, rule, matches, count), Status::ok);
    EXPECT_EQ(count, 1);
    test::failEachAllocation([&] { return gridMatchFeatures(nullptr, a.set, b.set, rule, matches, count); });
}

TEST(Matching, TreeAndBruteForceAgreeOnClearCases) {
    std::mt19937 random(6);
    std::vector<std::array<float, 3>> first, second;
    for (int i = 0; i < 300; ++i) {
        const auto value = static_cast<float>(10 * i);
        // A value of 10 * i + 1 is 1 away from its partner and 9 from the next, so the ratio is 1
        // / 81 and leaves no doubt.
        first.push_back({static_cast<float>(random() % 500), static_cast<float>(random() % 400), value + 1});
        second.push_back({static_cast<float>(i), 7, value});
    }
    // 55 is equally far from 50 and 60, but those points lie one pixel apart, at x = 5 and 6, so
    // the match counts all the same. 2005 lies between points that the next loop moves 100 pixels
    // apart, and is refused. That makes 300 + 1 matches.
    first.push_back({0, 0, 55});  // between two points that are practically one
    first.push_back({0, 0, 2005});
    for (const size_t i : {200u, 201u}) second[i][1] = static_cast<float>(100 * i);
    const Described a(first), b(second);
    std::vector<PointMatch> tree(400), plain(400);
    int treeCount = 0, plainCount = 0;
    test::Pool pool;
    ASSERT_EQ(kdTreeMatch(pool, a.set, b.set, tree.data(), treeCount), Status::ok);
    ASSERT_EQ(sparseBruteForceMatch(pool, a.set, b.set, plain.data(), plainCount), Status::ok);
    EXPECT_EQ(plainCount, 301);
    // The search in the tree may miss a few, unlike the full comparison.
    EXPECT_GE(treeCount, 299);
    for (int i = 0; i < 300; ++i) EXPECT_EQ(plain[static_cast<size_t>(i)].x2, static_cast<float>(i));
    const Described none({});
    treeCount = plainCount = 0;
    ASSERT_EQ(kdTreeMatch(pool, a.set, none.set, tree.data(), treeCount), Status::ok);
    ASSERT_EQ(sparseBruteForceMatch(pool, a.set, none.set, plain.data(), plainCount), Status::ok);
    EXPECT_EQ(treeCount + plainCount, 0);
    // The assignment resets the count before each run and passes it on by reference; otherwise the
    // matches of successive runs would pile up in the array.
    test::failEachAllocation([&] { return kdTreeMatch(nullptr, a.set, b.set, tree.data(), treeCount = 0); });
}

}  // namespace
}  // namespace tov
