/*
 * Checks the integral images, and what is computed from them, against plain loops over the pixels.
 * The sum tables have one row and one column more than their source, so four corners give the sum
 * of any rectangle. The later tests take such tables further, to block means and edge maps, and
 * check which images and matrix headers are refused. Targets start out as zeros or a marker value,
 * which shows where nothing was written.
 */
#include <gtest/gtest.h>

#include <random>

#include "face/images.h"

namespace tov {
namespace {

using test::OwnImage;

// The right and bottom edges, x + width and y + height, lie just outside the rectangle.
struct Rect {
    int x, y, width, height;
};

// For the unsigned tables the cast back to T undoes wrapping, as long as the rectangle's own sum
// fits T. In 16 bits, corners of 70000 and 60000 are stored as 4464 and 60000; their difference of
// -55536 becomes 10000 again.
template <class T>
int64_t cornerSum(OwnImage<T>& i, const Rect& r) {
    return static_cast<T>(i.at(r.x + r.width, r.y + r.height) - i.at(r.x, r.y + r.height) -
                          i.at(r.x + r.width, r.y) + i.at(r.x, r.y));
}

TEST(Integral, CornersGiveTheSumOfAnyRectangle) {
    std::mt19937 random(5);
    // With noise 0 every pixel is 255, the largest sums possible; with 255 the pixels are random.
    for (const int noise : {0, 255}) {
        constexpr int kWidth = 300, kHeight = 290;
        OwnImage<uint8_t> src(kWidth, kHeight, KFD_DEPTH_U8);
        for (int i = 0; i < kWidth * kHeight; ++i)
            src.data()[i] = static_cast<uint8_t>(255 - (random() & static_cast<unsigned>(noise)));
        OwnImage<int32_t> sum(kWidth + 1, kHeight + 1, KFD_DEPTH_S32),
            squares(kWidth + 1, kHeight + 1, KFD_DEPTH_S32);
        // At full brightness the squares add up to 300 * 290 * 65025, about 5.7 billion, which
        // needs more than 32 bits.
        OwnImage<int64_t> wide(kWidth + 1, kHeight + 1, 0x80000040);
        fpkf_kfIntegral(&src, &sum, &squares);
        fpkf_kfIntegral(&src, &sum, &wide);
        OwnImage<uint16_t> sum16(kWidth + 1, kHeight + 1, KFD_DEPTH_S16),
            half16(kWidth + 1, kHeight + 1, KFD_DEPTH_S16);
        OwnImage<uint32_t> squares16(kWidth + 1, kHeight + 1, KFD_DEPTH_S32);
        // In bytes: 602 for the 16-bit sums, and twice that for the 32-bit squares.
        const int pitch = 2 * (kWidth + 1);
        ikfIntegralImage_8u16u_32s_C1R_SPARSE_FT(src.data(), kWidth, sum16.data(), pitch, squares16.data(),
                                                 2 * pitch, {kWidth, kHeight});
        // This variant halves each pixel before adding and is called without squares.
        ikfIntegralImage_8u16u_32s_C1R_FD(src.data(), kWidth, half16.data(), pitch, nullptr, 0,
                                          {kWidth, kHeight});

        // None of these has more than 255 pixels, so its sum is at most 255 * 255 = 65025 and fits
        // 16 bits. The third ends in the last corner of the image.
        for (const Rect r : {Rect{0, 0, 1, 1}, {0, 0, 18, 14}, {283, 275, 17, 15}, {140, 3, 20, 12}}) {
            int64_t expected = 0, square = 0, half = 0;
            for (int y = r.y; y < r.y + r.height; ++y) {
                for (int x = r.x; x < r.x + r.width; ++x) {
                    const int p = src.at(x, y);
                    expected += p;
                    square += p * p;
                    // Rounded down pixel by pixel: two pixels of 3 add 1 + 1 = 2, not 6 / 2 = 3.
                    half += p / 2;
                }
            }
            EXPECT_EQ(cornerSum(sum, r), expected);
            EXPECT_EQ(cornerSum(squares, r), square);
            EXPECT_EQ(cornerSum(wide, r), square);
            EXPECT_EQ(cornerSum(sum16, r), expected);
            EXPECT_EQ(cornerSum(squares16, r), square);
            EXPECT_EQ(cornerSum(half16, r), half);
        }
    }
}

TEST(Integral, LevelsHoldTheMeansOfBlocks) {
    std::mt19937 random(6);
    constexpr int kWidth = 41, kHeight = 9;
    OwnImage<uint8_t> src(kWidth, kHeight, KFD_DEPTH_U8), level(kWidth, kHeight, KFD_DEPTH_U8);
    for (int i = 0; i < kWidth * kHeight; ++i) src.data()[i] = static_cast<uint8_t>(random() >> 24);
    OwnImage<uint16_t> sum(kWidth + 1, kHeight + 1, KFD_DEPTH_S16);
    // An empty size has to be accepted even with null squares; the next call fills the table that
    // the levels are made from.
    ikfIntegralImage_8u16u_32s_C1R_FT(src.data(), kWidth, sum.data(), 2 * (kWidth + 1), nullptr, 0, {0, 0});
    ikfIntegralImage_8u16u_32s_C1R_Sparse_32shift(src.data(), kWidth, sum.data(), 2 * (kWidth + 1), nullptr,
                                                  0, {kWidth, kHeight});
    for (const int n : {1, 2, 3, 4}) {
        const int size = 1 << n;
        // 77 marks the pixels that a level leaves alone.
        std::fill_n(level.data(), kWidth * kHeight, uint8_t{77});
        // A level keeps the full resolution: the pixel at x, y is the mean of the block of 2^n by
        // 2^n pixels that starts there.
        fpkf_ComputeimgpyramidbasedonIntegral(&level, &sum, kWidth, kHeight, n, 0, 0);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                int total = 0;
                // For a block that would reach past the edge total stays 0. With n = 3 the last
                // whole block starts at column 33 and row 1; with n = 4 a block is taller than the
                // 9 rows, so all pixels keep the 77.
                for (int i = 0; i < size * size && y + size <= kHeight && x + size <= kWidth; ++i)
                    total += src.at(x + i % size, y + i / size);
                // Columns without a whole block are black, rows without one aren't touched.
                ASSERT_EQ(level.at(x, y), y + size > kHeight ? 77 : total >> 2 * n)
                    << n << ": " << x << ", " << y;
            }
        }
    }
}

