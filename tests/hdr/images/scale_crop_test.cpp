/*
 * Checks shrinking by whole factors into three full-size planes of Y, U and V. RandomFrame
 * supplies input in any layout and reads single samples by pixel position; Planes takes the
 * output. Most tests work out the expected mean from the samples a scaler should visit and compare
 * it with the named functions, with KME_ScaleCropImage, or both. reduceFrame is checked against
 * scaling by 8, and Bayer input also passes white balance gains through BayerBlockStats.
 */
#include "hdr/images/scale_crop.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "hdr/images/reduce.h"
#include "imgproc/image/layout.h"
#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// A frame of random bytes. Chroma planes are as large as odd sides need.
struct RandomFrame {
    RandomFrame(uint32_t format, int width, int height, unsigned seed = 1) {
        image.format = format;
        image.width = width;
        image.height = height;
        // layOut comes first because it gives the size that the buffer needs; placePlanes then
        // points the record into that buffer. The pointers refer to bytes, so a copied frame would
        // still point at the buffer of the first.
        bytes.resize(static_cast<size_t>(layOut(image, 4)));
        placePlanes(image, bytes.data());
        std::mt19937 random(seed);
        for (uint8_t& b : bytes) b = static_cast<uint8_t>(random() >> 9);
    }
    /// The sample of a pixel.
    int operator()(const Samples& s, int x, int y) const {
        return image.planes[s.plane][s.row(y) * image.pitches[s.plane] + s.column(x)];
    }
    __tag_PXFR_OFFSCREEN image{};
    std::vector<uint8_t> bytes;
};

struct Planes {
    Planes(int width, int height) : y(width, height, 1, 5), u(width, height, 2, 9), v(width, height, 3, 0) {
        image.width = width;
        image.height = height;
        int p = 0;
        for (auto* plane : {&y, &u, &v}) {
            // Zeroed so that pixels a scaler doesn't write have a known value.
            plane->fill(0);
            image.planes[p] = plane->plane().data;
            image.pitches[p++] = static_cast<int32_t>(plane->plane().pitch);
        }
    }
    GuardedPlane<uint8_t> y, u, v;
    __tag_PXFR_OFFSCREEN image{};
};

using Scale = void (*)(const __tag_PXFR_OFFSCREEN*, const __tag_PXFR_OFFSCREEN*, const __tag_rect*);

/// Equally spaced samples, for even corners.
struct Spaced {
    // An output pixel is the mean of count x count samples, step apart, from a block of factor x
    // factor. Factor 8 with count 4 and step 2 reads offsets 0, 2, 4 and 6 each way.
    uint32_t format;
    int factor, count, step;
    std::function<int(int)> mean;
    Scale member;
};

int shifted(int sum, int by) { return sum >> by; }
// The multiplier is 2^20 / 9 rounded down, so exact multiples of nine come out one too low: 9 *
// 128 = 1152 gives 127. twelfth() does the same for 12 * 128 = 1536.
int ninth(int sum) { return static_cast<int>(static_cast<uint32_t>(sum) * 116508 >> 20); }
int twelfth(int sum) { return static_cast<int>(static_cast<uint32_t>(sum) * 87381 >> 20); }

