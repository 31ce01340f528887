// Exposures of a scene whose light grows evenly from left to right, far beyond what one frame can show.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

constexpr int kWidth = 640, kHeight = 320;

/// Orange everywhere, with a white lamp on the right that is brighter than all frames can show.
struct Slope {
    explicit Slope(double light) : pixels(kWidth * kHeight * 3 / 2) {
        const auto level = [=](double l) { return 255 * std::min(std::pow(light * l, 1 / 2.2), 1.0); };
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const double l = 0.01 * std::exp2(8.5 * x / kWidth);
                const double r = level(isLamp(x, y) ? 99 : 1.2 * l), g = level(isLamp(x, y) ? 99 : l),
                             b = level(isLamp(x, y) ? 99 : 0.8 * l);
                const double luma = 0.299 * r + 0.587 * g + 0.114 * b;
                at(x, y) = static_cast<uint8_t>(luma + 0.5);
                uint8_t* const vu = &pixels[static_cast<size_t>(kWidth * (kHeight + y / 2) + x / 2 * 2)];
                vu[0] = static_cast<uint8_t>(128.5 + 0.713 * (r - luma));
                vu[1] = static_cast<uint8_t>(128.5 + 0.564 * (b - luma));
            }
        image = {TOV_NV21, kWidth, kHeight, {pixels.data(), &at(0, kHeight)}, {kWidth, kWidth}};
    }
    static bool isLamp(int x, int y) { return std::hypot(x - 560, y - 50) < 24; }
    uint8_t& at(int x, int y) { return pixels[static_cast<size_t>(kWidth * y + x)]; }

    std::vector<uint8_t> pixels;
    __tag_PXFR_OFFSCREEN image{};
};

TEST(CommonLight, LetsExposuresTakeTurnsWithoutShowing) {
    for (const std::vector<double>& shot : {std::vector{1.0, 0.25}, {1.0, 0.25, 4.0}, {0.5, 2.0}})
        for (const int tone : {0, 25}) {
            std::vector<Slope> frames(shot.begin(), shot.end());
            std::vector<__tag_PXFR_OFFSCREEN> images;
            for (const Slope& f : frames) images.push_back(f.image);
            const test::Context c = test::makeContext();
            const auto count = static_cast<int32_t>(shot.size());
            ASSERT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), images.data(), 0, count, nullptr, 0, 0,
                                                     0, nullptr, nullptr),
                      TOV_OK);
            Slope picture(1);
            ASSERT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), images.data(), 0, &picture.image,
                                                       tone, 0, nullptr, nullptr),
                      TOV_OK);
            const std::string which = std::to_string(count) + " frames from " + std::to_string(shot[0]) +
                                      ", tone " + std::to_string(tone);
            int most = 0;
            for (int x = 0; x < kWidth; ++x) {
                const int level = picture.at(x, 250);
                ASSERT_GE(level, most - 3) << which << ", column " << x;
                most = std::max(most, level);
            }
            EXPECT_GT(picture.at(500, 250), picture.at(400, 250) + 15)
                << which << ": highlights have drawing";
            EXPECT_GT(picture.at(560, 50), 225) << which << ": the lamp";
            // Colours are as strong everywhere.
            for (int x : {200, 300, 400, 500}) {
                const double red = picture.at(x, kHeight + 125) - 128.0;
                EXPECT_NEAR(red / picture.at(x, 250), 0.045, 0.02) << which << ", column " << x;
            }
        }
}

}  // namespace
}  // namespace tov
