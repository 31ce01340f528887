/*
 * Checks a point tracker on drawn pictures whose motion is known. The helper builds a pyramid for
 * each picture, puts every point at its start plus a guess, and hands both to pyrLKTrack, which
 * replaces the guesses with the places found and tells for each point whether it was found. The
 * tests compare those places with the known motion, look at points that cannot be followed, and
 * try the pyramid on small sizes and failing allocations.
 */
#include "engine/selfcalib/track.h"

#include <gtest/gtest.h>

#include "pictures.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;

struct Tracked {
    std::vector<Point> end;
    std::vector<uint8_t> found;
};

Tracked track(QcvParallelPool* pool, const Picture& from, const Picture& to, const std::vector<Point>& start,
              Point guess = {}) {
    TrackingPyramid a, b;
    EXPECT_EQ(a.buildPaddedPyramid(pool, from, true), Status::ok);
    EXPECT_EQ(b.buildPaddedPyramid(pool, to, false), Status::ok);
    Tracked t{start, std::vector<uint8_t>(start.size())};
    // The ends are input as well as output: with a guess of {90, 0}, the search for a point at x =
    // 14 starts from 104.
    for (Point& p : t.end) p = {p.x + guess.x, p.y + guess.y};
    pyrLKTrack(pool, a, b, {}, start.data(), static_cast<int>(start.size()), t.end.data(), t.found.data());
    return t;
}

TEST(Track, FindsHowFarThePictureMoved) {
    const Picture from(401, 303, test::textureAt);
    std::vector<Point> start;
    for (int y = 12; y < 303; y += 31)
        for (int x = 14; x < 401; x += 37) start.push_back({static_cast<float>(x), static_cast<float>(y)});
    const struct {
        float x, y;
        Point guess;
    } moves[] = {
        {0, 0, {}}, {0.4f, -0.3f, {}}, {-7.25f, 2.5f, {}}, {20.6f, -4.7f, {}}, {98.6f, -4.7f, {90, 0}}};
    test::Pool pool;
    for (const auto& m : moves) {
        SCOPED_TRACE(testing::Message() << m.x << ", " << m.y);
        // Sampling the texture at x - m.x moves it by +m.x, so what was at p in the first picture
        // is at p + m in the second. The last move, 98.6, starts from a guess of 90 and leaves 8.6
        // to find.
        const Picture to(401, 303, [&](int x, int y) { return test::textureAt(x - m.x, y - m.y); });
        const Tracked t = track(pool, from, to, start, m.guess);
        int all = 0, right = 0;
        for (size_t i = 0; i < start.size(); ++i) {
            const float x = start[i].x + m.x, y = start[i].y + m.y;
            if (x < 12 || x > 388 || y < 7 || y > 295) continue;  // partly outside
            ++all;
            right += t.found[i] && std::hypot(t.end[i].x - x, t.end[i].y - y) < 0.05f;
        }
        EXPECT_GE(right, 0.97 * all);
        // Work without a pool must give the very same numbers, hence equality and no tolerance.
        const Tracked alone = track(nullptr, from, to, start, m.guess);
        EXPECT_EQ(alone.found, t.found);
        for (size_t i = 0; i < start.size(); ++i) EXPECT_EQ(alone.end[i].x, t.end[i].x);
    }
}

TEST(Track, LosesWhatHasNoStructureOrLeft) {
    // Nothing on the left; on the right, stripes that could have slid along themselves.
    const auto value = [](int x, int y) {
        return x < 100 ? 90 : x < 300 ? test::textureAt(x, y) : 128 + 100 * std::sin(0.4 * x);
    };
    const Picture picture(400, 200, value);
    const std::vector<Point> start = {{50, 100}, {200, 100}, {360, 100}, {1000, 100}, {200, -50}};
    const Tracked t = track(nullptr, picture, picture, start);
    EXPECT_EQ(t.found, (std::vector<uint8_t>{0, 1, 0, 0, 0}));
    EXPECT_NEAR(t.end[1].x, 200, 0.01);
}

TEST(Track, TellsHowMuchStructureAPointHas) {
    // The texture fades to the right.
    const Picture picture(400, 200,
                          [](int x, int y) { return 128 + (test::textureAt(x, y) - 128) * (400 - x) / 400; });
    TrackingPyramid pyramid;
    ASSERT_EQ(pyramid.buildPaddedPyramid(nullptr, picture, true), Status::ok);
    const Point start[] = {{50, 100}, {200, 100}, {350, 100}, {900, 100}};
    const auto search = [&](const TrackRule& rule, float(&structure)[4]) {
        Point end[4];
        std::vector<uint8_t> found(4);
        std::copy_n(start, 4, end);
        pyrLKTrack(nullptr, pyramid, pyramid, rule, start, 4, end, found.data(), structure);
        return found;
    };
    float structure[4];
    EXPECT_EQ(search({}, structure), (std::vector<uint8_t>{1, 1, 1, 0}));
    EXPECT_GT(structure[0], 2 * structure[1]);
    EXPECT_GT(structure[1], 2 * structure[2]);
    EXPECT_EQ(structure[3], 0);
    // The threshold is copied out of structure before search overwrites it. Point 2 measured less
    // than half of it under the default rule, so it is lost now.
    const TrackRule strict{.window = {11, 9}, .mostLevels = 2, .leastStructure = structure[1]};
    EXPECT_EQ(search(strict, structure)[2], 0);
}

TEST(Track, SmallPicturesHaveFewerLevels) {
    // Halving with rounding up takes 169 x 89 over 85 x 45 and 43 x 23 to 22 x 12, the smallest
    // size accepted here. A width of 168 ends at 21, one column too narrow, and loses a level.
    const struct {
        int width, height, levels;
    } cases[] = {{169, 89, 4}, {168, 89, 3}, {22, 12, 1}, {21, 50, 0}, {50, 11, 0}};
    for (const auto& c : cases) {
        TrackingPyramid pyramid;
        const Status status =
            pyramid.buildPaddedPyramid(nullptr, Picture(c.width, c.height, test::textureAt), true);
        EXPECT_EQ(status, c.levels ? Status::ok : Status::invalid);
        EXPECT_EQ(pyramid.levels(), c.levels) << c.width << " x " << c.height;
    }
}

TEST(Track, SurvivesWithoutMemory) {
    const Picture picture(200, 100, test::textureAt);
    test::failEachAllocation([&](auto fromHere) {
        TrackingPyramid pyramid;
        // The picture and the empty pyramid exist before this call, so only the building of the
        // levels comes after it.
        fromHere();
        return pyramid.buildPaddedPyramid(nullptr, picture, true);
    });
}

}  // namespace
}  // namespace tov
