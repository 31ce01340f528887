/*
 * Cuts a level map into numbered parts and erases labelled regions whose area falls within a
 * range. Erasing writes 0 into the map and reads the regions from a separate label plane. Patches
 * just inside and just outside the range, two of them touching at a corner, show where the limits
 * lie and what connectivity changes.
 */
#include "engine/variants/level_regions.h"

#include <gtest/gtest.h>

#include "mat/image_mat.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

TEST(LevelRegions, CutTheRangeIntoParts) {
    ImageMat map, labels;
    matCreate(map, 16, 16, kU8);
    matCreate(labels, 16, 16, kU8);
    // Each level occurs once, at row level / 16 and column level % 16, where the check looks it
    // up.
    for (int i = 0; i < 256; ++i) map.row(i / 16)[i % 16] = static_cast<uint8_t>(i);
    // From 90 to 180 in 9 parts, each part is 10 levels wide: 99 is still in the first and 100
    // begins the second. Levels below the range take the first label, so level 0 gets 1.
    const struct {
        int low, high, count, level, label;
    } cases[] = {{0, 255, 4, 62, 1},    {0, 255, 4, 63, 2},    {0, 255, 4, 190, 3}, {0, 255, 4, 191, 4},
                 {0, 255, 4, 255, 4},   {90, 180, 9, 0, 1},    {90, 180, 9, 99, 1}, {90, 180, 9, 100, 2},
                 {90, 180, 12, 255, 9}, {90, 180, 12, 170, 9}, {90, 180, 1, 255, 1}};
    test::Pool workers;
    for (const auto& c : cases) {
        quantizeMapLevels(workers, map.plane(), c.low, c.high, c.count, labels.plane());
        EXPECT_EQ(labels.row(c.level / 16)[c.level % 16], c.label) << c.count << " parts, level " << c.level;
    }
}

/// A surface with patches of 15, 16, 25 and 30 pixels on another level, two of which touch at a corner.
struct Surface {
    Surface() {
        matCreate(map, 20, 40, kU8);
        matCreate(labels, 20, 40, kU8);
        matSetTo(map, {{200}});
        matSetTo(labels, {{1}});
        for (const MatRect& r : {MatRect{2, 2, 5, 3}, {10, 2, 4, 4}, {20, 2, 5, 5}, {25, 7, 5, 1}}) {
            ImageMat part;
            // The wrapped part shares its pixels with labels, so filling it draws the patch there.
            matWrapRoi(part, labels, r);
            matSetTo(part, {{2}});
        }
    }
    Status erase(int connectivity) {
        // Both limits belong to the range, as patches of exactly 16 and 25 pixels are erased.
        return eraseRegionsByArea(labels.plane(), 2, {16, 25}, connectivity, map.plane());
    }
    ImageMat map, labels;
};

TEST(LevelRegions, ErasePatchesOfACertainSize) {
    for (const int connectivity : {4, 8}) {
        Surface s;
        ASSERT_EQ(s.erase(connectivity), Status::ok);
        EXPECT_EQ(s.map.row(0)[0], 200) << "the surface";
        EXPECT_EQ(s.map.row(3)[3], 200) << "15 pixels";
        EXPECT_EQ(s.map.row(3)[11], 0) << "16 pixels";
        // The fourth patch has 5 pixels and meets this one only diagonally. With 8 neighbours they
        // form one region of 30, beyond the upper limit of 25.
        EXPECT_EQ(s.map.row(3)[22], connectivity == 4 ? 0 : 200) << "25 pixels, or 30 with the corner";
    }
    Surface unlabelled;
    // A pixel with label 0 belongs to no region and is cleared in the map whatever its area.
    unlabelled.labels.row(15)[15] = 0;
    ASSERT_EQ(unlabelled.erase(8), Status::ok);
    EXPECT_EQ(unlabelled.map.row(15)[15], 0);
}

TEST(LevelRegions, EraseWhereNeitherSetHasALabel) {
    Surface a, b;
    b.labels.row(3)[11] = 1;  // inside the patch of 16 pixels, which has 15 there
    ASSERT_EQ(eraseRegionsByAreaPair(a.labels.plane(), 2, b.labels.plane(), 1, {16, 25}, 4, a.map.plane()),
              Status::ok);
    EXPECT_EQ(a.map.row(3)[22], 200) << "above the second set's highest label, so it keeps it";
    // With the same labels in both sets, neither keeps the patch of 25 any more. The map carries
    // over from the first call, which left this patch at 200.
    b = Surface();
    ASSERT_EQ(eraseRegionsByAreaPair(a.labels.plane(), 2, b.labels.plane(), 2, {16, 25}, 4, a.map.plane()),
              Status::ok);
    EXPECT_EQ(a.map.row(3)[22], 0);
    EXPECT_EQ(a.map.row(3)[3], 200);
}

TEST(LevelRegions, ReportsMissingMemory) {
    test::failEachAllocation([](auto fromHere) {
        Surface s;
        // The surface is built before this call, so that only the allocations of erase() are made
        // to fail.
        fromHere();
        return s.erase(8);
    });
}

}  // namespace
}  // namespace tov
