/*
 * Tests the cubic resize of NV21 images. One test fills luma and chroma with straight ramps, so
 * the value expected at a target pixel follows from its position alone, for a larger, an odd-sized
 * and an equal-sized target. The other passes unusable arguments and checks the status and that
 * the target keeps its pixels.
 */
#include "engine/context/context.h"
#include "support/guarded_nv21.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedNv21;

TEST(ImageResizeCubic2X, ResizesLumaAndChroma) {
    const test::Pool pool;
    TovZvkContext context;
    context.bandPool = pool;
    for (const test::Size to : {test::Size{64, 48}, {45, 31}, {32, 24}}) {
        GuardedNv21 src(32, 24, 1), dst(to.width, to.height, 3);
        // Both planes rise to the right: a resize keeps that, with no jump between neighbours.
        for (int y = 0; y < 24; ++y) {
            for (int x = 0; x < 32; ++x) src.y.plane().at(x, y) = static_cast<uint8_t>(6 * x);
        }
        for (int y = 0; y < 12; ++y) {
            for (int x = 0; x < 32; ++x) {
                src.vu.plane().at(x, y) = static_cast<uint8_t>(x % 2 ? 200 - 10 * (x / 2) : 10 * (x / 2));
            }
        }
        ASSERT_EQ(TOVZVK_ImageResizeCubic2X(&context, &src.image, &dst.image), TOV_OK);
        for (int y = 0; y < to.height / 2; ++y) {
            for (int x = 0; x < to.width / 2; ++x) {
                // With a 64 wide target, x = 10 gives 5 source pairs: chroma 50 and 150, and luma
                // 60 at target column 20, which is source column 10.
                const double at = x * 32.0 / to.width;  // in source pairs
                ASSERT_NEAR(dst.vu.plane().at(2 * x, y), 10 * at, 6) << x;
                ASSERT_NEAR(dst.vu.plane().at(2 * x + 1, y), 200 - 10 * at, 6) << x;
                ASSERT_NEAR(dst.y.plane().at(2 * x, 2 * y), 12 * at, 4) << x;
            }
        }
        // At equal size no tolerance is left: the pixels must match exactly.
        if (to.width == 32) {
            EXPECT_EQ(dst.pixels(), src.pixels());
        }
    }
}

TEST(ImageResizeCubic2X, RefusesAndWritesNothing) {
    TovZvkContext context;
    GuardedNv21 small(4, 4, 1), doubled(8, 8, 3);
    const auto before = doubled.pixels();
    EXPECT_EQ(TOVZVK_ImageResizeCubic2X(&context, &small.image, &doubled.image), TOV_INVALID);
    EXPECT_EQ(TOVZVK_ImageResizeCubic2X(&context, nullptr, &doubled.image), TOV_INVALID);
    __tag_PXFR_OFFSCREEN from = small.image, to = doubled.image;
    // The sizes agree here, so a mismatch cannot be what gets these images refused.
    from.width = to.width = -1;
    from.height = to.height;
    EXPECT_EQ(TOVZVK_ImageResizeCubic2X(&context, &from, &to), TOV_INVALID);
    // The image is still 4x4, which gave TOV_INVALID above, so the format has to be judged before
    // the size.
    small.image.format = TOV_NV12;
    EXPECT_EQ(TOVZVK_ImageResizeCubic2X(&context, &small.image, &doubled.image), TOV_UNSUPPORTED);
    EXPECT_EQ(doubled.pixels(), before);
}

}  // namespace
}  // namespace tov
