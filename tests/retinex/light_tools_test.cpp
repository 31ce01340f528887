#include "tovalin/toolkit/light_tools.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

using namespace KNS_FOR_BOKEH;
using Image = __tag_PXFR_OFFSCREEN;
using Bytes = std::vector<uint8_t>;

Bytes noise(size_t size) {
    Bytes b(size);
    uint32_t state = 7;
    for (uint8_t& v : b) v = static_cast<uint8_t>((state = state * 1664525 + 1013904223) >> 24);
    return b;
}

TEST(ToneCurves, PassThroughKnownPoints) {
    int64_t t[256];
    kdlMCurve(4, 255, t);
    EXPECT_EQ(t[85], 24576);  // log4(1 + 3 / 3) = 1/2 at a third
    EXPECT_EQ(t[255], 16384);
    EXPECT_EQ(t[0], t[1]);
    kdlMCurve(1, 100, t);
    EXPECT_EQ(std::count(t, t + 256, 16384), 256);

    kdlGetWISCurve(-2, 2, t);
    EXPECT_EQ(t[255], 16384);
    EXPECT_EQ(t[0], 16384);
    EXPECT_GT(t[30], 16384) << "shadows are lifted";
    EXPECT_LT(t[225], 16384) << "lights are held back";
    for (int i = 0; i < 6; ++i) EXPECT_LE(t[i], t[i + 1]);

    uint8_t g[300];
    kdlGetGammaTable(1, g, 300);
    EXPECT_EQ(g[77], 77);
    EXPECT_EQ(g[299], 255);
    kdlGetGammaTable(2, g, 256);
    EXPECT_EQ(g[64], 127);
}

TEST(PictureTools, JudgeShapeAndDarkness) {
    int32_t ratio[2];
    for (const auto& [width, height, expected] :
         {std::tuple{1920, 1080, 16}, {1600, 1200, 4}, {1000, 700, 4}}) {
        imSize_W_H_rate(width, height, ratio);
        EXPECT_EQ(ratio[0], expected) << width;
    }
    for (const auto& [level, expected] : {std::pair{34, 2}, {35, 1}, {59, 1}, {60, 0}}) {
        int64_t histogram[256] = {};
        histogram[level] = 1000;
        EXPECT_EQ(Img_Deep_Dark_Illum_Check(nullptr, histogram), expected) << level;
    }
    std::vector<int32_t> table(4098);
    compute_the_position_reduce(nullptr, 1280, 127, nullptr, table.data(), 0.7f, 1, 1);
    EXPECT_EQ(table[0], 43);
    EXPECT_EQ(table[4095], 1024);
    EXPECT_EQ(table[4096], 10);
    EXPECT_EQ(table[4097], 0);
    compute_the_position_reduce(nullptr, 1280, 127, nullptr, table.data(), 0.7f, 1, 0);
    EXPECT_EQ(table[0], 1024);
}

TEST(ImageRecords, HoldACopyOfEveryFormat) {
    for (const int format : {TOV_YUYV, TOV_I420, TOV_I422H, TOV_NV12, TOV_LPI422H}) {
        Image a{}, b{}, offsets{};
        ASSERT_EQ(AllocOffscreenMemory(nullptr, 101, 6, format, &a, 0, 0), 0);
        ASSERT_EQ(AllocOffscreenMemory(nullptr, 101, 6, format, &b, 0, 0), 0);
        EXPECT_EQ(a.width, 100);
        ASSERT_EQ(SetOffscreenMemory(nullptr, 101, 6, format, &offsets, nullptr), 0);
        EXPECT_EQ(a.planes[1] ? a.planes[1] - a.planes[0] : 0, reinterpret_cast<intptr_t>(offsets.planes[1]));
        const int last = a.planes[2] ? 2 : a.planes[1] ? 1 : 0;
        const bool half = format == TOV_I420 || format == TOV_NV12;
        const int rows = last && half ? 3 : 6, bytes = last == 2 ? 50 : last == 1 ? 100 : 200;
        uint8_t* const end = a.planes[last] + (rows - 1) * a.pitches[last] + bytes - 1;
        *end = 99;
        EXPECT_EQ(CopyImageData(&b, &a), 0);
        EXPECT_EQ(b.planes[last][end - a.planes[last]], 99) << format;
        FreeOffscreenMemory(nullptr, &a);
        FreeOffscreenMemory(nullptr, &b);
        EXPECT_EQ(a.planes[0], nullptr);
    }
    Image a{};
    EXPECT_EQ(AllocOffscreenMemory(nullptr, 8, 8, TOV_BGR888, &a, 0, 0), TOV_UNSUPPORTED);
    EXPECT_EQ(SetOffscreenMemory(nullptr, 0, 8, TOV_NV12, &a, nullptr), TOV_INVALID);
}

