/*
 * Gives small pixel arrays to the portable and the NEON form of the input conversion and checks
 * the float planes that they write. Map is the destination and meanNorm describes the shift and
 * scale to apply. The tests go from layouts and arithmetic to resizing, then to the messages and
 * refusals for input that doesn't suit the map.
 */
#include "qcnn/input_image.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/captured_log.h"
#include "tovalin/toolkit/qcnn.h"

namespace tov::test {
namespace {

constexpr float kMean[] = {1, 2, 3, 4}, kNorm[] = {2, 3, 4, 5};

// A destination whose planes lie 8 floats apart, however few of them the rows and columns use. It
// starts as -1, so untouched floats can be told from written ones. The map points into the vector
// beside it, so a copy would still write to the first one's data.
struct Map {
    std::vector<float> data;
    QCNNIMG map;
    Map(int channels, int rows, int columns) : data(static_cast<size_t>(channels * 8), -1) {
        map = {3, 0, channels, rows, columns, 8, data.data()};
    }
};

// A 1 turns the mean or the norm on, while 0 and 2 leave it out. The casts are there because the
// struct holds plain float pointers; the arrays are constants and must not be written through
// them.
QCNNMEANNORM meanNorm(int mean, int norm, int shape = 0) {
    return {shape, mean, norm, const_cast<float*>(kMean), const_cast<float*>(kNorm)};
}

TEST(QcnnInputImage, TakesEveryLayout) {
    const uint8_t bytes[] = {10, 20, 30, 40, 50, 60, 70, 80};
    const float floats[] = {0.5f, 1.5f, 2.5f, 3.5f};
    // A layout can hold two formats, the source in the low half and the wanted one above it. In
    // the second case the bytes 10, 20, 30 are blue, green and red, so the first plane, red,
    // starts with 30. The unknown layout still returns 0 but leaves the map at -1.
    const struct {
        int layout, sample, channels;
        const void* pixels;
        int planes;
        std::vector<float> wanted;  ///< two pixels of each plane
    } cases[] = {
        {QCNN_PIXEL_RGB, QCNN_SAMPLE_U8, 3, bytes, 3, {10, 40, 20, 50, 30, 60}},
        {QCNN_PIXEL_BGR | QCNN_PIXEL_RGB << 16, QCNN_SAMPLE_U8, 3, bytes, 3, {30, 60, 20, 50, 10, 40}},
        {QCNN_PIXEL_RGBA, QCNN_SAMPLE_U8, 4, bytes, 4, {10, 50, 20, 60, 30, 70, 40, 80}},
        {QCNN_PIXEL_GRAY, QCNN_SAMPLE_U8, 1, bytes, 1, {10, 20}},
        {QCNN_PIXEL_R_G_B, QCNN_SAMPLE_U8, 2, bytes, 2, {10, 20, 30, 40}},
        {QCNN_PIXEL_R_G_B, QCNN_SAMPLE_F32, 2, floats, 2, {0.5f, 1.5f, 2.5f, 3.5f}},
        {3, QCNN_SAMPLE_U8, 3, bytes, 3, {-1, -1, -1, -1, -1, -1}},  // no such layout
    };
    const QCNNMEANNORM plain = meanNorm(0, 2);
    for (const auto& c : cases)
        for (const auto form : {qcInpImgInter_c_Sgl, qcInpImgInter_neon_Sgl}) {
            const Map to(c.planes, 1, 2);
            ASSERT_EQ(form(c.channels, 2, 1, c.pixels, c.layout, c.sample, &plain, &to.map), 0u) << c.layout;
            // Two pixels are checked in a plane, so i = 3 is the second pixel of the second plane,
            // at data[9].
            for (size_t i = 0; i < c.wanted.size(); ++i)
                EXPECT_EQ(to.data[i / 2 * 8 + i % 2], c.wanted[i]) << c.layout << ' ' << i;
        }
}

TEST(QcnnInputImage, ShiftsAndScales) {
    const uint8_t pixel[] = {10, 20, 30};
    // The mean is subtracted first and the norm is a factor, not a divisor: (10 - 1) * 2 = 18, (20
    // - 2) * 3 = 54 and (30 - 3) * 4 = 108.
    const struct {
        int mean, norm;
        std::vector<float> wanted;
    } cases[] = {{1, 1, {18, 54, 108}}, {1, 0, {9, 18, 27}}, {2, 1, {20, 60, 120}}, {0, 0, {10, 20, 30}}};
    for (const auto& c : cases) {
        const Map to(3, 1, 1);
        const QCNNMEANNORM m = meanNorm(c.mean, c.norm);
        ASSERT_EQ(qcInpImgInter_neon_Sgl(3, 1, 1, pixel, QCNN_PIXEL_RGB, 1, &m, &to.map), 0u);
        for (size_t i = 0; i < 3; ++i) EXPECT_EQ(to.data[8 * i], c.wanted[i]) << c.mean << c.norm;
    }
    const Map to(3, 1, 1);
    const QCNNMEANNORM perPixel = meanNorm(1, 1, 1);
    EXPECT_EQ(qcInpImgInter_neon_Sgl(3, 1, 1, pixel, QCNN_PIXEL_RGB, 1, &perPixel, &to.map), 868u);
    // The pixel was stored before the refusal, unshifted and unscaled, so callers have to go by
    // the returned word and not by the map.
    EXPECT_EQ(to.data[0], 10);
}

TEST(QcnnInputImage, BringsInterleavedPixelsToSize) {
    // A flat picture stays flat under any weighted mean, so this checks that the whole map is
    // filled, not which filter is used.
    const std::vector<uint8_t> flat(3 * 5 * 7, 90);
    const QCNNMEANNORM plain = meanNorm(0, 0);
    const Map to(3, 2, 3);
    ASSERT_EQ(qcInpImgInter_neon_Sgl(3, 5, 7, flat.data(), QCNN_PIXEL_RGB, 1, &plain, &to.map), 0u);
    for (size_t i = 0; i < 18; ++i) EXPECT_EQ(to.data[i / 6 * 8 + i % 6], 90) << i;
    // Planes aren't resized; the rest of the map is empty.
    const Map planar(2, 2, 3);
    const uint8_t planes[] = {1, 2, 3, 4};
    ASSERT_EQ(qcInpImgInter_neon_Sgl(2, 2, 1, planes, QCNN_PIXEL_R_G_B, 1, &plain, &planar.map), 0u);
    // Both planes keep their one row of two pixels, and zeros replace the -1 in all the rest, even
    // in the two floats after the 2 x 3 pixels.
    EXPECT_EQ(planar.data, (std::vector<float>{1, 2, 0, 0, 0, 0, 0, 0, 3, 4, 0, 0, 0, 0, 0, 0}));
}

TEST(QcnnInputImage, SaysThatPlanesKeepTheirSize) {
    // Eight bytes, enough for two samples of either type.
    const float pixels[2] = {};
    const QCNNMEANNORM plain = meanNorm(0, 0);
    const Map to(1, 2, 3);
    const struct {
        decltype(&qcInpImgInter_c_Sgl) form;
        int sample;
        const char* message;
    } cases[] = {
        {qcInpImgInter_c_Sgl, QCNN_SAMPLE_F32, ". \n"},
        {qcInpImgInter_c_Sgl, QCNN_SAMPLE_U8, " \n"},
        {qcInpImgInter_neon_Sgl, QCNN_SAMPLE_U8, ".(InW:2, OutW:3, InH:1, OutH:2) \n"},
    };
    for (const auto& c : cases) {
        CapturedLog log;
        EXPECT_EQ(c.form(1, 2, 1, pixels, QCNN_PIXEL_R_G_B, c.sample, &plain, &to.map), 0u);
        // The forms word it differently and only one gives the sizes. The call still returns 0, so
        // the log is the only sign.
        EXPECT_EQ(log.take(), std::string("Not Support QCNN_PIXEL_R_G_B with resize") + c.message);
    }
}

TEST(QcnnInputImage, RefusesWhatWouldLeaveTheMap) {
    const uint8_t bytes[64] = {};
    const QCNNMEANNORM plain = meanNorm(1, 1);
    Map to(3, 1, 2);
    EXPECT_NE(qcInpImgInter_neon_Sgl(4, 2, 1, bytes, QCNN_PIXEL_RGBA, 1, &plain, &to.map),
              0u);  // four planes
    EXPECT_NE(qcInpImgInter_neon_Sgl(1, 4, 1, bytes, QCNN_PIXEL_RGB, 1, &plain, &to.map),
              0u);  // a byte a pixel
    EXPECT_NE(qcInpImgInter_neon_Sgl(1, 2, 1, bytes, QCNN_PIXEL_RGB, 1, &plain, &to.map), 0u);
    // What nobody gives would be what the last run left.
    for (const int sample : {QCNN_SAMPLE_U8, QCNN_SAMPLE_F32})
        EXPECT_NE(qcInpImgInter_neon_Sgl(2, 2, 1, bytes, QCNN_PIXEL_R_G_B, sample, &plain, &to.map), 0u);
    EXPECT_NE(qcInpImgInter_neon_Sgl(1, 2, 1, bytes, QCNN_PIXEL_GRAY, 1, &plain, &to.map), 0u);
    // A fresh map is all -1, so this shows that none of the refused calls wrote anything.
    EXPECT_EQ(to.data, Map(3, 1, 2).data);
    EXPECT_NE(qcInpImgInter_neon_Sgl(3, 2, 1, nullptr, QCNN_PIXEL_RGB, 1, &plain, &to.map), 0u);
    to.map.pfImgData = nullptr;
    EXPECT_NE(qcInpImgInter_neon_Sgl(3, 2, 1, bytes, QCNN_PIXEL_RGB, 1, &plain, &to.map), 0u);
}

}  // namespace
}  // namespace tov::test
