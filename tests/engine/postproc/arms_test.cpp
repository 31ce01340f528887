/*
 * Checks the arms that reach from a pixel to the left, right, up and down until the colour changes
 * too much, and the passes that shorten or lengthen them. The functions for single arms are tested
 * on small hand-made images; the passes over whole images are compared with those functions on
 * painted ones, with and without a pool. An arm counts the pixels beyond its own, so 0 means that
 * it has none. Where a region has spans, arms end at them.
 */
#include "engine/postproc/arms.h"

#include <algorithm>
#include <random>

#include "engine/postproc/arm_length.h"
#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Patches of a few nearby levels, so that arms end for every reason.
void paint(Plane<uint8_t> bgr, unsigned seed) {
    std::mt19937 random(seed);
    for (int y = 0; y < bgr.height; ++y) {
        for (int x = 0; x < bgr.width; ++x) {
            // x counts bytes, three to a pixel, so patches are 29 pixels wide and 23 high, at
            // levels 0, 9 or 18. Pixel 30 in row 0 lies in the second patch and gets 9; noise of
            // up to 4, or rarely 20, comes on top.
            const int patch = (x / 3 / 29 + y / 23) % 3 * 9;
            bgr.at(x, y) = static_cast<uint8_t>(100 + patch + (random() % 97 == 0 ? 20 : random() % 5));
        }
    }
}

void expectPlainArms(const Region& region, const ArmRule& rule) {
    SCOPED_TRACE(testing::Message() << region.width << " x " << region.height
                                    << (region.rowSpans ? ", oval" : ""));
    GuardedPlane<uint8_t> bgr(3 * region.width, region.height);
    paint(bgr, static_cast<unsigned>(region.width));
    test::Pool pool;
    for (QcvParallelPool* const p :
         {static_cast<QcvParallelPool*>(pool), static_cast<QcvParallelPool*>(nullptr)}) {
        GuardedPlane<uint8_t> left(region.width, region.height, 2), right(region.width, region.height, 3),
            up(region.width, region.height, 4), down(region.width, region.height, 5);
        // Kept for the pixels outside the spans, where the pass must not write; up is checked on
        // behalf of the other three.
        const auto before = up.pixels();
        const auto grow = region.rowSpans ? edgeAwarePassMT2 : edgeAwarePassMT;
        ASSERT_EQ(grow(p, bgr, {left, right, up, down}, region, rule), Status::ok);
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                if (!region.span(y).contains(x)) {
                    ASSERT_EQ(up.plane().at(x, y), before[static_cast<size_t>(y * region.width + x)]);
                    continue;
                }
                ASSERT_EQ(left.plane().at(x, y), leftArmLength(bgr, region, x, y, rule)) << x << ", " << y;
                ASSERT_EQ(right.plane().at(x, y), rightArmLength(bgr, region, x, y, rule)) << x << ", " << y;
                ASSERT_EQ(up.plane().at(x, y), upArmLength(bgr, region, x, y, rule)) << x << ", " << y;
                ASSERT_EQ(down.plane().at(x, y), downArmLength(bgr, region, x, y, rule)) << x << ", " << y;
            }
        }
    }
}

TEST(EdgeAwarePass, GrowsArmsByTheRule) {
    for (const test::Size size :
         {test::Size{1, 1}, {2, 5}, {31, 3}, {66, 70}, {67, 41}, {68, 40}, {83, 90}}) {
        expectPlainArms({size.width, size.height}, {});
    }
    expectPlainArms({150, 12}, {255, 30, 60, 120});
}

TEST(EdgeAwarePass, KeepsArmsInsideSpans) {
    expectPlainArms(test::Oval(90, 80).region, {});
    expectPlainArms(test::Oval(140, 30).region, {});
}

