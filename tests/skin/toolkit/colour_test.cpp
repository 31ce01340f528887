/*
 * Converts small images from BGR into each packed and planar layout and back, and compares the
 * result with the source. Since subsampled layouts share chroma among pixels, the round trips use
 * uniform colours, for which sharing loses nothing. They cannot show a swapped byte order, because
 * both directions could be swapped alike, so separate cases compare the packed bytes themselves.
 * The rest covers conversion in place, 16-bit pixels and single packed values.
 */
#include "tovalin/toolkit/skin_colour.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

namespace {

// Both are odd, so pairs of columns leave one column over and pairs of rows leave one row over.
constexpr int kWidth = 19, kHeight = 5;  // no whole groups at the edges

using Bytes = std::vector<uint8_t>;

// The name is more than a label: the round trip derives from it how many columns and rows form
// whole groups.
struct PackedPair {
    const char* name;
    MskdConvert *there, *back;
};
struct PlanarPair {
    const char* name;
    MskdToPlanes* there;
    MskdFromPlanes* back;
};

// Within width and height each channel may be off by 2, for rounding on both ways. Outside, the
// value must still be the 1 that the result was filled with, which proves that the conversion back
// leaves incomplete groups alone. A failed ASSERT leaves only this function, so the caller goes on
// with the next layout.
void expectColour(const Bytes& image, int width, int height, const uint8_t* colour, const std::string& name) {
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            for (int c = 0; c < 3; ++c) {
                const int value = image[static_cast<size_t>((y * kWidth + x) * 3 + c)];
                if (x < width && y < height) {
                    ASSERT_LE(std::abs(value - colour[c]), 2) << name << " at " << x << ", " << y;
                } else {
                    ASSERT_EQ(value, 1) << name << " beyond its groups at " << x << ", " << y;
                }
            }
        }
    }
}

TEST(SkinColour, UniformColoursSurviveEveryLayout) {
    const uint8_t colours[][3] = {{255, 255, 255}, {0, 0, 0}, {60, 120, 190}, {200, 90, 30}};
    const PackedPair packed[] = {{"YUV", kfvideomskd_BGRIMG2YUV, kfvideomskd_YUVIMG2BGR},
                                 {"UYVY", kfvideomskd_BGRIMG2UYVY, kfvideomskd_UYVYIMG2BGR},
                                 {"YUYV", kfvideomskd_BGRIMG2YUYV, kfvideomskd_YUYVIMG2BGR},
                                 {"Y1VY0U", kfvideomskd_BGRIMG2Y1VY0U, kfvideomskd_Y1VY0UIMG2BGR},
                                 {"YYUV", kfvideomskd_BGRIMG2YYUV, kfvideomskd_YYUVIMG2BGR},
                                 {"Y8U4V4", kfvideomskd_BGRIMG2Y8U4V4, kfvideomskd_Y8U4V4IMG2BGR}};
    const PlanarPair planar[] = {
        {"YUV420LP", kfvideomskd_BGRIMG2YUV420LP, kfvideomskd_YUV420LPIMG2BGR},
        {"YUV420VU", kfvideomskd_BGRIMG2YUV420VU, kfvideomskd_YUV420VUIMG2BGR},
        {"YUV422LP", kfvideomskd_BGRIMG2YUV422LP, kfvideomskd_YUV422LPIMG2BGR},
        {"YUV444Planar", kfvideomskd_BGRIMG2YUV444Planar, kfvideomskd_YUV444PlanarIMG2BGR},
        {"YUV422Planar", kfvideomskd_BGRIMG2YUV422Planar, kfvideomskd_YUV422PlanarIMG2BGR},
        {"YUV420Planar", kfvideomskd_BGRIMG2YUV420Planar, kfvideomskd_YUV420PlanarIMG2BGR}};
    for (const auto& colour : colours) {
        Bytes source;
        for (int i = 0; i < kWidth * kHeight; ++i) source.insert(source.end(), colour, colour + 3);
        for (const PackedPair& p : packed) {
            // The pitch of 64 has room for the widest packed row, 19 pixels of three bytes or 57,
            // and leaves a gap that the converters must step over.
            Bytes middle(kHeight * 64), result(source.size(), 1);
            p.there(source.data(), 3 * kWidth, middle.data(), 64, kWidth, kHeight);
            p.back(middle.data(), 64, result.data(), 3 * kWidth, kWidth, kHeight);
            // Pairs of pixels cover 18 of the 19 columns and groups of eight cover 16, while three
            // bytes for every pixel cover them all.
            const std::string name = p.name;
            expectColour(result, name == "YUV" ? kWidth : name == "Y8U4V4" ? 16 : 18, kHeight, colour, name);
        }
        for (const PlanarPair& p : planar) {
            Bytes planes[3] = {Bytes(kHeight * 20), Bytes(kHeight * 20), Bytes(kHeight * 20)},
                  result(source.size(), 1);
            uint8_t* const data[] = {planes[0].data(), planes[1].data(), planes[2].data()};
            const uint32_t pitches[] = {20, 20, 20};
            p.there(source.data(), 3 * kWidth, data, pitches, kWidth, kHeight);
            p.back(data, pitches, result.data(), 3 * kWidth, kWidth, kHeight);
            const std::string name = p.name;
            // Full chroma reaches all 19 columns, halved chroma 18. Layouts that halve the rows as
            // well stop after 4 of the 5.
            expectColour(result, name.find("444") != name.npos ? kWidth : 18,
                         name.find("420") != name.npos ? 4 : kHeight, colour, name);
        }
    }
}

