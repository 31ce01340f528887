/*
 * Checks the building of a new map by sending each output pixel through a homography and reading a
 * stored map at the place found. One test stores coordinates as values, so the output itself tells
 * where it was read, for four turns and with or without spans. The other compares exact floats
 * with a plain interpolation written here, over sizes down to a single entry.
 */
#include "engine/rectify/warp_map.h"

#include <algorithm>
#include <vector>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Stored maps that name their own places show where each value of the new ones was taken from.
TEST(WarpMap, FindsThePlaceInTheStoredMap) {
    constexpr int kWidth = 23, kHeight = 14;  // turned
    const struct {
        int degree;
        decltype(&warpMapByHomographyMT) all, inSpans;
    } cases[] = {{0, warpMapByHomographyMT, warpMapByHomographySpansMT},
                 {90, warpMapByHomography90MT, warpMapByHomographySpans90MT},
                 {180, warpMapByHomography180MT, warpMapByHomographySpans180MT},
                 {270, warpMapByHomography270MT, warpMapByHomographySpans270MT}};
    // This takes output pixels to places in the unturned frame. Some land outside, such as (0, 0)
    // at x = -1.5, so clamping is covered as well.
    const Mat3 back{{1.1, 0.02, -1.5, -0.03, 0.9, 2.25, 0.001, 0, 1}};
    std::vector<RowSpan> spans(kHeight, {3, 20});
    spans[5] = {};
    test::Pool pool;
    for (const auto& c : cases) {
        // A quarter turn swaps the sides: the stored map is then 14 wide and 23 high.
        const bool quarter = c.degree % 180 != 0;
        const int width = quarter ? kHeight : kWidth, height = quarter ? kWidth : kHeight;
        GuardedPlane<float> storedX(width, height), storedY(width, height);
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                // Interpolating between coordinates gives the coordinate in between, so no other
                // reference picture is needed.
                storedX.plane().at(x, y) = static_cast<float>(x);
                storedY.plane().at(x, y) = static_cast<float>(y);
            }
        }
        GuardedPlane<float> x(kWidth, kHeight), y(kWidth, kHeight), partX(kWidth, kHeight),
            partY(kWidth, kHeight);
        // Stored coordinates are never negative, so -1 marks values that the span version must
        // leave untouched.
        partX.fill(-1), partY.fill(-1);
        c.all(pool, back, {storedX, storedY}, {kWidth, kHeight}, x, y);
        c.inSpans(nullptr, back, {storedX, storedY}, {kWidth, kHeight, spans.data()}, partX, partY);
        for (int j = 0; j < kHeight; ++j) {
            for (int i = 0; i < kWidth; ++i) {
                const Vec3 p = back * Vec3{static_cast<double>(i), static_cast<double>(j), 1};
                const double u = p[0] / p[2], v = p[1] / p[2], right = kWidth - 1, bottom = kHeight - 1;
                // The turn is undone by swapping and mirroring coordinates. At 90 degrees the
                // place (22, 0) is read from stored (0, 0), and (0, 0) from stored (0, 22).
                const double s = c.degree == 90    ? v
                                 : c.degree == 180 ? right - u
                                 : c.degree == 270 ? bottom - v
                                                   : u;
                const double t = c.degree == 90    ? right - u
                                 : c.degree == 180 ? bottom - v
                                 : c.degree == 270 ? u
                                                   : v;
                // Places beyond the stored map take the value at its edge. The tolerance covers
                // the rounding of float interpolation.
                ASSERT_NEAR(x.plane().at(i, j), std::clamp(s, 0.0, width - 1.0), 1e-4) << c.degree;
                ASSERT_NEAR(y.plane().at(i, j), std::clamp(t, 0.0, height - 1.0), 1e-4) << c.degree;
                const bool inside = i >= spans[j].x_begin && i < spans[j].x_end;
                // Unlike the comparison above this one is exact: the span version without a pool
                // must give the same bits as the full version with one.
                ASSERT_EQ(partX.plane().at(i, j), inside ? x.plane().at(i, j) : -1) << c.degree;
                ASSERT_EQ(partY.plane().at(i, j), inside ? y.plane().at(i, j) : -1) << c.degree;
            }
        }
    }
}

/// One value of a stored map, between its entries and beyond its edges.
float plainValue(Plane<const float> map, double u, double v) {
    const double right = map.width - 1, bottom = map.height - 1;
    // Written as a test for greater than zero, this also turns NAN into 0 before the casts below.
    const double x = u > 0 ? std::min(u, right) : 0, y = v > 0 ? std::min(v, bottom) : 0;
    // The index stops one short of the last entry, which is then reached with weight 1: in a width
    // of 23, a place of 22 gives entry 21 and weight 1. A width of 1 gives entry 0 twice.
    const int i = std::min(static_cast<int>(x), std::max(map.width - 2, 0)),
              j = std::min(static_cast<int>(y), std::max(map.height - 2, 0));
    const int i1 = std::min(i + 1, map.width - 1), j1 = std::min(j + 1, map.height - 1);
    const auto wu = static_cast<float>(x - i), wv = static_cast<float>(y - j);
    // The order of these float steps matters, because the results are compared bit for bit; an
    // equivalent formula could round differently.
    const float upper = map.at(i, j) + wu * (map.at(i1, j) - map.at(i, j));
    const float lower = map.at(i, j1) + wu * (map.at(i1, j1) - map.at(i, j1));
    return upper + wv * (lower - upper);
}

TEST(WarpMap, GivesThePlainValues) {
    const Mat3 back{{1.03, 0.02, -7.5, -0.03, 0.98, 4.25, 1e-4, -2e-5, 1}};
    // With a single row or column there is no second entry to blend with, and both neighbours are
    // the same one.
    for (const test::Size s : {test::Size{1, 1}, {1, 9}, {9, 1}, {2, 2}, {255, 3}, {256, 3}, {600, 17}}) {
        GuardedPlane<uint8_t> noise(s.width, s.height);
        GuardedPlane<float> stored(s.width, s.height), x(s.width, s.height), y(s.width, s.height);
        for (int j = 0; j < s.height; ++j)
            for (int i = 0; i < s.width; ++i)
                stored.plane().at(i, j) =
                    static_cast<float>(noise.plane().at(i, j)) / 7 + static_cast<float>(i);
        // Both stored planes are the same here, so x and y must come out equal.
        warpMapByHomographyMT(nullptr, back, {stored, stored}, {s.width, s.height}, x, y);
        for (int j = 0; j < s.height; ++j) {
            const Vec3 start = back * Vec3{0, static_cast<double>(j), 1};
            for (int i = 0; i < s.width; ++i) {
                // The row start is computed once and the column step is multiplied, not added up,
                // and one reciprocal serves both coordinates. Changing this arithmetic changes the
                // last bits that the exact comparison sees.
                const double r = 1 / (start[2] + back(2, 0) * i);
                const float expected =
                    plainValue(stored, (start[0] + back(0, 0) * i) * r, (start[1] + back(1, 0) * i) * r);
                ASSERT_EQ(x.plane().at(i, j), expected) << s.width << ": " << i << ", " << j;
                ASSERT_EQ(y.plane().at(i, j), expected);
            }
        }
    }
}

}  // namespace
}  // namespace tov
