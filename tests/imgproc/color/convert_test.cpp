/*
 * Converts small random pictures with the qcvColor functions and checks the results in several
 * ways: functions called by name against the general qcvColorCvt, colours against exact BT.601
 * sums, threaded runs against whole ones, and fixed values for rounding, quarter chroma and HSL.
 * Three of the tests walk kPairs, which ties two formats to the function for them. A Picture owns
 * the bytes that its image points into, and pixel() reads a pixel of either family back as three
 * numbers, so one comparison serves both.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <random>
#include <vector>

#include "formats.h"
#include "support/pools.h"
#include "tovalin/toolkit/color.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;
using test::isColor;

/// An image with room around every row, filled at random.
struct Picture {
    // Holds the three planes one after another. The planes of the image are raw pointers into this
    // buffer, and copying a Picture copies them as they are, so a copy has to be pointed at its
    // own bytes before it can stand alone.
    std::vector<uint8_t> bytes;
    Image image{};

    // Gives each plane the same room, height + 1 rows of 192 bytes, enough for 48 pixels of 4
    // bytes. Equal sizes and seeds give equal bytes, so two destinations can start alike and bytes
    // that a conversion leaves alone still compare equal.
    Picture(uint32_t format, int width, int height, uint32_t seed = 1) {
        constexpr int kPitch = 4 * 48;
        image.format = format;
        image.width = width;
        image.height = height;
        bytes.resize(size_t{3} * kPitch * (height + 1));
        std::mt19937 random(seed);
        for (uint8_t& b : bytes) b = static_cast<uint8_t>(random());
        for (int p = 0; p < 3; ++p) {
            image.planes[p] = bytes.data() + size_t(p) * kPitch * (height + 1);
            image.pitches[p] = kPitch;
        }
    }
    uint8_t& at(int plane, int y, int x) { return image.planes[plane][y * image.pitches[plane] + x]; }
};

struct Color {
    int a, b, c;
    bool operator==(const Color&) const = default;
};

/// Y, U, V or R, G, B of a pixel.
Color pixel(Picture& p, int x, int y) {
    const auto at = [&](char channel) {
        const test::Place place = test::placeOf(p.image.format, channel, x, y);
        return p.at(static_cast<int>(place.plane), place.row, static_cast<int>(place.byte));
    };
    if (isColor(p.image.format)) return {at('R'), at('G'), at('B')};
    return {at('Y'), at('U'), at('V')};
}

/// Exact full-range BT.601.
Color toYuv(Color c) {
    // Adding 0.5 before the cast rounds positive values to the nearest. Negative ones are cut
    // toward zero, which doesn't matter because the clamp follows: -3.2 becomes -2, then 0.
    const auto near = [](double v) { return std::clamp(static_cast<int>(v + 0.5), 0, 255); };
    return {near(0.299 * c.a + 0.587 * c.b + 0.114 * c.c),
            near(128 - 0.1687 * c.a - 0.3313 * c.b + 0.5 * c.c),
            near(128 + 0.5 * c.a - 0.4187 * c.b - 0.0813 * c.c)};
}
Color toRgb(Color c) {
    const auto near = [](double v) { return std::clamp(static_cast<int>(v + 0.5), 0, 255); };
    const double u = c.b - 128, v = c.c - 128;
    return {near(c.a + 1.402 * v), near(c.a - 0.344 * u - 0.714 * v), near(c.a + 1.772 * u)};
}

// A failed ASSERT returns from this helper and not from the test, so the caller's loops go on to
// the next pixel.
void expectNear(Color got, Color expected, int tolerance, int x, int y) {
    ASSERT_TRUE(std::abs(got.a - expected.a) <= tolerance && std::abs(got.b - expected.b) <= tolerance &&
                std::abs(got.c - expected.c) <= tolerance)
        << x << ", " << y << ": " << got.a << " " << got.b << " " << got.c << " instead of " << expected.a
        << " " << expected.b << " " << expected.c;
}

/// A pair of formats with the function that is named after it.
struct Pair {
    uint32_t from, to;
    std::function<int32_t(const Image*, const Image*)> convert;
};

#define TOV_TEST_PAIR(name, from, to) {from, to, name},
// Binds alpha to 77, the value that the first test gives to qcvColorCvt, so that the alpha bytes
// of both results can be equal.
#define TOV_TEST_PAIR_ALPHA(name, from, to) \
    {from, to, [](const Image* a, const Image* b) { return name(a, b, 77); }},
/* clang-format off */
const Pair kPairs[] = {
    TOV_COLOR_TO_YUV(TOV_TEST_PAIR)
    TOV_YUV_TO_YUV(TOV_TEST_PAIR)
    TOV_YUV_TO_COLOR(TOV_TEST_PAIR)
    TOV_YUV_TO_COLOR_ALPHA(TOV_TEST_PAIR_ALPHA)
    TOV_COLOR_TO_COLOR(TOV_TEST_PAIR)
    TOV_COLOR_TO_565(TOV_TEST_PAIR)
    {TOV_RGB888, TOV_BGR888, qcvColorRGB888toBGR888u8_2},
    {TOV_YUYV, TOV_NV21, qcvColorYUYVtoNV21u8_v2},
    {TOV_YUYV, TOV_NV12, qcvColorYUYVtoNV12u8_v2},
    {TOV_YUYV, TOV_I420, qcvColorYUYVtoI420u8_2},
    {TOV_YV12, TOV_NV21, qcvColorYV12toNV21u8_2},
};
/* clang-format on */

