/*
 * Checks the conversions between interleaved bytes and float planes in both directions. A table of
 * format codes drives the general entry, portable and vector, and each plane is compared with the
 * source byte or grey value it should get. The functions with names of their own are then measured
 * against the general entry, and the way back against the original bytes. Odd widths of 5 and 7
 * leave pixels over for any form that works in even groups.
 */
#include "qcnn/kernels/pixels.h"

#include <limits>

#include "test_map.h"

namespace tov {
namespace {

using test::Map;

// The weights add up to 256, so the shift by 8 brings white back to exactly 255. The sum is cut,
// not rounded.
int grey(int red, int green, int blue) { return (77 * red + 150 * green + 29 * blue) >> 8; }

TEST(Pixels, EveryLayoutFillsItsPlanes) {
    struct Case {
        int code, bytes;
        std::vector<int> planes;  ///< the byte that each gets; -1 grey, -2 grey with red last
    };
    // Each entry has the format code, the bytes per source pixel and the source of each plane. For
    // example, 0x20008 reads four bytes, writes bytes 2, 1, 0 to three planes and drops the
    // fourth.
    const Case cases[] = {{1, 3, {0, 1, 2}},       {2, 3, {0, 1, 2}},       {4, 1, {0}},
                          {8, 4, {0, 1, 2, 3}},    {0x10002, 3, {2, 1, 0}}, {0x20001, 3, {2, 1, 0}},
                          {0x10004, 1, {0, 0, 0}}, {0x20004, 1, {0, 0, 0}}, {0x10008, 4, {0, 1, 2}},
                          {0x20008, 4, {2, 1, 0}}, {0x40001, 3, {-1}},      {0x40002, 3, {-2}},
                          {0x40008, 4, {-1}}};
    constexpr int kHeight = 3, kWidth = 7;
    // Sized for the widest layout of four bytes per pixel; the narrower ones read only the front
    // part.
    std::vector<uint8_t> pixels(kHeight * kWidth * 4);
    // 97 is odd, so the values repeat only after 256 steps and these 84 bytes all differ. A wrong
    // byte order or a shifted pixel therefore can't go unnoticed in the copied planes.
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i * 97 + 13);
    for (const Case& c : cases) {
        for (const auto form : {qcImgPixFmtConverse_Sgl, qcImgPixFmtConverse_neon}) {
            Map out(static_cast<int>(c.planes.size()), kHeight, kWidth);
            ASSERT_EQ(form(pixels.data(), kWidth, kHeight, c.code, out), 0u);
            for (int i = 0; i < kHeight * kWidth; ++i) {
                // Source pixels follow each other without padding at the end of a row, so one
                // running index reaches them.
                const uint8_t* const p = pixels.data() + i * c.bytes;
                for (int k = 0; k < out->iImgChnl; ++k) {
                    const int byte = c.planes[static_cast<size_t>(k)];
                    const int expected = byte == -1   ? grey(p[0], p[1], p[2])
                                         : byte == -2 ? grey(p[2], p[1], p[0])
                                                      : p[byte];
                    ASSERT_EQ(planeOf(*out, k)[i], static_cast<float>(expected)) << std::hex << c.code;
                }
            }
        }
    }
    Map out(3, kHeight, kWidth);
    const std::vector<float> before = out.floats();
    // An unlisted code returns 0 and writes nothing, unlike a size that differs from the map's,
    // which is refused with 580. The comparison below covers both calls.
    EXPECT_EQ(qcImgPixFmtConverse_neon(pixels.data(), kWidth, kHeight, 0x10001, out), 0u);
    EXPECT_EQ(qcImgPixFmtConverse_neon(pixels.data(), kWidth - 1, kHeight, 1, out), 580u);
    EXPECT_EQ(out.floats(), before);
    out->pfImgData = nullptr;
    EXPECT_EQ(qcImgPixFmtConverse_neon(pixels.data(), kWidth, kHeight, 1, out), 578u);
}

TEST(Pixels, EachConversionHasAName) {
    using From = decltype(&from_rgb_Sgl);
    // Pairs each named conversion with its format code and its number of planes. These functions
    // get no size, so the pixel count has to come from the output map.
    const struct {
        From portable, vector;
        int code, planes;
    } cases[] = {{from_rgb_Sgl, from_rgb_neon, 1, 3},
                 {from_rgb2bgr_Sgl, from_rgb2bgr_neon, 0x10002, 3},
                 {from_gray_Sgl, from_gray_neon, 4, 1},
                 {from_gray2rgb_Sgl, from_gray2rgb_neon, 0x10004, 3},
                 {from_rgba_Sgl, from_rgba_neon, 8, 4},
                 {from_rgba2rgb_Sgl, from_rgba2rgb_neon, 0x10008, 3},
                 {from_rgba2bgr_Sgl, from_rgba2bgr_neon, 0x20008, 3},
                 {from_rgb2gray_Sgl, from_rgb2gray_neon, 0x40001, 1},
                 {from_bgr2gray_Sgl, from_bgr2gray_neon, 0x40002, 1},
                 {from_rgba2gray_Sgl, from_rgba2gray_neon, 0x40008, 1}};
    std::vector<uint8_t> pixels(5 * 4);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i * 97 + 13);
    for (const auto& c : cases) {
        Map expected(c.planes, 1, 5), out(c.planes, 1, 5, 2);
        // The portable general entry serves as the reference, having been compared with the source
        // bytes in the test above.
        ASSERT_EQ(qcImgPixFmtConverse_Sgl(pixels.data(), 5, 1, c.code, expected), 0u);
        for (const From from : {c.portable, c.vector}) {
            ASSERT_EQ(from(pixels.data(), out), 0u);
            EXPECT_EQ(out.values(), expected.values()) << std::hex << c.code;
        }
    }
}

