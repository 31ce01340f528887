/*
 * Checks the resizing of float maps and of gray images on inputs small enough to work out by hand.
 * The two byte functions get the same source, which shows that they place its pixels differently.
 */
#include "bodies/resize.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using Floats = std::vector<float>;

TEST(BodyResize, FloatsShrinkBySamplesAndGrowByTents) {
    const Floats ramp{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    Floats small(4);
    ASSERT_EQ(resize_img_float_hbd(ramp.data(), small.data(), 4, 4, 2, 2), TOV_OK);
    // Each value is the mean of a block of 2 by 2, the first (0 + 1 + 4 + 5) / 4 = 2.5.
    EXPECT_EQ(small, (Floats{2.5f, 4.5f, 10.5f, 12.5f}));

    const Floats flat(9, 2);
    Floats large(36);
    ASSERT_EQ(resize_img_float_hbd(flat.data(), large.data(), 3, 3, 6, 6), TOV_OK);
    EXPECT_FLOAT_EQ(large[2 * 6 + 2], 2);  // in the middle the tents add up to one
    EXPECT_FLOAT_EQ(large[3 * 6 + 3], 2);
    EXPECT_LT(large[0], 2);

    // Eleven times the length is refused, though the buffer has room for it.
    Floats tooLarge(33);
    EXPECT_EQ(resize_img_float_hbd(flat.data(), tooLarge.data(), 3, 1, 33, 1), TOV_INVALID);
}

struct Gray {
    // Must stay before image, which takes its pointer from here.
    std::vector<uint8_t> pixels;
    __tag_PXFR_OFFSCREEN image;
    Gray(int width, int height, std::vector<uint8_t> data)
        : pixels(std::move(data)), image{TOV_GRAY8, width, height, {pixels.data()}, {width}} {}
};

TEST(BodyResize, BytesDoubleAndStretch) {
    const Gray from(2, 2, {0, 40, 80, 120});
    const Gray twice(4, 4, std::vector<uint8_t>(16));
    ASSERT_EQ(resize_img_double_hbd(&from.image, &twice.image), TOV_OK);
    EXPECT_EQ(twice.pixels[5], 0);
    // Source pixels land on odd rows and columns, so (2, 2) is the mean of all four.
    EXPECT_EQ(twice.pixels[10], 60);
    EXPECT_EQ(twice.pixels[15], 120);
    const Gray other(3, 4, std::vector<uint8_t>(12));
    EXPECT_EQ(resize_img_double_hbd(&from.image, &other.image), TOV_INVALID);

    ASSERT_EQ(resize_img_bilinear_hbd(&from.image, &twice.image), TOV_OK);
    // Here column i reads from i / 2, held at the last pixel: 0, 20, 40, 40.
    EXPECT_EQ(twice.pixels,
              (std::vector<uint8_t>{0, 20, 40, 40, 40, 60, 80, 80, 80, 100, 120, 120, 80, 100, 120, 120}));
}

}  // namespace
