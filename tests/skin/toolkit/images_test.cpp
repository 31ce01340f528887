/*
 * Checks how camera images are cut, shrunk and converted, how blocks of one colour component are
 * read and written back, and how row images grow and turn grey. Most pictures are filled with
 * ramp, whose colour follows from the position, so a result can be compared with ramp at the place
 * it came from. A sweep over random sizes and rectangles then runs the same picture functions at
 * their limits.
 */
#include "tovalin/toolkit/skin_images.h"

#include <gtest/gtest.h>

#include "pictures.h"

namespace tov::test {
namespace {

constexpr int64_t kCameraFormats[] = {MSKD_YUYV, MSKD_NV21, MSKD_NV12, MSKD_I420, MSKD_NV16, MSKD_I422};

/// Position in luma, and in chroma in steps of four pixels.
Yuv ramp(int x, int y) {
    // In the largest picture here, 80 x 64, luma ends at 2 * 79 + 63 = 221, so it doesn't wrap.
    return {static_cast<uint8_t>(2 * x + y), static_cast<uint8_t>(60 + x / 4),
            static_cast<uint8_t>(60 + y / 4)};
}

// Reads three interleaved bytes per pixel, which suits BGR pictures as well; other formats must be
// converted first.
Yuv at(const MskdImg& yuv444, int x, int y) {
    const uint8_t* const p = yuv444.plane[0] + y * yuv444.pitch[0] + 3 * x;
    return {p[0], p[1], p[2]};
}

TEST(SkinImages, EveryCameraFormatIsCutAndShrunkAlike) {
    for (const int64_t format : kCameraFormats) {
        OwnPicture image(nullptr), part(nullptr), colours(nullptr);
        fillPicture(image, format, 80, 64, ramp);
        // 48 x 32 pixels, which the factor 2 turns into 24 x 16.
        const __tag_rect rect{16, 24, 64, 56};
        ASSERT_EQ(kfvideomskd_ImgLocZoom(nullptr, &image, &rect, &part, 2), 0) << format;
        ASSERT_EQ(part.width, 24);
        ASSERT_EQ(part.height, 16);
        ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &colours, MSKD_YUV444, 24, 16), 0);
        ASSERT_EQ(kfvideomskd_ImgTrans(&part, &colours), 0);
        for (const __tag_point p : {__tag_point{0, 0}, {10, 6}, {23, 15}}) {
            // The way back to the source: 10, 6 in the result came from 16 + 20, 24 + 12, where
            // ramp gives 108, 69, 69.
            const Yuv got = at(colours, p.x, p.y), want = ramp(16 + 2 * p.x, 24 + 2 * p.y);
            // One pixel to the right and one down change luma by 2 + 1, so the result may be off
            // by one such step.
            EXPECT_NEAR(got.y, want.y, 3) << format << " at " << p.x << ", " << p.y;
            EXPECT_NEAR(got.u, want.u, 1) << format << " at " << p.x << ", " << p.y;
            EXPECT_NEAR(got.v, want.v, 1) << format << " at " << p.x << ", " << p.y;
        }
    }
}

TEST(SkinImages, ColoursShrinkByTheirNeighbours) {
    OwnPicture image(nullptr), half(nullptr), line(nullptr), part(nullptr);
    fillPicture(image, MSKD_BGR, 64, 40, ramp);
    ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &half, MSKD_BGR, 32, 20), 0);
    ASSERT_EQ(kfvideomskd_ImgZoomOut(&image, &half), 0);
    // Exact on purpose: ramp gives 46 at 14, 18, while a plain mean of the four pixels there would
    // be 47.5.
    EXPECT_EQ(at(half, 7, 9).y, ramp(14, 18).y);
    // A column or row alone has no neighbour.
    fillPicture(line, MSKD_BGR, 1, 40, ramp);
    // Only the height shrinks, by four, so row 9 comes from row 36.
    ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &part, MSKD_BGR, 1, 10), 0);
    ASSERT_EQ(kfvideomskd_ImgZoomOut(&line, &part), 0);
    EXPECT_EQ(at(part, 0, 9).y, ramp(0, 36).y);
}

