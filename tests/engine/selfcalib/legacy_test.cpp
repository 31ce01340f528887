/*
 * Checks the older way of mending a list of matches: see whether parts of the frame lack them, lay
 * a grid over those parts, follow its points, and drop what moves against its neighbours. The
 * lists are regular lattices with one common displacement, so a wrong or missing match shows at
 * once. The functions change list and count in place, and where they append, the caller must have
 * made room behind the count.
 */
#include "engine/selfcalib/legacy.h"

#include <gtest/gtest.h>

#include "pictures.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::Picture;

constexpr MatSize kFrame{600, 400};

/// A match every `step` pixels, all displaced alike.
std::vector<PointMatch> lattice(int step, float dx, float dy, int right = 600) {
    // The first point stands half a step from the corner. A step of 50 gives 12 columns and 8 rows
    // in the full frame; with `right` at 449 the last column is 425, and the right quarter stays
    // empty.
    std::vector<PointMatch> matches;
    for (int y = step / 2; y < 400; y += step)
        for (int x = step / 2; x < right; x += step)
            matches.push_back({static_cast<float>(x), static_cast<float>(y), static_cast<float>(x) - dx,
                               static_cast<float>(y) - dy});
    return matches;
}

TEST(Legacy, SeesWherePartsHaveNoMatches) {
    const std::vector<PointMatch> all = lattice(50, 5, 0), left = lattice(50, 5, 0, 449),
                                  most = lattice(50, 5, 0);
    // One span for each of the 400 rows. Within 100 to 400 only the columns 125 to 375 count, 6 of
    // 12.
    std::vector<RowSpan> spans(400, {0, 600}), narrow(400, {100, 400});
    const auto sparse = [](const std::vector<PointMatch>& m, const std::vector<RowSpan>* s) {
        return matchCoverageSparse(kFrame, m.data(), static_cast<int>(m.size()), s ? s->data() : nullptr);
    };
    EXPECT_FALSE(sparse(all, nullptr));
    EXPECT_TRUE(sparse(left, nullptr));
    EXPECT_FALSE(sparse(all, &spans));
    EXPECT_TRUE(sparse(all, &narrow)) << "matches outside don't count";
}

TEST(Legacy, FillsOnlySparseCells) {
    const std::vector<PointMatch> left = lattice(25, 5, 0, 300);
    const auto count = static_cast<int>(left.size());
    std::vector<Point> grid(kMostGridPoints);
    // The matches end at column 287. Spans up to 450 halve the empty part, hence the lower limit
    // of 40 points instead of 80.
    const std::vector<RowSpan> spans(400, {0, 450});
    // The cast is needed because a braced list must have elements of one type.
    for (const RowSpan* s : {static_cast<const RowSpan*>(nullptr), spans.data()}) {
        int gridCount = 0;
        gridFillSparseCells(kFrame, {}, left.data(), count, s, grid.data(), gridCount);
        EXPECT_GT(gridCount, s ? 40 : 80);
        EXPECT_LE(gridCount, 18 * 8);
        for (int i = 0; i < gridCount; ++i) {
            const Point p = grid[static_cast<size_t>(i)];
            // Grid points keep 4 pixels away from the filled half, from the end of the span and
            // from the frame's edges.
            EXPECT_TRUE(p.x >= 304 && p.x < (s ? 446 : 596) && p.y >= 4 && p.y < 396) << p.x << ", " << p.y;
        }
    }
}

TEST(Legacy, MatchesVoteOutWhatMovesAgainstThem) {
    std::vector<PointMatch> matches = lattice(40, 12, 0.5f);
    const size_t right = matches.size();
    matches.insert(matches.begin() + 30, {200, 200, 212, 200.5f});  // the other way
    matches.insert(matches.begin() + 60, {210, 230, 160, 230});     // much further
    auto count = static_cast<int>(matches.size());
    ASSERT_EQ(outlierVoteFilter(kFrame, matches.data(), count), Status::ok);
    ASSERT_EQ(count, static_cast<int>(right));
    for (size_t i = 0; i < right; ++i) EXPECT_EQ(matches[i].x1 - matches[i].x2, 12);
    // The filter moves rejected matches behind the kept ones instead of erasing them. Their order
    // there is left open, so the sum is compared.
    EXPECT_EQ(matches[right].x2 + matches[right + 1].x2, 212 + 160) << "they follow behind";
}