TEST(ScaleCrop, AveragesASparseGrid) {
    const auto by2 = [](int s) { return shifted(s, 2); };
    const auto by4 = [](int s) { return shifted(s, 4); };
    const auto rounded = [](int s) { return shifted(s + 8, 4); };
    const Spaced cases[] = {
        {TOV_NV12, 3, 2, 2, by2, KME_ResampleImage3_YCBCR420_YPUV},
        {TOV_NV21, 4, 2, 2, by2, KME_ResampleImage4_YCBCR420_YPVU},
        {TOV_I420, 5, 3, 2, ninth, KME_ResampleImage5_YCBCR420_P},
        {TOV_I422H, 6, 3, 2, ninth, KME_ResampleImage6_YCBCR422_P},
        {TOV_LPI422H, 7, 3, 3, ninth, ResampleImage7_YCBCR422_YPUV},
        {TOV_NV12, 8, 4, 2, rounded, KME_ResampleImage8_YCBCR420_YPUV},
        {TOV_NV21, 8, 4, 2, rounded, KME_ResampleImage8_YCBCR420_YPVU},
        {TOV_I420, 8, 3, 3, ninth, KME_ResampleImage8_YCBCR420_P},
        {TOV_YUYV, 4, 2, 2, by2, KME_ResampleImage4_YCBYCR},
        {TOV_I420, 10, 3, 4, ninth, ResampleImage10_YCBCR420_P},
        {TOV_I420, 12, 4, 3, by4, ResampleImage12_YCBCR420_P},
        {TOV_I420, 14, 4, 4, by4, ResampleImage14_YCBCR420_P},
    };
    for (const Spaced& e : cases) {
        const RandomFrame f(e.format, 97, 83);
        const Layout& layout = *layoutOf(e.format);
        const __tag_rect part = {4, 6, 95, 80};
        // Corners are inclusive, so the part is 92 x 75 pixels. Output sides are even: factor 8
        // gives 92 / 16 * 2 = 10 columns and 75 / 16 * 2 = 8 rows, and the rest of the part is
        // dropped.
        const int unit = 2 * e.factor, width = 92 / unit * 2, height = 75 / unit * 2;
        Planes out(width, height), named(width, height);
        e.member(&f.image, &named.image, &part);
        if (e.factor <= 8) {
            ASSERT_EQ(KME_ScaleCropImage(&f.image, &out.image, &part, e.factor, nullptr), TOV_OK);
            EXPECT_EQ(out.u.pixels(), named.u.pixels());
        }
        // Chroma is looked up at the same pixel positions as luma. Where it is subsampled, one
        // stored sample can therefore count more than once in a mean.
        const std::pair<const Samples&, GuardedPlane<uint8_t>&> kinds[] = {
            {layout.y, named.y}, {layout.u, named.u}, {layout.v, named.v}};
        for (const auto& kind : kinds)
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    int sum = 0;
                    for (int a = 0; a < e.count; ++a)
                        for (int b = 0; b < e.count; ++b)
                            sum +=
                                f(kind.first, 4 + x * e.factor + b * e.step, 6 + y * e.factor + a * e.step);
                    ASSERT_EQ(kind.second.plane().at(x, y), e.mean(sum))
                        << std::hex << e.format << " by " << e.factor << " at " << x << ", " << y;
                }
    }
}

TEST(ScaleCrop, TakesOddCornersOfFastAndSlowRoutes) {
    const RandomFrame f(TOV_NV12, 61, 47);
    const Layout& layout = *layoutOf(TOV_NV12);
    for (int top : {4, 5}) {
        const __tag_rect part = {3, top, 60, 40};
        Planes out(6, 4);
        ASSERT_EQ(KME_ScaleCropImage(&f.image, &out.image, &part, 8, nullptr), TOV_OK);
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 6; ++x) {
                // Starting at 8 rounds the mean of 16 samples to nearest. Chroma starts from
                // column 2 because column 3 shares its pair.
                int luma = 8, u = 8;
                for (int a = 0; a < 8; a += 2)
                    for (int b = 0; b < 8; b += 2) {
                        luma += f(layout.y, 3 + 8 * x + b, top + 8 * y + a);
                        u += f(layout.u, 2 + 8 * x + b, top + 8 * y + a);
                    }
                ASSERT_EQ(out.y.plane().at(x, y), luma >> 4);
                ASSERT_EQ(out.u.plane().at(x, y), u >> 4);
            }
    }
}

/// Runs take their frames from here. A packed one counts as the 4:2:0 picture with its even rows' chroma.
TEST(ReduceFrame, GivesWhatScalingDoes) {
    for (uint32_t format : {TOV_NV21, TOV_I420, TOV_YV12, TOV_I422H, TOV_LPI422H, TOV_YUYV}) {
        RandomFrame f(format, 71, 37), same(TOV_NV21, 71, 37);
        const Layout &from = *layoutOf(format), &to = *layoutOf(TOV_NV21);
        // Rebuilds the frame as NV21, sample by sample. Formats with chroma in each row give up
        // that of odd rows here, since NV21 stores one chroma row for two of luma.
        for (int y = 0; y < 36; ++y)
            for (int x = 0; x < 70; ++x)
                for (const auto& [a, b] : {std::pair{&from.y, &to.y}, {&from.u, &to.u}, {&from.v, &to.v}})
                    if (b->shiftY == 0 || y % 2 == 0)
                        same.image.planes[b->plane][b->row(y) * same.image.pitches[b->plane] + b->column(x)] =
                            static_cast<uint8_t>(f(*a, x, y));
        Planes out(8, 4), wanted(8, 4);
        ASSERT_EQ(reduceFrame(nullptr, f.image, out.image), Status::ok);
        // The packed frame is compared with its NV21 rebuild, the others with themselves.
        const auto& scaled = format == TOV_YUYV ? same.image : f.image;
        ASSERT_EQ(KME_ScaleCropImage(&scaled, &wanted.image, nullptr, 8, nullptr), TOV_OK);
        EXPECT_EQ(out.y.pixels(), wanted.y.pixels()) << std::hex << format;
        EXPECT_EQ(out.u.pixels(), wanted.u.pixels()) << std::hex << format;
        EXPECT_EQ(out.v.pixels(), wanted.v.pixels()) << std::hex << format;
    }
}