TEST(Integral, WhatDoesNotFitIsLeftAlone) {
    OwnImage<uint8_t> src(4, 3, KFD_DEPTH_U8);
    std::fill_n(src.data(), 12, uint8_t{1});
    // A source of 4 x 3 needs a table of 5 x 4. One target is a column short, and the other has
    // the right size but a depth that isn't accepted.
    OwnImage<int32_t> right(5, 4, KFD_DEPTH_S32), small(4, 4, KFD_DEPTH_S32), floats(5, 4, 32);
    OwnImage<int64_t> wide(5, 4, 0x80000040);
    fpkf_kfIntegral(&src, &small, nullptr);
    EXPECT_EQ(small.at(3, 3), 0);
    fpkf_kfIntegral(&src, &floats, nullptr);
    EXPECT_EQ(floats.at(4, 3), 0);
    // With squares of this depth the call is refused as a whole: even the sum, which would fit,
    // stays 0.
    fpkf_kfIntegral_smallrect(&src, &right, &wide);
    EXPECT_EQ(right.at(4, 3), 0);
    fpkf_kfIntegral_smallrect(&src, &right, nullptr);
    EXPECT_EQ(right.at(4, 3), 12);
}

TEST(Integral, MatricesDescribeImages) {
    uint8_t pixels[64] = {};
    KfdImage image{sizeof(KfdImage), 5, 3, KFD_DEPTH_U8, 1, 8, pixels};
    KfdMat header;
    ASSERT_EQ(fpkf_kfGetMat(&image, &header, nullptr), &header);
    EXPECT_EQ(header.type, 0x42420000u);
    EXPECT_EQ(header.step, 8);
    EXPECT_EQ(fpkf_kfGetMat(&header, nullptr, nullptr), nullptr);
    KfdMat other;
    // A matrix comes back as itself, and the header offered for the result isn't the one returned.
    EXPECT_EQ(fpkf_kfGetMat(&header, &other, nullptr), &header);

    image.rowBytes = 0;  // as it comes
    ASSERT_TRUE(fpkf_kfGetMat(&image, &header, nullptr));
    // Without a row length the step is the width, 5. Rows then follow each other without gaps, and
    // the type gains the bit 0x200, which the padded rows above didn't have.
    EXPECT_EQ(header.type, 0x42420200u);
    EXPECT_EQ(header.step, 5);
    // Each change is made to a fresh copy, so it is the only reason for the refusal.
    const auto refused = [&](auto change) {
        KfdImage changed = image;
        change(changed);
        return fpkf_kfGetMat(&changed, &header, nullptr) == nullptr;
    };
    // Shorter than a row of 5 pixels.
    EXPECT_TRUE(refused([](KfdImage& i) { i.rowBytes = 4; }));
    EXPECT_TRUE(refused([](KfdImage& i) { i.depth = 16; }));
    EXPECT_TRUE(refused([](KfdImage& i) { i.pixels = nullptr; }));
    EXPECT_TRUE(refused([](KfdImage& i) { i.height = 0; }));
}

TEST(Integral, EdgeMapsShowLines) {
    // A dark stripe, two columns wide, at column 14.
    OwnImage<uint8_t> src(36, 16, KFD_DEPTH_U8), upright(12, 8, KFD_DEPTH_U8), lying(18, 5, KFD_DEPTH_U8);
    for (int y = 0; y < 16; ++y) {
        for (int x = 0; x < 36; ++x) src.at(x, y) = x / 2 == 7 ? 20 : 60;
    }
    OwnImage<int32_t> sum(37, 17, KFD_DEPTH_S32), uprightSum(13, 9, KFD_DEPTH_S32),
        lyingSum(19, 6, KFD_DEPTH_S32);
    fpkf_kfIntegral(&src, &sum, nullptr);
    // The maps get the sums of the source but not its pixels, so the integral image has to be made
    // first.
    const KfdEdgeMaps maps{{&upright, &lying}, {&uprightSum, &lyingSum}, &sum};
    fpkf_GetHaarEdgeSumMap(&maps, 2);
    fpkf_GetHaarEdgeSumMap(&maps, 0);
    // With three source columns to each of the 12 entries, entry 4 starts at column 12: a bright
    // pair, the dark pair 14 and 15, and a bright pair again.
    EXPECT_EQ(upright.at(4, 0), 60 - 20);
    EXPECT_EQ(upright.at(1, 0), 0);
    // The total is 7 * 40 = 280, so the eight rows don't all carry the edge.
    EXPECT_EQ(uprightSum.at(12, 8), 7 * upright.at(4, 0));
    // An upright stripe leaves nothing in the map for lying lines.
    EXPECT_EQ(lyingSum.at(18, 5), 0);
}

}  // namespace
}  // namespace tov
