/*
 * Damaged near shapes before a far wall are mended, and single pixels tell whether the missing
 * part came back. The shape is a block with a thorn on it; tests cut the tip off, bite into it or
 * add something, then run the mending on the map in place. It should rebuild a tip from edges that
 * run together nearby, and leave the map alone where the shape is large, irregular or its edges
 * don't meet. Region flags, labels, bodies and the picture's turn decide whether it is tried at
 * all.
 */
#include "engine/subject/thin_parts.h"

#include <gtest/gtest.h>

#include <cstring>

#include "engine/subject/subject_mask.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kFar = 200, kNear = 40;

/// A near block before a far wall, with a thorn on top of it that gets narrower by `taper` pixels a row.
struct Thorn {
    Thorn(int blockTop, int base, int height, float taper) : top(blockTop), tip(blockTop - height) {
        matCreate(map, 600, 800, kU8);
        matSetTo(map, {{kFar}});
        for (int y = top; y < top + 150; ++y) std::memset(map.row(y) + 260, kNear, 280);
        // The width at a row is base - taper * (top - y), centred on x 400. With base 30 and taper
        // 0.4, the row 49 above the block has 30 - 19.6 = 10.4, half of it cut to 5, so 10 pixels.
        for (int y = tip; y < top; ++y) {
            const int half =
                static_cast<int>((static_cast<float>(base) - taper * static_cast<float>(top - y)) / 2);
            // Near the tip the half width becomes 0 and may go below it. A negative count would
            // turn into a huge size for std::memset.
            if (half > 0) std::memset(map.row(y) + 400 - half, kNear, 2 * half);
        }
    }
    // Puts the wall's level back; the end row and right side are not included. The default columns
    // span 40 pixels, wider than any thorn drawn here.
    void cut(int firstRow, int endRow, int left = 380, int right = 420) {
        for (int y = firstRow; y < endRow; ++y) std::memset(map.row(y) + left, kFar, right - left);
    }
    int at(int x, int y) const { return map.row(y)[x]; }

    ImageMat map;
    int top, tip;
};

// Without labels, as here, no pixel is kept back from mending. The map is changed in place.
Status mend(Thorn& thorn, const SubjectScene& scene = {}, QcvParallelPool* pool = nullptr,
            const RegionFlags& thinParts = {true, false}) {
    return subjectMaskDbf(pool, scene, thinParts, {}, thorn.map.plane());
}

TEST(ThinParts, GetTheirTipsBack) {
    test::Pool workers;
    for (QcvParallelPool* pool :
         {static_cast<QcvParallelPool*>(nullptr), static_cast<QcvParallelPool*>(workers)}) {
        Thorn thorn(280, 30, 75, 0.4f);
        // The thorn runs from row 205 to 279, and rows 205 to 230 go. The row checked below, 225,
        // was 8 wide: 30 - 0.4 * 55.
        thorn.cut(thorn.tip, thorn.tip + 26);
        thorn.cut(240, 250, 400, 404);  // and a bite
        for (int y = 255; y < 260; ++y) std::memset(thorn.map.row(y) + 398, kNear + 20, 4);
        ASSERT_EQ(mend(thorn, {}, pool), Status::ok);
        EXPECT_EQ(thorn.at(400, thorn.tip + 20), kNear);
        EXPECT_EQ(thorn.at(402, 245), kNear);
        // Pixels inside the thorn that are 20 too far come halfway back, from 60 to 50, while the
        // bite at the wall's level is filled completely.
        EXPECT_EQ(thorn.at(400, 257), kNear + 10);
        EXPECT_EQ(thorn.at(400, thorn.tip - 10), kFar);
        // Row 240 is 14 wide, x 393 to 406, so column 380 lies beside the thorn and must stay far.
        EXPECT_EQ(thorn.at(380, 240), kFar);
    }
}

TEST(ThinParts, AreFoundAlongTheTop) {
    __tag_rect body{260, 80, 540, 230};
    int32_t value = 0;
    SubjectScene scene;
    scene.bodies = {&body, &value, 1};
    const struct {
        int degree;
        RegionFlags thinParts;
        int level;
    } cases[] = {{0, {true, false}, kNear},
                 {0, {false, true}, kNear},
                 {0, {false, false}, kFar},
                 {180, {true, false}, kFar}};
    for (const auto& c : cases) {
        Thorn thorn(100, 20, 80, 0.25f);
        thorn.cut(thorn.tip, 50);
        scene.degree = c.degree;
        ASSERT_EQ(mend(thorn, scene, nullptr, c.thinParts), Status::ok);
        // Row 46 is inside the cut and had been 6 wide: 20 - 0.25 * 54 = 6.5.
        EXPECT_EQ(thorn.at(400, 46), c.level) << "case " << &c - cases;
    }
}

