/*
 * Compares resize_area with stored results for shrinking, for keeping a side and for enlarging,
 * then checks that interleaved channels don't mix and that a row length too short for its pixels
 * is refused. The source pictures are computed by pattern(), so only the expected bytes are
 * listed.
 */
#include <gtest/gtest.h>

#include <vector>

#include "tovalin/toolkit/segmentation_tools.h"

namespace {

std::vector<uint8_t> pattern(int width, int height) {
    std::vector<uint8_t> image;
    // The cast wraps at 256, which gives sharp jumps that a wrong weight would show.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) image.push_back(static_cast<uint8_t>(x * 37 + y * 91 + x * y * 13));
    return image;
}

/// The values are OpenCV's (4.6, INTER_AREA), with which the networks' training pictures were made.
TEST(AreaResize, GivesWhatNetworksWereTrainedOn) {
    // In the second case three columns become one and rows are kept: the first row 0, 37, 74, 111,
    // 148, 185 gives the means 37 and 148.
    const struct {
        int fromWidth, fromHeight, width, height;
        std::vector<uint8_t> expected;
    } cases[] = {
        {7, 5, 3, 2, {99, 135, 148, 121, 139, 136}},
        {6, 4, 2, 4, {37, 148, 141, 120, 160, 178, 93, 150}},
        {7, 5, 10, 4, {18,  41,  63, 97,  126, 133, 125, 159, 182, 205, 127, 159, 176, 135,
                       175, 162, 92, 139, 127, 100, 83,  123, 149, 122, 173, 169, 110, 171,
                       167, 149, 90, 139, 159, 58,  119, 154, 179, 78,  98,  147}},
    };
    for (const auto& c : cases) {
        const std::vector<uint8_t> source = pattern(c.fromWidth, c.fromHeight);
        std::vector<uint8_t> result(c.expected.size());
        ASSERT_EQ(resize_area(source.data(), c.fromWidth, c.fromWidth, c.fromHeight, result.data(), c.width,
                              c.width, c.height, 1),
                  0);
        EXPECT_EQ(result, c.expected) << c.width << " x " << c.height;
    }
}

TEST(AreaResize, KeepsChannelsApart) {
    std::vector<uint8_t> source;
    for (int i = 0; i < 9 * 5; ++i) source.insert(source.end(), {10, 120, 230});
    std::vector<uint8_t> result(4 * 7 * 3);
    ASSERT_EQ(resize_area(source.data(), 27, 9, 5, result.data(), 12, 4, 7, 3), 0);
    for (size_t i = 0; i < result.size(); ++i) EXPECT_EQ(result[i], i % 3 * 110 + 10);
    // A row of 9 pixels with 3 channels needs 27 bytes, so 26 must be refused.
    EXPECT_EQ(resize_area(source.data(), 26, 9, 5, result.data(), 12, 4, 7, 3), 2);
}

}  // namespace