TEST(ScaleCrop, TurnsEqualPixelsIntoThemOrOneLess) {
    // The list is indexed by factor, and entry 0 is unused. Factors 5 to 7 average nine samples
    // and lose one to the rounded multiplier. At factor 8 the two NV formats average 16 samples by
    // a shift and lose nothing, while the others still use nine.
    const std::tuple<uint32_t, std::vector<int>> cases[] = {{TOV_NV12, {0, 0, 0, 0, 0, 1, 1, 1, 0}},
                                                            {TOV_NV21, {0, 0, 0, 0, 0, 1, 1, 1, 0}},
                                                            {TOV_YV12, {0, 0, 0, 0, 0, 1, 1, 1, 1}},
                                                            {TOV_I422H, {0, 0, 0, 0, 0, 1, 1, 1, 1}},
                                                            {TOV_YUYV, {0, 0, 0, 0, 0, 1, 1, 1, 1}}};
    for (const auto& [format, less] : cases) {
        RandomFrame f(format, 32, 32);
        std::fill(f.bytes.begin(), f.bytes.end(), uint8_t{128});
        for (int factor = 1; factor <= 8; ++factor) {
            Planes out(32 / (2 * factor) * 2, 32 / (2 * factor) * 2);
            ASSERT_EQ(KME_ScaleCropImage(&f.image, &out.image, nullptr, factor, nullptr), TOV_OK);
            for (auto* plane : {&out.y, &out.u, &out.v})
                for (int v : plane->pixels())
                    ASSERT_EQ(v, 128 - less[static_cast<size_t>(factor)])
                        << std::hex << format << " " << factor;
        }
    }
}

/// Packed rows choose columns of their own: the frame's columns of each of two pixels.
TEST(ScaleCrop, ReadsPackedRowsInPairs) {
    const struct {
        Scale member;
        int factor;
        std::vector<int> rows, first, second;
    } cases[] = {{KME_ResampleImage7_YCBYCR, 7, {0, 3, 6}, {0, 2, 6}, {6, 10, 12}},
                 {ResampleImage9_YCBYCR, 9, {0, 3, 6}, {0, 2, 6}, {9, 13, 15}},
                 {ResampleImage11_YCBYCR, 11, {0, 4, 8}, {1, 4, 7, 10}, {12, 15, 18, 21}},
                 {ResampleImage14_BAYER, 14, {0, 4, 8}, {1, 4, 7, 10}, {15, 18, 21, 24}}};
    const RandomFrame f(TOV_YUYV, 60, 30);
    const Layout& layout = *layoutOf(TOV_YUYV);
    for (const auto& e : cases) {
        Planes out(60 / e.factor / 2 * 2, 30 / e.factor / 2 * 2);
        e.member(&f.image, &out.image, nullptr);
        for (int x = 0; x < out.image.width; ++x)
            for (const Samples* s : {&layout.y, &layout.v}) {
                std::vector<int> values;
                // Output row 1 is checked, hence the offset of one factor. Even and odd output
                // pixels share a base column: with factor 7, pixel 3 starts from 14 and reads
                // columns 20, 24 and 26.
                for (int a : e.rows)
                    for (int b : x % 2 ? e.second : e.first)
                        values.push_back(f(*s, x / 2 * 2 * e.factor + b, e.factor + a));
                int sum = 0;
                for (int v : values) sum += v;
                // With nine samples, the first eight are averaged to a whole number and weighted
                // by eight before the last is added. If they add up to 1003 and the last is 50,
                // the ninth is taken of 1000 + 50.
                const int wanted =
                    values.size() == 12 ? twelfth(sum) : ninth((sum - values.back()) / 8 * 8 + values.back());
                ASSERT_EQ((s == &layout.y ? out.y : out.v).plane().at(x, 1), wanted) << e.factor << " " << x;
            }
    }
}

