/*
 * Pins the exact results of small tools on planes: box means, border filling, growing and
 * shrinking of masks, and the thread and event calls. Box means are checked through both the C++
 * overloads, which take planes, and the C functions, which take pointers and a mode. Where a rule
 * is simple to state, as for diamonds and for filling around a rectangle, a slow version computes
 * the wanted pixels; elsewhere they are written out by hand.
 */
#include "hdr/frames/plane_tools.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "support/guarded_plane.h"
#include "support/pools.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(HdrPlanes, BoxMeansRoundAsEver) {
    test::Pool pool;
    GuardedPlane<uint8_t> step(3, 1), bright(40, 30);
    for (int x = 0; x < 3; ++x) step.plane().at(x, 0) = x == 2 ? 90 : 0;
    ASSERT_EQ(KME_BoxBlur_Byte(pool, step.plane(), 1), Status::ok);
    EXPECT_EQ(step.plane().at(1, 0), 30);
    // The border repeats the last pixel: (0 + 90 + 90) / 3 = 60. Mirroring around it would give
    // 30.
    EXPECT_EQ(step.plane().at(2, 0), 60);

    for (int y = 0; y < 30; ++y) std::fill_n(bright.plane().row(y), 40, 200);
    ASSERT_EQ(KME_BoxBlur_Byte(pool, bright.plane(), 64), Status::ok);
    // Not 200: the window has 129 * 129 = 16641 pixels, and a reciprocal rounded to 4 / 65536
    // gives 200 * 16641 * 4 / 65536 = 203. Exact division would break this.
    EXPECT_EQ(bright.plane().at(20, 15), 203);
    ASSERT_EQ(KME_BoxBlur_Byte(nullptr, bright.plane(), 8, BoxGain::twice), Status::ok);
    // The plane holds 203 by now, and twice that stops at 255.
    EXPECT_EQ(bright.plane().at(0, 29), 255);

    GuardedPlane<int8_t> differences(5, 5);
    for (int y = 0; y < 5; ++y) std::fill_n(differences.plane().row(y), 5, -7);
    ASSERT_EQ(KME_BoxBlur_Int8(pool, differences.plane(), 2), Status::ok);
    EXPECT_EQ(differences.plane().at(2, 2), -7);
}

TEST(HdrPlanes, BlursByMode) {
    // One window of 3 x 3 around the middle, with a sum of 9 v.
    const auto blurred = [](auto blur, auto value, uint32_t mode) {
        std::vector<decltype(value)> plane(25, value);
        EXPECT_EQ(blur(nullptr, plane.data(), 5, 5, 5, 1, mode), TOV_OK);
        return plane[12];
    };
    EXPECT_EQ(blurred(::KME_BoxBlur_Byte, uint8_t{100}, 2), 200);
    EXPECT_EQ(blurred(::KME_BoxBlur_Byte, uint8_t{100}, 4), 100);
    EXPECT_EQ(blurred(::KME_BoxBlur_Int8, int8_t{-7}, 1), -7);
    // Twice 200 would be 400, but in this mode 16-bit results stop at 256.
    EXPECT_EQ(blurred(::KME_BoxBlur_Int16, int16_t{200}, 2), 256);
    // 1/9 rounded to 7282 / 65536 is slightly too large: 270000 * 7282 / 65536 is about 30000.9.
    // The 32-bit case below drifts for the same reason.
    EXPECT_EQ(blurred(::KME_BoxBlur_Int16, int16_t{30000}, 1), 30001);
    for (const auto& [mode, wanted] : {std::pair{0, 32767}, {1, 32767}, {2, 256}})
        EXPECT_EQ(blurred(::KME_BoxBlur_Int16, int16_t{32767}, static_cast<uint32_t>(mode)), wanted) << mode;
    EXPECT_EQ(blurred(::KME_BoxBlur_Int32, int32_t{3000000}, 1), 3000092);

    int16_t marked[] = {-1, 90, 90, 90, 90};
    EXPECT_EQ(::KME_BoxBlur_Int16(nullptr, marked, 5, 1, 5, 1, 0), TOV_OK);
    EXPECT_EQ(marked[0], -1);
    // The marked pixel keeps its -1 but still counts in the divisor; leaving it out would give 90
    // here.
    EXPECT_EQ(marked[1], 60);
    uint8_t peak[] = {0, 0, 90, 0, 0};
    EXPECT_EQ(::KME_BoxBlur_Byte(nullptr, peak, 5, 1, 5, 1, 3), TOV_OK);
    EXPECT_EQ(peak[1], 30);
    // In mode 3 the larger of pixel and mean stays: 0 against 30 becomes 30, while 90 against 30
    // is kept.
    EXPECT_EQ(peak[2], 90);
    EXPECT_EQ(::KME_BoxBlur_Byte(nullptr, peak, 5, 1, 5, -1, 1), TOV_INVALID);
    // An empty picture succeeds, even with a null pointer, while a negative radius is refused. The
    // last check shows that peak was left alone.
    EXPECT_EQ(::KME_BoxBlur_Byte(nullptr, peak, 5, 0, 5, 1, 1), TOV_OK);
    EXPECT_EQ(::KME_BoxBlur_Int8(nullptr, nullptr, 0, 1, 0, 1, 1), TOV_OK);
    EXPECT_EQ(peak[1], 30);
}

