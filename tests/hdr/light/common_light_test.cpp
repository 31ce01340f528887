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

// What a camera would record of a scene at a given exposure, as NV21. image points into pixels, so
// the object has to outlive its users. Moving it keeps these pointers valid, because a moved
// vector keeps its buffer; a copy's image would still point into the original.
struct Exposed {
    Exposed(Scene scene, double light) : pixels(kWidth * kHeight * 3 / 2) {
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                Rgb c = scene(x, y);
                // Channels are clipped one by one after the gamma curve, so a colour that is too
                // bright turns paler before it turns white. An l of 0.25 at light 1 gives about
                // 136.
                for (double& l : c) l = 255 * std::min(std::pow(light * l, 1 / 2.2), 1.0);
                const double luma = 0.299 * c[0] + 0.587 * c[1] + 0.114 * c[2];
                at(x, y) = static_cast<uint8_t>(luma + 0.5);
                // Four pixels share a V and U pair and the last one written, at odd x and odd y,
                // decides it. V lies in the even byte and U in the odd one, which the chroma
                // checks below rely on.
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

// Takes the scene once per exposure, the reference first, and leaves the merged result in picture.
// A failed ASSERT leaves just this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE.
void merge(Scene scene, const std::vector<double>& shot, int tone, Exposed& picture) {
    std::vector<Exposed> frames;
    // The vector may grow here and move its frames, but their buffers stay where they are. The
    // images are collected once it is complete.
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
    // Even a quarter of the light leaves 99 / 4, far above the 1 at which a channel clips.
    if (std::hypot(x - 560, y - 50) < 24) return {99, 99, 99};
    // The light doubles about every 75 columns, from 0.01 to about 3.6. At light 1 green clips
    // near column 500 and red some 20 columns earlier.
    const double l = 0.01 * std::exp2(8.5 * x / kWidth);
    return {1.2 * l, l, 0.8 * l};
}

constexpr int kSunny = 320;

/// A wall half in the sun, of light and dark squares. Those in the sun are white in all frames but the
/// darkest.
Rgb sunnyWall(int x, int y) {
    // In the sun the squares have 1.875 and 3.125, both white at light 1. At light 0.25 they have
    // 0.47 and 0.78 and can be told apart.
    const double l = (x < kSunny ? 0.08 : 2.5) * ((x / 16 + y / 16) % 2 ? 0.75 : 1.25);
    return {1.1 * l, l, 0.9 * l};
}

/// An orange wall around a lamp, where only the darkest frame is clear.
Rgb lamplight(int x, int y) {
    // At the centre l is about 2.5, so at light 1 red reaches 1.9 and is cut off while green stays
    // just below 1. That alone would make the orange pale.
    const double l = 0.12 / std::pow(0.08 + std::pow(std::hypot(x - 430, y - 250) / 320, 2), 1.2);
    return {0.75 * l, 0.36 * l, 0.2 * l};
}

/// A blue sky, paler towards the dark ground.
Rgb evening(int x, int y) {
    // The sky goes from 0.12 to 0.48. At light 4 its blue, 1.8 * 4 * l, passes 1 from row 22 on,
    // while at light 1 it stays below.
    const double l = y < 200 ? 0.12 * std::exp2(y / 100.0) : 0.003 * std::exp2(2.0 * x / kWidth);
    return {0.6 * l, l, 1.8 * l};
}

TEST(CommonLight, LetsExposuresTakeTurnsWithoutShowing) {
    for (const std::vector<double>& shot : {std::vector{1.0, 0.25}, {1.0, 0.25, 4.0}, {0.5, 2.0}})
        for (const int tone : {0, 10, 25, 40}) {
            Exposed picture(slope, 1);
            ASSERT_NO_FATAL_FAILURE(merge(slope, shot, tone, picture));
            const std::string which = std::to_string(shot.size()) + " frames from " +
                                      std::to_string(shot[0]) + ", tone " + std::to_string(tone);
            int most = 0;
            for (int x = 0; x < kWidth; ++x) {
                const int level = picture.at(x, 250);
                // Compared with the highest level so far and not with the previous column, so a
                // slow decline over many columns fails too.
                ASSERT_GE(level, most - 5) << which << ", column " << x;
                most = std::max(most, level);
            }
            EXPECT_GT(picture.at(560, 50), most - 10) << which << ": the lamp";
            if (tone > 0) continue;  // which changes luma alone
            // Colours are nearly as strong everywhere.
            for (int x : {200, 300, 400, 500}) {
                // Row 250 has its chroma in row 125, and even columns hold V. Without clipping
                // this orange has a ratio of about 0.05 at any brightness, since the gamma curve
                // scales all channels alike.
                const double red = picture.at(x, kHeight + 125) - 128.0;
                EXPECT_NEAR(red / picture.at(x, 250), 0.045, 0.03) << which << ", column " << x;
            }
        }
}

TEST(CommonLight, ShowsWhatOnlyTheDarkestFrameDoes) {
    for (const std::vector<double>& shot : {std::vector{1.0, 0.25}, {1.0, 0.25, 4.0}})
        for (const int tone : {0, 10, 25, 40}) {
            Exposed picture(sunnyWall, 1);
            ASSERT_NO_FATAL_FAILURE(merge(sunnyWall, shot, tone, picture));
            const std::string which = std::to_string(shot.size()) + " frames, tone " + std::to_string(tone);
            double level[2] = {};
            int white = 0, squares = 0;
            // Takes the middle pixel of a square each time, 15 rows of 11. Starting 104 pixels
            // inside the sunny half keeps the samples away from the edge of the shade.
            for (int y = 40; y < kHeight - 40; y += 16)
                for (int x = kSunny + 104; x < kWidth - 40; x += 16, ++squares) {
                    level[(x / 16 + y / 16) % 2] += picture.at(x, y);
                    white += picture.at(x, y) >= 250;
                }
            EXPECT_EQ(white, 0) << which;
            // Index 0 holds the lighter squares. With 165 squares, dividing by 82 turns the sums
            // into means closely enough for this limit.
            EXPECT_GT((level[0] - level[1]) / (squares / 2), 10) << which;
        }
}

TEST(CommonLight, LiftsScenesWithoutWhite) {
    // At light 0.08 the brightest channel of the sunny squares gets to 1.1 * 3.125 * 0.08 = 0.275,
    // so nothing in the reference is near white and there is room to lift it.
    Exposed picture(sunnyWall, 1), reference(sunnyWall, 0.08);
    ASSERT_NO_FATAL_FAILURE(merge(sunnyWall, {0.08, 0.02, 0.32}, 0, picture));
    for (int x = kSunny + 104; x < kWidth - 40; x += 16)
        EXPECT_GT(picture.at(x, 200), reference.at(x, 200) + 25) << x;
}

TEST(CommonLight, LeavesNoPaleDiscAroundLamps) {
    Exposed picture(lamplight, 1);
    ASSERT_NO_FATAL_FAILURE(merge(lamplight, {1, 0.25, 4}, 0, picture));
    const auto red = [&](int x) { return picture.at(x, kHeight + 125) - 128; };
    // Column 430 is the centre of the lamp, where the reference has lost its red. At column 350
    // red is about 0.93 at light 1, so the reference is still clear there.
    EXPECT_GT(red(430), 0.6 * red(350));
}

TEST(CommonLight, LeavesSkiesTheirBlue) {
    // The brightest frame is clear there, but its blue is cut off.
    Exposed picture(evening, 1), before(evening, 1);
    ASSERT_NO_FATAL_FAILURE(merge(evening, {1, 0.25, 4}, 10, picture));
    // Odd column 321 holds U, the blue difference. The rows end at 184, before the ground begins
    // at 200.
    for (int y = 8; y < 190; y += 8)
        EXPECT_NEAR(picture.at(321, kHeight + y / 2), before.at(321, kHeight + y / 2), 10) << y;
}

}  // namespace
}  // namespace tov