TEST(ScaleCrop, SpreadsChromaOverFullSize) {
    // Pairs of chroma alternate between 100 and 200, and the part starts at the second pair. U
    // belongs to the even pixel, so odd ones get the mean with the next pair: 200, 150, 100, 150.
    // V belongs to the odd pixel, so even ones get the mean with the pair before: 150, 200, 150,
    // 100.
    const uint8_t planar[] = {200, 150, 100, 150}, packed[] = {200, 150, 100, 150},
                  lastV[] = {150, 200, 150, 100};
    for (uint32_t format : {TOV_I420, TOV_YUYV}) {
        RandomFrame f(format, 10, 2);
        const Layout& layout = *layoutOf(format);
        for (int x = 0; x < 10; x += 2)
            for (const Samples* s : {&layout.u, &layout.v})
                f.image.planes[s->plane][s->column(x)] = x / 2 % 2 ? 200 : 100;
        const __tag_rect part = {2, 0, 5, 1};
        Planes out(4, 2);
        ASSERT_EQ(KME_ScaleCropImage(&f.image, &out.image, &part, 1, nullptr), TOV_OK);
        EXPECT_TRUE(
            std::equal(out.u.plane().row(0), out.u.plane().row(0) + 4, format == TOV_I420 ? planar : packed));
        EXPECT_TRUE(std::equal(out.v.plane().row(0), out.v.plane().row(0) + 4, lastV));
    }
}

TEST(ScaleCrop, RefusesWhatDoesntFit) {
    const RandomFrame f(TOV_NV12, 64, 48);
    Planes out(8, 6);
    const std::vector<uint8_t> before = out.y.pixels();
    const auto scale = [&](__tag_rect part, int factor) {
        return KME_ScaleCropImage(&f.image, &out.image, &part, factor, nullptr);
    };
    // Factor 8 needs 16 pixels each way for its smallest output of 2 x 2. A part 3 or 15 pixels
    // wide, or a reversed one, gives no output but is no error.
    for (const __tag_rect& part : {__tag_rect{10, 10, 12, 12}, {20, 20, 10, 10}, {0, 0, 14, 47}})
        EXPECT_EQ(scale(part, 8), TOV_OK) << "nothing is left of it";
    // Right and bottom are inclusive, so 63 and 47 are the last valid values in a frame of 64 x
    // 48.
    for (const __tag_rect& part : {__tag_rect{-1, 0, 40, 40}, {0, 0, 64, 40}, {0, 0, 40, 48}})
        EXPECT_EQ(scale(part, 8), TOV_INVALID);
    EXPECT_EQ(scale({0, 0, 63, 47}, 4), TOV_INVALID) << "16 x 12 pixels have no room";
    EXPECT_EQ(scale({0, 0, 63, 47}, 0), TOV_INVALID);
    // This factor and the format below are answered with OK but write nothing, as the final
    // comparison with before shows.
    EXPECT_EQ(scale({0, 0, 63, 47}, 9), TOV_OK);
    __tag_PXFR_OFFSCREEN other = f.image;
    other.format = TOV_I422V;
    EXPECT_EQ(KME_ScaleCropImage(&other, &out.image, nullptr, 8, nullptr), TOV_OK);
    EXPECT_EQ(out.y.pixels(), before);
    // Rows and columns without chroma of their own: the last ones are read again.
    const RandomFrame odd(TOV_I420, 7, 5);
    // Four by four pixels that reach column 6 and row 4, the unpaired ones of a 7 x 5 frame.
    const __tag_rect all = {3, 1, 6, 4};
    Planes full(4, 4);
    EXPECT_EQ(KME_ScaleCropImage(&odd.image, &full.image, &all, 1, nullptr), TOV_OK);
}

TEST(ScaleCrop, LeavesOutOneOfFour) {
    const RandomFrame f(TOV_I420, 16, 12);
    const Layout& layout = *layoutOf(TOV_I420);
    Planes out(12, 9);
    ResampleImage_4_3_YCBCR420_P(&f.image, &out.image, nullptr);
    // Of each four columns or rows the second is skipped. Nine output rows end at entry 8, which
    // is 11, the last row of the frame.
    constexpr int kTaken[] = {0, 2, 3, 4, 6, 7, 8, 10, 11, 12, 14, 15};
    for (int y = 0; y < 9; ++y)
        for (int x = 0; x < 12; ++x) {
            ASSERT_EQ(out.y.plane().at(x, y), f(layout.y, kTaken[x], kTaken[y]));
            ASSERT_EQ(out.v.plane().at(x, y), f(layout.v, kTaken[x], kTaken[y]));
        }
}

