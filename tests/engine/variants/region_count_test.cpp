/*
 * Paints depth maps with a known number of near rods and checks the flag that the two region
 * counters set. The flag is expected for 6 and 10 rods and not for 5 or 11. The helpers simple()
 * and masked() hide the call and check its status, so that the tests compare just the flag.
 */
#include "engine/variants/region_count.h"

#include <gtest/gtest.h>

#include "face_planes.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::paint;

/// A near table in the middle with rods that stand on it, in front of a wall.
ImageMat rods(int count, int width = 10) {
    ImageMat m;
    matCreate(m, 756, 1008, kU8);
    matSetTo(m, {{200}});
    paint(m, {252, 350, 504, 150}, 40);
    // The rods end at row 350, where the table begins, so they touch it and form one region with
    // it. The eleventh ends at column 700, still above the table, which reaches to 756.
    for (int i = 0; i < count; ++i) paint(m, {290 + 40 * i, 240, width, 110}, 40);
    return m;
}

bool simple(const ImageMat& map, Faces faces = {}, QcvParallelPool* pool = nullptr) {
    bool flag = true;
    EXPECT_EQ(regionCountFlagSimple(pool, map.plane(), faces, flag), Status::ok);
    return flag;
}

bool masked(const ImageMat& map, const MatRect& takenOut = {}) {
    ImageMat mask;
    matCreate(mask, map.rows, map.cols, kU8);
    matSetTo(mask, {{127}});
    // Mask value 128 takes a pixel out, 127 keeps it.
    if (takenOut.width) paint(mask, takenOut, 128);
    bool flag = true;
    EXPECT_EQ(regionCountFlagMasked(nullptr, map.plane(), mask.plane(), {}, flag), Status::ok);
    return flag;
}

TEST(RegionCount, FindsSixToTenRods) {
    test::Pool workers;
    for (const int count : {0, 5, 6, 10, 11}) {
        EXPECT_EQ(simple(rods(count), {}, workers), count == 6 || count == 10) << count;
        EXPECT_EQ(masked(rods(count)), count == 6 || count == 10) << count;
    }
}

TEST(RegionCount, CountsWhatConnectsToTheFace) {
    ImageMat cut = rods(8);
    // Rows 340 to 351 become far, which parts the rods from the table.
    paint(cut, {252, 340, 504, 12}, 200);
    EXPECT_FALSE(simple(cut));
    const Face faces[] = {{{460, 380, 540, 460}, Head::up}, {{10, 10, 60, 60}, Head::up}};
    EXPECT_FALSE(simple(rods(8), faces));
}

TEST(RegionCount, TakesMaskedThingsForFar) {
    EXPECT_TRUE(masked(rods(8)));
    EXPECT_FALSE(masked(rods(8), {280, 230, 130, 120})) << "three rods fewer";
    // The mask covers columns 280 to 319 and so just the rod at 290: 11 - 1 = 10, which still
    // counts. The mask above hits the rods at 290, 330 and 370 and leaves 5.
    EXPECT_TRUE(masked(rods(11), {280, 230, 40, 120}));
}

TEST(RegionCount, ReportsMissingMemory) {
    const ImageMat map = rods(8);
    bool flag;
    test::failEachAllocation([&] { return regionCountFlagSimple(nullptr, map.plane(), {}, flag); });
    test::failEachAllocation(
        [&] { return regionCountFlagMasked(nullptr, map.plane(), map.plane(), {}, flag); });
}

}  // namespace
}  // namespace tov
