/*
 * Sets one pixel of a given tone in an even background, brightens the image in place and reads
 * that pixel back.
 */
#include "mat/variants/brighten.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Brighten, LiftsMidTonesOfDarkImagesMost) {
    const auto brightened = [](uint8_t tone, uint8_t around) {
        // One pixel among 33 * 17 = 561 hardly moves the mean: 80 among zeros adds 80 / 561, less
        // than 1.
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
