/*
 * Checks the cleaning of a map in which level 0 means a hole. removeMapSpeckles turns small
 * islands into holes, and fillMapHoles gives holes a level from their surroundings. Both work in
 * place, so each test draws its own map and compares single pixels or counts a level over the
 * whole map.
 */
#include "engine/subject/map_holes.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "mat/image_mat.h"
#include "support/fail.h"

namespace tov {
namespace {

ImageMat flat(int rows, int cols, int level) {
    ImageMat m;
    matCreate(m, rows, cols, kU8);
    matSetTo(m, {{static_cast<double>(level)}});
    return m;
}

void paint(ImageMat& m, MatRect r, int level) {
    ImageMat part;
    matWrapRoi(part, m, r);
    matSetTo(part, {{static_cast<double>(level)}});
}

TEST(MapHoles, IslandsOfUpTo64PixelsBecomeHoles) {
    ImageMat m = flat(40, 60, 100);
    // 8 x 8 = 64 pixels, the largest island that is still removed.
    paint(m, {5, 5, 8, 8}, 200);
    paint(m, {20, 5, 13, 5}, 200);  // 65 pixels
    paint(m, {5, 20, 8, 8}, 104);   // within the difference
    // These touch, but 200 and 180 differ by more than 4. They count as two islands of 64 pixels,
    // not as one of 128 that would stay.
    paint(m, {40, 5, 8, 8}, 200);   // two islands side by side
    paint(m, {40, 13, 8, 8}, 180);
    ASSERT_EQ(removeMapSpeckles(nullptr, m.plane(), 4), Status::ok);
    EXPECT_EQ(m.row(6)[6], 0);
    EXPECT_EQ(m.row(12)[12], 0);
    EXPECT_EQ(m.row(6)[22], 200);
    EXPECT_EQ(m.row(21)[6], 104);
    EXPECT_EQ(m.row(6)[41], 0);
    EXPECT_EQ(m.row(15)[41], 0);
}

TEST(MapHoles, TakeTheLevelsAroundThem) {
    // Far to the left of the hole, near to its right; another one at the start of its rows.
    ImageMat m = flat(60, 100, 200);
    paint(m, {50, 0, 50, 60}, 40);
    paint(m, {30, 20, 40, 20}, 0);
    paint(m, {0, 20, 15, 20}, 0);
    ImageMat rows;
    // Copied before the first fill, so that both ways start from the same holes.
    EXPECT_EQ(matCopyTo(m, rows), Status::ok);
    ASSERT_EQ(fillMapHoles(nullptr, m.plane(), 64, HoleFill::farthest), Status::ok);
    ASSERT_EQ(fillMapHoles(nullptr, rows.plane(), 64, HoleFill::alongRows), Status::ok);
    // Column 68 is next to the near side at 70 and still takes the farther level. Column 5 has a
    // rim only on its right.
    for (const int x : {5, 32, 68}) {
        EXPECT_EQ(m.row(30)[x], 200) << x;
        EXPECT_EQ(rows.row(30)[x], 200) << x;
    }
    EXPECT_EQ(m.row(30)[80], 40);

    // All rims are near.
    ImageMat near = flat(60, 100, 40);
    paint(near, {30, 20, 40, 20}, 0);
    ASSERT_EQ(fillMapHoles(nullptr, near.plane(), 64, HoleFill::farthest), Status::ok);
    EXPECT_EQ(std::count(near.data, near.data + near.total(), 40), near.total());

    // With no level anywhere there is nothing to fill from: the map stays empty and the call still
    // succeeds.
    ImageMat empty = flat(30, 30, 0);
    ASSERT_EQ(fillMapHoles(nullptr, empty.plane(), 64, HoleFill::farthest), Status::ok);
    EXPECT_EQ(std::count(empty.data, empty.data + empty.total(), 0), empty.total());
}

TEST(MapHoles, SmallThingsHideNothingFromTwoMatchingLevelsOn) {
    // 64 levels make 4 of the map each.
    for (const int level : {92, 91}) {
        ImageMat m = flat(60, 100, 100);
        paint(m, {40, 20, 8, 8}, level);
        ASSERT_EQ(fillMapHoles(nullptr, m.plane(), 64, HoleFill::farthest), Status::ok);
        // Two matching levels are 8 of the map. A thing at 92 is exactly 8 nearer than 100 and
        // stays, one at 91 is replaced by its surroundings.
        EXPECT_EQ(m.row(24)[44], level == 92 ? 92 : 100);
    }
}

TEST(MapHoles, ReportMissingMemory) {
    test::failEachAllocation([&](auto fromHere) {
        ImageMat m = flat(40, 40, 100);
        // Gives the fill a hole to work on.
        paint(m, {10, 10, 20, 20}, 0);
        fromHere();
        return fillMapHoles(nullptr, m.plane(), 64, HoleFill::farthest);
    });
}

}  // namespace
}  // namespace tov