TEST(ColorConversion, EveryNameConvertsItsPair) {
    for (const Pair& pair : kPairs) {
        SCOPED_TRACE(testing::Message() << std::hex << pair.from << " to " << pair.to);
        Picture src(pair.from, 20, 6), byName(pair.to, 20, 6, 2), byFormats = byName;
        // The copied planes still point into byName. They are moved to the same offsets in the
        // copy's own bytes; otherwise both conversions would write to one buffer and the
        // comparison would prove nothing.
        for (int p = 0; p < 3; ++p)
            byFormats.image.planes[p] =
                byFormats.bytes.data() + (byName.image.planes[p] - byName.bytes.data());
        ASSERT_EQ(qcvColorCvt(&src.image, &byFormats.image, 77), 0);
        EXPECT_EQ(pair.convert(&src.image, &byName.image), 0);
        EXPECT_EQ(byName.bytes, byFormats.bytes);
        EXPECT_EQ(pair.convert(nullptr, &byName.image), -1);
    }
}

TEST(ColorConversion, EveryPairKeepsTheColours) {
    for (const Pair& pair : kPairs) {
        if (pair.to == TOV_BGR565 || pair.to == TOV_RGB565) continue;  // have no bytes for pixel() to read
        SCOPED_TRACE(testing::Message() << std::hex << pair.from << " to " << pair.to);
        Picture src(pair.from, 38, 22), dst(pair.to, 38, 22, 2);
        // Colours that both sides can hold, the same for each 2 x 2 pixels, so that it doesn't matter who
        // gives the chroma.
        if (isColor(pair.from)) {
            for (int y = 0; y < 22; ++y)
                for (int x = 0; x < 38; ++x)
                    for (int c = 0; c < 4; ++c) {
                        const int size = pair.from == TOV_RGB888 || pair.from == TOV_BGR888 ? 3 : 4;
                        // Takes the bytes of the block's top left pixel, so (5, 3) gets those of
                        // (4, 2). That pixel is copied onto itself and thus stays as it was for
                        // the other three.
                        if (c < size) src.at(0, y, size * x + c) = src.at(0, y & ~1, size * (x & ~1) + c);
                    }
        } else {
            // Doubles each even row into the odd one below, in the chroma planes too. 160 bytes
            // cover 38 pixels of up to 4 bytes, which is 152, and stay within the pitch of 192.
            for (int p = 0; p < 3; ++p)
                for (int y = 1; y < 22; y += 2) std::copy_n(&src.at(p, y - 1, 0), 160, &src.at(p, y, 0));
        }
        ASSERT_EQ(qcvColorCvt(&src.image, &dst.image, 77), 0);
        for (int y = 0; y < 22; ++y)
            for (int x = 0; x < 38; ++x) {
                const Color from = pixel(src, x, y), to = pixel(dst, x, y);
                // Within one family samples are moved and not computed, so the first channel has
                // to arrive exactly. The other two may also come from the first pixel of the 2 x 2
                // block.
                if (isColor(pair.from) == isColor(pair.to)) {
                    // Where one layout has fewer samples, the first pixel gives them.
                    const Color shared = pixel(src, x & ~1, y & ~1);
                    ASSERT_EQ(to.a, from.a);
                    ASSERT_TRUE(to.b == from.b || to.b == shared.b) << x << ", " << y;
                    ASSERT_TRUE(to.c == from.c || to.c == shared.c) << x << ", " << y;
                } else {
                    // The weights for LPI422H are rough.
                    expectNear(to, isColor(pair.from) ? toYuv(from) : toRgb(from),
                               pair.to == TOV_LPI422H ? 30 : 6, x, y);
                }
            }
    }
}

