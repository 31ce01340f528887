/*
 * Tests the two resizing steps around the reduced guided filter: shrinking bytes by sampling block
 * middles, and enlarging several float planes bilinearly. The enlarged values aren't stored by the
 * resizer but handed row by row to a callback, which the test uses to copy them into guarded
 * planes. Linear ramps serve as input there, because their exact result is known at each position.
 */
#include "engine/filters/guided_resize.h"

#include <algorithm>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(GuidedResize, TakesWhatLiesAroundTheMiddleOfEachBlock) {
    test::Pool pool;
    // 24 and 12 are multiples of all the reductions tried, so each block is complete.
    GuardedPlane<uint8_t> src(24, 12);
    const auto at = [&](int x, int y) { return int{src.plane().at(x, y)}; };
    for (const int by : {1, 2, 3, 4}) {
        GuardedPlane<uint8_t> dst(24 / by, 12 / by, 2);
        ASSERT_EQ(guidedFilterResizeU8(pool, src, dst), Status::ok);
        for (int y = 0; y < 12 / by; ++y) {
            for (int x = 0; x < 24 / by; ++x) {
                // An even block has four pixels in its middle, an odd one a single one.
                const int u = by * x + (by - 1) / 2, v = by * y + (by - 1) / 2, one = 1 - by % 2;
                // For by = 4 the samples are pixels 1 and 2 in each direction. For by = 3, one is
                // 0 and the sum is four times pixel 1, so the shift gives that pixel back. For by
                // = 1 the whole step is a copy.
                const int sum = at(u, v) + at(u + one, v) + at(u, v + one) + at(u + one, v + one);
                ASSERT_EQ(dst.plane().at(x, y), (sum + 2) >> 2) << by << ": " << x << ", " << y;
            }
        }
    }
}

TEST(GuidedResize, KeepsSlopesAndRepeatsTheEdges) {
    constexpr int kWidth = 5, kHeight = 4, kPlanes = 2, kBy = 3;
    // Both planes lie end to end in one buffer. The first holds each pixel's column, the second
    // its row.
    const Buf<float> planes = Buf<float>::alloc(kPlanes * kWidth * kHeight);
    for (int i = 0; i < kWidth * kHeight; ++i) {
        planes[i] = static_cast<float>(i % kWidth);
        planes[kWidth * kHeight + i] = static_cast<float>(i / kWidth);
    }
    test::Pool pool;
    GuardedPlane<float> across(kBy * kWidth, kBy * kHeight, 1), down(kBy * kWidth, kBy * kHeight, 2);
    const auto enlarge = [&] {
        return guidedFilterResizeF32<kPlanes>(pool, planes, kWidth, kHeight, kBy * kWidth, kBy * kHeight,
                                              [&](int y, auto value) {
                                                  for (int x = 0; x < kBy * kWidth; ++x) {
                                                      across.plane().at(x, y) = value(0, x);
                                                      down.plane().at(x, y) = value(1, x);
                                                  }
                                              });
    };
    ASSERT_EQ(enlarge(), Status::ok);
    const auto position = [](int i, int length) {
        // As a source value equals its own index, the enlarged value must equal the source
        // position it was read from. With kBy = 3, pixels 0, 1 and 2 map to -1/3, clamped to 0,
        // then 0 and 1/3.
        return std::clamp((static_cast<float>(i) + 0.5f) / kBy - 0.5f, 0.0f, static_cast<float>(length - 1));
    };
    for (int y = 0; y < kBy * kHeight; ++y) {
        for (int x = 0; x < kBy * kWidth; ++x) {
            ASSERT_NEAR(across.plane().at(x, y), position(x, kWidth), 1e-5) << x << ", " << y;
            ASSERT_NEAR(down.plane().at(x, y), position(y, kHeight), 1e-5) << x << ", " << y;
        }
    }
    test::failEachAllocation(enlarge);
}

}  // namespace
}  // namespace tov