TEST(HdrPlanes, BordersRepeatTheNearestPixel) {
    const int16_t six[] = {1, 2, 3, 4, 5, 6};
    int16_t extended[20];
    KME_ExtendSize_Int16(six, extended, 3, 2);
    const int16_t wanted[] = {1, 1, 2, 3, 3, 1, 1, 2, 3, 3, 4, 4, 5, 6, 6, 4, 4, 5, 6, 6};
    EXPECT_TRUE(std::equal(wanted, wanted + 20, extended));

    uint8_t a[25], b[25];
    for (uint8_t i = 0; i < 25; ++i) a[i] = b[i] = i;
    KME_SetExtendEdge_UInt8(a, 5, 5);
    KME_SetExtendEdge_UInt8_size(b, 5, 5, 1);
    EXPECT_TRUE(std::equal(a, a + 25, b));
    EXPECT_EQ(a[0], 6);
    // The corner takes pixel 12, at row 2 and column 2, not 18: at this size the border is two
    // pixels wide on the right and at the bottom, but one on the left and at the top.
    EXPECT_EQ(a[24], 12);
    SetExtendEdgeWhite_UInt8(a, 5, 5);
    EXPECT_EQ(a[6], 6);
    // Row 2, column 3 belongs to that wider right border.
    EXPECT_EQ(a[13], 255);
    const int16_t wide[] = {300, 255, 254, 0};
    KME_Convert16To8(wide, a, 4, 1, 4, 4);
    EXPECT_EQ(a[0], 255);
    EXPECT_EQ(a[2], 254);
}

TEST(HdrThreads, HandSignalsOver) {
    KmeEvent* const event = KME_MEventCreate();
    const uint64_t thread = KME_MThreadCreate(
        [](void* e) -> void* {
            KME_MEventSignal(static_cast<KmeEvent*>(e));
            return nullptr;
        },
        event);
    // Waits without limit for the signal. The event is destroyed after the thread, which uses it.
    EXPECT_EQ(KME_MEventWait(event, -1), 0);
    EXPECT_EQ(MWaitForSingleThread(thread, 0), 0);
    EXPECT_EQ(KME_MThreadDestory(thread), 0);
    EXPECT_EQ(KME_MEventDestroy(nullptr, event), 0);
    EXPECT_EQ(KME_MEventSignal(nullptr), -2);
    EXPECT_EQ(KME_MThreadCreate(nullptr, nullptr), 0u);
    EXPECT_EQ(KME_MThreadExit(0), 0);
}

/// The rule itself: looks at every pixel within `n` steps.
bool anyWithin(Plane<const uint8_t> plane, int x, int y, int n, bool set) {
    for (int j = -n; j <= n; ++j)
        for (int i = -n; i <= n; ++i) {
            if (std::abs(i) + std::abs(j) > n) continue;
            const int px = x + i, py = y + j;
            const bool inside = px >= 0 && py >= 0 && px < plane.width && py < plane.height;
            // Pixels outside count as not set, so they never make a mask grow, but they do make it
            // shrink from the edges of the plane.
            if ((inside && plane.at(px, py) != 0) == set) return true;
        }
    return false;
}

TEST(HdrPlanes, DiamondsGrowAndShrink) {
    constexpr int height = 23;
    for (const int width : {5, 37, 101}) {
        GuardedPlane<uint8_t> mask(width, height, 5);
        // Set pixels hold 9 rather than 255, so the tools must test for nonzero and write 255
        // themselves.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                mask.plane().at(x, y) = mask.plane().at(x, y) > 245 || x > 2 * width / 3 ? 9 : 0;
        // 40 steps exceed the height of 23, so the outside is within reach of each pixel and the
        // shrunk mask must be empty.
        for (const int n : {1, 2, 7, 40}) {
            GuardedPlane<uint8_t> grown(width, height), shrunk(width, height);
            for (int y = 0; y < height; ++y) {
                std::copy_n(mask.plane().row(y), width, grown.plane().row(y));
                std::copy_n(mask.plane().row(y), width, shrunk.plane().row(y));
            }
            KME_Dilate_N(grown.plane(), n);
            KME_Erode_N(shrunk.plane(), n);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    ASSERT_EQ(grown.plane().at(x, y), anyWithin(mask.plane(), x, y, n, true) ? 255 : 0);
                    ASSERT_EQ(shrunk.plane().at(x, y), anyWithin(mask.plane(), x, y, n, false) ? 0 : 255);
                }
        }
    }
}

TEST(HdrPlanes, TheOutsideRepeatsTheNearestPixelInside) {
    GuardedPlane<uint8_t> plane(9, 7);
    const auto before = plane.pixels();
    // Left equals right, so the rectangle is empty; there is nothing to repeat and the plane must
    // stay as it is.
    hdrFillOutsideRect(plane.plane(), {5, 5, 5, 7});
    EXPECT_EQ(plane.pixels(), before);
    hdrFillOutsideRect(plane.plane(), {2, 1, 8, 5});
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 9; ++x) {
            // Right and bottom are exclusive: columns 2 to 7 and rows 1 to 4 are inside. Pixel (0,
            // 0) takes index 1 * 9 + 2 = 11.
            const int inside = std::clamp(y, 1, 4) * 9 + std::clamp(x, 2, 7);
            ASSERT_EQ(plane.plane().at(x, y), before[static_cast<size_t>(inside)]) << x << ", " << y;
        }
    }
}

}  // namespace
}  // namespace tov