TEST(ColorConversion, HasItsOwnRounding) {
    const auto convert = [](uint32_t from, Color c, uint32_t to) {
        Picture src(from, 2, 2), dst(to, 2, 2);
        std::fill(src.bytes.begin(), src.bytes.end(), uint8_t{0});
        for (int y = 0; y < 2; ++y)
            for (int x = 0; x < 2; ++x) {
                // NV21 stores V before U, so c.c goes to byte 0 of the pair and c.b to byte 1. A
                // picture of 2 x 2 has just this one pair.
                if (from == TOV_NV21) {
                    src.at(0, y, x) = static_cast<uint8_t>(c.a);
                    src.at(1, 0, 0) = static_cast<uint8_t>(c.c);
                    src.at(1, 0, 1) = static_cast<uint8_t>(c.b);
                } else {
                    const int size = from == TOV_RGB888 ? 3 : 4;
                    src.at(0, y, size * x) = static_cast<uint8_t>(c.a);
                    src.at(0, y, size * x + 1) = static_cast<uint8_t>(c.b);
                    src.at(0, y, size * x + 2) = static_cast<uint8_t>(c.c);
                }
            }
        EXPECT_EQ(qcvColorCvt(&src.image, &dst.image, 255), 0);
        return pixel(dst, 0, 0);
    };
    // Integer weights cut Y to 19 * 255 / 64 = 75, where the exact 76.2 would give 76. U is (0 -
    // 75) * 9 >> 4 = -43, and adding 128 makes 85.
    EXPECT_EQ(convert(TOV_RGB888, {255, 0, 0}, TOV_NV21), (Color{75, 85, 255}));
    EXPECT_EQ(convert(TOV_RGB888, {255, 255, 0}, TOV_NV21), (Color{227, 0, 147}));
    // This pair uses decimal weights and cuts toward zero before it adds 128: U is -84.48, then
    // -84, then 44.
    EXPECT_EQ(convert(TOV_RGBA8888, {0, 255, 0}, TOV_NV21), (Color{149, 44, 22}));
    EXPECT_EQ(convert(TOV_RGBA8888, {0, 0, 255}, TOV_LPI422H), (Color{27, 255, 108}));
    // For BGR888 the whole sum for G is rounded once, (3200 + 748 - 1656 + 16) >> 5 = 72. For
    // RGB888, below, the two products are shifted separately, 100 - (-24 + 51) = 73.
    EXPECT_EQ(convert(TOV_NV21, {100, 60, 200}, TOV_BGR888), (Color{201, 72, 0}));
    EXPECT_EQ(convert(TOV_NV21, {100, 60, 200}, TOV_RGB888), (Color{201, 73, 0}));
    EXPECT_EQ(convert(TOV_NV21, {200, 200, 60}, TOV_BGRA8888), (Color{104, 223, 255}));
}

TEST(ColorConversion, ThreadsGiveTheSame) {
    QcvColorCvtThreadRecord* const threads = qcvColorCvtInit_MultiThreads(nullptr);
    ASSERT_TRUE(threads);
    int known = 0;
    for (const Pair& pair : kPairs) {
        Picture src(pair.from, 37, 43), whole(pair.to, 37, 43), cut(pair.to, 37, 43);
        // Pairs for which the lookup gives a negative value are passed over. The count after the
        // loop makes sure that this doesn't hide a pair that drops out.
        if (qcvColorCvtFunc(&src.image, &whole.image) < 0) continue;
        ++known;
        // The threaded call below is given no alpha, and its result has to match a whole
        // conversion with 255.
        EXPECT_EQ(qcvColorCvt(&src.image, &whole.image, 255), 0);
        EXPECT_EQ(qcvColorCvtProcess_MultiThreads(threads, &src.image, &cut.image, nullptr), 0);
        EXPECT_EQ(whole.bytes, cut.bytes) << std::hex << pair.from << " to " << pair.to;
    }
    EXPECT_EQ(known, 46);
    EXPECT_EQ(qcvColorCvtUnInit_MultiThreads(nullptr, threads), 0);
}

TEST(ColorConversion, RefusesWhatDoesNotFit) {
    Picture src(TOV_NV21, 8, 8), dst(TOV_BGR888, 8, 8), large(TOV_BGR888, 10, 8);
    const std::vector<uint8_t> before = large.bytes;
    EXPECT_EQ(qcvColorNV21toBGR888u8(&src.image, nullptr), -1);
    EXPECT_EQ(qcvColorNV12toBGR888u8(&src.image, &dst.image), -2);
    EXPECT_EQ(qcvColorNV21toBGR888u8(&src.image, &large.image), -2) << "would read beyond the source";
    EXPECT_EQ(large.bytes, before);
    EXPECT_EQ(qcvColorCvt(&dst.image, &large.image, 0), -2);
    // With formats and sizes that match, a missing plane still gives -2, whereas a missing image
    // gives -1.
    src.image.planes[1] = nullptr;
    EXPECT_EQ(qcvColorNV21toBGR888u8(&src.image, &dst.image), -2);
}

