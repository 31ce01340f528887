/*
 * Checks how pictures reach the segmentation network and how masks come back, on frames small
 * enough to calculate the expected pixels by hand. Some tests send a drawn Frame through
 * SegEngine, in one case there and back. Others call the resizing and turning functions directly,
 * with image structures that point into vectors of the test, which therefore have to outlive the
 * calls. Buffer variants are compared with their image variants instead of with fixed numbers.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "segmentation/seg_engine.h"
#include "support/fail.h"

namespace {

/// A frame, dark but for a bright block in the upper right part, in each of the formats.
class Frame {
  public:
    static constexpr int kWidth = 96, kHeight = 64;

    // Three bytes a pixel are enough for all the formats. In NV21 and NV12 just the first 96 x 64
    // bytes are overwritten, and the 128 that stays behind them is neutral chroma, so the picture
    // is gray.
    explicit Frame(uint32_t format) : pixels_(3 * kWidth * kHeight, 128) {
        const int bytes = format == TOV_BGR888 ? 3 : 1;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth * bytes; ++x)
                pixels_[static_cast<size_t>(y * kWidth * bytes + x)] = bright(x / bytes, y) ? 230 : 20;
        // The planes point into pixels_, so image is valid as long as this Frame lives.
        image = {format, kWidth, kHeight, {pixels_.data()}, {kWidth * bytes}};
        if (bytes == 1) {
            image.planes[1] = pixels_.data() + kWidth * kHeight;
            image.pitches[1] = kWidth;
        }
    }
    static bool bright(int x, int y) { return x >= 60 && x < 84 && y >= 8 && y < 24; }

    __tag_PXFR_OFFSCREEN image;

  private:
    std::vector<uint8_t> pixels_;
};

// With the sizes set by hand, preprocess and postprocess can run though no network is loaded.
SegEngine engineWithoutNetwork(int side) {
    SegEngine engine(nullptr, 1);
    engine.inputWidth = engine.inputHeight = engine.outputWidth = engine.outputHeight = side;
    return engine;
}

TEST(SegmentationImages, WhatTheNetworkSeesComesBackToItsPlace) {
    const SegEngine engine = engineWithoutNetwork(48);
    for (const uint32_t format : {TOV_NV21, TOV_NV12, TOV_BGR888}) {
        Frame frame(format);
        for (const int interpolation : {0, 1}) {
            for (const int rotation : {0, 90, 180, 270}) {
                SCOPED_TRACE(testing::Message() << std::hex << format << " " << std::dec << rotation);
                std::vector<uint8_t> input(3 * 48 * 48), mask(48 * 48), back(Frame::kWidth * Frame::kHeight);
                ASSERT_EQ(engine.preprocess(&frame.image, nullptr, rotation, input.data(), interpolation),
                          SegStatus::ok);
                for (size_t i = 0; i < mask.size(); ++i) mask[i] = input[3 * i + 1];
                // Gets the same rotation as preprocess and has to undo it. Height comes before
                // width here.
                ASSERT_EQ(engine.postprocess(mask.data(), nullptr, rotation, back.data(), 0, Frame::kHeight,
                                             Frame::kWidth),
                          SegStatus::ok);
                int wrong = 0;
                for (int y = 0; y < Frame::kHeight; ++y)
                    for (int x = 0; x < Frame::kWidth; ++x)
                        wrong +=
                            (back[static_cast<size_t>(y * Frame::kWidth + x)] > 128) != Frame::bright(x, y);
                // The outline is 2 x (24 + 16) = 80 pixels long, 84 with the corners, and scaling
                // to 48 x 48 and back may blur it. A block at a wrong place, without overlap,
                // would make 2 x 384 = 768 wrong pixels.
                EXPECT_LT(wrong, 90);  // one row or column of pixels along the block's outline
            }
        }
    }
}

TEST(SegmentationImages, CutsTheRectangleThatIsAskedFor) {
    const SegEngine engine = engineWithoutNetwork(16);
    for (const uint32_t format : {TOV_NV21, TOV_NV12, TOV_BGR888}) {
        Frame frame(format);
        // The first rectangle ends two pixels before the bright part does, so that its border
        // brings in no dark pixel. The next two lie wholly beside the frame, and for the empty one
        // even right - left would overflow an int.
        const __tag_rect block{60, 8, 82, 22}, right{200, 0, 300, 20}, left{-30, 0, -1, 20},
            empty{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
        std::vector<uint8_t> input(3 * 16 * 16);
        for (const int interpolation : {0, 1}) {
            ASSERT_EQ(engine.preprocess(&frame.image, &block, 0, input.data(), interpolation), SegStatus::ok);
            EXPECT_GT(*std::min_element(input.begin(), input.end()), 200) << std::hex << format;
            for (const __tag_rect& nothing : {right, left, empty})
                EXPECT_EQ(engine.preprocess(&frame.image, &nothing, 0, input.data(), interpolation),
                          SegStatus::invalid);
        }
    }
}

// To half the size, NV12 frames give the pixels at even places, NV21 frames means of 2 x 2.
TEST(SegmentationImages, EachFormatIsSampledInItsWay) {
    constexpr int kSide = 16, kPitch = 20, kHalf = kSide / 2;
    std::vector<uint8_t> frame(kPitch * kSide * 3 / 2, 128), result(3 * kHalf * kHalf);
    // Even columns are 100 and odd ones 200. The pixel at an even place is thus 100, and a mean of
    // 2 x 2 is (100 + 200 + 100 + 200) / 4 = 150. With chroma at 128 all three result bytes equal
    // the luma.
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x) frame[static_cast<size_t>(y * kPitch + x)] = x % 2 ? 200 : 100;
    // Without gaps the chroma takes 8 rows of 16 bytes, 128 of these 160. If a pitch of 0 led to
    // steps of 20, the seventh row, bytes 120 to 135, would reach the zeros and be tinted.
    std::vector<uint8_t> chroma(frame.begin() + kPitch * kSide, frame.end()), gapless = chroma;
    std::fill(gapless.begin() + kSide * kSide / 2, gapless.end(), uint8_t{0});  // these aren't the frame's
    const struct {
        uint8_t* plane;
        int32_t pitch;
    } places[] = {{frame.data() + kPitch * kSide, kPitch}, {chroma.data(), kPitch}, {gapless.data(), 0}};
    const __tag_PXFR_OFFSCREEN small{TOV_BGR888, kHalf, kHalf, {result.data()}, {3 * kHalf}};
    for (const auto& [plane, pitch] : places) {
        __tag_PXFR_OFFSCREEN image{TOV_NV12, kSide, kSide, {frame.data(), plane}, {kPitch, pitch}};
        ASSERT_EQ(NV122RGB_Resize_Rotate_sgl(nullptr, 0, &image, &small, nullptr), 0);
        EXPECT_EQ(result, std::vector<uint8_t>(result.size(), 100));
        image.format = TOV_NV21;
        ASSERT_EQ(NV212RGB_Resize_Rotate_sgl(nullptr, 0, &image, &small, nullptr), 0);
        EXPECT_EQ(result, std::vector<uint8_t>(result.size(), 150));
    }
}

// An odd last column has no chroma, so rows without gaps are a byte shorter than those of luma.
TEST(SegmentationImages, KeepsTheColourOfOddFramesWithoutGaps) {
    constexpr int kWidth = 17, kHeight = 16, kSide = 8;
    // The chroma has 17 / 2 * 16 = 128 bytes, 8 rows of 16. Were the rows taken for 17 bytes,
    // every second one would begin within a pair and swap the two colours, and the last would run
    // past the end.
    std::vector<uint8_t> luma(kWidth * kHeight, 128), chroma(kWidth / 2 * kHeight), result(3 * kSide * kSide);
    for (size_t i = 0; i < chroma.size(); ++i) chroma[i] = i % 2 ? 90 : 170;
    const __tag_PXFR_OFFSCREEN image{TOV_NV21, kWidth, kHeight, {luma.data(), chroma.data()}, {}},
        small{TOV_BGR888, kSide, kSide, {result.data()}, {}};
    for (const auto resize : {NV212RGB_Resize_Rotate_sgl, NV212RGB_Resize_area_Rotate_sgl}) {
        ASSERT_EQ(resize(nullptr, 0, &image, &small, nullptr), 0);
        for (size_t i = 3; i < result.size(); ++i) ASSERT_EQ(result[i], result[i - 3]) << i;
    }
}

TEST(SegmentationImages, TurnsClockwise) {
    const uint8_t source[] = {'a', 'b', 'c', 'd', 'e', 'f'};
    // The source is three wide and two high, abc over def. Turned by 90 it is two wide and three
    // high, da, eb, fc: the left column read upwards becomes the first row.
    const struct {
        int angle;
        const char* turned;
    } cases[] = {{0, "abcdef"}, {90, "daebfc"}, {180, "fedcba"}, {270, "cfbead"}, {360, "abcdef"}};
    for (const auto& c : cases) {
        char result[7] = {};
        ASSERT_EQ(RGB_rotate(c.angle, source, reinterpret_cast<uint8_t*>(result), 1, 3, 2), 0);
        EXPECT_STREQ(result, c.turned) << c.angle;
    }
    // Larger than the blocks that it is moved in, for pixels of each size.
    for (const int bytes : {1, 2, 3}) {
        constexpr int kWidth = 70, kHeight = 130;
        std::vector<uint8_t> image(static_cast<size_t>(kWidth * kHeight * bytes)), turned = image;
        for (size_t i = 0; i < image.size(); ++i) image[i] = static_cast<uint8_t>(i * i / 11);
        ASSERT_EQ(RGB_rotate(90, image.data(), turned.data(), bytes, kWidth, kHeight), 0);
        // The pixel at (x, y) moves to row x and column kHeight - 1 - y of an image that is
        // kHeight wide. In the small picture above, d at (0, 1) goes to row 0, column 2 - 1 - 1 =
        // 0.
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth * bytes; ++x)
                ASSERT_EQ(
                    turned[static_cast<size_t>((x / bytes * kHeight + kHeight - 1 - y) * bytes + x % bytes)],
                    image[static_cast<size_t>(y * kWidth * bytes + x)]);
    }
    // An angle that is no multiple of 90 is refused with 2, and nothing is written.
    uint8_t untouched = 7;
    EXPECT_EQ(RGB_rotate(45, source, &untouched, 1, 1, 1), 2);
    EXPECT_EQ(untouched, 7);
}

// With rectangles that begin and end at even places, which images widen theirs to.
TEST(SegmentationImages, BuffersAreResizedLikeImages) {
    constexpr int kWidth = 20, kHeight = 14, kNewWidth = 9, kNewHeight = 11;
    std::vector<uint8_t> from(3 * kWidth * kHeight), to(3 * kNewWidth * kNewHeight), buffer = to;
    for (size_t i = 0; i < from.size(); ++i) from[i] = static_cast<uint8_t>(i * i / 7);
    const __tag_rect inner{4, 2, 16, 10};
    // Clears both targets, so it has to run before buffers, whose result it would wipe out. Gray
    // images fill just the first 9 x 11 = 99 bytes, and the zeros behind them keep the comparison
    // of whole vectors valid.
    const auto images = [&](auto resize, uint32_t format, const __tag_rect* crop) {
        const int bytes = format == TOV_BGR888 ? 3 : 1;
        const __tag_PXFR_OFFSCREEN source{format, kWidth, kHeight, {from.data()}, {bytes * kWidth}};
        const __tag_PXFR_OFFSCREEN result{format, kNewWidth, kNewHeight, {to.data()}, {bytes * kNewWidth}};
        std::fill(to.begin(), to.end(), uint8_t{0});
        std::fill(buffer.begin(), buffer.end(), uint8_t{0});
        return resize(nullptr, &source, &result, crop);
    };
    const auto buffers = [&](auto resize, auto... crop) {
        return resize(nullptr, from.data(), kWidth, kHeight, buffer.data(), kNewWidth, kNewHeight, crop...);
    };
    ASSERT_EQ(images(GRAY2GRAY_Resize, TOV_GRAY8, nullptr), 0);
    ASSERT_EQ(buffers(Gray_Resize_bilinear_buffer), 0);
    EXPECT_EQ(buffer, to);
    ASSERT_EQ(images(GRAY2GRAY_Resize, TOV_GRAY8, &inner), 0);
    ASSERT_EQ(buffers(Gray_Crop_Resize_bilinear_buffer, &inner), 0);
    EXPECT_EQ(buffer, to);
    ASSERT_EQ(images(RGB2RGB_Resize, TOV_BGR888, nullptr), 0);
    ASSERT_EQ(buffers(RGB2RGB_Resize_buffer), 0);
    EXPECT_EQ(buffer, to);
    ASSERT_EQ(images(RGB2RGB_Resize_area, TOV_BGR888, nullptr), 0);
    ASSERT_EQ(buffers(RGB2RGB_Resize_area_buffer), 0);
    EXPECT_EQ(buffer, to);
    ASSERT_EQ(images(RGB2RGB_Resize_area, TOV_BGR888, &inner), 0);
    ASSERT_EQ(buffers(RGB2RGB_Crop_Resize_area_buffer, &inner), 0);
    EXPECT_EQ(buffer, to);

    std::fill(to.begin(), to.end(), uint8_t{0});
    std::fill(buffer.begin(), buffer.end(), uint8_t{0});
    Frame frame(TOV_NV21);
    const __tag_PXFR_OFFSCREEN upright{TOV_BGR888, kNewWidth, kNewHeight, {to.data()}, {3 * kNewWidth}};
    const __tag_PXFR_OFFSCREEN turned{TOV_BGR888, kNewWidth, kNewHeight, {buffer.data()}, {3 * kNewWidth}};
    // Turning by 0 degrees has to give the same bytes as the function that doesn't turn.
    ASSERT_EQ(NV212RGB_Resize_sgl(nullptr, &frame.image, &upright, nullptr), 0);
    ASSERT_EQ(NV212RGB_Resize_Rotate_sgl(nullptr, 0, &frame.image, &turned, nullptr), 0);
    EXPECT_EQ(buffer, to);
}

TEST(SegmentationImages, SurviveMissingMemory) {
    const SegEngine engine = engineWithoutNetwork(48);
    Frame frame(TOV_NV21);
    std::vector<uint8_t> input(3 * 48 * 48, 9);
    // Lets the first allocation fail, then the second, and so on, until a run needs fewer than n
    // and nothing fails.
    for (int n = 1;; ++n) {
        tov::test::FailAllocation fail(n);
        const SegStatus status = engine.preprocess(&frame.image, nullptr, 90, input.data(), 1);
        if (!fail.happened()) break;
        EXPECT_EQ(status, SegStatus::noMemory);
        EXPECT_EQ(input[0], 9);
    }
}

}  // namespace
