/*
 * Checks warps of gray planes whose source positions may lie outside the plane: blended with a
 * constant border, nearest with a mirrored one, and pure shifts that leave uncovered pixels alone.
 * The matrices lead from source to target, so the tests invert them to find where a target pixel
 * was read. The last test covers the bounds and margin helpers and the refused calls.
 */
#include "engine/rectify/bordered_warp.h"

#include <algorithm>
#include <cmath>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

constexpr int kWidth = 67, kHeight = 45;

/// Five degrees about the middle, and a little larger.
Mat3 turned() {
    // The rightmost factor acts first and brings (33, 22), the middle of 67 by 45 pixels, to the
    // origin. After the turn and the way back, that pixel lies at (34.3, 21.6).
    const double c = 1.1 * std::cos(0.087), s = 1.1 * std::sin(0.087);
    return Mat3::translation(33, 22) * Mat3{{c, -s, 1.3, s, c, -0.4, 0, 0, 1}} * Mat3::translation(-33, -22);
}

/// One that reads far outside.
Mat3 smaller() { return Mat3{{0.6, 0, 11.03, 0, 0.6, 9.03, 0, 0, 1}}; }

// Reflects about the edge pixel without repeating it: with 67 columns, -1 becomes 1 and 67 becomes
// 65. One reflection is enough here, as smaller() reads columns -19 to 91 and rows -16 to 58.
int mirrored(int i, int size) { return i < 0 ? -i : i >= size ? 2 * size - 2 - i : i; }

TEST(BorderedWarp, ReadsBetweenPixelsAndAConstantOutside) {
    const test::Pool pool;
    for (const Mat3& m : {turned(), smaller()}) {
        GuardedPlane<uint8_t> src(kWidth, kHeight), dst(kWidth, kHeight, 2);
        // Interpolating a linear ramp gives the ramp's own value at any position, so the expected
        // result needs no second interpolation. The values run from 50 to 226, which fits a byte
        // and stays clear of the border's 7.
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) src.plane().at(x, y) = static_cast<uint8_t>(50 + 2 * x + y);
        ASSERT_EQ(warpGrayPlane(pool, src, dst, m, {kBorderConstant, 7}), Status::ok);
        const Mat3 back = inverse(m);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const Vec3 p = back * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
                // The distance to the nearest edge, negative outside.
                const double margin = std::min({p[0], p[1], kWidth - 1 - p[0], kHeight - 1 - p[1]});
                if (margin > -1.1 && margin < 0.1) continue;  // partly outside
                ASSERT_NEAR(dst.plane().at(x, y), margin > 0 ? 50 + 2 * p[0] + p[1] : 7, 1) << x << ", " << y;
            }
    }
}

TEST(BorderedWarp, NearestPixelsComeFromTheMirroredPlane) {
    GuardedPlane<uint8_t> src(kWidth, kHeight), dst(kWidth, kHeight, 2);
    ASSERT_EQ(warpGrayPlaneNearest(nullptr, src, dst, smaller()), Status::ok);
    const Mat3 back = inverse(smaller());
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const Vec3 p = back * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
            // The nearest pixel is found by rounding down. With the offsets of 11.03 and 9.03 no
            // position comes closer than 0.05 to a whole number, so rounding errors can't change
            // the pixel.
            const int u = mirrored(static_cast<int>(std::floor(p[0])), kWidth),
                      v = mirrored(static_cast<int>(std::floor(p[1])), kHeight);
            ASSERT_EQ(dst.plane().at(x, y), src.plane().at(u, v)) << x << ", " << y;
        }
}

TEST(BorderedWarp, ShiftsMoveWhatIsThereAndLeaveTheRest) {
    GuardedPlane<uint8_t> src(kWidth, kHeight), dst(kWidth, kHeight, 2), between(kWidth, kHeight, 3);
    dst.fill(3), between.fill(3);
    // A pure shift is rounded to whole pixels, here 5 to the right and 2 up, also when blending
    // was asked for. Pixels that nothing moves to keep the 3.
    ASSERT_EQ(warpGrayPlaneNearest(nullptr, src, dst, Mat3::translation(5.2, -1.9)), Status::ok);
    ASSERT_EQ(warpGrayPlane(nullptr, src, between, Mat3::translation(5.2, -1.9), {}), Status::ok);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const bool comes = x >= 5 && y + 2 < kHeight;
            ASSERT_EQ(dst.plane().at(x, y), comes ? src.plane().at(x - 5, y + 2) : 3) << x << ", " << y;
        }
    EXPECT_EQ(between.pixels(), dst.pixels());
}

TEST(BorderedWarp, KnowsHowFarItLooks) {
    const __tag_rect moved = warpSourceBounds(Mat3::translation(7.4, -3), 40, 30);
    EXPECT_EQ(moved.left, -7);
    EXPECT_EQ(moved.top, 3);
    EXPECT_EQ(moved.right, 33);
    EXPECT_EQ(moved.bottom, 33);
    // The source rectangle sticks out by 7 on the left and by 3 at the bottom; the margin is the
    // larger of these plus 2.
    EXPECT_EQ(warpBorderMargin(40, 30, moved), 9);
    EXPECT_EQ(warpBorderMargin(40, 30, {5, 5, 30, 20}), 0);

    GuardedPlane<uint8_t> src(40, 30), dst(40, 30, 2);
    dst.fill(3);
    EXPECT_EQ(warpGrayPlane(nullptr, src, dst, Mat3::translation(38, 0), {}), Status::ok);
    dst.fill(3);
    // A shift by 39 of 40 columns would leave a single column, and is refused. Column 39 must then
    // still hold the fill value.
    EXPECT_EQ(warpGrayPlane(nullptr, src, dst, Mat3::translation(39, 0), {}), Status::outOfRange);
    EXPECT_EQ(warpGrayPlaneNearest(nullptr, src, dst, Mat3::translation(39, 0)), Status::outOfRange);
    EXPECT_EQ(dst.plane().at(39, 0), 3);
    EXPECT_EQ(warpGrayPlane(nullptr, src, src, {}, {}), Status::invalid);
}

}  // namespace
}  // namespace tov