TEST(ColorConversion, QuarterChromaComesBack) {
    Picture full(TOV_NV21, 16, 12), quarter(TOV_NV41, 16, 12), back(TOV_NV21, 16, 12);
    // A gentle ramp, 4 per pair and 6 per row. The second byte of a pair is 50 higher, so swapped
    // channels would miss the tolerance of 6 below.
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 16; ++x)
            full.at(1, y, x) = static_cast<uint8_t>(60 + 4 * (x / 2) + 6 * y + 50 * (x % 2));
    ASSERT_EQ(qcvColorCvt(&full.image, &quarter.image, 0), 0);
    EXPECT_EQ(quarter.at(1, 0, 0), 65);  // (60 + 64 + 66 + 70 + 2) / 4
    // A quarter of 16 columns is 4 pairs, or 8 bytes, and a quarter of 12 rows is 3. The chroma
    // beyond that held random bytes and has to be 0 afterwards.
    EXPECT_EQ(quarter.at(1, 0, 8), 0);
    EXPECT_EQ(quarter.at(1, 3, 0), 0);
    ASSERT_EQ(qcvColorCvt(&quarter.image, &back.image, 0), 0);
    for (int y = 1; y < 5; ++y)
        for (int x = 0; x < 14; ++x) EXPECT_NEAR(back.at(1, y, x), full.at(1, y, x), 6) << x << " " << y;

    Picture inPlace = quarter;
    for (int p = 0; p < 2; ++p)
        inPlace.image.planes[p] = inPlace.bytes.data() + (quarter.image.planes[p] - quarter.bytes.data());
    // Source and destination now share their planes. The small chroma has to spread over its own
    // memory without losing samples that are still needed, and give the same as with two buffers.
    Image as = inPlace.image;
    as.format = TOV_NV21;
    ASSERT_EQ(qcvColorNV41toNV21_2(&inPlace.image, &as), 0);
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 16; ++x) ASSERT_EQ(inPlace.at(1, y, x), back.at(1, y, x)) << x << " " << y;
}

TEST(ColorConversion, HueSaturationLightness) {
    const struct {
        // For 100, 50, 200 the hue is 260 degrees, stored as 260 * 255 / 360 = 184. Saturation is
        // 150 / 250 of 255, which is 153, and lightness is (200 + 50) / 2 = 125.
        uint8_t r, g, b, h, s, l;
    } cases[] = {{255, 0, 0, 0, 255, 128},      {0, 255, 0, 85, 255, 128},    {0, 0, 255, 170, 255, 128},
                 {255, 255, 0, 43, 255, 128},   {0, 255, 255, 127, 255, 128}, {255, 0, 255, 0, 255, 128},
                 {100, 50, 200, 184, 153, 125}, {128, 128, 128, 170, 0, 128}};
    for (const auto& c : cases) {
        std::vector<uint8_t> bgr, hsl(27);
        for (int i = 0; i < 9; ++i) bgr.insert(bgr.end(), {c.b, c.g, c.r});
        ASSERT_EQ(qcvColorBGR888toHSL888u8(bgr.data(), hsl.data(), 3, 3, 9, 9), 0);
        // Looks at the last of the nine pixels, so the conversion must have reached the end of the
        // picture.
        EXPECT_EQ(hsl[24], c.h);
        EXPECT_EQ(hsl[25], c.s);
        EXPECT_EQ(hsl[26], c.l);
    }
    // Has the top five bits set, which one function reads as red, hue 0, and the other as blue,
    // hue 170. The pitch of 6 counts bytes, for three pixels of 16 bits.
    const std::vector<uint16_t> red(9, 0xF800);
    std::vector<uint8_t> hsl(27);
    ASSERT_EQ(qcvColorBGR565toHSL888u8(red.data(), hsl.data(), 3, 3, 6, 9), 0);
    EXPECT_EQ(hsl[0], 0);
    ASSERT_EQ(qcvColorRGB565toHSL888u8(red.data(), hsl.data(), 3, 3, 6, 9), 0);
    EXPECT_EQ(hsl[0], 170);
}

}  // namespace
}  // namespace tov
