/*
 * Checks the detector's picture scalers and its coordinate conversion against results that can be
 * computed by hand. Most sources are painted with one slope of grey, so that a pixel's value tells
 * where it was taken from and a mean equals the value at the centre. The expected positions
 * thereby fix the rounding, the origin and what is written outside the source.
 */
#include <gtest/gtest.h>

#include <tuple>
#include <vector>

#include "face/engine.h"
#include "face/images.h"

namespace tov {
namespace {

using test::OwnImage;

void paint(OwnImage<uint8_t>& image, int width, int height) {
    for (int y = 0; y < height; ++y) {
        // At most 5 * 29 + 3 * 23 = 214 in a picture of 30 x 24, so no value wraps around.
        for (int x = 0; x < width; ++x) image.at(x, y) = static_cast<uint8_t>(5 * x + 3 * y);
    }
}

TEST(FaceResize, AreasAreAveraged) {
    OwnImage<uint8_t> src(30, 24, KFD_DEPTH_U8), dst(12, 9, KFD_DEPTH_U8);
    paint(src, 30, 24);
    OwnImage<int32_t> sum(31, 25, KFD_DEPTH_S32);
    fpkf_kfIntegral(&src, &sum, nullptr);
    int32_t scratch[2 * 13];
    // With a height of 0 the width alone sets the scale: 30 / 12 = 2.5 on both sides, so nine rows
    // cover 22.5 of the 24.
    kfResize_area(scratch, &src, &dst, &sum, 30, 0, 12, 9);
    for (int y = 0; y < 9; ++y) {
        for (int x = 0; x < 12; ++x) {
            // A slope's mean over an area is its value in the middle.
            EXPECT_NEAR(dst.at(x, y), 5 * (2.5 * x + 0.75) + 3 * (2.5 * y + 0.75), 1.1) << x << ", " << y;
        }
    }
    OwnImage<uint8_t> same(30, 24, KFD_DEPTH_U8);
    kfResize_area(scratch, &src, &same, &sum, 30, 24, 30, 24);
    EXPECT_EQ(same.at(29, 23), src.at(29, 23));
}

/// The canvas shows what lies around a point and stays black where the image ends.
TEST(FaceResize, PartsKeepTheirPlace) {
    OwnImage<uint8_t> src(30, 24, KFD_DEPTH_U8);
    paint(src, 30, 24);
    // Canvas pixel (5, 5) shows the given centre, so at scale 1 pixel (0, 9) shows (15 - 5, 12 +
    // 4) = (10, 16).
    const auto around = [&](int cx, int cy, double scale, int x, int y) {
        OwnImage<uint8_t> dst(10, 10, KFD_DEPTH_U8);
        ZoomFDYUV420Y_bilinear_rect(dst.data(), 10, src.data(), 30, 30, 24, 10, 10, cx, cy, scale);
        return int{dst.at(x, y)};
    };
    EXPECT_EQ(around(15, 12, 1, 5, 5), src.at(15, 12));
    EXPECT_EQ(around(15, 12, 1, 0, 9), src.at(10, 16));
    EXPECT_NEAR(around(15, 12, 2, 5, 5), 5 * 15.5 + 3 * 12.5, 1);
    EXPECT_EQ(around(2, 2, 1, 0, 0), 0);
    EXPECT_EQ(around(2, 2, 1, 5, 5), src.at(2, 2));
    EXPECT_EQ(around(29, 23, 1, 9, 9), 0);
    EXPECT_EQ(around(200, 200, 1, 5, 5), 0);
}

/// Both ways to show what lies around a point agree on a slope.
TEST(FaceResize, MeansShowTheSamePart) {
    OwnImage<uint8_t> src(30, 24, KFD_DEPTH_U8);
    paint(src, 30, 24);
    // The first part lies inside the source; the others reach over an edge, where both functions
    // have to darken alike.
    for (const auto& [cx, cy, scale] :
         {std::tuple{15, 12, 1.25}, {5, 12, 1.5}, {27, 4, 1.5}, {15, 22, 2.5}}) {
        OwnImage<uint8_t> mean(16, 9, KFD_DEPTH_U8), sample(16, 9, KFD_DEPTH_U8);
        kfResize_area_rect(nullptr, &src, &mean, nullptr, 30, 24, 16, 9, cx, cy, scale);
        ZoomFDYUV420Y_bilinear_rect(sample.data(), 16, src.data(), 30, 30, 24, 16, 9, cx, cy, scale);
        for (int y = 0; y < 9; ++y)
            for (int x = 0; x < 16; ++x)
                ASSERT_NEAR(mean.at(x, y), sample.at(x, y), 3) << cx << ": " << x << ", " << y;
    }
    // Without reduction the centre is ignored and the copy starts at the top left corner: centred
    // on (20, 12), pixel (15, 8) would show (27, 16).
    for (const double scale : {1.0, 0.5}) {
        OwnImage<uint8_t> copy(16, 9, KFD_DEPTH_U8);
        kfResize_area_rect(nullptr, &src, &copy, nullptr, 30, 24, 16, 9, 20, 12, scale);
        EXPECT_EQ(copy.at(15, 8), src.at(15, 8)) << scale;
    }
}

TEST(FaceResize, NearestPixels) {
    OwnImage<uint8_t> src(30, 24, KFD_DEPTH_U8), dst(10, 8, KFD_DEPTH_U8);
    paint(src, 30, 24);
    NNResize_fixZoomLevel(dst.data(), 10, 10, 8, src.data(), 30, 3 * 1024);
    EXPECT_EQ(dst.at(9, 7), src.at(27, 21));

    OwnImage<uint8_t> luma(6, 4, KFD_DEPTH_U8), u(3, 2, KFD_DEPTH_U8), v(3, 2, KFD_DEPTH_U8);
    // The source is read as YUYV, two bytes a pixel: luma (5, 3) is pixel (10, 6) at byte 20, and
    // chroma (2, 1) comes from the pair at bytes 16 to 19, in the lower of its two luma rows.
    ZoomFDYUV_YUV422(luma.data(), u.data(), v.data(), 30, 2 * 1024, 6, src.data(), 6, 4);
    EXPECT_EQ(luma.at(5, 3), src.at(20, 6));
    EXPECT_EQ(u.at(2, 1), src.at(17, 6));
    EXPECT_EQ(v.at(2, 1), src.at(19, 6));
}

TEST(FaceResize, BgrBecomesGray) {
    const uint8_t pixels[2 * 2 * 3] = {0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0, 255};  // red
    uint8_t gray[4] = {};
    OwnImage<uint8_t> mask(1, 1, KFD_DEPTH_U8);
    // The mask is an output: red leaves this 1 standing, blue clears it.
    mask.at(0, 0) = 1;
    B8G8R8ToYUV420_Bistretch(gray, 2, 2, 2, pixels, 6, 2, 2, &mask, 65536);
    EXPECT_EQ(gray[3], 306 * 255 >> 10);
    EXPECT_EQ(mask.at(0, 0), 1);
    const uint8_t blue[3] = {255, 0, 0};
    B8G8R8ToYUV420_Bistretch(gray, 1, 1, 1, blue, 3, 1, 1, &mask, 65536);
    EXPECT_EQ(mask.at(0, 0), 0);
}

TEST(FaceResize, CoordinatesFollowTheScan) {
    KfdFaceEngine engine;
    engine.scale = 2;
    int32_t x, y, z;
    // Dividing by the scale rounds, so 31 / 2 = 15.5 becomes 16; the return value is the unscaled
    // 100.
    EXPECT_EQ(TransformImageCoordinatestoDetectionCoordinatesFD(100, 31, -8, &engine, &x, &y, &z), 100);
    EXPECT_EQ(x, 50);
    EXPECT_EQ(y, 16);
    EXPECT_EQ(z, -4);
}

}  // namespace
}  // namespace tov