TEST(SkinImages, BlocksComeBackToTheirPlace) {
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_NV12, 16, 12, ramp);
    // Block rectangles count in the plane's own samples. Chroma of this picture is 8 x 6, so a
    // right end of 7 fits and 9 doesn't.
    const __tag_rect rect{2, 1, 7, 6}, outside{2, 1, 9, 6};
    MskdBlock block{}, wide{};
    ASSERT_EQ(kfvideomskd_BlockCreate(nullptr, &block, &rect), 0);
    ASSERT_EQ(kfvideomskd_BlockCreate(nullptr, &wide, &outside), 0);
    ASSERT_EQ(kfvideomskd_UpdateBlock(&image, &block, 2, 1), 0);
    // Column 3, row 2 of the block is chroma sample 5, 3, which was filled from pixel 10, 6.
    EXPECT_EQ(block.data[2 * block.pitch + 3], ramp(2 * (2 + 3), 2 * (1 + 2)).v);
    block.data[0] = 9;
    // A last argument of 0 writes the block back, where 1 read it.
    ASSERT_EQ(kfvideomskd_UpdateBlock(&image, &block, 2, 0), 0);
    // Chroma sample 2, 1 starts at byte 4 of its row, u before v. The written v lands in byte 5
    // and must leave the u beside it alone.
    EXPECT_EQ(image.plane[1][image.pitch[1] + 5], 9);
    EXPECT_EQ(image.plane[1][image.pitch[1] + 4], ramp(4, 2).u);
    EXPECT_EQ(kfvideomskd_UpdateBlock(&image, &wide, 1, 1), MSKD_BAD_BLOCK);
    EXPECT_EQ(kfvideomskd_UpdateBlock(&image, &block, 3, 1), MSKD_INVALID);
    kfvideomskd_BlockRelease(nullptr, &block);
    kfvideomskd_BlockRelease(nullptr, &wide);
}

/// Nothing may be read or written outside, whatever is asked for; the sanitizers look.
TEST(SkinImages, AnyRectangleAndSizeStaysInside) {
    Random random(3);
    for (int i = 0; i < 2000; ++i) {
        const int64_t formats[] = {MSKD_BGR,  MSKD_YUV444, MSKD_YUYV, MSKD_NV21,
                                   MSKD_I420, MSKD_NV16,   MSKD_I422};
        const int64_t format = formats[random(0, 6)];
        OwnPicture image(nullptr), other(nullptr), cut(nullptr), zoomed(nullptr), converted(nullptr);
        fillPicture(image, format, random(1, 40), random(1, 40), ramp);
        // The target may have no width or height at all.
        ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &other, format, random(0, 60), random(0, 60)), 0);
        // Statuses are ignored here: a refusal is as good as a result, as long as memory is
        // respected.
        kfvideomskd_ImgZoomOut(&image, &other);
        kfvideomskd_ImgZoomOut_Simple(nullptr, &image, &other);
        kfvideomskd_ImgZoomOut_SimpleIntegr(nullptr, &image, &other, random(0, 4), random(0, 4));
        const __tag_rect rect = random.rect(50);
        kfvideomskd_ImgLocRect(nullptr, &image, &rect, &cut);
        const int32_t status =
            kfvideomskd_ImgLocZoom(nullptr, &image, &rect, &zoomed, static_cast<float>(random(1, 50)) / 10);
        // The call can also succeed without making a picture; the format then stays 0 and there is
        // nothing to convert.
        if (status != 0 || zoomed.format == 0) continue;
        // The smallest factor is 0.1, which enlarges ten times.
        EXPECT_LE(zoomed.width, 10 * image.width);
        for (const int64_t to : {MSKD_BGR, MSKD_YUYV, MSKD_YUV444}) {
            OwnPicture result(nullptr);
            ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &result, to, zoomed.width, zoomed.height), 0);
            EXPECT_EQ(kfvideomskd_ImgTrans(&zoomed, &result), 0);
        }
    }
}

TEST(SkinImages, RowImagesKeepColoursWhenTheyGrow) {
    const OwnImage small(nullptr, 3, 2, 8, 3), large(nullptr, 31, 17, 8, 3), grey(nullptr, 31, 17);
    fillColour(small, [](int, int) { return Bgr{10, 200, 90}; });
    for (const auto resize : {kfvideomskd_Resize_BGR, kfvideomskd_Resize_BGR2}) {
        resize(small.get(), large.get());
        EXPECT_EQ(skin::coloursOf(*large).at(30, 16).g, 200);
        EXPECT_EQ(skin::coloursOf(*large).at(17, 9).r, 90);
    }
    ASSERT_EQ(kfvideomskd_RGB2Grey(large.get(), grey.get()), 0);
    // The weights add up to 65535, and the sum of 9532060 shifts down to 145.
    EXPECT_EQ(grey->rows[3][3], (10 * 7471 + 200 * 38469 + 90 * 19595) >> 16);
    EXPECT_EQ(kfvideomskd_RGB2Grey(small.get(), grey.get()), MSKD_INVALID);
}

}  // namespace
}  // namespace tov::test