/// A mosaic of 10 bits with one level for each colour.
RandomFrame mosaic(uint32_t format, int red, int green, int blue) {
    RandomFrame f(format, 32, 16);
    const BayerRed at = bayerRed(format);
    for (int y = 0; y < 16; ++y)
        for (int x = 0; x < 32; ++x) {
            const bool redRow = y % 2 == at.y, redColumn = x % 2 == at.x;
            // The pitch counts bytes, so the row is found before the cast to 16 bits. A pixel in
            // exactly one of red's row and column is green; in both it is red, in neither blue.
            reinterpret_cast<uint16_t*>(f.image.planes[0] + y * f.image.pitches[0])[x] =
                static_cast<uint16_t>(redRow != redColumn ? green
                                      : redRow            ? red
                                                          : blue);
        }
    // Even if the frame is moved out, its pointers stay valid, because a moved vector hands over
    // its buffer.
    return f;
}

TEST(BayerBlocks, BalanceWhite) {
    for (uint32_t format : {TOV_BAYER_RGGB, TOV_BAYER_GRBG, TOV_BAYER_GBRG, TOV_BAYER_BGGR}) {
        const RandomFrame flat = mosaic(format, 256, 256, 256), tinted = mosaic(format, 192, 320, 704);
        Planes out(4, 2);
        BayerBlockStats stats = {0, 0, 0};
        ASSERT_EQ(KME_ScaleCropImage(&flat.image, &out.image, nullptr, 8, &stats), TOV_OK);
        EXPECT_EQ(stats.gainR, 1024);
        EXPECT_EQ(stats.gainB, 1024);
        EXPECT_EQ(out.y.plane().at(3, 1), 137);
        EXPECT_EQ(out.u.plane().at(3, 1), 4);
        EXPECT_EQ(out.v.plane().at(3, 1), 0);

        stats.blackLevel = 64;  // leaves 128, 256 and 640
        ResampleImage8_BAYER2(&tinted.image, &out.image, nullptr, &stats);
        // Gains bring red and blue to the level of green, in units of 1 / 1024: 256 / 128 * 1024 =
        // 2048, and 256 / 640 * 1024 = 409.6, rounded to 410. With the colours balanced, chroma
        // ends up near its neutral 128.
        EXPECT_EQ(stats.gainR, 2048);
        EXPECT_EQ(stats.gainB, 410);
        EXPECT_EQ(out.y.plane().at(0, 0), 71);
        EXPECT_NEAR(out.u.plane().at(0, 0), 128, 1);
        EXPECT_NEAR(out.v.plane().at(0, 0), 128, 1);

        // Above the level of the pixels, so nothing is left to balance. The red gain must then be
        // 1024, which changes nothing, and not come from a division by zero.
        stats.blackLevel = 800;
        KME_ResampleImage8_BAYER(&flat.image, &out.image, nullptr, &stats);
        EXPECT_EQ(stats.gainR, 1024);
        for (auto* plane : {&out.y, &out.u, &out.v}) EXPECT_EQ(plane->plane().at(1, 1), 0);
    }
}

TEST(BayerBlocks, NeedStatisticsAndMemory) {
    const RandomFrame flat = mosaic(TOV_BAYER_RGGB, 256, 256, 256);
    Planes out(4, 2);
    BayerBlockStats stats = {0, 7, 7};
    EXPECT_EQ(KME_ScaleCropImage(&flat.image, &out.image, nullptr, 8, nullptr), TOV_INVALID);
    EXPECT_EQ(test::failEachAllocation(
                  [&] { return KME_ScaleCropImage(&flat.image, &out.image, nullptr, 8, &stats); }),
              1);
    // Too small for a single block. The call still succeeds, but sets the red gain to 0, not to
    // the neutral 1024.
    const __tag_rect none = {0, 0, 3, 3};
    EXPECT_EQ(KME_ScaleCropImage(&flat.image, &out.image, &none, 8, &stats), TOV_OK);
    EXPECT_EQ(stats.gainR, 0);
}

}  // namespace
}  // namespace tov