TEST(SkinColour, BytesStandInTheOrderOfTheName) {
    // Pixels of one chroma and two lumas: gray 40, gray 200.
    const uint8_t source[] = {40, 40, 40, 200, 200, 200};
    const struct {
        MskdConvert* convert;
        Bytes expected;
    } cases[] = {{kfvideomskd_BGRIMG2UYVY, {128, 40, 128, 200}},
                 {kfvideomskd_BGRIMG2YUYV, {40, 128, 200, 128}},
                 {kfvideomskd_BGRIMG2Y1VY0U, {200, 128, 40, 128}},
                 {kfvideomskd_BGRIMG2YYUV, {40, 200, 128, 128}}};
    // Gray has 128 for both chroma values, so these bytes tell where luma stands and which luma
    // comes first, but not U from V. The red pair below settles that.
    for (const auto& c : cases) {
        Bytes result(4);
        c.convert(source, 6, result.data(), 4, 2, 1);
        EXPECT_EQ(result, c.expected);
    }
    // Red: little U, most V.
    const uint8_t red[] = {0, 0, 255, 0, 0, 255};
    Bytes uyvy(4), yyuv(4), y1vy0u(4);
    kfvideomskd_BGRIMG2UYVY(red, 6, uyvy.data(), 4, 2, 1);
    kfvideomskd_BGRIMG2YYUV(red, 6, yyuv.data(), 4, 2, 1);
    kfvideomskd_BGRIMG2Y1VY0U(red, 6, y1vy0u.data(), 4, 2, 1);
    // Full red has a luma of 0.299 * 255 = 76, a U of 128 - 0.169 * 255 = 85 and a V of 128 +
    // 127.5, held at 255.
    EXPECT_EQ(uyvy, (Bytes{85, 76, 255, 76}));
    EXPECT_EQ(yyuv, (Bytes{76, 76, 85, 255}));
    EXPECT_EQ(y1vy0u, (Bytes{76, 255, 76, 85}));
}

TEST(SkinColour, ColoursMayTakeThePlaceOfPackedPixels) {
    Bytes apart(3 * 16), inPlace(3 * 16), yuyv(2 * 16);
    for (size_t i = 0; i < yuyv.size(); ++i) yuyv[i] = inPlace[i] = static_cast<uint8_t>(37 * i);
    kfvideomskd_YUYVIMG2BGR(yuyv.data(), 32, apart.data(), 48, 16, 1);
    // The 32 packed bytes grow to 48 in the same buffer. Writing the first two pixels fills bytes
    // 0 to 5, but bytes 4 and 5 belong to the next pair, so a plain pass from the front would
    // destroy input before reading it.
    kfvideomskd_YUYVIMG2BGR(inPlace.data(), 32, inPlace.data(), 48, 16, 1);
    EXPECT_EQ(inPlace, apart);
}

TEST(SkinColour, SixteenBitsKeepTheirHighBits) {
    const uint8_t bgr[] = {255, 130, 9};
    uint8_t packed[2], back[3];
    kfvideomskd_BGRIMG2RGB565(bgr, 3, packed, 2, 1, 1);
    // Blue 255 >> 3 is 31, green 130 >> 2 is 32 and red 9 >> 3 is 1, with red in the highest bits
    // and the low byte stored first.
    EXPECT_EQ(packed[0] | packed[1] << 8, 1 << 11 | 32 << 5 | 31);
    kfvideomskd_RGB565IMG2BGR(packed, 2, back, 3, 1, 1);
    // The way back fills the lost low bits with zeros: 31 << 3 is 248, not 255.
    EXPECT_EQ(back[0], 248);
    EXPECT_EQ(back[1], 128);
    EXPECT_EQ(back[2], 8);

    uint8_t rgb[3], same[2], luma;
    kfvideomskd_BGRIMG2RGB(bgr, 3, rgb, 3, 1, 1);
    EXPECT_EQ(rgb[0], 9);
    kfvideomskd_RGBIMG2RGB565(rgb, 3, same, 2, 1, 1);
    EXPECT_EQ(same[0] | same[1] << 8, packed[0] | packed[1] << 8);
    kfvideomskd_RGBIMG2BGR(rgb, 3, back, 3, 1, 1);
    EXPECT_EQ(back[0], 255);
    const uint8_t red[] = {0, 0, 255};
    kfvideomskd_BGRIMG2Y(red, 3, &luma, 1, 1, 1);
    EXPECT_EQ(luma, 76);
}

TEST(SkinColour, SinglePixelsArePacked) {
    uint32_t stored = 0;
    uint8_t luma = 0;
    // The first component lies in the highest byte. Read as Y = 255 and U = V = 0, the value gives
    // a red of 255 - 1.402 * 128, about 76, a green above the range and held at 255, and a blue of
    // 255 - 1.772 * 128, about 28.
    EXPECT_EQ(kfvideomskd_YUV2RGB(0xFF0000, &stored), 76u << 16 | 255u << 8 | 28u);
    EXPECT_EQ(stored, 0x4CFF1Cu);
    EXPECT_EQ(kfvideomskd_RGB2YUV(0xFF0000, &stored), 76u << 16 | 85u << 8 | 255u);
    EXPECT_EQ(stored, 0x4C55FFu);
    kfvideomskd_RGB2Y(255, 0, 0, &luma);
    EXPECT_EQ(luma, 76);
}

}  // namespace