TEST(ImageRecords, ChangeInterleavedChroma) {
    uint8_t pixels[18] = {};
    for (int i = 0; i < 6; ++i) pixels[12 + i] = static_cast<uint8_t>(i);
    pixels[6] = 7;
    const Image image{TOV_NV12, 6, 2, {pixels, pixels + 12}, {6, 6}};
    uint8_t copied[18];
    const Image copy{TOV_NV12, 6, 2, {copied, copied + 12}, {}};
    ASSERT_EQ(CopyImageData(&copy, &image), 0);
    EXPECT_EQ(Bytes(copied, copied + 18), Bytes(pixels, pixels + 18));
    UVImage_Swap(&image);
    EXPECT_EQ(Bytes(pixels + 12, pixels + 18), (Bytes{1, 0, 3, 2, 5, 4}));
    UVImage_Adjust(&image);
    EXPECT_EQ(Bytes(pixels + 12, pixels + 18), (Bytes{129, 128, 131, 130, 133, 132}));
    EXPECT_EQ(pixels[11], 0);
}

TEST(ImageBoxBlur, AveragesWhatTheWindowHolds) {
    constexpr int kWidth = 13, kHeight = 9;
    for (const int channels : {1, 3}) {
        const int pitch = kWidth * channels + 2, format = channels == 3 ? TOV_BGR888 : TOV_GRAY8;
        const Bytes src = noise(static_cast<size_t>(pitch) * kHeight);
        const int windows[][4] = {{1, 1, 1, 1}, {0, 3, 2, 0}, {4, 0, 0, 2}, {20, 20, 20, 20},
                                  {0, 1, 1, 0}, {1, 0, 1, 0}, {0, 2, 0, 2}};
        for (const auto& [left, top, right, bottom] : windows) {
            Bytes dst(src.size()), same = src;
            ASSERT_EQ(ImageBoxBlur(nullptr, src.data(), kWidth, kHeight, pitch, format, dst.data(), left, top,
                                   right, bottom),
                      0);
            ASSERT_EQ(ImageBoxBlur(nullptr, same.data(), kWidth, kHeight, pitch, format, same.data(), left,
                                   top, right, bottom),
                      0);
            for (int y = 0; y < kHeight; ++y) {
                for (int x = 0; x < kWidth * channels; ++x) {
                    int sum = 0, count = 0;
                    for (int j = std::max(y - top, 0); j <= std::min(y + bottom, kHeight - 1); ++j)
                        for (int i = x / channels - left; i <= x / channels + right; ++i)
                            if (i >= 0 && i < kWidth)
                                sum += src[j * pitch + i * channels + x % channels], ++count;
                    ASSERT_NEAR(dst[y * pitch + x], sum / count, 1) << x << ' ' << y << ' ' << left;
                    ASSERT_EQ(same[y * pitch + x], dst[y * pitch + x]) << x << ' ' << y << ' ' << left;
                }
            }
        }
    }
    uint8_t pixel[4] = {};
    EXPECT_EQ(ImageBoxBlur(nullptr, pixel, 2, 2, 2, TOV_GRAY8, pixel, 0, 0, 0, 0), TOV_INVALID);
}

