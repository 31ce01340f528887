/*
 * Checks how class scores, stored one class after another, become probabilities and masks, above
 * all where exponentials leave the range of floats or the mask has no contrast.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tovalin/toolkit/segmentation_tools.h"

namespace {

TEST(Scores, BecomeProbabilitiesHoweverLargeTheyAre) {
    for (const int channels : {2, 3}) {
        // One column for each case; the second class leads by `lead`.
        const float leads[] = {0, 1.5f, -1.5f, 200, -200};
        // A third class, if there is one, keeps -1e30 and must add nothing to the sum. The others
        // lie around 5000, where exp overflows, so just their difference may count: a lead of 1.5
        // gives 0.8176.
        std::vector<float> scores(static_cast<size_t>(5 * channels), -1e30f);
        for (size_t i = 0; i < 5; ++i) {
            scores[i] = 5000;
            scores[5 + i] = 5000 + leads[i];
        }
        ASSERT_EQ(adpseg_softmax_floatout(nullptr, scores.data(), 5, 1, channels, 0), 0);
        for (size_t i = 0; i < 5; ++i) {
            EXPECT_NEAR(scores[5 + i], 1 / (1 + std::exp(-leads[i])), 1e-6f);
            EXPECT_NEAR(scores[i] + scores[5 + i], 1, 1e-6f);
        }
    }
}

TEST(Scores, MaskOfTwoClassesUsesTheWholeRange) {
    std::vector<float> scores = {0, 0, 0, -2, 0, 3};
    uint8_t mask[3];
    ASSERT_EQ(SegClf2Mask(scores.data(), 3, 1, mask, 1), 0);
    EXPECT_EQ(mask[0], 0);
    // Leads of -2, 0 and 3 give 0.1192, 0.5 and 0.9526, which are stretched until the least is 0
    // and the greatest 255. The middle one becomes about 116.5.
    EXPECT_NEAR(mask[1], 255 * (0.5 - 0.1192) / (0.9526 - 0.1192), 1);
    EXPECT_EQ(mask[2], 255);
    // The quotient of both exponentials, to the last bit, and still one where they leave the range of floats.
    std::vector<float> many;
    for (int i = 0; i < 200; ++i) many.push_back(0.07f * static_cast<float>(i * 37 % 101 - 50));
    std::vector<float> quotients = many;
    std::vector<uint8_t> bytes(100);
    ASSERT_EQ(SegClf2Mask(quotients.data(), 100, 1, bytes.data(), 0), 0);
    for (size_t i = 0; i < 100; ++i) {
        const float own = std::exp(many[i]);
        EXPECT_EQ(quotients[i], own / (own + std::exp(many[100 + i])));
    }
    // As floats, exp(200) is infinite and exp(-200) is 0, so the plain quotient would be no
    // number. The leads are 2, 2 and 400.
    std::vector<float> far = {200, -200, 200, 198, -202, -200};
    ASSERT_EQ(SegClf2Mask(far.data(), 3, 1, mask, 0), 0);
    EXPECT_NEAR(far[0], 0.8808f, 1e-4f);
    EXPECT_NEAR(far[1], 0.8808f, 1e-4f);
    EXPECT_EQ(far[2], 1);
    // All probabilities are equal here, so stretching has no range to divide by, and the mask
    // becomes 0.
    std::vector<float> flat(6, 1.0f);
    ASSERT_EQ(SegClf2Mask(flat.data(), 3, 1, mask, 0), 0);
    EXPECT_EQ(mask[0], 0);
}

}  // namespace
