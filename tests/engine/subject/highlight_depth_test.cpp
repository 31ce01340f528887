/*
 * Checks how the map is corrected where bright lights spoil the matching. Room draws a wall, a
 * near object in columns 0 to 69 and a lamp, and the tests then damage the map under the lamp. The
 * corrections change map and weights in place, and expect() reads both at row 60, which crosses
 * the lamp. Both forms get 250 as the limit of brightness.
 */
#include "engine/subject/highlight_depth.h"

#include <gtest/gtest.h>

#include "mat/image_mat.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr uint32_t kFull = 4096;

/// A wall on level 200 with a near object on 40 at its left, and a lamp 20 pixels wide.
struct Room {
    Room(int lampX, int brightness) {
        matCreate(luma, 120, 160, kU8);
        matCreate(map, 120, 160, kU8);
        matCreate(weights, 120, 160, kS32);
        matSetTo(luma, {{100}});
        matSetTo(map, {{200}});
        matSetTo(weights, {{kFull}});
        paint(map, 0, 0, 70, 40);
        paint(luma, lampX, 50, 20, brightness);
    }
    // A y of 0 paints the full height, any other y just 20 rows.
    static void paint(ImageMat& m, int x, int y, int width, int value) {
        ImageMat part;
        matWrapRoi(part, m, {x, y, width, y ? 20 : m.rows});
        matSetTo(part, {{static_cast<double>(value)}});
    }
    Status correct(QcvParallelPool* pool = nullptr) {
        return highlightRegionMask(pool, luma.plane(), map.plane(), weights.plane<uint32_t>(), 250);
    }
    void expect(int x, int level, uint32_t weight) const {
        EXPECT_EQ(map.row(60)[x], level) << x;
        EXPECT_EQ(weights.row<uint32_t>(60)[x], weight) << x;
    }
    ImageMat luma, map, weights;
};

TEST(HighlightDepth, PutsLampsBackOntoTheirWall) {
    test::Pool workers;
    for (QcvParallelPool* pool :
         {static_cast<QcvParallelPool*>(nullptr), static_cast<QcvParallelPool*>(workers)}) {
        // Drawn anew for each pool, as the correction changes it.
        Room room(110, 251);
        // Damages 9 of the lamp's 20 columns, from 112 to 120.
        Room::paint(room.map, 112, 50, 9, 45);
        ASSERT_EQ(room.correct(pool), Status::ok);
        room.expect(115, 200, 1024);
        // This column had the right level already, but the whole lamp gets the lower weight.
        room.expect(125, 200, kFull / 4);
        room.expect(105, 200, kFull);
        room.expect(30, 40, kFull);
    }
}

TEST(HighlightDepth, ForgetsLevelsOfLightsAmongNearThings) {
    Room room(20, 255);
    Room::paint(room.map, 22, 50, 9, 0);
    ASSERT_EQ(room.correct(), Status::ok);
    room.expect(25, 0, 0);
    // Column 35 had level 40 and no damage. It is cleared all the same, since the lamp is treated
    // as one piece.
    room.expect(35, 0, 0);
}

TEST(HighlightDepth, LeavesTheRestAlone) {
    // A brightness of 250 is not above the limit, so the dim lamp doesn't count as a light.
    Room dim(110, 250), steady(110, 255);
    Room::paint(dim.map, 112, 50, 9, 45);
    Room::paint(steady.map, 112, 50, 1, 45);  // 5 % of the lamp
    ASSERT_EQ(dim.correct(), Status::ok);
    ASSERT_EQ(steady.correct(), Status::ok);
    dim.expect(115, 45, kFull);
    steady.expect(112, 45, kFull);
}

TEST(HighlightDepth, TheSimpleFormPushesEveryNearLightAway) {
    Room room(110, 251);
    Room::paint(room.map, 112, 50, 9, 45);
    Room::paint(room.map, 125, 50, 2, 0);
    Room::paint(room.luma, 20, 50, 10, 251);
    const auto correct = [&] {
        return highlightRegionMaskSimple(room.luma.plane(), room.map.plane(), room.weights.plane<uint32_t>(),
                                         250);
    };
    ASSERT_EQ(correct(), Status::ok);
    room.expect(115, 200, 1);
    room.expect(125, 200, 1);
    // This part of the lamp is already on 200, so it keeps its full weight, unlike in the other
    // form.
    room.expect(128, 200, kFull);
    // A light on the near object goes to the wall's level too, where the other form clears it.
    room.expect(25, 200, 1);
    room.expect(35, 40, kFull);
    test::failEachAllocation(correct);

    // With every pixel a light, no unlit one is left to give a level.
    matSetTo(room.luma, {{255}});
    room.map.row(60)[5] = 40;
    ASSERT_EQ(correct(), Status::ok);
    EXPECT_EQ(room.map.row(60)[5], 40) << "nothing but light, nothing to go by";
}

TEST(HighlightDepth, ReportsMissingMemory) {
    test::failEachAllocation([&](auto fromHere) {
        Room room(110, 251);
        fromHere();
        return room.correct();
    });
}

}  // namespace
}  // namespace tov