TEST(MedianBlur, FindsTheMiddleValue) {
    constexpr int kWidth = 11, kHeight = 70;
    for (const auto& [ksize, channels] : {std::pair{5, 1}, {3, 3}, {7, 4}}) {
        const int pitch = kWidth * channels;
        const Bytes src = noise(static_cast<size_t>(pitch) * kHeight);
        Bytes dst(src.size());
        ASSERT_EQ(
            MedianBlur_8u(nullptr, src.data(), pitch, dst.data(), pitch, kWidth, kHeight, ksize, channels),
            0);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < pitch; ++x) {
                Bytes window;
                for (int j = y - ksize / 2; j <= y + ksize / 2; ++j)
                    for (int i = x / channels - ksize / 2; i <= x / channels + ksize / 2; ++i)
                        window.push_back(src[std::clamp(j, 0, kHeight - 1) * pitch +
                                             std::clamp(i, 0, kWidth - 1) * channels + x % channels]);
                std::sort(window.begin(), window.end());
                ASSERT_EQ(dst[y * pitch + x], window[window.size() / 2]) << x << ' ' << y;
            }
        }
    }
    // The quick way: columns first.
    const Bytes nine = {1, 3, 5, 2, 4, 6, 9, 8, 7};
    Bytes out(9);
    EXPECT_EQ(MedianBlur_8u(nullptr, nine.data(), 3, out.data(), 3, 3, 3, 3, 1), 0);
    EXPECT_EQ(out[4], 4);
    EXPECT_EQ(MedianBlur_8u(nullptr, nine.data(), 3, out.data(), 3, 3, 3, 2, 1), TOV_INVALID);
    EXPECT_EQ(MedianBlur_8u(nullptr, nine.data(), 3, out.data(), 3, 3, 3, 3, 2), TOV_INVALID);
    EXPECT_EQ(MedianBlur_8u(nullptr, nine.data(), 3, out.data(), 3, 3, 3, 1, 1), 0);
    EXPECT_EQ(out, nine);
}

TEST(Colours, OfPureAndGreyPixels) {
    const uint8_t bgr[] = {255, 0, 0, 0, 255, 0, 0, 0, 255, 90, 90, 90, 100, 0, 200};
    uint8_t hsv[15];
    ASSERT_EQ(BGR2HSV(nullptr, bgr, 5, 1, 15, hsv), 0);
    EXPECT_EQ(Bytes(hsv, hsv + 15),
              (Bytes{120, 255, 255, 60, 255, 255, 0, 255, 255, 0, 0, 90, 165, 255, 200}));
}

TEST(ImageResize, ScalesPackedVideoToBgr) {
    // Luma 10 20 / 30 40 on the left, 200 on the right; grey, then red.
    uint8_t yuyv[] = {10, 128, 20, 128, 200, 128, 200, 228, 30, 128, 40, 128, 200, 128, 200, 228};
    uint8_t uyvy[16];
    for (int i = 0; i < 16; ++i) uyvy[i ^ 1] = yuyv[i];
    for (const auto& [format, pixels, pitch] : {std::tuple{TOV_YUYV, yuyv, 8}, {TOV_UYVY, uyvy, 0}}) {
        const Image image{static_cast<decltype(Image::format)>(format), 4, 2, {pixels}, {pitch}};
        uint8_t same[24], half[6];
        ASSERT_EQ(ImageResize_BL(nullptr, &image, same, 4, 2, 12), 0);
        EXPECT_EQ(Bytes(same, same + 6), (Bytes{10, 10, 10, 20, 20, 20}));
        EXPECT_EQ(same[8], 255);
        EXPECT_EQ(same[7], 129);  // 200 - 0.714 x 100
        EXPECT_EQ(same[15], 40);
        ASSERT_EQ(ImageResize_BL(nullptr, &image, half, 2, 1, 6), 0);
        EXPECT_EQ(half[0], 25);
    }
    const Image gray{TOV_GRAY8, 4, 2, {yuyv}, {8}};
    EXPECT_EQ(ImageResize_BL(nullptr, &gray, uyvy, 2, 1, 6), TOV_UNSUPPORTED);
}

TEST(Threads, AreWaitedFor) {
    int done = 0;
    const uint64_t thread =
        MThreadCreate([](void* p) -> void* { return *static_cast<int*>(p) = 1, nullptr; }, &done);
    ASSERT_NE(thread, 0u);
    EXPECT_EQ(MThreadDestory(thread), 0);
    EXPECT_EQ(done, 1);
    EXPECT_EQ(MThreadCreate(nullptr, nullptr), 0u);
    EXPECT_EQ(MThreadExit(0), 0);
}

}  // namespace
