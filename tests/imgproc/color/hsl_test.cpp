/*
 * Checks the conversions from BGR, 16-bit and planar pictures to HSL against plainHsl, an integer
 * model of the rule for one pixel. The comparing tests convert a whole picture in one call and
 * then put every pixel through the model, which must therefore round exactly as the library does.
 * The last test covers refusals and needs no model.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "tovalin/toolkit/color.h"

namespace tov {
namespace {

using Hsl = std::array<int, 3>;

// The largest channel picks the base of the hue: 0 for red, 85 for green, 170 for blue; greys take
// 170 with saturation 0. Pure red (255, 0, 0) has d = 255, s = 255 and light = 128, which gives
// {0, 255, 128}.
Hsl plainHsl(int r, int g, int b) {
    // For k = 1 the quotient 65536 is held to 65535, so (1, 0, 0) gets a saturation of 254, not
    // 255.
    const auto reciprocal = [](int k) { return k < 2 ? 65535 : 65536 / k; };
    const int most = std::max({r, g, b}), least = std::min({r, g, b}), d = most - least;
    const int light = (most + least + 1) / 2;
    if (d == 0) return {170, 0, light};
    const int s = light < 128 ? most + least : 510 - most - least;
    const int saturation = std::min(((255 * d + s / 2) * reciprocal(s)) >> 16, 255);
    const auto hue = [&](int offset, int n) {
        // A red that leans to blue would fall below 0 and is clamped, not wrapped: (255, 0, 100)
        // gives 0 - 16, hence 0.
        return std::clamp(offset - (((42 * n + d / 2) * reciprocal(d)) >> 16), 0, 255);
    };
    if (r > g && r >= b) return {hue(0, b - g), saturation, light};
    if (g >= r && g >= b) return {hue(85, r - b), saturation, light};
    return {hue(170, g - r), saturation, light};
}

TEST(Hsl, IsThePlainRuleForEveryKindOfColour) {
    constexpr int kStep = 5, kLevels = 52;  // 0, 5, ... 255
    std::vector<uint8_t> bgr, hsl(size_t{3} * kLevels * kLevels * kLevels);
    for (int r = 0; r < 256; r += kStep)
        for (int g = 0; g < 256; g += kStep)
            for (int b = 0; b < 256; b += kStep)
                for (const int c : {b, g, r}) bgr.push_back(static_cast<uint8_t>(c));
    ASSERT_EQ(bgr.size(), hsl.size());
    const int width = kLevels * kLevels, pitch = 3 * width;
    ASSERT_EQ(qcvColorBGR888toHSL888u8(bgr.data(), hsl.data(), kLevels, width, pitch, pitch), 0);
    for (size_t i = 0; i < bgr.size(); i += 3)
        ASSERT_EQ((Hsl{hsl[i], hsl[i + 1], hsl[i + 2]}), plainHsl(bgr[i + 2], bgr[i + 1], bgr[i]))
            << int{bgr[i + 2]} << " " << int{bgr[i + 1]} << " " << int{bgr[i]};
}

TEST(Hsl, ReadsEveryWord) {
    std::vector<uint16_t> words(65536);
    for (size_t i = 0; i < words.size(); ++i) words[i] = static_cast<uint16_t>(i);
    std::vector<uint8_t> blueLow(3 * 65536), redLow = blueLow;
    ASSERT_EQ(qcvColorBGR565toHSL888u8(words.data(), blueLow.data(), 64, 1024, 2048, 3072), 0);
    ASSERT_EQ(qcvColorRGB565toHSL888u8(words.data(), redLow.data(), 64, 1024, 2048, 3072), 0);
    for (size_t i = 0; i < 65536; ++i) {
        // Fields are shifted up without filling the low bits, so 31 becomes 248 and 63 becomes
        // 252. The BGR call takes the low five bits as blue, the RGB call as red.
        const int low = static_cast<int>(i & 31) * 8, g = static_cast<int>(i >> 5 & 63) * 4;
        const int high = static_cast<int>(i >> 11) * 8;
        ASSERT_EQ((Hsl{blueLow[3 * i], blueLow[3 * i + 1], blueLow[3 * i + 2]}), plainHsl(high, g, low)) << i;
        ASSERT_EQ((Hsl{redLow[3 * i], redLow[3 * i + 1], redLow[3 * i + 2]}), plainHsl(low, g, high)) << i;
    }
}

TEST(Hsl, ReadsPlanes) {
    for (const auto& [width, height] : {std::pair{3, 3}, {8, 4}, {37, 5}, {1027, 4}}) {
        const int halfWidth = width / 2, halfHeight = height / 2;
        std::mt19937 random(1);
        std::vector<uint8_t> y(size_t(width * height)), u(size_t(halfWidth * halfHeight)), v = u;
        for (auto* plane : {&y, &u, &v})
            for (uint8_t& b : *plane) b = static_cast<uint8_t>(random());
        std::vector<uint8_t> hsl(y.size() * 3);
        ASSERT_EQ(qcvColorI420toHSL888u8(y.data(), u.data(), v.data(), width, height, hsl.data(), width,
                                         halfWidth, 3 * width),
                  0);
        for (int i = 0; i < width * height; ++i) {
            // Halves are rounded down, so at an odd width the last column borrows its neighbour's
            // chroma: at width 3, x = 2 gives 1, cut to 0.
            const int cx = std::min(i % width / 2, halfWidth - 1),
                      cy = std::min(i / width / 2, halfHeight - 1);
            const size_t at = size_t(cy * halfWidth + cx), p = size_t(i);
            const int cb = u[at] - 128, cr = v[at] - 128;
            const auto level = [&](int tint) {
                // Weights count in units of 1 / 16384, and 8192 rounds to nearest: luma 100 with
                // cr = 10 makes red 114.
                return std::clamp((16384 * y[p] + tint + 8192) >> 14, 0, 255);
            };
            ASSERT_EQ((Hsl{hsl[3 * p], hsl[3 * p + 1], hsl[3 * p + 2]}),
                      plainHsl(level(22987 * cr), level(-5636 * cb - 11698 * cr), level(29049 * cb)))
                << width << ": " << i % width << ", " << i / width;
        }
    }
}

TEST(Hsl, RefusesSmallPictures) {
    // Two pixels in either direction are too few, and no refusal may write to the output.
    std::vector<uint8_t> pixels(27, 1), out(27, 2), before = out;
    EXPECT_EQ(qcvColorBGR888toHSL888u8(pixels.data(), out.data(), 2, 3, 9, 9), -2);
    EXPECT_EQ(qcvColorBGR888toHSL888u8(pixels.data(), out.data(), 3, 2, 9, 9), -2);
    EXPECT_EQ(qcvColorBGR888toHSL888u8(nullptr, out.data(), 3, 3, 9, 9), -1);
    EXPECT_EQ(qcvColorI420toHSL888u8(pixels.data(), pixels.data(), nullptr, 3, 3, out.data(), 3, 1, 9), -1);
    EXPECT_EQ(out, before);
}

}  // namespace
}  // namespace tov
