#include "mat/variants/brighten.h"

#include "mat/colour.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Brighten, GrayIsTheLumaOfEveryPixel) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<Bgr> src(s.width, s.height);
        GuardedPlane<uint8_t> dst(s.width, s.height, 2);
        convertBgrToGray(pool, src, dst);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                const Bgr p = src.plane().at(x, y);
                const double luma = 0.114 * p.b + 0.587 * p.g + 0.299 * p.r;
                ASSERT_NEAR(dst.plane().at(x, y), luma, 0.52);
            }
        }
    }
}

TEST(Brighten, LiftsMidTonesOfDarkImagesMost) {
    const auto brightened = [](uint8_t tone, uint8_t around) {
        GuardedPlane<Bgr> image(33, 17);
        image.fill({around, around, around});
        image.plane().at(5, 3) = {tone, tone, tone};
        meanAdaptiveBrighten(image, image);
        return int{image.plane().at(5, 3).g};
    };
    EXPECT_EQ(brightened(0, 0), 0);
    EXPECT_EQ(brightened(255, 255), 255);
    EXPECT_EQ(brightened(160, 0), 160);
    EXPECT_EQ(brightened(80, 0), 106);   // (2 * 80 + 254 * 107) >> 8
    EXPECT_EQ(brightened(80, 128), 93);  // (127 * 80 + 129 * 107) >> 8
    EXPECT_EQ(brightened(80, 255), 80);  // (254 * 80 + 2 * 107) >> 8
}

}  // namespace
}  // namespace tov