TEST(ThinParts, LeaveNoSlitsInRedClothes) {
    __tag_rect body{260, 280, 540, 430};
    int32_t value = 0;
    for (const int bodies : {0, 1}) {
        // With no height there is no thorn, just the block from row 280 to 429. The cut makes a
        // slit of 3 rows in it.
        Thorn block(280, 0, 0, 0);
        block.cut(330, 333);
        ImageMat labels;
        matCreate(labels, 600, 800, kU8);
        matSetTo(labels, {{kRedRegion}});
        SubjectScene scene;
        scene.bodies = {&body, &value, bodies};
        ASSERT_EQ(subjectMaskDbf(nullptr, scene, {true, false}, labels.plane(), block.map.plane()),
                  Status::ok);
        EXPECT_EQ(block.at(400, 331), bodies ? kFar : kNear);
        // The whole picture is labelled red, but the label closes gaps between near parts and does
        // not make the wall near.
        EXPECT_EQ(block.at(100, 331), kFar);
    }
}

TEST(ThinParts, StayWhereTheyWereTakenForAnEdge) {
    // The first label is the control: the same thorn and cut are mended with it, so the second
    // label is what prevents it.
    for (const uint8_t label : {kUndecided, kUprightEdge}) {
        Thorn thorn(280, 30, 75, 0.4f);
        thorn.cut(thorn.tip, thorn.tip + 26);
        ImageMat labels;
        matCreate(labels, 600, 800, kU8);
        matSetTo(labels, {});
        for (int y = thorn.tip; y < thorn.top; ++y) std::memset(labels.row(y) + 380, label, 40);
        ASSERT_EQ(subjectMaskDbf(nullptr, {}, {true, false}, labels.plane(), thorn.map.plane()), Status::ok);
        EXPECT_EQ(thorn.at(400, thorn.tip + 20), label ? kFar : kNear);
    }
}

TEST(ThinParts, WhoseEdgesDontMeetNearbyStay) {
    const struct {
        int base;
        float taper;
    } cases[] = {{12, 0}, {30, 0.25f}};
    // The first rod has parallel edges that never meet. Those of the second meet 30 / 0.25 = 120
    // rows above the block, 45 above its tip at 75.
    for (const auto& c : cases) {
        Thorn rod(280, c.base, 75, c.taper);
        rod.cut(rod.tip, rod.tip + 10);
        ASSERT_EQ(mend(rod), Status::ok);
        EXPECT_EQ(rod.at(400, rod.tip + 8), kFar) << c.taper;
    }
}

TEST(ThinParts, StayWhenTheyAreLarge) {
    // Here the edges do meet close by, 32 / 0.25 = 128 rows up and 3 above the tip, so the size of
    // 125 rows is what rules it out.
    Thorn thorn(280, 32, 125, 0.25f);
    thorn.cut(thorn.tip, thorn.tip + 26);
    ASSERT_EQ(mend(thorn), Status::ok);
    EXPECT_EQ(thorn.at(400, thorn.tip + 20), kFar);
}

// A hand with something in it: the edges tell the shape of a part of it only.
TEST(ThinParts, WithKnobsStay) {
    for (const int knob : {0, 20}) {
        Thorn thorn(280, 30, 75, 0.4f);
        thorn.cut(thorn.tip, thorn.tip + 26);
        // A knob of 0 writes nothing and is the control. With 20 the patch starts at column 405,
        // inside the thorn's right edge in these rows, and so is joined to it.
        for (int y = 238; y < 252; ++y) std::memset(thorn.map.row(y) + 405, kNear, static_cast<size_t>(knob));
        ASSERT_EQ(mend(thorn), Status::ok);
        EXPECT_EQ(thorn.at(400, thorn.tip + 20), knob ? kFar : kNear);
    }
}

TEST(ThinParts, ReportMissingMemory) {
    test::failEachAllocation([&](auto fromHere) {
        Thorn thorn(280, 30, 75, 0.4f);
        fromHere();
        return mend(thorn);
    });
}

}  // namespace
}  // namespace tov