TEST(ArmLength, EndsWhereTheColourChanges) {
    // Steps are differences between neighbours, so the distance from the first pixel is their sum:
    // 0, 10, 10 reach 20 at the third pixel and leave a length of 2, though no single step comes
    // to 20.
    const struct {
        const char* name;
        std::vector<int> steps;  // of one channel, from each pixel to the next
        int length;              // of the first pixel's arm
    } cases[] = {
        {"even, up to the limit", std::vector<int>(40, 0), 33},
        {"even, up to the border", std::vector<int>(9, 0), 9},
        {"ramp: 18 pixels on, 8 levels are too many", std::vector<int>(40, 1), 17},
        {"a step just below the limit", {0, 19, 0, 0}, 4},
        {"a step at the limit", {0, 20, 0, 0}, 1},
        {"too far from the first pixel, in small steps", {0, 10, 10, 0}, 2},
        {"there and back", {19, -19, 19, -19, 20}, 4},
    };
    for (const auto& c : cases) {
        // The same line of pixels to all four sides of the middle.
        const int reach = static_cast<int>(c.steps.size()), side = 2 * reach + 1;
        GuardedPlane<uint8_t> bgr(3 * side, side);
        bgr.fill(100);
        int level = 100;
        for (int k = 1; k <= reach; ++k) {
            level += c.steps[static_cast<size_t>(k - 1)];
            // Only the second of three channels changes, so one channel has to be enough to end an
            // arm.
            for (const auto& [x, y] : {std::pair{k, 0}, {-k, 0}, {0, k}, {0, -k}})
                bgr.plane().at(3 * (reach + x) + 1, reach + y) = static_cast<uint8_t>(level);
        }
        for (const auto arm : {leftArmLength, rightArmLength, upArmLength, downArmLength})
            EXPECT_EQ(arm(bgr, {side, side}, reach, reach, {}), c.length) << c.name;
    }
}

TEST(ArmLength, StaysInsideSpans) {
    // Spans leave out their end: columns 1 to 9 and rows 1 and 2 are inside. On the even image
    // nothing else ends an arm, so from (4, 1) it is 3 to column 1, 5 to column 9, none up and 1
    // down.
    const RowSpan rows[] = {{-1, -1}, {1, 10}, {1, 10}, {-1, -1}};
    std::vector<ColumnSpan> columns(12, {1, 3});
    const Region region{12, 4, rows, columns.data()};
    GuardedPlane<uint8_t> bgr(3 * 12, 4);
    bgr.fill(7);
    EXPECT_EQ(leftArmLengthInSpan(bgr, region, 4, 1, {}), 3);
    EXPECT_EQ(rightArmLengthInSpan(bgr, region, 4, 1, {}), 5);
    EXPECT_EQ(upArmLengthInSpan(bgr, region, 4, 1, {}), 0);
    EXPECT_EQ(downArmLengthInSpan(bgr, region, 4, 1, {}), 1);
    // Eight arms at once, for the pixels 1 to 8. Without spans, below, the same arms run on to
    // columns 0 and 11 and are longer by 1 and 2.
    EXPECT_EQ(leftArmLengthInSpan8(bgr, region, 1, 1, {}), (std::array<uint8_t, 8>{0, 1, 2, 3, 4, 5, 6, 7}));
    EXPECT_EQ(rightArmLengthInSpan8(bgr, region, 1, 1, {}), (std::array<uint8_t, 8>{8, 7, 6, 5, 4, 3, 2, 1}));
    EXPECT_EQ(leftArmLength8(bgr, {12, 4}, 1, 1, {}), (std::array<uint8_t, 8>{1, 2, 3, 4, 5, 6, 7, 8}));
    EXPECT_EQ(rightArmLength8(bgr, {12, 4}, 1, 1, {}), (std::array<uint8_t, 8>{10, 9, 8, 7, 6, 5, 4, 3}));
}

TEST(EdgeAwarePass, LeavesTheArmsWithoutMemory) {
    GuardedPlane<uint8_t> bgr(30, 10), arm(10, 10, 2);
    const auto before = arm.pixels();
    // Created after the planes and their copy, so that the allocation to fail is one inside the
    // pass.
    const test::FailAllocation fail(1);
    EXPECT_EQ(edgeAwarePassMT(nullptr, bgr, {arm, arm, arm, arm}, {10, 10}), Status::noMemory);
    EXPECT_EQ(arm.pixels(), before);
}