TEST(Pixels, WayBackGivesTheBytes) {
    using From = decltype(&from_rgb_Sgl);
    using To = decltype(&to_rgb_Sgl);
    // A way back must undo its partner: from_rgb2bgr swaps the outer channels, so it is paired
    // with to_bgr2rgb, which swaps them again.
    const struct {
        From from;
        To portable, vector;
        int planes;
    } cases[] = {{from_rgb_Sgl, to_rgb_Sgl, to_rgb_neon, 3},
                 {from_rgb2bgr_Sgl, to_bgr2rgb_Sgl, to_bgr2rgb_neon, 3},
                 {from_gray_Sgl, to_gray_Sgl, to_gray_neon, 1},
                 {from_rgba_Sgl, to_rgba_Sgl, to_rgba_neon, 4}};
    for (const auto& c : cases) {
        std::vector<uint8_t> pixels(static_cast<size_t>(5 * c.planes));
        for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i * 97 + 13);
        Map map(c.planes, 1, 5);
        ASSERT_EQ(c.from(pixels.data(), map), 0u);
        for (const To to : {c.portable, c.vector}) {
            // A fresh zeroed buffer for each form, so the vector form can't pass on the portable
            // one's bytes.
            std::vector<uint8_t> back(pixels.size());
            ASSERT_EQ(to(map, back.data()), 0u);
            EXPECT_EQ(back, pixels) << c.planes;
        }
    }
}

TEST(Pixels, BackToBytesCutsAndClamps) {
    // The planes are -3.7 and 12.9, then 300 and NaN, then 255 and 0. Values below 0 become 0,
    // those above 255 become 255, fractions are cut so that 12.9 gives 12, and NaN gives 0.
    Map in(3, 1, 2, {-3.7f, 12.9f, 300, std::numeric_limits<float>::quiet_NaN(), 255, 0});
    std::vector<uint8_t> pixels(6, 9);
    ASSERT_EQ(to_rgb_Sgl(in, pixels.data()), 0u);
    EXPECT_EQ(pixels, std::vector<uint8_t>({0, 255, 255, 12, 0, 0}));
    // The same pixels with the outer channels swapped: 0, 255, 255 becomes 255, 255, 0. The vector
    // form must treat NaN and the limits in the same way.
    ASSERT_EQ(to_bgr2rgb_neon(in, pixels.data()), 0u);
    EXPECT_EQ(pixels, std::vector<uint8_t>({255, 255, 0, 0, 0, 12}));
}

}  // namespace
}  // namespace tov
