/*
 * Stores depth and infrared images in a context and reads them back packed. Sizes are in bytes,
 * and an image that was never set has size 0 with status ok.
 */
#include "engine/variants/depth_camera_images.h"

#include <gtest/gtest.h>

#include <vector>

namespace tov {
namespace {

TEST(DepthCameraImages, ComeBackWithoutGaps) {
    TovZvkContext c;
    int32_t size = 9, width, height, pitch;
    EXPECT_EQ(zvkGetDepthCamIrSize(&c, &size, &width, &height, &pitch), Status::ok);
    EXPECT_EQ(size, 0);

    // The pitch of 8 bytes leaves one 16-bit gap after three pixels, the 99. Packed, the image
    // takes 2 rows of 6 bytes, 12 in all.
    std::vector<uint16_t> pixels = {1, 2, 3, 99, 4, 5, 6, 99}, out(6);
    const __tag_PXFR_OFFSCREEN image{TOV_GRAY16, 3, 2, {reinterpret_cast<uint8_t*>(pixels.data())}, {8}};
    ASSERT_EQ(TOVZVK_SetDepthFromDepthCam(&c, &image), 0);
    EXPECT_EQ(zvkGetDepthCamDepthSize(&c, &size, &width, &height, &pitch), Status::ok);
    EXPECT_EQ(size, 12);
    EXPECT_EQ(pitch, 6);
    EXPECT_EQ(zvkCopyDepthCamDepth(&c, out.data()), Status::ok);
    EXPECT_EQ(out, (std::vector<uint16_t>{1, 2, 3, 4, 5, 6}));

    pixels[0] = 7;
    ASSERT_EQ(TOVZVK_SetIRFromDepthCam(&c, &image), 0);
    EXPECT_EQ(zvkCopyDepthCamIr(&c, out.data()), Status::ok);
    EXPECT_EQ(out[0], 7);
    EXPECT_EQ(zvkCopyDepthCamIr(&c, nullptr), Status::invalid);
    EXPECT_EQ(zvkGetDepthCamDepthSize(nullptr, &size, &width, &height, &pitch), Status::invalid);
}

}  // namespace
}  // namespace tov