TEST(ArmFloor, ShortensArmsInsideTheRegion) {
    const RowSpan rows[] = {{1, 4}, {-1, -1}};
    for (const Region& region : {Region{5, 2}, Region{5, 2, rows}}) {
        const auto shorten = region.rowSpans ? fourPlaneSubSatSpansMT : fourPlaneSubSatMT;
        std::vector<uint8_t> arms(10), short1(10, 99), short2(10, 99);
        for (size_t i = 0; i < 10; ++i) arms[i] = static_cast<uint8_t>(i);
        const Plane<uint8_t> in{arms.data(), 5, 2, 5}, out{short1.data(), 5, 2, 5},
            other{short2.data(), 5, 2, 5};
        shorten(nullptr, {in, in, in, in}, {out, other, out, other}, region, 2);
        // Subtracting 2 stops at 0: in the span, 1, 2 and 3 become 0, 0 and 1, and the rest keeps
        // its 99.
        EXPECT_EQ(short1, region.rowSpans ? (std::vector<uint8_t>{99, 0, 0, 1, 99, 99, 99, 99, 99, 99})
                                          : (std::vector<uint8_t>{0, 0, 0, 1, 2, 3, 4, 5, 6, 7}));
        EXPECT_EQ(short1, short2);
    }
}

TEST(ArmFloor, RaisesArmsThatHaveRoom) {
    GuardedPlane<uint8_t> in(5, 4), out(5, 4, 2);
    in.fill(0);
    in.plane().at(2, 1) = 9;
    // Arms are raised to 1 only where there is a neighbour on all four sides, and longer ones such
    // as the 9 stay. One output can serve for four arms because they get the same values.
    fourPlanePassMT(nullptr, {in, in, in, in}, {out, out, out, out}, 1);
    EXPECT_EQ(out.pixels(), (std::vector<uint8_t>{0, 0, 0, 0, 0,  //
                                                  0, 1, 9, 1, 0,  //
                                                  0, 1, 1, 1, 0,  //
                                                  0, 0, 0, 0, 0}));
}

TEST(ArmFloor, JudgesEachVerticalArmAloneInsideSpans) {
    const RowSpan rows[] = {{0, 4}, {0, 4}, {1, 4}};
    const ColumnSpan columns[] = {{0, 2}, {0, 3}, {0, 3}, {0, 3}, {-1, -1}};
    const Region region{5, 3, rows, columns};
    GuardedPlane<uint8_t> in(5, 3), left(5, 3, 2), right(5, 3, 3), up(5, 3, 4), down(5, 3, 5);
    in.fill(0);
    for (GuardedPlane<uint8_t>* out : {&left, &right, &up, &down}) out->fill(7);
    armFloorSpansMT(nullptr, {in, in, in, in}, {left, right, up, down}, region, 1);
    // Left and right arms are raised together: in row 0, column 3 has room to the left but none to
    // the right, so both stay 0.
    EXPECT_EQ(left.pixels(), (std::vector<uint8_t>{0, 1, 1, 0, 7, 0, 1, 1, 0, 7, 7, 0, 1, 0, 7}));
    EXPECT_EQ(right.pixels(), left.pixels());
    // Up and down arms each go by their own room: column 0 ends with row 1, so there its down arm
    // stays 0 while its up arm becomes 1.
    EXPECT_EQ(up.pixels(), (std::vector<uint8_t>{0, 0, 0, 0, 7, 1, 1, 1, 1, 7, 7, 1, 1, 1, 7}));
    EXPECT_EQ(down.pixels(), (std::vector<uint8_t>{1, 1, 1, 1, 7, 0, 1, 1, 1, 7, 7, 0, 0, 0, 7}));
}

}  // namespace
}  // namespace tov
