#include "engine/postproc/arms.h"

#include <algorithm>
#include <cstdlib>
#include <random>

#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

int difference(Plane<const uint8_t> bgr, int x, int y, int u, int v) {
    int most = 0;
    for (int c = 0; c < 3; ++c) most = std::max(most, std::abs(bgr.at(3 * x + c, y) - bgr.at(3 * u + c, v)));
    return most;
}

/// The rule, candidate by candidate.
int plainArm(Plane<const uint8_t> bgr, const Region& region, int x, int y, int dx, int dy,
             const ArmRule& rule) {
    int length = 0;
    for (int k = 1; k < rule.len2; ++k) {
        const int u = x + k * dx, v = y + k * dy;
        const bool inside = dx != 0 ? region.span(y).contains(u) : region.column(x).contains(v);
        if (!inside || difference(bgr, u, v, u - dx, v - dy) >= rule.tau1) break;
        if (difference(bgr, u, v, x, y) >= (k <= rule.len1 ? rule.tau1 : rule.tau2)) break;
        ++length;
    }
    return length;
}

/// Patches of a few nearby levels, so that arms end for every reason.
void paint(Plane<uint8_t> bgr, unsigned seed) {
    std::mt19937 random(seed);
    for (int y = 0; y < bgr.height; ++y) {
        for (int x = 0; x < bgr.width; ++x) {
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
        const auto before = up.pixels();
        ASSERT_EQ(edgeAwarePassMT(p, nullptr, bgr, {left, right, up, down}, region, rule), Status::ok);
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                if (!region.span(y).contains(x)) {
                    ASSERT_EQ(up.plane().at(x, y), before[static_cast<size_t>(y * region.width + x)]);
                    continue;
                }
                const auto plain = [&](int dx, int dy) { return plainArm(bgr, region, x, y, dx, dy, rule); };
                ASSERT_EQ(left.plane().at(x, y), plain(-1, 0)) << x << ", " << y;
                ASSERT_EQ(right.plane().at(x, y), plain(1, 0)) << x << ", " << y;
                ASSERT_EQ(up.plane().at(x, y), plain(0, -1)) << x << ", " << y;
                ASSERT_EQ(down.plane().at(x, y), plain(0, 1)) << x << ", " << y;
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

TEST(EdgeAwarePass, LeavesTheArmsWithoutMemory) {
    GuardedPlane<uint8_t> bgr(30, 10), arm(10, 10, 2);
    const auto before = arm.pixels();
    const test::FailAllocation fail(1);
    EXPECT_EQ(edgeAwarePassMT(nullptr, nullptr, bgr, {arm, arm, arm, arm}, {10, 10}), Status::noMemory);
    EXPECT_EQ(arm.pixels(), before);
}

TEST(ArmFloor, RaisesArmsThatHaveRoom) {
    GuardedPlane<uint8_t> in(5, 4), out(5, 4, 2);
    in.fill(0);
    in.plane().at(2, 1) = 9;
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
    EXPECT_EQ(left.pixels(), (std::vector<uint8_t>{0, 1, 1, 0, 7, 0, 1, 1, 0, 7, 7, 0, 1, 0, 7}));
    EXPECT_EQ(right.pixels(), left.pixels());
    EXPECT_EQ(up.pixels(), (std::vector<uint8_t>{0, 0, 0, 0, 7, 1, 1, 1, 1, 7, 7, 1, 1, 1, 7}));
    EXPECT_EQ(down.pixels(), (std::vector<uint8_t>{1, 1, 1, 1, 7, 0, 1, 1, 1, 7, 7, 0, 0, 0, 7}));
}

}  // namespace
}  // namespace tov
