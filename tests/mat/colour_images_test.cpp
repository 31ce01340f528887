/*
 * Converts packed colour images to NV21 and back and compares each pixel with plain integer
 * formulas. Packed hides the channel order, so one routine, expectBothWays, can check RGB and BGR,
 * with and without a pool. The way back is checked against the luma and chroma actually produced,
 * so losses on the way there do not blur the result. Two further tests cover a pitch of zero and
 * refused arguments.
 */
#include <array>

#include "mat/colour.h"
#include "support/guarded_nv21.h"
#include "support/pools.h"

namespace tov {
namespace {

using Rgb = std::array<int, 3>;

// Factors are in 32nds. Without roundsHalves each product is shifted down on its own, otherwise
// the sum is rounded once. For y = 100, v = 129 and u = 128 green is 100 the first way, since 23
// >> 5 is 0, but (3200 - 23 + 16) >> 5 = 99 the second.
Rgb plainRgb(int y, int v, int u, bool roundsHalves) {
    v -= 128;
    u -= 128;
    if (!roundsHalves) {
        return {clampU8(y + (v * 45 >> 5)), clampU8(y - ((v * 23 >> 5) + (u * 11 >> 5))),
                clampU8(y + (u * 57 >> 5))};
    }
    return {clampU8((32 * y + 45 * v + 16) >> 5), clampU8((32 * y - 11 * u - 23 * v + 16) >> 5),
            clampU8((32 * y + 57 * u + 16) >> 5)};
}

struct Packed {
    Packed(uint32_t format, int width, int height, unsigned seed) : pixels(3 * width, height, seed) {
        const Plane<uint8_t> p = pixels;
        // The descriptor points into the pixels held by the same object and is valid only as long
        // as they are.
        image = {format, width, height, {p.data}, {static_cast<int32_t>(p.pitch)}};
    }
    Rgb at(int x, int y) {
        const uint8_t* const p = &pixels.plane().at(3 * x, y);
        return image.format == TOV_RGB888 ? Rgb{p[0], p[1], p[2]} : Rgb{p[2], p[1], p[0]};
    }
    test::GuardedPlane<uint8_t> pixels;
    __tag_PXFR_OFFSCREEN image{};
};

void expectBothWays(uint32_t format, test::Size s, QcvParallelPool* pool) {
    const bool rgb = format == TOV_RGB888;
    Packed src(format, s.width, s.height, 1), back(format, s.width, s.height, 2);
    test::GuardedNv21 nv21(s.width, s.height, 3);
    ASSERT_EQ((rgb ? convertRgbToNv21Banded : convertBgrToNv21Banded)(pool, src.image, nv21.image),
              Status::ok);
    ASSERT_EQ((rgb ? convertNv21ToRgbBanded : convertNv21ToBgrBanded)(pool, nv21.image, back.image),
              Status::ok);
    for (int y = 0; y < s.height; ++y) {
        for (int x = 0; x < s.width; ++x) {
            const auto [r, g, b] = src.at(x, y);
            // The factors add up to 64, so white stays 255. Pure red gives 4845 >> 6 = 75.
            const int luma = (19 * r + 38 * g + 7 * b) >> 6;
            ASSERT_EQ(nv21.y.plane().at(x, y), luma) << x << ", " << y;
            const int v = nv21.vu.plane().at(x / 2 * 2, y / 2), u = nv21.vu.plane().at(x / 2 * 2 + 1, y / 2);
            // The top left pixel of each 2 x 2 block alone sets its chroma; the other three are
            // not averaged in. Pure red gives V = (180 * 91 >> 7) + 128 = 255.
            if (x % 2 == 0 && y % 2 == 0) {
                ASSERT_EQ(v, clampU8(((r - luma) * 91 >> 7) + 128)) << x << ", " << y;
                ASSERT_EQ(u, clampU8(((b - luma) * 9 >> 4) + 128)) << x << ", " << y;
            }
            // BGR rounds the sum once, RGB shifts each product, hence the negated flag.
            ASSERT_EQ(back.at(x, y), plainRgb(luma, v, u, !rgb)) << x << ", " << y;
        }
    }
}

TEST(ColourImages, GoToNv21AndBack) {
    test::Pool pool;
    for (const uint32_t format : {TOV_BGR888, TOV_RGB888}) {
        for (const test::Size s : {test::Size{2, 2}, {6, 4}, {66, 22}, {1030, 38}}) {
            expectBothWays(format, s, pool);
            expectBothWays(format, s, nullptr);
        }
    }
}

TEST(ColourImages, TakePitchZeroForRowsWithoutGaps) {
    const int width = 8, height = 6;
    std::vector<uint8_t> colour(3 * width * height), luma(width * height), chroma(width * height / 2);
    for (size_t i = 0; i < colour.size(); ++i) colour[i] = static_cast<uint8_t>(37 * i);
    const auto convert = [&](int colourPitch, int pitch) {
        const __tag_PXFR_OFFSCREEN from{TOV_BGR888, width, height, {colour.data()}, {colourPitch}},
            to{TOV_NV21, width, height, {luma.data(), chroma.data()}, {pitch, pitch}};
        EXPECT_EQ(convertBgrToNv21Banded(nullptr, from, to), Status::ok);
        // The pair holds copies, so the expected result survives the clearing below.
        return std::pair(luma, chroma);
    };
    const auto expected = convert(3 * width, width);
    // Without clearing, a second conversion that wrote nothing would still match.
    luma.assign(luma.size(), 0);
    chroma.assign(chroma.size(), 0);
    EXPECT_EQ(convert(0, 0), expected);
}

TEST(ColourImages, RefuseWhatDoesntFit) {
    Packed colour(TOV_BGR888, 8, 6, 1);
    test::GuardedNv21 nv21(8, 6, 2), other(8, 4, 3);
    const auto before = nv21.pixels();
    // Refused in turn: a BGR source given to the RGB converter, an output of another height, and a
    // packed image where NV21 is expected.
    EXPECT_EQ(convertRgbToNv21Banded(nullptr, colour.image, nv21.image), Status::invalid);
    EXPECT_EQ(convertBgrToNv21Banded(nullptr, colour.image, other.image), Status::invalid);
    EXPECT_EQ(convertNv21ToBgrBanded(nullptr, colour.image, nv21.image), Status::invalid);
    EXPECT_EQ(nv21.pixels(), before);
}

}  // namespace
}  // namespace tov
