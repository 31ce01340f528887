/*
 * Checks the robust search for the geometry between two pictures, from the random draw of samples
 * over the fit to eight matches up to the filter that drops wrong matches. The filter works in
 * place: it moves what it keeps to the front and lowers the count. Its result has to be the same
 * with and without a thread pool.
 */
#include "engine/selfcalib/fundamental.h"

#include <gtest/gtest.h>

#include "engine/selfcalib/sample.h"
#include "pictures.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr MatSize kFrame{1000, 750};

TEST(Fundamental, DrawsWhatIsLeft) {
    Draw draw;
    // A second copy of the generator, which must stay in step with `draw` through all rounds. The
    // function may therefore take just one number per pick, and none when the count is 0.
    uint64_t plain = UINT64_MAX;
    std::vector<int> seen(10);
    for (int round = 0; round < 2000; ++round) {
        const int count = round % 11;
        int drawn[10];
        drawDistinctSorted(drawn, count, 10, draw);
        // The r-th of the numbers that haven't been drawn.
        std::vector<int> left = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, expected;
        for (int k = 0; k < count; ++k) {
            plain = (plain & UINT32_MAX) * 4164903690u + (plain >> 32);
            // The shift by 3 leaves 29 bits, so the cast can't turn negative. If the remainder is
            // 3 twice in a row, the picks are 3 and then 4, because 3 has left the list.
            const auto next = left.begin() + static_cast<int>((plain & UINT32_MAX) >> 3) % (10 - k);
            expected.push_back(*next);
            left.erase(next);
        }
        std::sort(expected.begin(), expected.end());
        ASSERT_TRUE(std::equal(expected.begin(), expected.end(), drawn));
        for (const int d : expected) ++seen[static_cast<size_t>(d)];
    }
    // The counts 0 to 10 repeat over 2000 rounds and add up to 9991 picks, about 1000 for each of
    // the ten numbers.
    for (const int s : seen) EXPECT_NEAR(s, 1000, 100);
}

TEST(Fundamental, EightMatchesGiveTheGeometryOfAll) {
    std::vector<PointMatch> matches = test::pointsSeenBy(test::turned(1, -2, 3), 1.02, 40);
    for (PointMatch& m : matches)
        m = {(m.x1 - 500) / 900, (m.y1 - 375) / 900, (m.x2 - 500) / 900, (m.y2 - 375) / 900};
    const Mat3 f = eightPointFundamental(matches.data(), {1, 5, 9, 14, 20, 26, 31, 39});
    for (const PointMatch& m : matches) {
        const Vec3 line = f * Vec3{m.x1, m.y1, 1};
        // The distance of the second point from the line that the first one gives, in units of 900
        // pixels.
        const double distance = dot(line, {m.x2, m.y2, 1}) / std::hypot(line[0], line[1]);
        EXPECT_NEAR(distance * 900, 0, 0.1);
    }
    // The triple product of the rows is the determinant. It has to vanish, or the lines would not
    // meet in one point.
    EXPECT_NEAR(
        dot({f(0, 0), f(0, 1), f(0, 2)}, cross({f(1, 0), f(1, 1), f(1, 2)}, {f(2, 0), f(2, 1), f(2, 2)})), 0,
        1e-12);
}

TEST(Fundamental, RightMatchesStayAndWrongOnesGo) {
    const std::vector<PointMatch> right = test::pointsSeenBy(test::turned(0.5, 0.4, -0.5), 1.01, 200);
    std::vector<PointMatch> all;
    std::mt19937 random(5);
    const auto wrong = [&] { return static_cast<float>(10 + random() % 60) * (random() & 1 ? 1.0f : -1.0f); };
    for (size_t i = 0; i < right.size(); ++i) {
        all.push_back(right[i]);
        // 67 wrong matches, 10 to 69 rows off. They share x1, y1 and x2 with a right one, so
        // further down y2 has to tell them apart.
        if (i % 3 == 0) all.push_back({right[i].x1, right[i].y1, right[i].x2, right[i].y2 + wrong()});
    }
    all.push_back({900, 300, 700, 300});  // on the right row, but nothing moves so far

    test::Pool pool;
    std::vector<PointMatch> pooled = all;
    int count = static_cast<int>(all.size()), pooledCount = count;
    ASSERT_EQ(robustInlierFilter(nullptr, kFrame, 128, all.data(), count), Status::ok);
    ASSERT_EQ(robustInlierFilter(pool, kFrame, 128, pooled.data(), pooledCount), Status::ok);
    ASSERT_EQ(count, pooledCount);
    int kept = 0;
    for (int i = 0; i < count; ++i) {
        const PointMatch& m = all[static_cast<size_t>(i)];
        EXPECT_EQ(m.y2, pooled[static_cast<size_t>(i)].y2);
        kept += std::any_of(right.begin(), right.end(),
                            [&](const PointMatch& r) { return r.x1 == m.x1 && r.y2 == m.y2; });
    }
    EXPECT_GE(kept, 198);
    EXPECT_EQ(kept, count) << "a wrong match is left";
}

TEST(Fundamental, FewMatchesSayNothing) {
    std::vector<PointMatch> matches = test::pointsSeenBy({}, 1, 9);
    int count = 9;
    EXPECT_EQ(robustInlierFilter(nullptr, kFrame, 128, matches.data(), count), Status::ok);
    EXPECT_EQ(count, 9);
    // One wrong match leaves eight of nine, which is too few to confirm a geometry.
    matches[4].x2 -= 300;
    EXPECT_EQ(robustInlierFilter(nullptr, kFrame, 128, matches.data(), count), Status::outOfRange);
    count = 0;
    EXPECT_EQ(robustInlierFilter(nullptr, kFrame, 128, matches.data(), count), Status::outOfRange);
}

}  // namespace
}  // namespace tov
