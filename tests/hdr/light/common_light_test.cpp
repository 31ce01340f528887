// Exposures that take turns in one picture.
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

constexpr int kWidth = 640, kHeight = 320;

using Rgb = std::array<double, 3>;
using Scene = Rgb (*)(int x, int y);

struct Exposed {
    Exposed(Scene scene, double light) : pixels(kWidth * kHeight * 3 / 2) {
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                Rgb c = scene(x, y);
                for (double& l : c) l = 255 * std::min(std::pow(light * l, 1 / 2.2), 1.0);
                const double luma = 0.299 * c[0] + 0.587 * c[1] + 0.114 * c[2];
                at(x, y) = static_cast<uint8_t>(luma + 0.5);
                uint8_t* const vu = &pixels[static_cast<size_t>(kWidth * (kHeight + y / 2) + x / 2 * 2)];
                vu[0] = static_cast<uint8_t>(128.5 + 0.713 * (c[0] - luma));
                vu[1] = static_cast<uint8_t>(128.5 + 0.564 * (c[2] - luma));
            }
        image = {TOV_NV21, kWidth, kHeight, {pixels.data(), &at(0, kHeight)}, {kWidth, kWidth}};
    }
    uint8_t& at(int x, int y) { return pixels[static_cast<size_t>(kWidth * y + x)]; }

    std::vector<uint8_t> pixels;
    __tag_PXFR_OFFSCREEN image{};
};

void merge(Scene scene, const std::vector<double>& shot, int tone, Exposed& picture) {
    std::vector<Exposed> frames;
    for (const double light : shot) frames.emplace_back(scene, light);
    std::vector<__tag_PXFR_OFFSCREEN> images;
    for (const Exposed& f : frames) images.push_back(f.image);
    const test::Context c = test::makeContext();
    ASSERT_EQ(
        KME_AlignHighDynamicRangeImage(nullptr, c.get(), images.data(), 0, static_cast<int32_t>(shot.size()),
                                       nullptr, 0, 0, 0, nullptr, nullptr),
        TOV_OK);
    ASSERT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), images.data(), 0, &picture.image, tone, 0,
                                               nullptr, nullptr),
              TOV_OK);
}

/// Orange everywhere, and ever lighter from left to right, far beyond what one frame can show, with a white
/// lamp on the right that is brighter than all frames can show.
Rgb slope(int x, int y) {
    if (std::hypot(x - 560, y - 50) < 24) return {99, 99, 99};
    const double l = 0.01 * std::exp2(8.5 * x / kWidth);
    return {1.2 * l, l, 0.8 * l};
}

/// A blue sky, paler towards the dark ground.
Rgb evening(int x, int y) {
    const double l = y < 200 ? 0.12 * std::exp2(y / 100.0) : 0.003 * std::exp2(2.0 * x / kWidth);
    return {0.6 * l, l, 1.8 * l};
}

TEST(CommonLight, LetsExposuresTakeTurnsWithoutShowing) {
    for (const std::vector<double>& shot : {std::vector{1.0, 0.25}, {1.0, 0.25, 4.0}, {0.5, 2.0}})
        for (const int tone : {0, 25}) {
            Exposed picture(slope, 1);
            ASSERT_NO_FATAL_FAILURE(merge(slope, shot, tone, picture));
            const std::string which = std::to_string(shot.size()) + " frames from " +
                                      std::to_string(shot[0]) + ", tone " + std::to_string(tone);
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

TEST(CommonLight, LeavesSkiesTheirBlue) {
    // The brightest frame is clear there, but its blue is cut off.
    Exposed picture(evening, 1), before(evening, 1);
    ASSERT_NO_FATAL_FAILURE(merge(evening, {1, 0.25, 4}, 10, picture));
    for (int y = 8; y < 190; y += 8)
        EXPECT_NEAR(picture.at(321, kHeight + y / 2), before.at(321, kHeight + y / 2), 2) << y;
}

}  // namespace
}  // namespace tov