TEST(Legacy, VotesOfOneCell) {
    // Votes are taken for x and y separately, and each lost one costs 1: {-5, -5} against three
    // {5, 5} loses both and gets -2. A match alone in its cell gets -1, as do both of a pair that
    // disagrees in y. Two against two costs nothing.
    const struct {
        std::vector<Point> moved;
        std::vector<int> votes;
    } cases[] = {{{{5, 0}}, {-1}},
                 {{{5, 1}, {4, 2}}, {0, 0}},
                 {{{5, 1}, {4, -2}}, {-1, -1}},
                 {{{9, 0}, {9, 0}, {9, 0}, {-9, 0}}, {0, 0, 0, -1}},
                 {{{9, 0}, {9, 0}, {9, 0}}, {0, 0, 0}},
                 {{{0, 9}, {0, 9}, {0, -9}}, {0, 0, -1}},
                 {{{5, 5}, {5, 5}, {5, 5}, {-5, -5}}, {0, 0, 0, -2}},
                 {{{5, 5}, {5, 5}, {-5, 5}, {-5, 5}}, {0, 0, 0, 0}}};
    for (const auto& c : cases) {
        std::vector<PointMatch> matches;
        for (const Point p : c.moved) matches.push_back({50, 50, 50 - p.x, 50 - p.y});
        // It lies outside the columns 0 to 100, so its vote must stay as it was.
        matches.push_back({150, 50, 50, 50});  // in another cell
        std::vector<int> votes(matches.size());
        cellDirectionVote(matches.data(), votes.data(), static_cast<int>(matches.size()), {0, 100, 0, 100},
                          1.75f);
        EXPECT_EQ(votes.back(), 0);
        votes.pop_back();
        EXPECT_EQ(votes, c.votes) << "case " << &c - cases;
    }
}

TEST(Legacy, NewMatchesEndWhereTheMainPictureShowsSomething) {
    constexpr Point kGrid[] = {{302, 200}, {402, 200}};
    const Picture aux(600, 400, [](int x, int y) { return test::textureAt(x + 12, y); });
    for (const bool black : {false, true}) {
        const Picture main(600, 400, [=](int x, int y) {
            // The dot lies where the first grid point ends, not where it starts: 302 is found at
            // 302 - 12 = 290. The second ends at 390 and stays in both rounds.
            return black && std::hypot(x - 290, y - 200) < 2 ? 0 : test::textureAt(x, y);
        });
        std::vector<PointMatch> matches = lattice(60, 12, 0);
        auto count = static_cast<int>(matches.size());
        const int before = count;
        // New matches are written behind the count, so the list needs room for both grid points.
        matches.resize(matches.size() + 2);
        ASSERT_EQ(legacyTrackPoints(nullptr, main, aux, kGrid, 2, matches.data(), count), Status::ok);
        EXPECT_EQ(count, before + (black ? 1 : 2));
        EXPECT_EQ(matches[static_cast<size_t>(count - 1)].x1, 402);
    }
}

TEST(Legacy, LooksForMoreWhereThereAreFew) {
    const Picture main(600, 400, test::textureAt);
    const Picture aux(600, 400, [](int x, int y) { return test::textureAt(x + 12, y + 0.5); });
    const RefineRule rule{600, true, 128};
    // This list covers the whole frame and has no spare room, so nothing may be appended to it.
    std::vector<PointMatch> good = lattice(60, 12, 0.5f);
    auto count = static_cast<int>(good.size());
    ASSERT_EQ(legacyRefineCorrespondences(nullptr, main, aux, rule, nullptr, good.data(), count), Status::ok);
    EXPECT_EQ(count, static_cast<int>(good.size())) << "nothing to mend";

    // The columns end at 220, which leaves more than half of the frame to be filled. The 60
    // matches need room behind them for a full grid.
    std::vector<PointMatch> few = lattice(40, 12, 0.5f, 250);
    const auto before = static_cast<int>(few.size());
    few.resize(few.size() + kMostGridPoints);
    count = before;
    ASSERT_EQ(legacyRefineCorrespondences(nullptr, main, aux, rule, nullptr, few.data(), count), Status::ok);
    EXPECT_GT(count, before + 50);
    for (int i = 0; i < count; ++i)
        EXPECT_NEAR(few[static_cast<size_t>(i)].x1 - few[static_cast<size_t>(i)].x2, 12, 0.2);
    sortPointMatchesByFifth(few.data(), count);

    // Matches that no cameras could see lose the wrong ones.
    std::vector<PointMatch> spoilt = test::pointsSeenBy(test::turned(0.2, 0, 0.3), 1, 200);
    for (size_t i = 0; i < spoilt.size(); i += 5) spoilt[i].y2 += i % 2 ? 30 : -40;
    count = 200;
    ASSERT_EQ(refineMatchesByResidual(nullptr, {1000, 750}, {800, true, 128}, spoilt.data(), count),
              Status::ok);
    // 40 of the 200 were spoilt. At least that many must go, and at most 40 right ones may go with
    // them.
    EXPECT_LE(count, 160);
    EXPECT_GE(count, 120);

    test::failEachAllocation([&] {
        // Each run needs a fresh list and count, since the call changes both.
        std::vector<PointMatch> again = lattice(40, 12, 0.5f, 250);
        int n = before;
        again.resize(again.size() + kMostGridPoints);
        return legacyRefineCorrespondences(nullptr, main, aux, rule, nullptr, again.data(), n);
    });
}

}  // namespace
}  // namespace tov
